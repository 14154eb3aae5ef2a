#pragma once

/// Reports a message with the place in the module's source that it comes from.
void pgx_ereport(int level, int code, const char* message, const char* file, int lineno, int colno);
