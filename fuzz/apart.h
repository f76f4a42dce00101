#pragma once
// Runs work in a process of its own, which may crash or hang.

#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <string>

class apart_t {
 public:
  apart_t()
      : note_(static_cast<note_t*>(mmap(nullptr, sizeof(note_t), PROT_READ | PROT_WRITE,
                                        MAP_SHARED | MAP_ANONYMOUS, -1, 0))) {
    if (note_ == MAP_FAILED) std::abort();
  }
  apart_t(const apart_t&) = delete;
  apart_t& operator=(const apart_t&) = delete;

  // Returns what `work` does, a text, or how it failed.
  template <class Work>
  std::string run(Work work) {
    note_->text[0] = 0;
    const pid_t child = fork();
    if (child < 0) std::abort();
    if (child == 0) {
      alarm(kLongest);
      const std::string text = work();
      std::strncpy(note_->text, text.c_str(), sizeof note_->text - 1);
      _exit(0);
    }
    int status = 0;
    while (waitpid(child, &status, 0) < 0) continue;
    if (WIFSIGNALED(status)) {
      const int signal = WTERMSIG(status);
      if (signal == SIGALRM) return "  HANGS\n";
      return std::string("  CRASHES: ") + strsignal(signal) + "\n";
    }
    if (status != 0) return "  ENDS with status " + std::to_string(WEXITSTATUS(status)) + "\n";
    return note_->text;
  }

  // The work calls it for each round, and then has the full time again.
  void start_round(unsigned round) {
    alarm(kLongest);
    note_->round = round;
  }
  unsigned round() const { return note_->round; }

 private:
  static constexpr unsigned kLongest = 60;  // seconds
  struct note_t {
    unsigned round;
    char text[1 << 16];
  };
  note_t* const note_;  // shared with the other process
};
