#pragma once
// The thirteen kinds of custom nodes.

#include "cshim/custom_agg.h"
#include "cshim/custom_append.h"
#include "cshim/custom_indexscan.h"
#include "cshim/custom_join.h"
#include "cshim/custom_limit.h"
#include "cshim/custom_motion.h"
#include "cshim/custom_nestloop.h"
#include "cshim/custom_project.h"
#include "cshim/custom_scan.h"
#include "cshim/custom_seqscan.h"
#include "cshim/custom_sort.h"
#include "cshim/custom_subquery.h"
#include "cshim/custom_union.h"
