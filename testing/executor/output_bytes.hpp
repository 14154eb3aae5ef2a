#pragma once

#include "task.hpp"

/// Replaces `bytes` by what `TaskOutput::generic_read` reads as the output.
void write_output(const engine::TaskOutput& output, std::string& bytes);
