#include "tasks/shared_thread_pool.h"

#include <pthread.h>

#include <algorithm>
#include <csignal>
#include <exception>

#include "platform/assert.h"

namespace dec_hevc_core {
namespace {

// How long a thread stays awake before it goes to sleep. The long time is about that for which a
// worker has nothing to do between two wavefronts.
constexpr std::chrono::microseconds kShortWait(20), kLongWait(500);

// How long a thread stays awake for others' plain work. It is shared out in equal parts, so they
// are about to finish theirs.
constexpr std::chrono::microseconds kWaitForPlainWork(100);

// Threads that are created meanwhile leave the process's signals to the host's own, which may count
// on blocking them. They keep those of their own faults, and those by which profilers look at them.
class signals_left_to_host {
 public:
  signals_left_to_host() {
    sigset_t left;
    sigfillset(&left);
    for (const int own : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGSYS, SIGABRT, SIGPROF}) {
      sigdelset(&left, own);
    }
    pthread_sigmask(SIG_BLOCK, &left, &before_);
  }
  ~signals_left_to_host() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
  signals_left_to_host(const signals_left_to_host&) = delete;
  signals_left_to_host& operator=(const signals_left_to_host&) = delete;

 private:
  sigset_t before_;
};

}  // namespace

// ---- The queue ----

// The lock is held for moments, and a thread that falls asleep on it is away for long.
std::unique_lock<std::mutex> TaskQueue::take_lock() {
  std::unique_lock guard(lock_, std::defer_lock);
  if (!spin(kShortWait, [&] { return guard.try_lock(); })) guard.lock();
  return guard;
}

void TaskQueue::push(SwitchingTask& task) {
  std::unique_lock guard = take_lock();
  if (!first_ || last_->order < task.order) {
    task.next = nullptr;
    (first_ ? last_->next : first_) = &task;
    last_ = &task;
  } else {
    SwitchingTask** place = &first_;
    while ((*place)->order < task.order) place = &(*place)->next;
    task.next = *place;
    *place = &task;
  }
  ++ready_;
  announce(guard, 1);
}

void TaskQueue::push(std::span<pool_task_t* const> tasks) {
  std::unique_lock guard = take_lock();
  for (pool_task_t* const task : tasks) task->next = std::exchange(plain_, task);
  const auto count = static_cast<unsigned>(tasks.size());
  ready_ += count;
  announce(guard, count);
}

// Lets go of the lock, and wakes workers for `count` tasks unless enough of them are awake and look
// for tasks already, or have no processor to run on. One that is awake then looks again (pop).
void TaskQueue::announce(std::unique_lock<std::mutex>& guard, unsigned count) {
  const unsigned sleeping = sleeping_;
  const unsigned unseen = ready_ - std::min<unsigned>(ready_, spinning_);
  const unsigned useful = std::min({count, sleeping, unseen}), vacant = share_.vacant();
  const unsigned wanted = std::min(useful, vacant);
  wakes_later_ = useful > vacant || (wakes_later_ && unseen > wanted);
  guard.unlock();
  // Many in one go: a woken worker may take this thread's processor before the next one is woken.
  if (2 * wanted > sleeping) return work_.notify_all();
  for (unsigned i = 0; i < wanted; ++i) work_.notify_one();
}

bool TaskQueue::take_back(pool_task_t& task) {
  const std::unique_lock guard = take_lock();
  pool_task_t** place = &plain_;
  while (*place && *place != &task) place = &(*place)->next;
  if (!*place) return false;
  *place = task.next;
  --ready_;
  return true;
}

