#pragma once
// From the text of a query to its tree, with every name resolved and every expression typed.

#include "host/catalog/entries.hpp"
#include "host/server.hpp"

namespace host {

/// Of the parameters only the types count. Throws `Error`.
Query* analyse(const std::string& sql, const std::vector<Parameter>& parameters = {});

}  // namespace host
