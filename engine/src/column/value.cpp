/*
 * Converts single values between their borrowing and their owning form, widens numbers, and turns
 * values into debug text and to and from their wire form. Both conversions go through one
 * template, in which only text changes its C++ type. The names on the wire are derived from one
 * table of types, and the position of a name in it leads back to the type when a value is read.
 */
#include "column/value.hpp"

#include "error.hpp"
#include "wire/wire.hpp"

namespace engine {

// Building a string from a view copies the bytes and must be spelled out, as C++ doesn't do it
// implicitly. The way back makes a view of the string in `value`. Other payloads are copied as
// they are, and the type always stays the same.
template <class To, class From>
static To convert(const From& value) {
  return std::visit(
      [&]<class T>(const T& payload) -> To {
        if constexpr (std::is_same_v<To, MatValue> && std::is_same_v<T, std::string_view>)
          return {value.type, std::string(payload)};
        else if constexpr (std::is_same_v<T, std::string>)
          return {value.type, std::string_view(payload)};
        else
          return {value.type, payload};
      },
      value.payload);
}

MatValue materialize(const Value& value) { return convert<MatValue>(value); }
// A text payload points into the string of the argument, so the result may be used only as long as
// that value lives and isn't changed.
Value lend(const MatValue& value) { return convert<Value>(value); }

std::optional<MatValue> materialize(const std::optional<Value>& value) {
  return value ? std::optional(materialize(*value)) : std::nullopt;
}
std::optional<Value> lend(const std::optional<MatValue>& value) {
  return value ? std::optional(lend(*value)) : std::nullopt;
}

/// Peers know the types of values in this order, and the date under this name.
static constexpr ColumnType wire_order[] = {
    ColumnType::BOOL,      ColumnType::INT2,        ColumnType::INT4,    ColumnType::INT8, ColumnType::FLOAT4,
    ColumnType::FLOAT8,    ColumnType::DECIMAL,     ColumnType::BINARY,  ColumnType::DATE, ColumnType::TIME,
    ColumnType::TIMESTAMP, ColumnType::TIMESTAMPTZ, ColumnType::INTERVAL};
static std::string_view wire_name(ColumnType type) { return type == ColumnType::DATE ? "DATA" : name_of(type); }

static std::string named(std::string_view name, const Value& value) {
  std::string text = std::string(name) + "(";
  std::visit(
      [&]<class T>(const T& payload) {
        // Going through Bytes prints text as a list of numbers, so it may hold bytes that aren't
        // readable characters.
        if constexpr (std::is_same_v<T, std::string_view>)
          wire::Codec<wire::Bytes>::debug(text, wire::Bytes(payload.begin(), payload.end()));
        else
          wire::Codec<T>::debug(text, payload);
      },
      value.payload);
  return text + ")";
}

// Asks for the type and not for the payload's C++ type, since other column types may be stored as
// the same integers and must give none.
std::optional<int64_t> as_integer(const Value& value) {
  if (value.type == ColumnType::INT2) return std::get<int16_t>(value.payload);
  if (value.type == ColumnType::INT4) return std::get<int32_t>(value.payload);
  if (value.type == ColumnType::INT8) return std::get<int64_t>(value.payload);
  return std::nullopt;
}

std::optional<double> as_float(const Value& value) {
  // Widening keeps the exact value of the float, not its short decimal form: 0.1f becomes about
  // 0.10000000149, which doesn't equal the double 0.1.
  if (value.type == ColumnType::FLOAT4) return std::get<float>(value.payload);
  if (value.type == ColumnType::FLOAT8) return std::get<double>(value.payload);
  return std::nullopt;
}

std::string debug_text(const Value& value) { return named(name_of(value.type), value); }
std::string debug_text(const MatValue& value) { return named(wire_name(value.type), lend(value)); }

void unexpected_value(const Value& value, ColumnType needed) {
  // The wording depends on the type that was needed, not on the one that came. An INT4 of 42 where
  // BINARY is needed gives "Got unexpected value:INT4(42)", without a space after the colon.
  bool bytes = kind_of(needed) == Kind::Bytes;
  // Known to users under this module's name.
  throw Fault((bytes ? "Got unexpected value:" : "unexpected value type: ") + debug_text(value),
              {"engine/src/scalar/value", 0, 0});
}

}  // namespace engine

namespace engine::wire {

void Codec<MatValue>::read(Reader& in, MatValue& value) {
  // Built once and in the order of the table, so that a position among the names is also one in
  // wire_order. It is never deleted, so it can still be used while the process exits.
  static const auto& names = *new auto([] {
    std::vector<std::string_view> names;
    for (ColumnType type : wire_order) names.push_back(wire_name(type));
    return names;
  }());
  VariantObject object(in, {"MatValue", names}, "newtype variant");
  value.type = wire_order[object.position()];
  // The type just read decides which payload follows. Bytes are copied into a string that the
  // value owns; for the other kinds emplace first selects the variant's alternative, and the codec
  // then fills it in place.
  visit(kind_of(value.type), [&]<class T>() {
    if constexpr (std::is_same_v<T, std::string_view>) {
      Bytes bytes;
      Codec<Bytes>::read(in, bytes);
      value.payload = std::string(bytes.begin(), bytes.end());
    } else {
      Codec<T>::read(in, value.payload.template emplace<T>());
    }
  });
  object.end();
}

// The name comes from the type, but the form of the payload from what the variant holds. Reading
// goes by the name alone, so the two must fit together for a value to come back the same.
void Codec<MatValue>::write(std::string& out, const MatValue& value) {
  ((out += "{\"") += wire_name(value.type)) += "\":";
  std::visit(
      [&]<class T>(const T& payload) {
        if constexpr (std::is_same_v<T, std::string>)
          Codec<Bytes>::write(out, Bytes(payload.begin(), payload.end()));
        else
          Codec<T>::write(out, payload);
      },
      value.payload);
  out += '}';
}

}  // namespace engine::wire
