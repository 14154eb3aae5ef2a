#pragma once
// Operators, functions and aggregates by name and argument types, "<(int4,int8)", as the engine knows them. The texts
// are in the current memory context.

#include "host/host.h"

/// With the types of the actual arguments.
char* operator_signature(const OpExpr* expr);
/// With the declared types.
char* func_signature(const FuncExpr* expr);
char* aggref_signature(const Aggref* expr);

struct FunctionHead {
  const char* name;  // null if the catalogue has no such function, or it has no arguments
  Oid first_argument;
};
FunctionHead function_head(Oid function);
