/*
 * Scans JSON with a single cursor and throws at the first thing it can't accept, with a line and
 * column worked out only then. peek() shows what kind of value comes; strings, numbers and words
 * have scanners of their own, and the typed reads add checks of type and range. Elements and
 * Entries walk arrays and objects through the shared next(), open() and close(), so the caller
 * must consume each value before the next step. A string comes back as a view of the text or of
 * `unescaped_`, which later strings overwrite.
 */
#include "wire/reader.hpp"

#include <algorithm>
#include <array>
#include <charconv>

#include "error.hpp"
#include "utf8.hpp"
#include "wire/text.hpp"

namespace engine::wire {

namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }

void append_character(std::string& out, unsigned code) {
  if (code < 0x80) {
    out += char(code);
    return;
  }
  int following = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
  static constexpr unsigned leads[] = {0, 0xC0, 0xE0, 0xF0};
  // U+20AC has two following bytes: the lead is 0xE0 | 0x2 = 0xE2, then come 0x82 and 0xAC, six
  // bits each.
  out += char(leads[following] | code >> 6 * following);
  while (following-- > 0) out += char(0x80 | (code >> 6 * following & 0x3F));
}

/// Characters that stand for themselves in a string and need no check.
constexpr auto plain = [] {
  // Bytes from 0x80 up stay false, which sends them to unescape() for the UTF-8 check.
  std::array<bool, 256> table{};
  for (int c = 0x20; c < 0x80; c++) table[c] = c != '"' && c != '\\';
  return table;
}();

// True only if the digits fill the whole text and fit T: `1.5` stops at the point, and `-1` is no
// unsigned number. On false the value may be unset, so callers test the result first.
template <class T>
bool parse_whole(std::string_view digits, T& value) {
  auto [stop, error] = std::from_chars(digits.begin(), digits.end(), value);
  return error == std::errc{} && stop == digits.end();
}

/// What an error calls a number. Whole numbers beyond 64 bits count as floating point.
std::string describe_number(std::string_view number) {
  int64_t whole;
  uint64_t large;
  if (parse_whole(number, whole) || parse_whole(number, large)) return "integer `" + std::string(number) + "`";
  double value = 0;
  std::from_chars(number.begin(), number.end(), value);
  std::string text = "floating point `";
  write_number(text, value);
  return text + "`";
}

}  // namespace

void Reader::fail_at(const char* stop, std::string text) const {
  // In a second reading the cursor is back inside an object already passed, so errors name the end
  // of that object instead.
  if (held_) stop = held_;
  auto line = 1 + std::count(begin_, stop, '\n');
  const char* line_start = stop;
  while (line_start > begin_ && line_start[-1] != '\n') line_start--;
  // `stop` is exclusive. In `[1 x` the refused x has offset 3, refuse() passes 4, and the column
  // is 4.
  throw Error::internal(std::move(text) + " at line " + std::to_string(line) + " column " +
                        std::to_string(stop - line_start));
}

void Reader::invalid_type(std::string_view expected) {
  // found() moves past a word, string or number, but not a bracket, so the column tells where the
  // wrong value ends. A malformed value fails in there with its own error.
  std::string found = this->found();
  fail("invalid type: " + found + ", expected " + std::string(expected));
}

std::string Reader::found() {
  switch (peek()) {
    case '[':
      return "sequence";
    case '{':
      return "map";
    case 'n':
      word("null");
      return held_ ? "unit value" : "null";
    case 't':
      word("true");
      return "boolean `true`";
    case 'f':
      word("false");
      return "boolean `false`";
    case '"':
      return "string \"" + std::string(string()) + "\"";
    default:
      // Stray characters land here too: number() finds no digit and refuses with "expected value".
      return describe_number(number());
  }
}

void Reader::word(std::string_view word) {
  // Clipped to what is left, so `tru` at the end of the text compares unequal without a read past
  // `end_`. What follows the word is left to the next step.
  size_t length = std::min(word.size(), size_t(end_ - at_));
  if (std::string_view(at_, length) != word) refuse("expected ident");
  at_ += word.size();
}

void Reader::colon() {
  if (peek("EOF while parsing an object") != ':') refuse("expected `:`");
  at_++;
}

void Reader::finish() {
  skip_blanks();
  if (at_ < end_) refuse("trailing characters");
}

void Reader::open() {
  // `levels_` starts at 127, so the 128th bracket open at once fails. Each open() needs its
  // close() to give the level back.
  if (levels_ == 0) fail("recursion limit exceeded");
  levels_--;
  at_++;
}

// Leaves the closing bracket for the caller to consume. Behind the first item a comma must come,
// and a closing bracket right after it is refused, as in `[1,]`.
bool Reader::next(bool first, char closing) {
  bool object = closing == '}';
  char c = peek(object ? "EOF while parsing an object" : "EOF while parsing a list");
  if (c == closing) return false;
  if (!first) {
    if (c != ',') refuse(object ? "expected `,` or `}`" : "expected `,` or `]`");
    at_++;
    c = peek();
    if (c == closing) refuse("trailing comma");
  }
  if (object && c != '"') refuse("key must be a string");
  return true;
}

