#pragma once
// Restrictions and join clauses.

#include "host/host.h"

/// Whether the engine can evaluate every clause.
bool custom_support_restriction(List* restrictions);
/// Whether the engine can compute everything that the relation or path delivers.
bool custom_support_targets(const PathTarget* target);

/// Cheap clauses first, but none before one of a lower security level unless it can't leak anything.
List* order_qual_clauses(PlannerInfo* root, List* clauses);

/// The bare operator expressions of join restrictions, with the outer side on the left.
List* get_switched_clauses(List* clauses, Relids outerrelids);
