#pragma once
// Descriptions of records. One line in a type lists its members; the JSON writer, both readers and the debug text run
// over the table that the line yields:
//
//   struct Limit {
//     std::optional<Expr> offset, limit;
//     std::optional<ExprList> targetlist;
//     WIRE(Limit, offset, limit, targetlist)
//   };

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "wire/for_each.hpp"
#include "wire/reader.hpp"

namespace engine::wire {

/// How values of type T are read, written and shown:
///
///     static void read(Reader& in, T& value);
///     static void write(std::string& out, const T& value);
///     static void debug(std::string& out, const T& value);
///
/// codec.hpp has the kinds of values; a type with a form of its own specialises this template.
template <class T>
struct Codec;

/// The same three operations for code that doesn't know the type. There is one table per type of member.
struct Kind {
  void (*read)(Reader&, void* value);
  void (*write)(std::string&, const void* value);
  void (*debug)(std::string&, const void* value);
  bool optional;  // its key may be absent
};

template <class T>
inline constexpr bool may_be_absent = requires {
  typename Codec<T>::optional;
};

template <class T>
inline constexpr Kind kind = {
    [](Reader& in, void* value) { Codec<T>::read(in, *static_cast<T*>(value)); },
    [](std::string& out, const void* value) { Codec<T>::write(out, *static_cast<const T*>(value)); },
    [](std::string& out, const void* value) { Codec<T>::debug(out, *static_cast<const T*>(value)); },
    may_be_absent<T>,
};

struct Member {
  std::string_view key;
  size_t offset = 0;
  const Kind* kind = nullptr;
};

struct Description {
  std::string_view name;
  std::span<const Member> members;  // in the order in which they are written

  /// An array can't be empty, so the list ends in one that isn't a member.
  template <size_t n>
  constexpr Description(std::string_view name, const Member (&list)[n]) : name(name), members(list, n - 1) {}
};

/// A name that C++ reserves gets a trailing underscore in its type, not in the text: `union_`.
constexpr std::string_view key_of(std::string_view member) {
  return member.ends_with('_') ? member.substr(0, member.size() - 1) : member;
}

/// A record whose members WIRE lists.
template <class T>
concept Record = requires {
  T::template wire_description<T>();
};

template <Record T>
const Description& describe() {
  return T::template wire_description<T>();
}

void read_record(Reader& in, const Description& description, void* record);
/// Reads the entries that are left into the members.
void read_members(Entries& entries, const Description& description, void* record);
void write_record(std::string& out, const Description& description, const void* record);
/// Writes `"key":value` for each member, with `separator` before the first one.
void write_members(std::string& out, const Description& description, const void* record, std::string_view separator);
/// Writes `Name { key: value, ... }`.
void debug_record(std::string& out, std::string_view name, const Description& description, const void* record);

template <Record T>
struct Codec<T> {
  static void read(Reader& in, T& value) { read_record(in, describe<T>(), &value); }
  static void write(std::string& out, const T& value) { write_record(out, describe<T>(), &value); }
  static void debug(std::string& out, const T& value) { debug_record(out, describe<T>().name, describe<T>(), &value); }
};

}  // namespace engine::wire

// The table of a type is constant data: name, place and kind of each member. Places come from offsetof, which the
// compiler supports for every type without virtual bases but warns about for those that aren't plain structs.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

/// Describes a type by its members, in the order in which they are written.
#define WIRE(Type, ...) WIRE_NAMED(Type, #Type, __VA_ARGS__)

/// The same for a type that has another name in the text. `wire_equal` compares two records member by member.
///
/// Both functions are templates so that a source that includes the type but never uses them compiles nothing for them.
/// `Self` is the type itself, or one that inherits the line together with the members.
#define WIRE_NAMED(Type, name, ...)                                                             \
  template <class Self = Type>                                                                  \
  static const ::engine::wire::Description& wire_description() {                                \
    static constexpr ::engine::wire::Member members[] = {FOR_EACH(WIRE_MEMBER, __VA_ARGS__){}}; \
    static constexpr ::engine::wire::Description description{name, members};                    \
    return description;                                                                         \
  }                                                                                             \
  template <class Self = Type>                                                                  \
  static bool wire_equal([[maybe_unused]] const Self& a, [[maybe_unused]] const Self& b) {      \
    return FOR_EACH(WIRE_EQUAL, __VA_ARGS__) true;                                              \
  }
#define WIRE_MEMBER(member) \
  {::engine::wire::key_of(#member), offsetof(Self, member), &::engine::wire::kind<decltype(Self::member)>},
#define WIRE_EQUAL(member) a.member == b.member&&

/// Describes a type that is written as the bare value of its one member: `struct Date { int32_t days; ... }`.
#define WIRE_BARE(Type, member)        \
  auto& wire_bare() { return member; } \
  const auto& wire_bare() const { return member; }
