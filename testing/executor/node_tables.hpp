#pragma once

#include <string>

/// Has the engine's cursors read the tables of a storage node. Each is copied into memory at its first use, with its
/// indexes, and stays as it was then.
void serve_tables_of_node(std::string url);