TaskQueue::work_t TaskQueue::pop(bool after_plain_work) {
  std::unique_lock guard = take_lock();
  while (!stopped_ && (ready_ == 0 || share_.is_exceeded())) {
    if (ready_ == 0) {
      // If work comes soon, looking for it is quicker than falling asleep and being woken.
      ++spinning_;
      guard.unlock();
      const auto takes_work = [&] {
        if (has_work() && guard.try_lock() && ready_ == 0) guard.unlock();
        return guard.owns_lock();
      };
      if (!(after_plain_work && spin(kShortWait, takes_work)))
        spin(kLongWait, [&] { return !work_is_near() || takes_work(); });
      if (!guard) guard = take_lock();
      --spinning_;
      if (ready_ != 0 || stopped_) break;
    }
    wakes_later_ |= ready_ != 0;
    ++sleeping_;
    share_.count(-1);
    work_.wait(guard);
    share_.count(1);
    --sleeping_;
  }
  if (ready_ == 0) return {};
  --ready_;
  work_t work = {};
  if (plain_) {
    work.plain = std::exchange(plain_, plain_->next);
  } else {
    work.task = std::exchange(first_, first_->next);
  }
  if (wakes_later_ && ready_ > 0) announce(guard, 1);
  return work;
}

void TaskQueue::count_worker(int change) {
  const std::lock_guard guard(lock_);
  share_.count(change);
}

void TaskQueue::stop() {
  {
    const std::lock_guard guard(lock_);
    stopped_ = true;
  }
  work_.notify_all();
}

void SwitchingTask::proceed() {
  if (!awaited.word || !awaited.word->add_waiter(*this)) queue->push(*this);
}

// ---- The threads ----

SharedThreadPool::SharedThreadPool(const CExtAllacator& allocator, unsigned thread_count,
                                   const processor_set& processors)
    : task_queue_(logical_processor_count()),
      contexts_(allocator),
      workers_(StlAllocatorT<std::thread>(allocator)) {
  workers_.reserve(thread_count);
  const signals_left_to_host guard;
  try {
    while (workers_.size() < thread_count) {
      processors.bind(workers_.emplace_back([this] { worker_main(); }));
    }
  } catch (const std::exception&) {
    // Fewer threads do the same work.
  }
}

SharedThreadPool::~SharedThreadPool() {
  KQ_ASSERT(!task_queue_.has_work());
  task_queue_.stop();
  for (std::thread& worker : workers_) worker.join();
}

void SharedThreadPool::submit(std::span<pool_task_t* const> tasks) {
  for (pool_task_t* const task : tasks) task->done.store(false, std::memory_order_relaxed);
  if (thread_count() > 0) return task_queue_.push(tasks);
  for (pool_task_t* const task : tasks) run(*task);
}

void SharedThreadPool::wait(pool_task_t& task) {
  const auto is_done = [&] { return task.done.load(std::memory_order_acquire); };
  if (is_done()) return;
  if (task_queue_.take_back(task)) return run(task);
  if (task_queue_.spin(kWaitForPlainWork, is_done)) return;
  std::unique_lock guard(done_lock_);
  done_.wait(guard, is_done);
}

void SharedThreadPool::worker_main() {
  task_queue_.count_worker(1);
  for (TaskQueue::work_t work = {};;) {
    work = task_queue_.pop(work.plain != nullptr);
    if (work.task) {
      run(*work.task);
    } else if (work.plain) {
      run(*work.plain);
    } else {
      return task_queue_.count_worker(-1);
    }
  }
}

void SharedThreadPool::run(pool_task_t& task) {
  task.function(task.argument);
  {
    const std::lock_guard guard(done_lock_);
    task.done.store(true, std::memory_order_release);  // from here on the record may be gone
  }
  done_.notify_all();
}

void SharedThreadPool::run(SwitchingTask& task) {
  if (!task.context && !lend_context(task)) return task.finished(false);
  // Another worker may go on with the task only now, when it has left its stack.
  if (!task.context->enter(task)) return task.proceed();
  take_back_context(task);
  task.finished(true);
}

bool SharedThreadPool::lend_context(SwitchingTask& task) {
  try {
    task.context = &contexts_.take();
    task.prepare();
    return true;
  } catch (const std::bad_alloc&) {
    if (task.context) take_back_context(task);
    return false;
  }
}

void SharedThreadPool::take_back_context(SwitchingTask& task) {
  contexts_.give_back(*std::exchange(task.context, nullptr));
}

}  // namespace dec_hevc_core
