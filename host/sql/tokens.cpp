#include "host/sql/tokens.hpp"

#include <algorithm>
#include <cctype>

#include "host/server.hpp"

namespace host {
namespace {

/// Words that can't be names. Some only so that they aren't taken for an alias, which would change what a query means.
constexpr std::string_view keywords[] = {
    "all",    "and",     "as",    "asc",   "by",      "cast",   "cross", "desc",  "distinct",  "except",
    "exists", "false",   "from",  "full",  "group",   "having", "in",    "inner", "intersect", "is",
    "join",   "lateral", "left",  "limit", "natural", "not",    "null",  "nulls", "offset",    "on",
    "or",     "order",   "outer", "right", "select",  "true",   "union", "where"};

constexpr std::string_view long_signs[] = {"<=", ">=", "<>", "!=", "||", "::"};

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_letter(char c) { return std::isalpha(static_cast<unsigned char>(c)) || c == '_' || (c & 0x80); }

class Tokenizer {
 public:
  explicit Tokenizer(std::string_view sql) : sql_(sql) {}

  Token next() {
    while (std::isspace(static_cast<unsigned char>(peek()))) at_++;
    int start = static_cast<int>(at_);
    char c = peek();
    if (at_ == sql_.size()) return {Token::End, "", start};
    if (c == '\'' || c == '"') return {c == '"' ? Token::Name : Token::String, quoted(), start};
    if (is_digit(c) || (c == '.' && is_digit(peek(1)))) return {Token::Number, number(), start};
    if (c == '$' && is_digit(peek(1))) return {Token::Parameter, (at_++, digits()), start};
    if (!is_letter(c)) return {Token::Sign, sign(), start};
    std::string text = word();
    return {std::ranges::count(keywords, text) ? Token::Keyword : Token::Name, text, start};
  }

 private:
  char peek(size_t ahead = 0) const { return at_ + ahead < sql_.size() ? sql_[at_ + ahead] : '\0'; }

  std::string take(size_t length) {
    at_ += length;
    return std::string(sql_.substr(at_ - length, length));
  }

  std::string digits() {
    size_t length = 0;
    while (is_digit(peek(length))) length++;
    return take(length);
  }

  std::string number() {
    std::string text = digits();
    if (peek() == '.') {
      text += take(1);
      text += digits();
    }
    size_t signs = peek(1) == '-' || peek(1) == '+';
    if ((peek() == 'e' || peek() == 'E') && is_digit(peek(1 + signs))) {
      text += take(1 + signs);
      text += digits();
    }
    return text;
  }

  std::string word() {
    std::string text;
    while (is_letter(peek()) || is_digit(peek()))
      text += static_cast<char>(std::tolower(static_cast<unsigned char>(sql_[at_++])));
    return text;
  }

  std::string sign() {
    std::string text = take(std::ranges::count(long_signs, sql_.substr(at_, 2)) ? 2 : 1);
    return text == "!=" ? "<>" : text;
  }

  /// The mark stands for itself where it is doubled.
  std::string quoted() {
    size_t start = at_;
    char mark = sql_[at_++];
    std::string text;
    for (; at_ < sql_.size(); text += sql_[at_++])
      if (peek() == mark && (at_++, peek() != mark)) return text;
    syntax_error({Token::String, std::string(sql_.substr(start)), static_cast<int>(start)});
  }

  std::string_view sql_;
  size_t at_ = 0;
};

}  // namespace

std::vector<Token> tokenize(std::string_view sql) {
  Tokenizer tokenizer(sql);
  std::vector<Token> tokens;
  do tokens.push_back(tokenizer.next());
  while (tokens.back().kind != Token::End);
  return tokens;
}

void syntax_error(const Token& token) {
  if (token.kind == Token::End) throw Error("42601", "syntax error at end of input");
  throw Error("42601",
              "syntax error at or near \"" + token.text + "\" (position " + std::to_string(token.location + 1) + ")");
}

}  // namespace host
