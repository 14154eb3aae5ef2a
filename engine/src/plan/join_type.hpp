#pragma once

#include "wire/wire.hpp"

namespace engine {

/// Which rows a join gives: the pairs that match; those and the outer rows without a match, extended by nulls; the
/// outer rows with a match; the outer rows without one.
///
/// It travels as its number. Any number can be read: a node finds out when it runs.
enum class JoinType : uint64_t { Inner, Left, Semi, Anti };

/// Whether the result has the inner side's columns too.
constexpr bool has_inner_columns(JoinType type) { return type == JoinType::Inner || type == JoinType::Left; }
/// Whether outer rows without a match come out.
constexpr bool keeps_unmatched(JoinType type) { return type == JoinType::Left || type == JoinType::Anti; }

}  // namespace engine

template <>
struct engine::wire::Codec<engine::JoinType> {
  static void read(Reader& in, JoinType& type) { type = JoinType(in.read_unsigned(64)); }
  static void write(std::string& out, JoinType type) { write_number(out, uint64_t(type)); }
  static void debug(std::string& out, JoinType type) { write(out, type); }
};
