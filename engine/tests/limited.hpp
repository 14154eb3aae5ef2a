#pragma once

#include <sys/resource.h>

#include <algorithm>
#include <csignal>

/// Lowers a limit of the process while it lives. RLIMIT_FSIZE stands in for a full disk.
class Limited {
 public:
  Limited(int resource, rlim_t limit) : resource_(resource) {
    std::signal(SIGXFSZ, SIG_IGN);  // a write past the limit then fails, and no more
    getrlimit(resource, &before_);
    rlimit lowered{std::min(limit, before_.rlim_cur), before_.rlim_max};
    setrlimit(resource, &lowered);
  }
  ~Limited() { setrlimit(resource_, &before_); }

 private:
  int resource_;
  rlimit before_;
};
