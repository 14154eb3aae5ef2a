#pragma once
// All kinds of custom nodes.

#include "cshim/kinds/custom_agg.h"
#include "cshim/kinds/custom_append.h"
#include "cshim/kinds/custom_hashjoin.h"
#include "cshim/kinds/custom_indexscan.h"
#include "cshim/kinds/custom_limit.h"
#include "cshim/kinds/custom_motion.h"
#include "cshim/kinds/custom_nestloop.h"
#include "cshim/kinds/custom_project.h"
#include "cshim/kinds/custom_remotescan.h"
#include "cshim/kinds/custom_seqscan.h"
#include "cshim/kinds/custom_sort.h"
#include "cshim/kinds/custom_subquery.h"
#include "cshim/kinds/custom_union.h"
