#include <sys/mman.h>
#include <unistd.h>

#include <new>

#include "tasks/switching_task.h"

#if defined(__SANITIZE_THREAD__)
#define KQ_TSAN 1
#elif defined(__has_feature)
#if __has_feature(thread_sanitizer)
#define KQ_TSAN 1
#endif
#endif
#ifdef KQ_TSAN
#include <sanitizer/tsan_interface.h>
#endif

// AddressSanitizer's, and null without it. It has to know which stack is in use, even if only the
// host is built with it.
extern "C" {
[[gnu::weak]] void __sanitizer_start_switch_fiber(void** fake_stack, const void* stack,
                                                  size_t size);
[[gnu::weak]] void __sanitizer_finish_switch_fiber(void* fake_stack, const void** stack_before,
                                                   size_t* size_before);
}

// A shadow stack would take the switch for an attack. The build compiles this file without the
// claim to support one, and the linker then takes it from the whole library.
#if defined(__CET__) && (__CET__ & 2)
#error "This file must be compiled with -fcf-protection=branch or =none"
#endif

// Saves what a call must preserve on the current stack, its pointer in *save, and goes on with what
// was saved at `load`.
extern "C" void coroutine_switch(void** save, void* load);
asm(R"(
.text
.hidden coroutine_switch
.globl coroutine_switch
.type coroutine_switch, @function
coroutine_switch:
  pushq %rbp
  pushq %rbx
  pushq %r12
  pushq %r13
  pushq %r14
  pushq %r15
  subq $8, %rsp
  stmxcsr (%rsp)
  fnstcw 4(%rsp)
  movq %rsp, (%rdi)
  movq %rsi, %rsp
  ldmxcsr (%rsp)
  fldcw 4(%rsp)
  addq $8, %rsp
  popq %r15
  popq %r14
  popq %r13
  popq %r12
  popq %rbx
  popq %rbp
  ret
.size coroutine_switch, .-coroutine_switch
)");

// Where a fresh stack begins: the argument waits in r12, the function in r13.
extern "C" void coroutine_start();
asm(R"(
.text
.hidden coroutine_start
.globl coroutine_start
.type coroutine_start, @function
coroutine_start:
  .cfi_startproc
  .cfi_undefined rip
  xorl %ebp, %ebp
  movq %r12, %rdi
  callq *%r13
  ud2
  .cfi_endproc
.size coroutine_start, .-coroutine_start
)");

namespace dec_hevc_core {
namespace {

constexpr size_t kStackSize = 256 * 1024;

size_t page_size() { return static_cast<size_t>(sysconf(_SC_PAGESIZE)); }

// Valgrind takes a switch to a stack nearby for a call, unless it knows that stack. It recognises
// these instructions; on a processor they do nothing.
enum valgrind_request_t : uint64_t { kRegisterStack = 0x1501, kDeregisterStack = 0x1502 };
uint64_t ask_valgrind(valgrind_request_t request, uint64_t first, uint64_t second = 0) {
  const uint64_t record[6] = {request, first, second};
  uint64_t answer = 0;
  asm volatile(
      "rolq $3, %%rdi; rolq $13, %%rdi; rolq $61, %%rdi; rolq $51, %%rdi; xchgq %%rbx, %%rbx"
      : "+d"(answer)
      : "a"(record)
      : "cc", "memory");
  return answer;
}

}  // namespace

task_context::task_context() {
  const size_t guard = page_size();
  void* mapping = mmap(nullptr, guard + kStackSize, PROT_READ | PROT_WRITE,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK | MAP_NORESERVE, -1, 0);
  if (mapping == MAP_FAILED) throw std::bad_alloc();
  if (mprotect(mapping, guard, PROT_NONE) != 0) {
    munmap(mapping, guard + kStackSize);
    throw std::bad_alloc();
  }
  coroutine_stack_ = mapping;

  // As coroutine_switch leaves it: control words, r15 to r12, rbx, rbp, return address.
  auto* top = reinterpret_cast<void**>(static_cast<uint8_t*>(mapping) + guard + kStackSize);
  top -= 2;  // keeps the stack aligned at the call
  *--top = reinterpret_cast<void*>(coroutine_start);
  *--top = nullptr;                                                       // rbp
  *--top = nullptr;                                                       // rbx
  *--top = this;                                                          // r12
  *--top = reinterpret_cast<void*>(&task_context::task_coroutine_entry);  // r13
  *--top = nullptr;                                                       // r14
  *--top = nullptr;                                                       // r15
  uint32_t mxcsr = 0;
  uint16_t x87 = 0;
  asm volatile("stmxcsr %0" : "=m"(mxcsr));
  asm volatile("fnstcw %0" : "=m"(x87));
  *--top = reinterpret_cast<void*>(uint64_t{mxcsr} | uint64_t{x87} << 32);
  coroutine_context_ = top;

  const auto stack = reinterpret_cast<uint64_t>(mapping) + guard;
  sanitizer_.valgrind_stack = ask_valgrind(kRegisterStack, stack, stack + kStackSize - 1);
#ifdef KQ_TSAN
  sanitizer_.fiber = __tsan_create_fiber(0);
#endif
}

task_context::~task_context() {
#ifdef KQ_TSAN
  __tsan_destroy_fiber(sanitizer_.fiber);
#endif
  ask_valgrind(kDeregisterStack, sanitizer_.valgrind_stack);
  munmap(coroutine_stack_, page_size() + kStackSize);
}

bool task_context::enter(SwitchingTask& task) {
  task_ = &task;
  void* fake_stack = nullptr;
  if (__sanitizer_start_switch_fiber) {
    __sanitizer_start_switch_fiber(
        &fake_stack, static_cast<uint8_t*>(coroutine_stack_) + page_size(), kStackSize);
  }
#ifdef KQ_TSAN
  sanitizer_.worker_fiber = __tsan_get_current_fiber();
  __tsan_switch_to_fiber(sanitizer_.fiber, 0);
#endif
  coroutine_switch(&worker_context_, coroutine_context_);
  if (__sanitizer_finish_switch_fiber) {
    __sanitizer_finish_switch_fiber(fake_stack, nullptr, nullptr);
  }
  return finished_;
}

void task_context::leave() {
  if (__sanitizer_start_switch_fiber) {
    __sanitizer_start_switch_fiber(&sanitizer_.fake_stack, sanitizer_.worker_stack,
                                   sanitizer_.worker_stack_size);
  }
#ifdef KQ_TSAN
  __tsan_switch_to_fiber(sanitizer_.worker_fiber, 0);
#endif
  coroutine_switch(&coroutine_context_, worker_context_);
  if (__sanitizer_finish_switch_fiber) {
    __sanitizer_finish_switch_fiber(sanitizer_.fake_stack, &sanitizer_.worker_stack,
                                    &sanitizer_.worker_stack_size);
  }
}

void task_context::task_coroutine_main() {
  if (__sanitizer_finish_switch_fiber) {
    __sanitizer_finish_switch_fiber(nullptr, &sanitizer_.worker_stack,
                                    &sanitizer_.worker_stack_size);
  }
  for (;;) {
    finished_ = false;
    task_->run();
    finished_ = true;
    leave();
  }
}

void SwitchingTask::wait_for(const progress_event_t& event) {
  awaited = event;
  context->leave();
}

}  // namespace dec_hevc_core
