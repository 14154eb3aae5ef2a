/*
 * Starts a program with one end of a socket pair as its standard input and output, and talks to it
 * in lines over the other end. finish() closes our sending side and judges how the program ended;
 * the destructor kills what is left and reaps it.
 */
#include "testing/child_process.hpp"

#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>
#include <stdexcept>

#include "testing/loopback.hpp"

ChildProcess::ChildProcess(const std::vector<std::string>& arguments, int passed) : program_(arguments.at(0)) {
  int ends[2];
  check(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) == 0, "socketpair");
  lifeline_ = ends[0];

  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // The copies made by dup2 lose the close-on-exec flag that both ends have, so another child
  // started later doesn't inherit this line and keep it open.
  posix_spawn_file_actions_adddup2(&actions, ends[1], STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
  if (passed >= 0) posix_spawn_file_actions_adddup2(&actions, passed, 3);
  // A frozen child can't see its line end. In a process group of its own, the kernel wakes it when we are gone.
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);

  std::vector<char*> texts;
  for (const std::string& argument : arguments) texts.push_back(const_cast<char*>(argument.c_str()));
  texts.push_back(nullptr);
  int failure = posix_spawn(&pid_, program_.c_str(), &actions, &attributes, texts.data(), environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&actions);
  close(ends[1]);
  // posix_spawn returns its error rather than setting errno, and close() might overwrite errno, so
  // it is set here.
  errno = failure;
  check(failure == 0, program_.c_str());
}

ChildProcess::~ChildProcess() {
  kill(pid_, SIGKILL);
  waitpid(pid_, nullptr, 0);
  close(lifeline_);
}

std::string ChildProcess::ask(std::string question) const {
  question += '\n';
  // Without the flag, writing to an ended program would raise SIGPIPE. As it is, the read below
  // finds the end.
  send(lifeline_, question.data(), question.size(), MSG_NOSIGNAL);
  std::string answer;
  for (char c; TEMP_FAILURE_RETRY(read(lifeline_, &c, 1)) == 1; answer += c)
    if (c == '\n') return answer;
  throw std::runtime_error(program_ + " has ended");
}

// WNOWAIT leaves an ended child unreaped, so its pid can't be reused before the destructor's kill.
siginfo_t ChildProcess::wait_until_still() const {
  siginfo_t change{};
  TEMP_FAILURE_RETRY(waitid(P_PID, pid_, &change, WSTOPPED | WEXITED | WNOWAIT));
  return change;
}

void ChildProcess::finish() const {
  shutdown(lifeline_, SHUT_WR);
  siginfo_t end = wait_until_still();
  if (end.si_code == CLD_STOPPED || end.si_status == 0) return;
  std::cerr << program_ << " has failed with " << (end.si_code == CLD_EXITED ? "status " : "signal ") << end.si_status
            << std::endl;
  std::abort();
}

void ChildProcess::freeze() const {
  kill(pid_, SIGSTOP);
  wait_until_still();
}

void ChildProcess::thaw() const { kill(pid_, SIGCONT); }
