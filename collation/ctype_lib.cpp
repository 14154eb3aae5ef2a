#include "collation/ctype_lib.hpp"
