#include "plan/hashjoin/join_keys.hpp"

#include "clones.hpp"
#include "column/short_bytes.hpp"
#include "plan/evaluate.hpp"
#include "scalar/variable.hpp"

namespace engine {

Column join_keys(const PlanExecuteContext& ctx, const ExprList& parts, const Collations& collations,
                 const DataBlock& block) {
  return encode_keys(evaluate(parts, scalar_state(ctx, SlotColumns{block})), collations, NullInKey::IsNoKey);
}

ChunkTypes chunk_types(const ExprList& parts, ColumnTypes data) {
  std::vector<Column> no_rows;
  for (const Expr& part : parts) no_rows.emplace_back(part->typ());
  ChunkTypes types{encode_keys(no_rows, {}, NullInKey::IsNoKey).atttype, std::move(data)};
  // Only a single part gives keys of fixed width, and they are its values.
  auto* variable = dynamic_cast<const Variable*>(parts[0].get());
  if (!variable || width_of(types.key) == 0) return types;
  size_t column = variable->attrno - 1;
  if (column < types.data->size() && (*types.data)[column] == types.key) types.key_column = column;
  return types;
}

/// The low half of a product depends on the low halves of its factors alone.
static uint32_t fnv_step(uint32_t hash, uint8_t byte) {
  constexpr uint64_t fnv_prime = 0x100000001b3;
  return (hash ^ byte) * uint32_t(fnv_prime);
}

static void hash_keys(ByteRows keys, uint32_t* hashes) {
  for (size_t i = 0; i < keys.size(); i++) {
    uint32_t hash = 0;
    for (char byte : keys[i]) hash = fnv_step(hash, byte);
    hashes[i] = hash;
  }
}

/// The bytes are shifted out of words, so that the compiler gives each key a lane of a vector.
template <size_t Width>
ALSO_FOR("avx2")
static void hash_keys(FixedKeys<Width> keys, uint32_t* __restrict hashes) {
  using Word = std::conditional_t<Width == 2, uint16_t, uint32_t>;
  for (size_t i = 0; i < keys.size(); i++) {
    uint32_t hash = 0;
    for (size_t at = 0; at < Width; at += sizeof(Word)) {
      Word word = load_word<Word>(keys[i].data() + at);
      for (size_t byte = 0; byte < sizeof word; byte++) hash = fnv_step(hash, word >> 8 * byte);
    }
    hashes[i] = hash;
  }
}

std::vector<uint32_t> routing_hashes(const Column& keys) {
  std::vector<uint32_t> hashes(keys.len());
  visit_keys(keys, [&](auto rows) { hash_keys(rows, hashes.data()); });
  return hashes;
}

}  // namespace engine
