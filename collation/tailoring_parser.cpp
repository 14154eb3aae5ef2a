/*
 * Turns the text of a collation's rules into a list of numeric rules. The lexer cuts one token at
 * a time off the front of a string view, and the parser looks at the current token to decide what
 * comes next. Settings are read before the groups because the version they choose picks the code
 * points of named positions. Within a group one rule is kept up to date and copied into the list
 * for each item, so an item starts from the shifts of those before it. Mistakes leave as
 * `TailoringError`, with a piece of the text from the current token on.
 */
#include "collation/tailoring_parser.hpp"

#include <strings.h>

#include <algorithm>
#include <string>

#include "collation/utf8.hpp"

namespace collation {
namespace {

using enum enum_uca_ver;

struct MY_COLL_LEXEM {
  enum Kind { End, Shift, Reset, Character, Bad, Option, Expansion, Context };

  Kind kind = End;
  std::string_view text;  // with the white space before it
  int strength = 0;       // of a shift: the number of "<", 0 for "="
  char32_t code = 0;      // of a character
};

// Gives -1 for anything that isn't a hexadecimal digit, so callers test for >= 0.
int hex_digit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  return -1;
}

/// Takes the next token off the front of `rest`.
MY_COLL_LEXEM my_coll_lexem_next(std::string_view& rest) {
  MY_COLL_LEXEM lexem;
  size_t start = std::min(rest.find_first_not_of(" \t\r\n"), rest.size()), end = start + 1;
  std::string_view text = rest.substr(start);
  if (text.empty()) {
    end = start;
  } else if (text[0] == '<') {
    lexem.kind = MY_COLL_LEXEM::Shift;
    // At most four signs make one shift; the fifth of "<<<<<" becomes a token of its own. If
    // nothing follows the signs the search gives npos, and the size of the text is the bound.
    lexem.strength = int(std::min({text.find_first_not_of('<'), text.size(), size_t(4)}));
    end = start + lexem.strength;
  } else if (text[0] == '=') {
    lexem.kind = MY_COLL_LEXEM::Shift;
  } else if (text[0] == '&') {
    lexem.kind = MY_COLL_LEXEM::Reset;
  } else if (text[0] == '/') {
    lexem.kind = MY_COLL_LEXEM::Expansion;
  } else if (text[0] == '|') {
    lexem.kind = MY_COLL_LEXEM::Context;
  } else if (text[0] == '[') {
    // Holds until the matching bracket turns up. Without one the token stays bad and takes just
    // the "[", as `end` is still one past `start`.
    lexem.kind = MY_COLL_LEXEM::Bad;
    int depth = 0;
    for (size_t i = 0; i < text.size(); i++) {
      depth += text[i] == '[' ? 1 : text[i] == ']' ? -1 : 0;
      if (depth == 0) {
        lexem.kind = MY_COLL_LEXEM::Option;
        end = start + i + 1;
        break;
      }
    }
  } else if (text.size() > 2 && text.starts_with("\\u") && hex_digit(text[2]) >= 0) {
    lexem.kind = MY_COLL_LEXEM::Character;
    size_t i = 2;
    for (; i < text.size() && hex_digit(text[i]) >= 0; i++) lexem.code = lexem.code << 4 | hex_digit(text[i]);
    end = start + i;
  } else {
    auto bytes = reinterpret_cast<const uint8_t*>(text.data());
    int length = mb_wc(lexem.code, bytes, bytes + text.size());
    bool control = lexem.code < 0x20 || lexem.code == 0x7F;
    lexem.kind = length > 0 && !control ? MY_COLL_LEXEM::Character : MY_COLL_LEXEM::Bad;
    // Moves on by one byte even if nothing could be decoded, so that a bad token isn't empty.
    end = start + std::max(length, 1);
  }
  lexem.text = rest.substr(0, end);
  rest.remove_prefix(end);
  return lexem;
}

/// Named places of the default order, for resets like "[last non-ignorable]".
struct LogicalPosition {
  std::string_view name;
  std::array<char32_t, 3> code;  // by version
};
constexpr std::string_view last_regular = "[last non-ignorable]";
constexpr LogicalPosition logical_positions[] = {
    {"[first non-ignorable]", {0x9, 0x9, 0x9}},
    {last_regular, {0xA48C, 0x1342E, 0x14646}},
    {"[first primary ignorable]", {0x332, 0x332, 0x332}},
    {"[last primary ignorable]", {0x20EA, 0x101FD, 0x101FD}},
    {"[first secondary ignorable]", {0, 0, 0}},
    {"[last secondary ignorable]", {0xFE73, 0xFE73, 0xFE73}},
    {"[first tertiary ignorable]", {0, 0, 0}},
    {"[last tertiary ignorable]", {0xFE73, 0xFE73, 0xFE73}},
    {"[first trailing]", {0, 0, 0}},
    {"[last trailing]", {0, 0, 0}},
    {"[first variable]", {0x9, 0x9, 0x9}},
    {"[last variable]", {0x2183, 0x1D371, 0x1D371}},
};

class MY_COLL_RULE_PARSER {
 public:
  MY_COLL_RULE_PARSER(std::string_view text, enum_uca_ver version) : rest_(text), list_{version} { advance(); }

  MY_COLL_RULE_LIST parse() {
    while (lexem_.kind == MY_COLL_LEXEM::Option) setting();
    while (lexem_.kind == MY_COLL_LEXEM::Reset) group();
    if (lexem_.kind != MY_COLL_LEXEM::End) fail("EOF expected");
    return std::move(list_);
  }

 private:
  void advance() { lexem_ = my_coll_lexem_next(rest_); }

