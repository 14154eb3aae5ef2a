#pragma once

#include <functional>
#include <string>

/// Has the engine's cursors read the tables of a storage node. Each is copied into memory at its first use, with its
/// indexes, and stays as it was then. The result is a function that makes this first use.
std::function<void(std::string schema, std::string table)> serve_tables_of_node(std::string url);
