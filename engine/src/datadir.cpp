#include "datadir.hpp"

#include <sys/stat.h>

#include <mutex>

#include "utf8.hpp"

namespace engine {

namespace {

std::mutex mutex;
std::string& directory = *new std::string("/tmp");  // workers read it until the process is gone

}  // namespace

bool set_engine_datadir(const char* path) {
  struct stat status;
  if (utf8_error(path) || stat(path, &status) != 0) return false;
  std::lock_guard lock(mutex);
  directory = path;
  return true;
}

std::string engine_datadir() {
  std::lock_guard lock(mutex);
  return directory;
}

}  // namespace engine