  [[noreturn]] void fail(const std::string& message) {
    // The token and what follows it lie side by side in the same text, so one view can span both.
    // White space before the token shows up in the message too.
    std::string_view at(lexem_.text.data(), lexem_.text.size() + rest_.size());
    throw TailoringError(message + " at '" + std::string(at.substr(0, 29)) + "'");
  }

  [[noreturn]] void fail_expecting(const char* token) {
    fail(lexem_.kind == MY_COLL_LEXEM::Bad ? "Syntax error" : std::string(token) + " expected");
  }

  /// Takes the option if it is the current token. White space before an option is not allowed.
  bool accept(std::string_view option) {
    // The token's text includes the white space before it, which is why a blank before "[" makes
    // the comparison fail. Capitals and small letters count as the same.
    if (lexem_.kind != MY_COLL_LEXEM::Option || lexem_.text.size() < option.size() ||
        strncasecmp(lexem_.text.data(), option.data(), option.size()) != 0) {
      return false;
    }
    advance();
    return true;
  }

  void setting() {
    if (accept("[version 4.0.0]")) {
      list_.version = UCA_V400;
    } else if (accept("[version 5.2.0]")) {
      list_.version = UCA_V520;
    } else if (accept("[shift-after-method expand]")) {
      list_.shift_after_expands = true;
    } else if (accept("[shift-after-method simple]")) {
      list_.shift_after_expands = false;
    } else {
      fail("Syntax error");
    }
  }

  /// "&", where to start from, and what follows there.
  void group() {
    advance();
    rule_ = {};
    static constexpr std::string_view levels[][2] = {{"[before 1]", "[before primary]"},
                                                     {"[before 2]", "[before secondary]"},
                                                     {"[before 3]", "[before tertiary]"},
                                                     {"[before 4]", "[before quaternary]"}};
    for (int level = 1; level <= 4 && !rule_.before; level++) {
      if (accept(levels[level - 1][0]) || accept(levels[level - 1][1])) rule_.before = level;
    }
    if (lexem_.kind == MY_COLL_LEXEM::Option) {
      // Looks the name up for `list_.version`, which is settled by now because `parse` reads the
      // settings first.
      rule_.reset_chars[0] = logical_position();
    } else {
      characters(rule_.reset_chars, 6, "Expansion");
    }
    // The older weights have one level only: what comes before a letter follows the one before it, from afar.
    if ((list_.shift_after_expands || rule_.before == 1) && list_.version != UCA_V900) {
      // Uses up one of the six places, so a reset of six characters is too long here. With the
      // weights of 4.0.0 a reset to "a" becomes {a, U+A48C}.
      append(rule_.reset_chars, 6, position(last_regular), "Expansion");
    }
    if (lexem_.kind != MY_COLL_LEXEM::Shift) fail_expecting("Shift");
    while (lexem_.kind == MY_COLL_LEXEM::Shift) {
      // A step clears the deeper levels: "& a < b << c <<< d < e" gives {1,0,0,0}, {1,1,0,0},
      // {1,1,1,0} and {2,0,0,0}. "=" has strength 0 and keeps the shifts, which makes the item
      // equal to the one before it.
      if (int strength = lexem_.strength) {
        rule_.level_shift[strength - 1]++;
        std::fill(rule_.level_shift.begin() + strength, rule_.level_shift.end(), 0);
      }
      advance();
      shifted_item();
    }
  }

  void shifted_item() {
    rule_.target_chars = {};
    characters(rule_.target_chars, 6, "Contraction");
    MY_COLL_RULE rule = rule_;  // a context and an expansion belong to this item only
    if (lexem_.kind == MY_COLL_LEXEM::Context) {
      advance();
      rule.has_context = true;
      characters(rule.target_chars, 5, "context");
    }
    if (lexem_.kind == MY_COLL_LEXEM::Expansion) {
      advance();
      // Extends the copy, not `rule_`: in "&a << b <<< c/d = e" c is placed behind {a, d}, and e
      // behind {a} again.
      characters(rule.reset_chars, 6, "Expansion");
    }
    list_.rules.push_back(rule);
  }

  void characters(MY_COLL_RULE::Sequence& sequence, size_t limit, const char* name) {
    if (lexem_.kind != MY_COLL_LEXEM::Character) fail_expecting("Character");
    // Advances after storing, so when `append` fails the current token is still the character that
    // was too many, and the message points at it.
    for (; lexem_.kind == MY_COLL_LEXEM::Character; advance()) append(sequence, limit, lexem_.code, name);
  }

  void append(MY_COLL_RULE::Sequence& sequence, size_t limit, char32_t code, const char* name) {
    auto place = std::find(sequence.begin(), sequence.begin() + limit, 0);
    if (place == sequence.begin() + limit) fail(std::string(name) + " is too long");
    *place = code;
  }

  char32_t logical_position() {
    for (auto& position : logical_positions) {
      if (accept(position.name)) return position.code[size_t(list_.version)];
    }
    fail("Syntax error");
  }

  char32_t position(std::string_view name) const {
    auto named = [&](auto& position) { return position.name == name; };
    // The result isn't compared with the end, so `name` must stand in the table, as `last_regular`
    // does.
    return std::find_if(std::begin(logical_positions), std::end(logical_positions), named)->code[size_t(list_.version)];
  }

  std::string_view rest_;
  MY_COLL_LEXEM lexem_;
  MY_COLL_RULE rule_;
  MY_COLL_RULE_LIST list_;
};

}  // namespace

MY_COLL_RULE_LIST parse_tailoring(std::string_view text, enum_uca_ver version) {
  return MY_COLL_RULE_PARSER(text, version).parse();
}

}  // namespace collation
