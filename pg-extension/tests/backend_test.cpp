// Runs the tests in backend/ where the module runs, in a process of the server: with its memory, catalogue and errors.
// They are part of a module that the server loads in place of the usual one.

#include <iostream>

#include "testing/cluster/server.hpp"

int main() {
  Server server({.environment = {"ENGINE_LOG=info"}, .module = BACKEND_TESTS});
  bool passed = false;
  try {
    Session session(server.address());
    session.run("CREATE FUNCTION run_tests() RETURNS bool LANGUAGE c AS 'module'");
    passed = session.value("SELECT run_tests()") == "t";
  } catch (const SqlError& error) {
    std::cout << error.what() << "\n";
  }
  std::cout << server.log();
  return passed ? 0 : 1;
}
