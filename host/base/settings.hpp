#pragma once
// Settings by name, as the configuration file and SET give them. All raise ERRORs.

#include "host/base.h"

namespace host {

/// Off: storage nodes send every row, and the quals are left to this server and its extensions.
extern bool enable_remote_filter;

/// Added once to the cost of each of the server's own nodes. It gives a tie to an extension's path; set very high,
/// it makes the planner take such a path wherever there is one.
extern double own_node_cost;

/// Defines the server's own settings.
void define_settings();
/// What the configuration says of a setting that an extension may define later.
void configure_setting(const char* name, const char* value);
void set_setting(const char* name, const char* value, bool superuser);
/// The value as text, in the current context.
char* show_setting(const char* name);

}  // namespace host
