#pragma once
// Enumerations travel as names, and variants as an object with the name of what they hold: `{"INT4":42}`.
// One line behind the type lists the names by position:
//
//   enum class VarKind { Inner, Outer, Direct };
//   WIRE_NAMES(VarKind, "InnerVar", "OuterVar", "DirectVar")

#include <type_traits>
#include <utility>
#include <variant>

#include "wire/record.hpp"

namespace engine::wire {

struct Names {
  std::string_view type;
  std::span<const std::string_view> names;

  std::string_view operator[](size_t position) const { return names[position]; }
};

template <class T>
concept Named = requires(const T* type) {
  wire_names(type);
};

template <Named T>
const Names& names_of() {
  return wire_names(static_cast<const T*>(nullptr));
}

/// Fails with the names that would have been right.
[[noreturn]] void unknown_variant(Reader& in, std::string_view found, std::span<const std::string_view> names);
size_t read_name(Reader& in, const Names& names);

/// The object `{"NAME":value}` around the value of a variant.
class VariantObject {
 public:
  /// `content` says what is missing where a name stands alone.
  VariantObject(Reader& in, const Names& names, std::string_view content);
  size_t position() const { return position_; }
  void end();

 private:
  Entries entries_;
  size_t position_;
};

template <Named T>
requires std::is_enum_v<T>
struct Codec<T> {
  static void read(Reader& in, T& value) { value = T(read_name(in, names_of<T>())); }
  static void write(std::string& out, T value) { ((out += '"') += names_of<T>()[size_t(value)]) += '"'; }
  static void debug(std::string& out, T value) { out += names_of<T>()[size_t(value)]; }
};

template <class... A>
void read_alternative(Reader& in, size_t position, std::variant<A...>& value) {
  [&]<size_t... I>(std::index_sequence<I...>) {
    (void)((I == position && (Codec<A>::read(in, value.template emplace<I>()), true)) || ...);
  }
  (std::index_sequence_for<A...>());
}

/// What belongs to the name of a variant.
template <class First, class... A>
std::string_view variant_content(const std::variant<First, A...>*) {
  if constexpr (Record<First>) {
    if (describe<First>().name.starts_with("variant ")) return "struct variant";
  }
  return "newtype variant";
}

/// A type derived from std::variant. (A mere alias has no namespace of its own in which its names would be found.)
template <Named T>
requires std::is_class_v<T>
struct Codec<T> {
  static void read(Reader& in, T& value) {
    VariantObject object(in, names_of<T>(), variant_content(&value));
    read_alternative(in, object.position(), value);
    object.end();
  }
  static void write(std::string& out, const T& value) {
    ((out += "{\"") += names_of<T>()[value.index()]) += "\":";
    std::visit([&]<class A>(const A& held) { Codec<A>::write(out, held); }, value);
    out += '}';
  }
  static void debug(std::string& out, const T& value) {
    (out += names_of<T>()[value.index()]) += '(';
    std::visit([&]<class A>(const A& held) { Codec<A>::debug(out, held); }, value);
    out += ')';
  }
};

}  // namespace engine::wire

/// Stands in the type's own namespace, right behind it.
#define WIRE_NAMES(Type, ...)                                   \
  inline const ::engine::wire::Names& wire_names(const Type*) { \
    static constexpr std::string_view names[] = {__VA_ARGS__};  \
    static constexpr ::engine::wire::Names table{#Type, names}; \
    return table;                                               \
  }
