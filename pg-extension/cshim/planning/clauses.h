#pragma once
// Restrictions and join clauses.

#include "cshim/lists.h"

/// Whether the engine can evaluate every clause.
bool custom_support_restriction(List* restrictions);
/// The same for the join clauses that move down into a parameterised path; true for a path that isn't one.
bool custom_support_outer_clauses(const ParamPathInfo* outer);
/// Whether the engine can compute the value and deliver it.
bool custom_support_output(Node* expr);
bool custom_support_outputs(List* exprs);
/// Whether the engine can tell which values of the expressions are equal.
bool custom_support_grouping(List* exprs);
/// Whether the engine compares values of the type, if they are texts, under the collation.
bool custom_support_collation(Oid type, Oid collation);
inline bool custom_support_targets(const PathTarget* target) { return custom_support_outputs(target->exprs); }

/// Cheap clauses first, but none before one of a lower security level unless it can't leak anything.
List* order_qual_clauses(PlannerInfo* root, List* clauses);

/// The same comparison with its sides exchanged. The original is shared with other paths and stays as it is.
OpExpr* commuted(const OpExpr* clause);
/// The bare operator expressions of join restrictions, with the outer side on the left.
List* get_switched_clauses(List* clauses, Relids outerrelids);

/// The expression below those that only call its bytes by another type.
Node* without_relabelling(void* expr);
