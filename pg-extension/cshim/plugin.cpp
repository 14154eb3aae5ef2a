#include "cshim/plugin.h"

#include "cshim/custom_scan.h"
#include "cshim/custom_subquery.h"
#include "cshim/variables.h"

void PG_init_body() {
  // Each hook calls the one before it first, so the order here is the order of the offers. Kinds still to come belong
  // in these places:
  // sequential scan, index scan
  register_set_rel_pathlist_hook();
  // hash join, nested loop, aggregation, append, motion, sort, limit
  register_set_subquery_pathlist_hook();
  // union
  register_custom_variables();
}
