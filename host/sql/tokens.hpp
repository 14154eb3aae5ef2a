#pragma once
// The words, numbers, strings and signs of a query's text.

#include <string>
#include <string_view>
#include <vector>

namespace host {

struct Token {
  enum Kind { Keyword, Name, Number, String, Parameter, Sign, End };

  Kind kind;
  std::string text;  // without quotes; what has none is in lower case
  int location;      // in bytes, from 0
};

/// The last one is `End`. Throws `Error`.
std::vector<Token> tokenize(std::string_view sql);

/// Throws the `Error` that says where.
[[noreturn]] void syntax_error(const Token& token);

}  // namespace host
