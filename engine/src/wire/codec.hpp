/*
 * Turns C++ values into JSON-like text and back, and into a separate debug text, with one
 * specialisation of `Codec` for each kind of type. Containers, optionals, shared pointers and
 * pairs handle only their own brackets, separators or null and pass each element to the codec of
 * its type, so nested types are resolved at compile time. Reading moves a single `Reader` forward
 * through the text, so the calls must follow the order of the text. Writing and debugging append
 * to the caller's string and leave what it already holds.
 */
#pragma once
// The kinds of values that a member can have, each chosen by the member's C++ type.

#include <concepts>
#include <memory>
#include <optional>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "wire/record.hpp"
#include "wire/text.hpp"

namespace engine::wire {

/// Bytes travel as an array of numbers, never as a string.
using Bytes = std::vector<uint8_t>;
using IdSet = std::set<uint32_t>;

/// A member that holds no data but is written all the same, as null. In debug text it shows what its record is made
/// for.
struct Marker {
  // Only a view: the text it points to must outlive the marker. Reading leaves it as it was, since
  // null carries no name.
  std::string_view of;
};

/// A member that lives only while a plan runs. A record that has one can be neither written nor read.
template <class T>
struct Runtime {
  // Value-initialised, so a plain number or pointer starts as zero or null.
  T value{};

  T& operator*() { return value; }
  const T& operator*() const { return value; }
  T* operator->() { return &value; }
  const T* operator->() const { return &value; }
};

template <>
struct Codec<bool> {
  static void read(Reader& in, bool& value) { value = in.read_bool(); }
  static void write(std::string& out, bool value) { out += value ? "true" : "false"; }
  static void debug(std::string& out, bool value) { write(out, value); }
};

// bool is an integral type too, but its full specialisation above takes precedence over this one,
// which keeps it written as a word and not as 0 or 1.
template <std::integral T>
struct Codec<T> {
  using Widest = std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>;

  static void read(Reader& in, T& value) {
    if constexpr (std::is_signed_v<T>) {
      // The reader is told the width in bits, 8 for an int8_t, and the cast relies on the result
      // keeping to it.
      value = T(in.read_signed(sizeof(T) * 8));
    } else {
      value = T(in.read_unsigned(sizeof(T) * 8));
    }
  }
  // Widening first means that a uint8_t of 65 is passed on as a 64-bit number and not as a
  // character type.
  static void write(std::string& out, T value) { write_number(out, Widest(value)); }
  static void debug(std::string& out, T value) { write_number(out, Widest(value)); }
};

template <>
struct Codec<__int128> {
  static void read(Reader& in, __int128& value) { value = in.read_int128(); }
  static void write(std::string& out, __int128 value) { write_number(out, value); }
  static void debug(std::string& out, __int128 value) { write_number(out, value); }
};

template <std::floating_point T>
struct Codec<T> {
  static void read(Reader& in, T& value) { in.read_number(value); }
  static void write(std::string& out, T value) { write_number(out, value); }
  static void debug(std::string& out, T value) { debug_number(out, value); }
};

template <>
struct Codec<std::string> {
  static void read(Reader& in, std::string& value) { value = in.read_string(); }
  static void write(std::string& out, const std::string& value) { write_string(out, value); }
  static void debug(std::string& out, const std::string& value) { debug_string(out, value); }
};

template <>
struct Codec<Marker> {
  static void read(Reader& in, Marker&) { in.read_null("unit"); }
  static void write(std::string& out, Marker) { out += "null"; }
  static void debug(std::string& out, Marker value) { out += value.of; }
};

[[noreturn]] void refuse_to_write();

template <class T>
struct Codec<Runtime<T>> {
  // Fails whatever the text holds, null included, without reading a value.
  static void read(Reader& in, Runtime<T>&) { in.fail("This is a dummy deserializer"); }
  // This throws, so anything appended to the string before it stays there.
  static void write(std::string&, const Runtime<T>&) { refuse_to_write(); }
  static void debug(std::string& out, const Runtime<T>&) { out += "_"; }
};

template <class T>
struct Codec<std::optional<T>> {
  using optional = void;

  static void read(Reader& in, std::optional<T>& value) {
    // Null is taken by the outermost optional. An optional that holds an empty optional is also
    // written as null, and so reads back as empty on the outside.
    if (in.try_null()) {
      value.reset();
    } else {
      // The value is built in place before it is read, so T needs a default constructor.
      Codec<T>::read(in, value.emplace());
    }
  }
  static void write(std::string& out, const std::optional<T>& value) {
    if (value) {
      Codec<T>::write(out, *value);
    } else {
      out += "null";
    }
  }
  static void debug(std::string& out, const std::optional<T>& value) {
    if (!value) {
      out += "None";
      return;
    }
    out += "Some(";
    Codec<T>::debug(out, *value);
    out += ')';
  }
};

/// Sharing ends at the text: every holder writes the whole value, and every value read gets a holder of its own.
template <class T>
struct Codec<std::shared_ptr<T>> {
  using Value = std::remove_const_t<T>;

