/*
 * Keeps one record for each collation in a static array and finds it by name through a map that is
 * built at the first search. Constexpr builders fill the records family by family: `record` sets
 * what they share, and the others start from its result and change what differs. Rules and
 * parameters are only pointed to here; the `init` of a family turns them into weights later. The
 * lookup in ctype_lib.cpp stores these in `uca_info`, which starts as null.
 */
#include "collation/records.hpp"

#include <array>
#include <unordered_map>

#include "collation/handlers.hpp"
#include "collation/tables.hpp"
#include "collation/tailoring.hpp"
#include "collation/tailorings.hpp"

namespace collation {
namespace {

/// Bits of `CHARSET_INFO::state_flags`.
enum StateFlag : uint32_t {
  compiled = 0x1,
  binary_sort = 0x10,
  primary = 0x20,  // the default collation
  uses_sort_keys = 0x40,
  unicode = 0x80,
  ready = 0x100,
  available = 0x200,
  case_sensitive_sort = 0x400,
  supplementary = 0x4000,
  // Adds up to 0x43C1. The builders only add bits to it: a binary collation has 0x43D1, a
  // case-sensitive one 0x47C1 and the default one 0x43E1.
  always = compiled | uses_sort_keys | unicode | ready | available | supplementary,
};

// For a rule with a primary shift, `tailor` adds an element that starts from `last_primary + 1`,
// 0xF644 here, and so lies behind the letters of this order.
constexpr MY_COLL_PARAM zh_coll_param{.order = tables::chinese_order, .last_primary = 0xF643, .closes_sequences = true};
constexpr MY_COLL_PARAM ja_coll_param{.order = tables::japanese_order};
constexpr MY_COLL_PARAM hr_coll_param{.order = tables::latin_then_cyrillic_order};
constexpr MY_COLL_PARAM ru_coll_param{.order = tables::cyrillic_first_order};
// Makes `tailor` put case marks into the tertiary weights. Only da_0900_as_cs asks for it: its
// ai_ci sister compares a single level, which tertiary weights don't reach.
constexpr MY_COLL_PARAM da_coll_param{.case_first = true};
// Has `tailor` call `add_mark_decompositions` on the rules. Only the as_cs collation passes it.
constexpr MY_COLL_PARAM vi_coll_param{.normalize = true};
// For nb and nn at three levels, which share the Danish rules but don't ask for capitals first.
constexpr MY_COLL_PARAM no_coll_param{};

// What all families start from: one level, trailing spaces ignored, no tailoring. `uca_info` must
// start as null, as that tells the first lookup to call `init`.
constexpr CHARSET_INFO record(uint32_t id, std::string_view name, const CollationHandlerTable& handlers) {
  return {.id = id,
          .state_flags = always,
          .collation_name = name,
          .collation_handlers = &handlers,
          .tailoring_rules = nullptr,
          .collation_params = nullptr,
          .uca_info = nullptr,
          .sort_key_multiplier = 1,
          .compare_levels = 1,
          .pad_mode = PadMode::PadSpace,
          .pad_byte = ' ',
          .min_char_bytes = 1,
          .max_char_bytes = 4};
}

constexpr CHARSET_INFO binary(uint32_t id, std::string_view name, const CollationHandlerTable& handlers, PadMode pad) {
  CHARSET_INFO info = record(id, name, handlers);
  info.state_flags |= binary_sort;
  info.pad_mode = pad;
  return info;
}

// An empty text leaves the standard order as it is. Rules can also pick the weights: `tailor` goes
// by the version that the parser returns, and "[version 5.2.0]" is all that the rules of
// unicode_520_ci say.
constexpr CHARSET_INFO before_900(uint32_t id, std::string_view name, const char* rules) {
  CHARSET_INFO info = record(id, name, my_collation_any_uca_handler);
  info.tailoring_rules = rules;
  info.sort_key_multiplier = 8;
  return info;
}

// `levels` follows the name: 1 for ai_ci, 2 for as_ci, 3 for as_cs and 4 for as_cs_ks. Nothing
// checks this, so a new entry must keep both in step.
constexpr CHARSET_INFO uca_900(uint32_t id, std::string_view name, uint8_t levels, const char* rules,
                               const MY_COLL_PARAM* params = nullptr) {
  CHARSET_INFO info = record(id, name, my_collation_uca_900_handler);
  if (levels >= 3) info.state_flags |= case_sensitive_sort;
  // Goes by the exact name, so renaming that entry in the list would leave no collation with this
  // bit.
  if (name == "utf8mb4_0900_ai_ci") info.state_flags |= primary;
  info.tailoring_rules = rules;
  info.collation_params = params;
  info.sort_key_multiplier = levels == 4 ? 24 : 0;
  info.compare_levels = levels;
  info.pad_mode = PadMode::NoPad;
  return info;
}

using namespace tailorings;

// Initialized at compile time, so a lookup from the constructor of another static object finds the
// records filled. Not const, as the first lookup stores `uca_info`. Callers hold the addresses as
// handles, so entries must stay in place while the process runs. Their order doesn't matter to the
// search, but names must be unique: of two alike, the map would keep the later one. Collations
// that share rules, such as da, nb and nn, still have a `uca_info` each.
constinit std::array records = {
    binary(309, "utf8mb4_0900_bin", my_collation_utf8mb4_0900_bin_handler, PadMode::NoPad),
    binary(46, "utf8mb4_bin", my_collation_utf8mb4_bin_handler, PadMode::PadSpace),
    record(45, "utf8mb4_general_ci", my_collation_utf8mb4_general_ci_handler),
    before_900(224, "utf8mb4_unicode_ci", ""),
    before_900(244, "utf8mb4_german2_ci", german2),
    before_900(225, "utf8mb4_icelandic_ci", icelandic),
    before_900(226, "utf8mb4_latvian_ci", latvian),
    before_900(227, "utf8mb4_romanian_ci", romanian),
    before_900(228, "utf8mb4_slovenian_ci", slovenian),
    before_900(229, "utf8mb4_polish_ci", polish),
    before_900(230, "utf8mb4_estonian_ci", estonian),
    before_900(231, "utf8mb4_spanish_ci", spanish),
    before_900(232, "utf8mb4_swedish_ci", swedish),
    before_900(233, "utf8mb4_turkish_ci", turkish),
    before_900(234, "utf8mb4_czech_ci", czech),
    before_900(235, "utf8mb4_danish_ci", danish),
    before_900(236, "utf8mb4_lithuanian_ci", lithuanian),
    before_900(237, "utf8mb4_slovak_ci", slovak),
    before_900(238, "utf8mb4_spanish2_ci", spanish2),
    before_900(239, "utf8mb4_roman_ci", roman),
    before_900(240, "utf8mb4_persian_ci", persian),
    before_900(241, "utf8mb4_esperanto_ci", esperanto),
    before_900(242, "utf8mb4_hungarian_ci", hungarian),
    before_900(245, "utf8mb4_croatian_ci", croatian),
    before_900(243, "utf8mb4_sinhala_ci", sinhala),
    before_900(246, "utf8mb4_unicode_520_ci", "[version 5.2.0]"),
    before_900(247, "utf8mb4_vietnamese_ci", vietnamese),
    uca_900(255, "utf8mb4_0900_ai_ci", 1, nullptr),
    uca_900(256, "utf8mb4_de_pb_0900_ai_ci", 1, de_pb_cldr_30),
    uca_900(257, "utf8mb4_is_0900_ai_ci", 1, is_cldr_30),
    uca_900(258, "utf8mb4_lv_0900_ai_ci", 1, lv_cldr_30),
    uca_900(259, "utf8mb4_ro_0900_ai_ci", 1, ro_cldr_30),
    uca_900(260, "utf8mb4_sl_0900_ai_ci", 1, sl_cldr_30),
    uca_900(261, "utf8mb4_pl_0900_ai_ci", 1, pl_cldr_30),
    uca_900(262, "utf8mb4_et_0900_ai_ci", 1, et_cldr_30),
    uca_900(263, "utf8mb4_es_0900_ai_ci", 1, spanish),
    uca_900(264, "utf8mb4_sv_0900_ai_ci", 1, sv_cldr_30),
    uca_900(265, "utf8mb4_tr_0900_ai_ci", 1, tr_cldr_30),
    uca_900(266, "utf8mb4_cs_0900_ai_ci", 1, cs_cldr_30),
    uca_900(267, "utf8mb4_da_0900_ai_ci", 1, da_cldr_30),
    uca_900(268, "utf8mb4_lt_0900_ai_ci", 1, lt_cldr_30),
    uca_900(269, "utf8mb4_sk_0900_ai_ci", 1, sk_cldr_30),
    uca_900(270, "utf8mb4_es_trad_0900_ai_ci", 1, es_trad_cldr_30),
    uca_900(271, "utf8mb4_la_0900_ai_ci", 1, roman),
    uca_900(273, "utf8mb4_eo_0900_ai_ci", 1, esperanto),
    uca_900(274, "utf8mb4_hu_0900_ai_ci", 1, hu_cldr_30),
    uca_900(275, "utf8mb4_hr_0900_ai_ci", 1, hr_cldr_30, &hr_coll_param),
    uca_900(277, "utf8mb4_vi_0900_ai_ci", 1, vi_cldr_30),
    uca_900(306, "utf8mb4_ru_0900_ai_ci", 1, "", &ru_coll_param),
    uca_900(310, "utf8mb4_nb_0900_ai_ci", 1, da_cldr_30),
    uca_900(312, "utf8mb4_nn_0900_ai_ci", 1, da_cldr_30),
    uca_900(314, "utf8mb4_sr_latn_0900_ai_ci", 1, hr_cldr_30, &hr_coll_param),
    uca_900(316, "utf8mb4_bs_0900_ai_ci", 1, hr_cldr_30, &hr_coll_param),
    uca_900(318, "utf8mb4_bg_0900_ai_ci", 1, "", &ru_coll_param),
    uca_900(320, "utf8mb4_gl_0900_ai_ci", 1, spanish),
    uca_900(322, "utf8mb4_mn_cyrl_0900_ai_ci", 1, "", &ru_coll_param),
    uca_900(278, "utf8mb4_0900_as_cs", 3, nullptr),
    uca_900(279, "utf8mb4_de_pb_0900_as_cs", 3, de_pb_cldr_30),
    uca_900(280, "utf8mb4_is_0900_as_cs", 3, is_cldr_30),
    uca_900(281, "utf8mb4_lv_0900_as_cs", 3, lv_cldr_30),
    uca_900(282, "utf8mb4_ro_0900_as_cs", 3, ro_cldr_30),
    uca_900(283, "utf8mb4_sl_0900_as_cs", 3, sl_cldr_30),
    uca_900(284, "utf8mb4_pl_0900_as_cs", 3, pl_cldr_30),
    uca_900(285, "utf8mb4_et_0900_as_cs", 3, et_cldr_30),
    uca_900(286, "utf8mb4_es_0900_as_cs", 3, spanish),
    uca_900(287, "utf8mb4_sv_0900_as_cs", 3, sv_cldr_30),
    uca_900(288, "utf8mb4_tr_0900_as_cs", 3, tr_cldr_30),
    uca_900(289, "utf8mb4_cs_0900_as_cs", 3, cs_cldr_30),
    uca_900(290, "utf8mb4_da_0900_as_cs", 3, da_cldr_30, &da_coll_param),
    uca_900(291, "utf8mb4_lt_0900_as_cs", 3, lt_cldr_30),
    uca_900(292, "utf8mb4_sk_0900_as_cs", 3, sk_cldr_30),
    uca_900(293, "utf8mb4_es_trad_0900_as_cs", 3, es_trad_cldr_30),
    uca_900(294, "utf8mb4_la_0900_as_cs", 3, roman),
    uca_900(296, "utf8mb4_eo_0900_as_cs", 3, esperanto),
    uca_900(297, "utf8mb4_hu_0900_as_cs", 3, hu_cldr_30),
    uca_900(298, "utf8mb4_hr_0900_as_cs", 3, hr_cldr_30, &hr_coll_param),
    uca_900(300, "utf8mb4_vi_0900_as_cs", 3, vi_cldr_30, &vi_coll_param),
    uca_900(303, "utf8mb4_ja_0900_as_cs", 3, tables::ja_rules, &ja_coll_param),
    uca_900(304, "utf8mb4_ja_0900_as_cs_ks", 4, tables::ja_rules, &ja_coll_param),
    uca_900(305, "utf8mb4_0900_as_ci", 2, nullptr),
    uca_900(307, "utf8mb4_ru_0900_as_cs", 3, "", &ru_coll_param),
    uca_900(308, "utf8mb4_zh_0900_as_cs", 3, tables::zh_rules, &zh_coll_param),
    uca_900(311, "utf8mb4_nb_0900_as_cs", 3, da_cldr_30, &no_coll_param),
    uca_900(313, "utf8mb4_nn_0900_as_cs", 3, da_cldr_30, &no_coll_param),
    uca_900(315, "utf8mb4_sr_latn_0900_as_cs", 3, hr_cldr_30, &hr_coll_param),
    uca_900(317, "utf8mb4_bs_0900_as_cs", 3, hr_cldr_30, &hr_coll_param),
    uca_900(319, "utf8mb4_bg_0900_as_cs", 3, "", &ru_coll_param),
    uca_900(321, "utf8mb4_gl_0900_as_cs", 3, spanish),
    uca_900(323, "utf8mb4_mn_cyrl_0900_as_cs", 3, "", &ru_coll_param),
};

}  // namespace

// The map is built once, under the guard that C++ puts around static locals, and only read from
// then on, so searches need no lock of their own. Its keys view the names in the records without
// copying them. The match is exact, case included: "UTF8MB4_BIN" is not found.
CHARSET_INFO* find_record(std::string_view name) {
  static const auto& by_name = []() -> auto& {
    auto& map = *new std::unordered_map<std::string_view, CHARSET_INFO*>;  // threads may need it until the very end
    for (CHARSET_INFO& record : records) map[record.collation_name] = &record;
    return map;
  }
  ();
  auto entry = by_name.find(name);
  return entry == by_name.end() ? nullptr : entry->second;
}

}  // namespace collation
