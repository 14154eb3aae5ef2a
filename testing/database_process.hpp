#pragma once

#include <optional>
#include <string>
#include <vector>

#include "testing/child_process.hpp"

/// A database server for a test or a demonstration, with its data in a temporary folder. Both are gone with this
/// object, or with the process, however that ends.
class DatabaseProcess {
 public:
  /// The folder's name begins with `name`.
  explicit DatabaseProcess(const std::string& name);
  ~DatabaseProcess();

  const std::string& folder() const { return folder_; }
  /// What the server has written to its standard streams.
  std::string log() const;

  struct Program {
    std::string empty_data;            // what the folder "data" is a copy of when the program first starts
    std::string owner;                 // of all files; if empty, the user of this process
    std::vector<std::string> command;  // can begin with options of setpriv
    std::string end;                   // the signal that ends it at once, with all its children
  };
  /// Starts it, or starts it anew. The program finds `passed`, if there is one, as descriptor 3.
  void start(const Program& program, int passed = -1);
  void end() { signal(end_); }
  /// By its name, like "STOP".
  void signal(const std::string& name) { keeper_.value().ask(name); }

 private:
  std::string folder_;
  std::string end_;
  std::optional<ChildProcess> keeper_;
};
