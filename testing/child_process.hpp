#pragma once

#include <signal.h>

#include <string>
#include <vector>

/// A program of ours that runs as long as this object lives. Its standard input and output are a line to us, and it is
/// to end when that line does: so it also goes with this process, however that ends.
class ChildProcess {
 public:
  /// The first argument is the path of the program. It finds `passed`, if there is one, as descriptor 3.
  explicit ChildProcess(const std::vector<std::string>& arguments, int passed = -1);
  ~ChildProcess();
  ChildProcess(const ChildProcess&) = delete;

  /// Sends a line of text and waits for one. Throws a std::runtime_error if the program has ended.
  std::string ask(std::string question) const;

  /// Ends its line and waits for it to go. If it has failed, as it has after any report of a sanitizer, this process is
  /// aborted: no test may pass then. A frozen one is left to the destructor, which kills it unheard.
  void finish() const;

  /// Returns when all its threads stand still.
  void freeze() const;
  void thaw() const;

 private:
  /// Until it has ended or is frozen.
  siginfo_t wait_until_still() const;

  std::string program_;
  pid_t pid_ = -1;
  int lifeline_ = -1;
};
