#pragma once
// The clients that nobody uses at the moment, by the text of their address. The pool never looks at one or drops one.

#include "foreign_executor/client.hpp"

namespace engine {

/// The client that was put back last, if there is one.
std::optional<ForeignExecutorClient> get_cached_connection(const std::string& address);
/// The same, or else a new one.
Async<ForeignExecutorClient> get_connection(const std::string& address, Patience patience);
void put_connection(const std::string& address, ForeignExecutorClient client);

/// The tasks of a query start and end at an executor a few at a time, so that they need but a few connections. Who
/// drops this lets the next one begin.
using Turn = std::shared_ptr<void>;
Async<Turn> take_turn(const std::string& address, Patience patience);

}  // namespace engine
