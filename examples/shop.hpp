#pragma once
// The tables of a small shop, with rows that are made up but the same every time.

#include <vector>

#include "testing/cluster/cluster.hpp"

/// Makes `customers`, `items` and `orders`, and gives their definitions.
std::vector<host::TableDefinition> open_shop(Cluster& cluster, unsigned orders);
