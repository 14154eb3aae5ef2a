#pragma once
// What the files that resolve a query share. They raise ERRORs, so none of their functions owns anything.

#include "host/nodes/traversal.hpp"
#include "host/server.hpp"
#include "host/sql/reader.hpp"

namespace host {

/// A query being built.
struct Level {
  Query* query;
  const std::vector<Parameter>& parameters;
  Relids referenced = nullptr;  // entries whose columns have been named, from here or from further in
};

/// The entries of a query that can be named in some place, and the places around it.
struct Scope {
  Level& level;
  const Scope* outer;
  Relids visible = nullptr;
  const char* without_aggregates = nullptr;  // the clause, if it allows none

  Scope in(const char* clause) const { return {level, outer, visible, clause}; }
};

// expressions.cpp

/// A literal without a type takes `expected`, or else is a text.
Expr* resolve(const Term& term, const Scope& scope, Oid expected = InvalidOid);
Expr* resolve_condition(const Term& term, const Scope& scope);
/// Target entries for the columns that can be named so; an empty alias or name stands for any.
List* find_columns(const Scope& scope, std::string_view alias, std::string_view name);

// from.cpp

/// Adds the source's entries to the range table, makes them visible, and returns their join tree.
Node* add_source(const Source& source, Scope& scope);
RangeTblRef* add_subquery(Query* query, Query* subquery, const char* alias);
/// The parts of a condition that are ANDed. With a join tree, sub-selects among them become joins on top of it where
/// they can.
List* resolve_conditions(const std::optional<Term>& condition, const Scope& scope, Node** jointree = nullptr);

// analyse.cpp

Query* analyse_subselect(const Select& select, const Scope& outer);
/// The target list of the outputs alone.
List* resolve_outputs(const Select& select, const Scope& scope);
/// The entries that aren't junk.
List* output_columns(const Query* query);
/// An ERROR unless there is exactly one.
TargetEntry* only_column(List* columns);

}  // namespace host
