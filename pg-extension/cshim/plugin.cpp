#include "cshim/plugin.h"

#include "cshim/kinds/all.h"
#include "cshim/variables.h"

void PG_init_body() {
  if (!process_shared_preload_libraries_in_progress)
    ereport(ERROR, (errmsg("the vectorization engine can only be loaded when the server starts"),
                    errhint("Add it to shared_preload_libraries.")));

  // Each hook calls the one before it first, so the order here is the order of the offers.
  register_set_rel_seqpathlist_hook();
  register_set_rel_indexpathlist_hook();
  register_set_rel_pathlist_hook();
  register_set_hashjoin_pathlist_hook();
  register_set_nestloop_pathlist_hook();
  register_restore_appends_hook();
  register_create_upper_paths_hook();
  register_set_rel_append_pathlist_hook();
  register_create_sort_paths_hook();
  register_create_limit_paths_hook();
  register_set_subquery_pathlist_hook();
  register_create_union_paths_hook();
  register_keep_paths_hooks();
  register_custom_variables();
}
