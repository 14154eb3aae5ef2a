/*
 * Looks collations up by name, making their weights on first use, and passes comparison and key
 * calls straight on to the handler table of the record. Those calls make no weights themselves, so
 * a record has to come from the lookup.
 */
#include "collation/ctype_lib.hpp"

#include <atomic>
#include <mutex>

#include "collation/handlers.hpp"
#include "collation/records.hpp"

namespace collation {

const CHARSET_INFO* get_collation_by_name(std::string_view name) {
  CHARSET_INFO* record = find_record(name.substr(0, name.find('\0')));
  if (!record || !record->collation_handlers->init) return record;
  std::atomic_ref weights(record->uca_info);
  // Pairs with the release store below: whoever sees the pointer also sees the finished weights.
  if (!weights.load(std::memory_order_acquire)) {
    static constinit std::mutex one_at_a_time;
    std::lock_guard lock(one_at_a_time);
    // Another thread may have made them during the wait. If `init` throws, the pointer stays null
    // and the next lookup tries again.
    if (!weights.load(std::memory_order_relaxed)) {
      weights.store(record->collation_handlers->init(*record), std::memory_order_release);
    }
  }
  return record;
}

int my_strnncoll(const CHARSET_INFO* collation, std::string_view a, std::string_view b) {
  return collation->collation_handlers->strnncollsp(*collation, a, b);
}

size_t my_strnxfrm(const CHARSET_INFO* collation, uint8_t* key, size_t capacity, uint32_t num_codepoints,
                   std::string_view text, uint32_t flags) {
  return collation->collation_handlers->strnxfrm(*collation, key, capacity, num_codepoints, text, flags);
}

size_t my_strnxfrmlen(const CHARSET_INFO* collation, size_t length) {
  return collation->collation_handlers->strnxfrmlen(*collation, length);
}

void append_equality_key(const CHARSET_INFO* collation, std::string_view text, std::string& key) {
  collation->collation_handlers->append_equality_key(*collation, text, key);
}

}  // namespace collation
