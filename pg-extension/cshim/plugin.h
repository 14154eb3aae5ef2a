#pragma once

/// Enters all the module's offers with the planner, and defines its settings.
void PG_init_body();