void Reader::pass(bool counted) {
  std::string open_brackets;  // a list in place of recursion: the text may nest deeper than our stack
  // True just behind an opening bracket, false after a finished value; next() needs it to know
  // whether a comma is due.
  bool first = true;
  do {
    if (!open_brackets.empty()) {
      bool object = open_brackets.back() == '{';
      if (!next(first, object ? '}' : ']')) {
        open_brackets.pop_back();
        at_++;
        if (counted) levels_++;
        // The container just closed is itself a finished value of the one around it. `continue`
        // goes to the loop's condition, so closing the outermost bracket ends the walk.
        first = false;
        continue;
      }
      if (object) string(), colon();
    }
    char c = peek();
    first = c == '[' || c == '{';
    if (first) {
      if (counted) {
        open();
      } else {
        at_++;
      }
      open_brackets += c;
    } else if (c == '"') {
      string();
    } else if (is_digit(c) || c == '-') {
      number();
    } else {
      // Called for its side effect: it consumes true, false or null and fails on anything else.
      // The text it returns is dropped.
      found();
    }
  } while (!open_brackets.empty());
}

// ---- strings ----

std::string_view Reader::read_string(std::string_view expected) {
  if (peek() != '"') invalid_type(expected);
  return string();
}

// Must stand at the quote, which the first step passes unchecked. A string of plain characters
// needs no copy; the first other byte hands over to unescape().
std::string_view Reader::string() {
  const char* start = ++at_;
  while (at_ < end_ && plain[uint8_t(*at_)]) at_++;
  if (at_ < end_ && *at_ == '"') return {start, size_t(at_++ - start)};
  return unescape(start);
}

std::string_view Reader::unescape(const char* start) {
  // Keeps the plain part that string() has already passed; the loop goes on from `at_`.
  unescaped_.assign(start, at_);
  while (true) {
    if (at_ == end_) fail("EOF while parsing a string");
    if (*at_ == '"') {
      at_++;
      return unescaped_;
    }
    if (*at_ == '\\') {
      at_++;
      escape();
      continue;
    }
    if (uint8_t(*at_) < 0x20) refuse("control character (\\u0000-\\u001F) found while parsing a string");
    size_t length = utf8_length({at_, end_});
    if (length == 0) refuse("invalid unicode code point");
    unescaped_.append(at_, length);
    at_ += length;
  }
}

void Reader::escape() {
  if (at_ == end_) fail("EOF while parsing a string");
  if (*at_ != 'u') {
    // Paired by position: `n` is at index 5 of the letters, the line feed at index 5 of the
    // meanings.
    static constexpr std::string_view letters = "\"\\/bfnrt", meanings = "\"\\/\b\f\n\r\t";
    size_t letter = letters.find(*at_);
    if (letter == letters.npos) refuse("invalid escape");
    unescaped_ += meanings[letter];
    at_++;
    return;
  }
  // Comparing the bits above the lowest ten covers a range of 1024 codes: 0xD800 to 0xDBFF is
  // high, 0xDC00 to 0xDFFF is low.
  auto is_high = [](unsigned code) { return code >> 10 == 0xD800 >> 10; };
  auto is_low = [](unsigned code) { return code >> 10 == 0xDC00 >> 10; };
  unsigned code = hex4();
  if (is_low(code)) fail("lone leading surrogate in hex escape");
  if (is_high(code)) {  // the second half of a character beyond U+FFFF must follow
    if (end_ - at_ < 2 || at_[0] != '\\' || at_[1] != 'u') refuse("unexpected end of hex escape");
    // Only the backslash; hex4() steps over the u itself.
    at_++;
    unsigned low = hex4();
    if (!is_low(low)) fail("lone leading surrogate in hex escape");
    code = 0x10000 + ((code & 0x3FF) << 10) + (low & 0x3FF);
  }
  append_character(unescaped_, code);
}

unsigned Reader::hex4() {
  at_++;  // the u
  unsigned code = 0;
  // The length is tested first to keep from_chars inside the text. It must stop exactly four
  // characters on, so `12g4` is refused.
  if (end_ - at_ < 4 || std::from_chars(at_, at_ + 4, code, 16).ptr != at_ + 4) refuse("invalid escape");
  at_ += 4;
  return code;
}

// ---- numbers and words ----

std::string_view Reader::number() {
  const char* start = at_;
  auto digits = [&] {
    const char* first = at_;
    while (at_ < end_ && is_digit(*at_)) at_++;
    return at_ - first;
  };
  // Reads a character without a test for the end, so callers peek() first.
  if (*at_ == '-') at_++;
  const char* first = at_;
  if (digits() == 0) {
    // Back to the start, so that `-x` is reported at the minus.
    at_ = start;
    refuse("expected value");
  }
  // `0` and `0.5` pass, `01` fails.
  if (*first == '0' && at_ - first > 1) fail("invalid number");
  if (at_ < end_ && *at_ == '.') {
    at_++;
    if (digits() == 0) refuse("invalid number");
  }
  if (at_ < end_ && (*at_ == 'e' || *at_ == 'E')) {
    at_++;
    if (at_ < end_ && (*at_ == '+' || *at_ == '-')) at_++;
    if (digits() == 0) refuse("invalid number");
  }
  return {start, size_t(at_ - start)};
}