  // The value is filled through a non-const type, which lets a pointer to const be read as well.
  // The holder is replaced, not written through, so others that share its old value don't see a
  // change.
  static void read(Reader& in, std::shared_ptr<T>& holder) {
    auto value = std::make_shared<Value>();
    Codec<Value>::read(in, *value);
    holder = std::move(value);
  }
  // The pointer is followed unchecked: a holder must not be empty when it is written or put into
  // debug text.
  static void write(std::string& out, const std::shared_ptr<T>& holder) { Codec<Value>::write(out, *holder); }
  static void debug(std::string& out, const std::shared_ptr<T>& holder) { Codec<Value>::debug(out, *holder); }
};

/// Calls `each` for every element, with commas between the calls.
template <class List, class Each>
void write_list(std::string& out, const List& list, char open, std::string_view comma, char close, Each each) {
  out += open;
  bool first = true;
  for (const auto& element : list) {
    if (!first) out += comma;
    first = false;
    each(element);
  }
  out += close;
}

template <class T>
struct Codec<std::vector<T>> {
  static void read(Reader& in, std::vector<T>& list) {
    // Replaces the old contents instead of adding to them.
    list.clear();
    Elements elements(in, "a sequence");
    while (elements.next()) Codec<T>::read(in, list.emplace_back());
  }
  static void write(std::string& out, const std::vector<T>& list) {
    write_list(out, list, '[', ",", ']', [&](const T& element) { Codec<T>::write(out, element); });
  }
  static void debug(std::string& out, const std::vector<T>& list) {
    write_list(out, list, '[', ", ", ']', [&](const T& element) { Codec<T>::debug(out, element); });
  }
};

/// A repeated element is kept once.
template <class T>
struct Codec<std::set<T>> {
  static void read(Reader& in, std::set<T>& set) {
    set.clear();
    Elements elements(in, "a sequence");
    while (elements.next()) {
      // Elements of a set can't be changed in place, so each is read into a local first and then
      // moved in.
      T element{};
      Codec<T>::read(in, element);
      set.insert(std::move(element));
    }
  }
  // A set iterates in ascending order, so the order of the input is lost: [3,1,3] is read and then
  // written as [1,3].
  static void write(std::string& out, const std::set<T>& set) {
    write_list(out, set, '[', ",", ']', [&](const T& element) { Codec<T>::write(out, element); });
  }
  static void debug(std::string& out, const std::set<T>& set) {
    write_list(out, set, '{', ", ", '}', [&](const T& element) { Codec<T>::debug(out, element); });
  }
};

/// The number that a key spells.
uint64_t key_number(Reader& in, std::string_view key, int bits);

/// An object whose keys are numbers. A later equal key replaces the earlier one.
template <std::unsigned_integral K, class V>
struct Codec<std::unordered_map<K, V>> {
  using Map = std::unordered_map<K, V>;

  static void read(Reader& in, Map& map) {
    map.clear();
    Entries entries(in, "a map");
    while (entries.next()) {
      // The range is checked before the cast, so for a 32-bit key "4294967296" is refused and
      // doesn't wrap to 0. Leading zeros are accepted, which makes "01" and "1" the same key.
      K key = K(key_number(in, entries.key(), sizeof(K) * 8));
      // The key is converted before the reader moves past the colon, and the value can be read
      // only after it.
      in.colon();
      V value{};
      Codec<V>::read(in, value);
      map.insert_or_assign(key, std::move(value));
    }
  }
  // Keys are quoted because JSON allows only strings there. The entries follow the map's iteration
  // order, which is unspecified, so equal maps may give different text.
  static void write(std::string& out, const Map& map) {
    write_list(out, map, '{', ",", '}', [&](const auto& entry) {
      out += '"';
      write_number(out, uint64_t(entry.first));
      out += "\":";
      Codec<V>::write(out, entry.second);
    });
  }
  static void debug(std::string& out, const Map& map) {
    write_list(out, map, '{', ", ", '}', [&](const auto& entry) {
      write_number(out, uint64_t(entry.first));
      out += ": ";
      Codec<V>::debug(out, entry.second);
    });
  }
};

/// The step to an element of a pair, which must have both.
void next_of_pair(Reader& in, Elements& elements);

template <class A, class B>
struct Codec<std::pair<A, B>> {
  static void read(Reader& in, std::pair<A, B>& pair) {
    Elements elements(in, "a tuple of size 2");
    next_of_pair(in, elements);
    Codec<A>::read(in, pair.first);
    next_of_pair(in, elements);
    Codec<B>::read(in, pair.second);
    // The loops over lists run until `next` returns false, but here it is called just twice, so
    // the end of the array needs a step of its own.
    elements.end();
  }
  static void write(std::string& out, const std::pair<A, B>& pair) {
    out += '[';
    Codec<A>::write(out, pair.first);
    out += ',';
    Codec<B>::write(out, pair.second);
    out += ']';
  }
  static void debug(std::string& out, const std::pair<A, B>& pair) {
    out += '(';
    Codec<A>::debug(out, pair.first);
    out += ", ";
    Codec<B>::debug(out, pair.second);
    out += ')';
  }
};

/// A type that WIRE_BARE describes.
template <class T>
requires requires(T value) { value.wire_bare(); }
struct Codec<T> {
  using Value = std::remove_cvref_t<decltype(std::declval<T&>().wire_bare())>;

  // The value is read straight into what `wire_bare` returns, so for a mutable object that must
  // refer to the member itself. The text is that of the inner value alone, with nothing around it.
  static void read(Reader& in, T& value) { Codec<Value>::read(in, value.wire_bare()); }
  // Called on a const object, so `wire_bare` must be usable on one too.
  static void write(std::string& out, const T& value) { Codec<Value>::write(out, value.wire_bare()); }
  static void debug(std::string& out, const T& value) { Codec<Value>::debug(out, value.wire_bare()); }
};

}  // namespace engine::wire
