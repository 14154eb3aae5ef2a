#pragma once
// The reading side of JSON: a cursor over a text, and the walks over its arrays and objects.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace engine::wire {

/// A cursor over a JSON text. Whatever it refuses ends in an `Error` whose detail tells the line and column where
/// reading stopped. A column counts the bytes of its line up to there.
class Reader {
 public:
  explicit Reader(std::string_view text) : begin_(text.data()), at_(begin_), end_(begin_ + text.size()) {}

  /// The next character that isn't blank, not consumed.
  char peek(const char* at_end = "EOF while parsing a value") {
    skip_blanks();
    if (at_ == end_) fail(at_end);
    return *at_;
  }

  // Values. Each reads one, or fails with an "invalid type" that names what was expected.
  /// The string lives until the next one is read.
  std::string_view read_string(std::string_view expected = "a string");
  bool read_bool();
  int64_t read_signed(int bits);
  uint64_t read_unsigned(int bits);
  __int128 read_int128();
  void read_number(float& value);
  void read_number(double& value);
  void read_null(std::string_view expected);
  /// Consumes a null if there is one.
  bool try_null();

  void colon();
  /// Passes over a value that nobody reads. It may nest without limit.
  void skip() { pass(false); }
  /// After the outermost value only blanks may follow.
  void finish();

  /// Fails because of what was read so far.
  [[noreturn]] void fail(std::string text) const { fail_at(at_, std::move(text)); }
  /// Fails because of the next character.
  [[noreturn]] void refuse(std::string text) const { fail_at(at_ < end_ ? at_ + 1 : end_, std::move(text)); }
  /// Fails with what stands here in place of what was expected.
  [[noreturn]] void invalid_type(std::string_view expected);

 private:
  friend class Elements;
  friend class Entries;
  friend class TaggedObject;

  void skip_blanks() {
    while (at_ != end_ && (*at_ == ' ' || *at_ == '\n' || *at_ == '\r' || *at_ == '\t')) at_++;
  }
  [[noreturn]] void fail_at(const char* stop, std::string text) const;
  void open();                                       // consumes a bracket: one level deeper
  void close() { at_++, levels_++; }                 // consumes its counterpart
  bool next(bool first, char closing);               // steps to the next element or entry, or to the closing bracket
  void pass(bool counted);                           // over a value, which counts its levels if it is read later
  void word(std::string_view word);                  // true, false, null
  std::string_view number();                         // by the grammar of JSON numbers
  std::string_view string();                         // at its opening quote
  std::string_view unescape(const char* start);      // the same for one that holds more than plain ASCII
  void escape();                                     // behind a backslash
  unsigned hex4();                                   // four digits of an escape
  std::string found();                               // what stands here, for an error; brackets are not consumed
  std::string_view number_for(char kind, int bits);  // the kind is i, u or f
  [[noreturn]] void wrong_number(std::string_view number, char kind, int bits) const;
  template <class T>
  void read_float(T& value);

  const char *begin_, *at_, *end_;
  int levels_ = 127;            // arrays and objects that may still be opened inside one another
  const char* held_ = nullptr;  // the end of the object that is being read a second time (see TaggedObject)
  std::string unescaped_;
};

/// The elements of the array at the reader's place:
///   Elements elements(reader, "a sequence");
///   while (elements.next()) ... read one ...
class Elements {
 public:
  Elements(Reader& reader, std::string_view expected);
  /// Steps to the next element, or out of the array.
  bool next();
  /// Steps out of an array that must have no further element.
  void end();
  /// How many elements were stepped to.
  size_t count() const { return count_; }

 private:
  Reader& reader_;
  const char* start_;
  size_t count_ = 0;
};

/// The entries of the object at the reader's place. Behind a key stand the colon and the value, which the caller reads.
class Entries {
 public:
  Entries(Reader& reader, std::string_view expected);
  /// Steps to the next entry, or out of the object.
  bool next();
  /// Lives until the next string is read.
  std::string_view key() const { return key_; }
  Reader& reader() const { return reader_; }

 private:
  friend class TaggedObject;
  Reader& reader_;
  std::string_view key_;
  bool first_ = true;
  bool drop_tag_ = false;  // the first entry "type" was read before
};

/// "1 element", "2 elements"
std::string count_of_elements(size_t count);

}  // namespace engine::wire