bool Reader::read_bool() {
  char c = peek();
  if (c != 't' && c != 'f') invalid_type("a boolean");
  word(c == 't' ? "true" : "false");
  return c == 't';
}

void Reader::read_null(std::string_view expected) {
  if (!try_null()) invalid_type(expected);
}

// Decides by the first letter alone: `nul` fails in word() instead of returning false.
bool Reader::try_null() {
  if (peek() != 'n') return false;
  word("null");
  return true;
}

std::string_view Reader::number_for(char kind, int bits) {
  char c = peek();
  if (c != '-' && !is_digit(c)) invalid_type(kind + std::to_string(bits));
  return number();
}

void Reader::wrong_number(std::string_view number, char kind, int bits) const {
  std::string found = describe_number(number);
  // The first letter of the description tells the case: 300 for an i8 is an "integer" with an
  // invalid value, 1.5 is "floating point" and an invalid type.
  fail((found[0] == 'i' ? "invalid value: " : "invalid type: ") + found + ", expected " + kind + std::to_string(bits));
}

int64_t Reader::read_signed(int bits) {
  std::string_view digits = number_for('i', bits);
  int64_t value;
  int spare = 64 - bits;
  // Shifting up and back keeps only the low `bits` bits, with the sign extended. For 8 bits, 200
  // comes back as -56 and is rejected; -56 comes back unchanged.
  if (!parse_whole(digits, value) || value << spare >> spare != value) wrong_number(digits, 'i', bits);
  return value;
}

uint64_t Reader::read_unsigned(int bits) {
  std::string_view digits = number_for('u', bits);
  uint64_t value;
  int spare = 64 - bits;
  // Here zeros move in from above: for 8 bits, 300 comes back as 44.
  if (!parse_whole(digits, value) || value << spare >> spare != value) wrong_number(digits, 'u', bits);
  return value;
}

__int128 Reader::read_int128() {
  std::string_view digits = number_for('i', 128);
  __int128 value;
  if (parse_whole(digits, value)) return value;
  // Plain digits that didn't parse are too large for 128 bits; a fraction or exponent makes it a
  // wrong type instead.
  if (digits.find_first_of(".eE") == digits.npos) fail("number out of range");
  wrong_number(digits, 'i', 128);
}

template <class T>
void Reader::read_float(T& value) {
  std::string_view digits = number_for('f', sizeof(T) * 8);
  // number() has already checked the grammar, so what can fail is the range of T: 1e39 is too
  // large for a float but not for a double.
  if (std::from_chars(digits.begin(), digits.end(), value).ec != std::errc{}) fail("number out of range");
}

void Reader::read_number(float& value) { read_float(value); }
void Reader::read_number(double& value) { read_float(value); }

// ---- arrays and objects ----

Elements::Elements(Reader& reader, std::string_view expected) : reader_(reader), start_(nullptr) {
  if (reader.peek() != '[') reader.invalid_type(expected);
  reader.open();
  start_ = reader.at_;
}

// After false the bracket is consumed and the level given back, so it mustn't be called again.
bool Elements::next() {
  bool more = reader_.next(count_ == 0, ']');
  if (more) {
    count_++;
  } else {
    reader_.close();
  }
  return more;
}

void Elements::end() {
  Reader& in = reader_;
  if (in.peek("EOF while parsing a list") == ']') return in.close();
  // In a second reading the error gives the full length, so the walk restarts behind the bracket
  // and counts every element. With three elements where two were read, it says "invalid length 3,
  // expected 2 elements in sequence".
  if (in.held_) {
    size_t read = count_;
    in.at_ = start_;
    for (count_ = 0; next();) in.skip();
    in.fail("invalid length " + std::to_string(count_) + ", expected " + count_of_elements(read) + " in sequence");
  }
  if (*in.at_ == ',') {
    in.at_++;
    if (in.peek("trailing characters") == ']') in.refuse("trailing comma");
  }
  in.refuse("trailing characters");
}

Entries::Entries(Reader& reader, std::string_view expected) : reader_(reader) {
  if (reader.peek() != '{') reader.invalid_type(expected);
  reader.open();
}

bool Entries::next() {
  while (reader_.next(first_, '}')) {
    // Cleared before the tag is tested, since a dropped entry also makes a comma due before the
    // next one.
    first_ = false;
    key_ = reader_.string();
    // Passes over one "type" entry at most; a second one reaches the caller like any other key.
    if (!drop_tag_ || key_ != "type") return true;
    drop_tag_ = false;
    reader_.colon();
    reader_.skip();
  }
  reader_.close();
  return false;
}

std::string count_of_elements(size_t count) { return std::to_string(count) + (count == 1 ? " element" : " elements"); }

}  // namespace engine::wire
