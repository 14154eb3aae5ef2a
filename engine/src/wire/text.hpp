#pragma once
// The writing side: single values as JSON, and as the text that errors and logs show.

#include <cstdint>
#include <string>
#include <string_view>

namespace engine::wire {

void write_string(std::string& out, std::string_view text);
void write_number(std::string& out, int64_t number);
void write_number(std::string& out, uint64_t number);
void write_number(std::string& out, __int128 number);
/// The shortest text that reads back as the same number; null unless it is finite.
void write_number(std::string& out, float number);
void write_number(std::string& out, double number);

void debug_string(std::string& out, std::string_view text);
void debug_number(std::string& out, float number);
void debug_number(std::string& out, double number);

}  // namespace engine::wire
