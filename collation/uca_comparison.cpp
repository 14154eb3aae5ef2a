#include <algorithm>
#include <optional>

#include "collation/common_start.hpp"
#include "collation/uca.hpp"
#include "collation/weight_scanner.hpp"

namespace collation {
namespace {

const uint8_t* bytes_of(std::string_view text) { return reinterpret_cast<const uint8_t*>(text.data()); }

/// The order of two texts if ASCII characters decide it, as they do for most that are compared.
inline std::optional<int> compare_ascii(const CHARSET_INFO& collation, std::string_view a, std::string_view b) {
  const MY_UCA_INFO& info = *collation.uca_info;
  if (!info.simple_ascii) return std::nullopt;
  size_t size = std::min(a.size(), b.size()), same = equal_letters(bytes_of(a), bytes_of(b), size);
  if (same < size) {
    int x = info.single_primary[uint8_t(a[same])], y = info.single_primary[uint8_t(b[same])];
    return x && y && x != y ? std::optional(x - y) : std::nullopt;
  }
  if (a.size() != b.size()) return std::nullopt;
  if (collation.compare_levels < 3) return 0;
  same = equal_bytes(bytes_of(a), bytes_of(b), size);
  if (same == size) return 0;
  auto tertiary = [&](char c) {
    return info.tertiary_weights[c >= 'A' && c <= 'Z' ? capital_tertiary : usual_tertiary];
  };
  return tertiary(a[same]) - tertiary(b[same]);
}

/// How much of two texts' common start, `size` bytes, weighs the same on every level: up to characters that stand for
/// themselves in both.
size_t common_characters(const MY_UCA_INFO& info, std::string_view a, std::string_view b, size_t size) {
  size = well_formed_length(bytes_of(a), size);
  while (info.has_sequences && size > 0 &&
         (continues_sequence(info, a.substr(size)) || continues_sequence(info, b.substr(size)))) {
    do size--;
    while ((a[size] & 0xC0) == 0x80);
  }
  return size;
}

/// Two texts, compared level by level.
class Comparison {
 public:
  Comparison(const MY_UCA_INFO& info, std::string_view a, std::string_view b) : info_(info), a_(info, a), b_(info, b) {}

  /// The weights where the texts differ on a level; equal ones when both are at its end.
  template <Level level>
  std::pair<int, int> first_difference() {
    while (true) {
      if (a_.between_characters() && b_.between_characters()) skip_common_bytes();
      int x = a_.next<level>(), y = b_.next<level>();
      if (x != y || x == WeightScanner::end_of_level) return {x, y};
    }
  }

  template <Level level>
  int compare_next_level() {
    a_.next_level();
    b_.next_level();
    not_skipped_until_ = nullptr;
    auto [x, y] = first_difference<level>();
    return x - y;
  }

  WeightScanner& a() { return a_; }
  WeightScanner& b() { return b_; }

 private:
  void skip_common_bytes() {
    std::string_view a = a_.rest(), b = b_.rest();
    if (a.data() < not_skipped_until_ || a.empty() || b.empty() || a[0] != b[0]) return;
    if (info_.has_contexts && continues_sequence(info_, a)) return;  // what stands before may differ
    size_t same = equal_bytes(bytes_of(a), bytes_of(b), std::min(a.size(), b.size()));
    not_skipped_until_ = a.data() + same;
    if (same < 8) return;
    bool is_all = same == a.size() && same == b.size();
    if (!is_all || a_.starts_behind_end() || b_.starts_behind_end()) same = common_characters(info_, a, b, same);
    a_.skip(same);
    b_.skip(same);
  }

  const MY_UCA_INFO& info_;
  WeightScanner a_, b_;
  const char* not_skipped_until_ = nullptr;  // in `a`: another look at these bytes would find the same again
};

int compare_levels(const CHARSET_INFO& collation, std::string_view a, std::string_view b) {
  if (a == b) return 0;
  const MY_UCA_INFO& info = *collation.uca_info;
  Comparison texts(info, a, b);
  auto [x, y] = texts.first_difference<Primary>();
  int order = x - y;
  if (!order && collation.compare_levels > 1) order = texts.compare_next_level<Secondary>();
  if (!order && collation.compare_levels > 2) order = texts.compare_next_level<Tertiary>();
  if (!order && collation.compare_levels > 3) {
    bool a_has_kana = has_kana(info, a), b_has_kana = has_kana(info, b);
    order = a_has_kana && b_has_kana ? texts.compare_next_level<Kana>() : a_has_kana - b_has_kana;
  }
  return order;
}

/// Under the older collations, a text that ended goes on with spaces.
int compare_with_padding(const CHARSET_INFO& collation, std::string_view a, std::string_view b) {
  const MY_UCA_INFO& info = *collation.uca_info;
  Comparison texts(info, a, b);
  auto [x, y] = texts.first_difference<Primary>();
  int space = info.single_primary[' '];
  auto rest_against_spaces = [&](WeightScanner& text, int weight) {
    while (weight == space) weight = text.next<Primary>();
    return weight == WeightScanner::end_of_level ? 0 : weight - space;
  };
  if (x == y) return 0;
  if (y == WeightScanner::end_of_level) return rest_against_spaces(texts.a(), x);
  if (x == WeightScanner::end_of_level) return -rest_against_spaces(texts.b(), y);
  return x - y;
}

}  // namespace

int my_strnncollsp_uca_900(const CHARSET_INFO& collation, std::string_view a, std::string_view b) {
  std::optional<int> order = compare_ascii(collation, a, b);
  return order ? *order : compare_levels(collation, a, b);
}

int my_strnncollsp_any_uca(const CHARSET_INFO& collation, std::string_view a, std::string_view b) {
  std::optional<int> order = compare_ascii(collation, a, b);
  return order ? *order : compare_with_padding(collation, a, b);
}

}  // namespace collation
