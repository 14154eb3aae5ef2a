/*
 * Checks collations through their public functions: lookup by name, comparison, sort keys and
 * equality keys, and beneath them the decoding of UTF-8 and the parsing of rules. Tables of fixed
 * cases pin down exact keys and messages. Random texts check that comparison and the two kinds of
 * keys agree with one another, and that the fast search for ill-formed bytes agrees with decoding
 * one character at a time. The random generators have fixed seeds, so a failure comes back on the
 * next run. The test with threads has to stay first, because it wants collations that haven't been
 * looked up yet.
 */
#include <gtest/gtest.h>

#include <barrier>
#include <random>
#include <thread>

#include "collation/common_start.hpp"
#include "collation/ctype_lib.hpp"
#include "collation/tailoring.hpp"
#include "collation/utf8.hpp"

using namespace collation;

namespace {

// Names without the "utf8mb4_" that `find` puts before them. The test with threads and the one
// with random texts run over the whole list, so a name added here is covered by both.
constexpr const char* all_collations[] = {"0900_bin",           "bin",
                                          "general_ci",         "unicode_ci",
                                          "german2_ci",         "icelandic_ci",
                                          "latvian_ci",         "romanian_ci",
                                          "slovenian_ci",       "polish_ci",
                                          "estonian_ci",        "spanish_ci",
                                          "swedish_ci",         "turkish_ci",
                                          "czech_ci",           "danish_ci",
                                          "lithuanian_ci",      "slovak_ci",
                                          "spanish2_ci",        "roman_ci",
                                          "persian_ci",         "esperanto_ci",
                                          "hungarian_ci",       "croatian_ci",
                                          "sinhala_ci",         "unicode_520_ci",
                                          "vietnamese_ci",      "0900_ai_ci",
                                          "de_pb_0900_ai_ci",   "is_0900_ai_ci",
                                          "lv_0900_ai_ci",      "ro_0900_ai_ci",
                                          "sl_0900_ai_ci",      "pl_0900_ai_ci",
                                          "et_0900_ai_ci",      "es_0900_ai_ci",
                                          "sv_0900_ai_ci",      "tr_0900_ai_ci",
                                          "cs_0900_ai_ci",      "da_0900_ai_ci",
                                          "lt_0900_ai_ci",      "sk_0900_ai_ci",
                                          "es_trad_0900_ai_ci", "la_0900_ai_ci",
                                          "eo_0900_ai_ci",      "hu_0900_ai_ci",
                                          "hr_0900_ai_ci",      "vi_0900_ai_ci",
                                          "ru_0900_ai_ci",      "nb_0900_ai_ci",
                                          "nn_0900_ai_ci",      "sr_latn_0900_ai_ci",
                                          "bs_0900_ai_ci",      "bg_0900_ai_ci",
                                          "gl_0900_ai_ci",      "mn_cyrl_0900_ai_ci",
                                          "0900_as_cs",         "de_pb_0900_as_cs",
                                          "is_0900_as_cs",      "lv_0900_as_cs",
                                          "ro_0900_as_cs",      "sl_0900_as_cs",
                                          "pl_0900_as_cs",      "et_0900_as_cs",
                                          "es_0900_as_cs",      "sv_0900_as_cs",
                                          "tr_0900_as_cs",      "cs_0900_as_cs",
                                          "da_0900_as_cs",      "lt_0900_as_cs",
                                          "sk_0900_as_cs",      "es_trad_0900_as_cs",
                                          "la_0900_as_cs",      "eo_0900_as_cs",
                                          "hu_0900_as_cs",      "hr_0900_as_cs",
                                          "vi_0900_as_cs",      "ja_0900_as_cs",
                                          "ja_0900_as_cs_ks",   "0900_as_ci",
                                          "ru_0900_as_cs",      "zh_0900_as_cs",
                                          "nb_0900_as_cs",      "nn_0900_as_cs",
                                          "sr_latn_0900_as_cs", "bs_0900_as_cs",
                                          "bg_0900_as_cs",      "gl_0900_as_cs",
                                          "mn_cyrl_0900_as_cs"};

const CHARSET_INFO* find(const std::string& name) { return get_collation_by_name("utf8mb4_" + name); }

// Comparisons may return any number of the right sign; this makes it -1, 0 or 1, to be compared
// with a table or with another result.
int sign(int order) { return (order > 0) - (order < 0); }

// Reads the bytes as unsigned, since a negative char would give a wrong index after the shift.
std::string hex(std::string_view bytes) {
  std::string text;
  for (uint8_t byte : bytes) text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
  return text;
}

// The key for `text` in a buffer of `capacity` bytes, cut to the length that the function reports.
// The buffer starts out full of "?", so a byte that is counted but not written shows up as 3F in
// the hexadecimal output.
std::string sort_key(const CHARSET_INFO* collation, std::string_view text, size_t capacity,
                     uint32_t num_codepoints = UINT32_MAX, uint32_t flags = 0) {
  std::string key(capacity, '?');
  key.resize(my_strnxfrm(collation, reinterpret_cast<uint8_t*>(key.data()), capacity, num_codepoints, text, flags));
  return key;
}

std::string equality_key(const CHARSET_INFO* collation, std::string_view text) {
  std::string key;
  append_equality_key(collation, text, key);
  return key;
}

// The first test, so that all threads meet collations that nobody has looked up.
TEST(Collation, IsMadeOnceForAllThreads) {
  // Holds the threads back until all 64 are there, so that their first lookups fall together.
  std::barrier start(64);
  // A row for each thread: they write to separate places and need no lock.
  std::array<std::array<const CHARSET_INFO*, std::size(all_collations)>, 64> found;
  {
    // The block ends the life of the threads: jthread joins when destroyed, so `found` is complete
    // before it is read below.
    std::vector<std::jthread> threads;
    for (size_t t = 0; t < 64; t++) {
      threads.emplace_back([&, t] {
        start.arrive_and_wait();
        for (size_t i = 0; i < std::size(all_collations); i++) {
          // Threads 0 to 7 begin with collation 0, threads 8 to 15 with collation 1, up to 56 to
          // 63 with collation 7. So eight threads compete for the same collation while other
          // groups are busy with its neighbours.
          size_t number = (i + t / 8) % std::size(all_collations);
          found[t][number] = find(all_collations[number]);
          // Comparing makes use of the collation at once, so one that is handed out before it is
          // finished could be noticed here.
          EXPECT_LT(my_strnncoll(found[t][number], "a1", "b"), 0) << all_collations[number];
        }
      });
    }
  }
  // Compares addresses: the threads must have been given the very same objects, not equal copies.
  for (auto& of_thread : found) EXPECT_EQ(of_thread, found[0]);
}

TEST(Collation, IsFoundByItsExactName) {
  struct Known {
    const char* name;
    uint32_t id, state_flags;
  };
  for (auto [name, id, state_flags] : {Known{"general_ci", 45, 0x43C1},
                                       {"bin", 46, 0x43D1},
                                       {"0900_ai_ci", 255, 0x43E1},
                                       {"0900_as_ci", 305, 0x43C1},
                                       {"mn_cyrl_0900_as_cs", 323, 0x47C1}}) {
    ASSERT_TRUE(find(name)) << name;
    EXPECT_EQ(find(name)->id, id);
    EXPECT_EQ(find(name)->state_flags, state_flags);
  }
  using namespace std::literals;
  // The view is longer than the name: it goes on behind a zero byte. The lookup is expected to
  // stop at that byte and to find "utf8mb4_bin".
  EXPECT_EQ(get_collation_by_name("utf8mb4_bin\0xy"sv), find("bin"));
  // Names are matched as they are: a missing prefix, capitals, a blank at the end, a missing last
  // letter and another character set give null.
  for (auto name : {"", "bin", "UTF8MB4_BIN", "utf8mb4_bin ", "utf8mb4_0900_ai_c", "latin1_swedish_ci"}) {
    EXPECT_EQ(get_collation_by_name(name), nullptr) << name;
  }
}

struct Case {
  const char* collation;
  std::string_view a, b;
  int order;
  const char* key;  // of a, with the capacity that the collation asks for; none where nothing new would be seen
};

TEST(Collation, OrdersAndKeys) {
  using namespace std::literals;
  // How to read the keys: under 0900_as_cs "á" gives 1C47, 0000, 0020 0024, 0000, 0002 0002, which
  // is one level after the other, parted by zeros. general_ci writes two bytes for a character and
  // fills the capacity with blanks: "é" has two bytes, the capacity is 2 * 2 = 4, and the key is
  // 0045 0020. unicode_ci fills up with 0209, its weight for a blank: behind a single "a" there
  // are fifteen of them, since 32 bytes hold 16 weights.
  const Case cases[] = {
      {"general_ci", "a", "Á", 0, "0041"},
      {"general_ci", "é", "e ", 0, "00450020"},
      {"general_ci", "ß", "s", 0, "00530020"},
      {"general_ci", "Æ", "Z", 1, "00C60020"},
      {"general_ci", "й", "и", 1, "04190020"},
      {"general_ci", "😀", "😁", 0, "FFFD002000200020"},
      {"general_ci", "a", "a\t", 1, "0041"},
      {"general_ci",
       "a\xFF"
       "b",
       "A\xFF"
       "b",
       0, "004100200020"},
      {"general_ci",
       "\xFF"
       "a",
       "\xFF"
       "A",
       1, "00200020"},
      {"bin", "a", "a  ", 0, "000061"},
      {"bin", "é", "z", 1, "0000E9000020"},
      {"bin", "😀", "😁", -1, "01F600000020000020000020"},
      {"0900_bin", "a", "a ", -1, "61"},
      {"0900_bin", "b", "a ", 1, "62"},
      {"0900_bin", "", "", 0, ""},

      {"unicode_ci", "a", "A   ", 0, "0E33020902090209020902090209020902090209020902090209020902090209"},
      {"unicode_ci", "a", "a\t", 1, nullptr},
      {"unicode_ci", "a\0b"sv, "ab", 0, nullptr},
      {"unicode_ci", "a\xFFx", "a", 0, nullptr},
      {"unicode_ci", "𠀀", "😀", 0, nullptr},
      {"unicode_ci", "ß", "ss", 0, nullptr},
      {"unicode_520_ci", "𠀀", "😀", 1, nullptr},
      {"spanish_ci", "Ñ", "ñ", 0, nullptr},
      {"spanish_ci", "nz", "ñ", -1, nullptr},
      {"spanish2_ci", "cz", "ch", -1, nullptr},
      {"spanish2_ci", "ch", "d", -1, nullptr},
      {"german2_ci", "ä", "AE", 0, nullptr},

      {"0900_ai_ci", "a", "Á", 0, "1C47"},
      {"0900_ai_ci", "a", "b", -1, "1C47"},
      {"0900_ai_ci", "a ", "a", 1, "1C470209"},
      {"0900_ai_ci", "a\xFFx", "a\xED\xA0\x80", 0, "1C47"},
      {"0900_ai_ci", "\0a\x7F"sv, "a", 0, "1C47"},
      {"0900_ai_ci", "\U0010FFFF", "\U0010FFFE", 1, "FBE1FFFF"},
      {"0900_ai_ci", "\U00017000", "一", -1, "FB008000"},
      {"0900_as_ci", "a", "A", 0, "1C4700000020"},
      {"0900_as_cs", "", "a", -1, ""},
      {"0900_as_cs", "a", "A", -1, "1C470000002000000002"},
      {"0900_as_cs", "á", "a", 1, "1C47000000200024000000020002"},
      {"0900_as_cs", "á", "a\u0301", 0, nullptr},
      {"0900_as_cs", "一", "丁", -1, "FB40CE000000002000000002"},
      {"0900_as_cs", "가", "힣", -1,
       "3BF53C7300000020002000000002"
       "0002"},
      {"0900_as_cs", "힣", "가", 1,
       "3C073C873CEB000000200020002000000003"
       "00030003"},

      {"sv_0900_as_cs", "ǻ", "å\u0301", 0, "1F9854A5000000200024000000020002"},
      {"sv_0900_ai_ci", "å", "zz", 1, nullptr},
      {"sv_0900_ai_ci", "w", "v", 1, nullptr},
      {"da_0900_as_cs", "A", "a", -1, "1C470000002000000108"},
      {"da_0900_as_cs", "a", "Á", -1, "1C470000002000000302"},
      {"da_0900_ai_ci", "aa", "å", 0, nullptr},
      {"da_0900_as_cs", "Å", "å", -1, "1F9854A700000020000001020121"},
      {"da_0900_as_cs", "Aa", "AA", 1, "1F9854A700000020000002020223"},
      {"da_0900_as_cs", "þ", "th", 1, "1E951D18000000200020000003020321"},  // its second letter has no case
      {"hr_0900_ai_ci", "dz", "dž", -1, nullptr},
      {"hr_0900_ai_ci", "dž", "ǆ", 0, nullptr},
      {"hr_0900_as_cs", "ж", "α", -1, "1FF60000002000000002"},
      {"ru_0900_ai_ci", "я", "a", -1, nullptr},
      {"hu_0900_ai_ci", "ccs", "cscs", 0, nullptr},
      {"hu_0900_ai_ci", "cz", "cs", -1, nullptr},
      {"hu_0900_as_cs", "dzs", "dzt", 1, "1C8F54A554A500000020000000080022"},
      {"vi_0900_as_cs", "á", "ả", 1, "1C470000002000250118000000020002"},  // the tones have an order of their own
      {"0900_as_cs", "ả", "á", 1, nullptr},
      // A sequence without a letter, which isn't the end of the letters.
      {"lt_0900_as_cs", "i\u0307\u0300", "i\u0300", 1, "1D320001000000200025000000020002"},

      {"zh_0900_as_cs", "一", "丁", 1, "A63E0000002000000002"},
      {"zh_0900_as_cs", "中", "a", -1, nullptr},
      {"zh_0900_as_cs", "ế", "e\u0302\u0301", 0, nullptr},  // a tone of its own, though only its parts have a rule
      {"zh_0900_as_cs", "a", "😀", 1, "BDC40000002000000002"},
      {"zh_0900_as_cs", "\U0010FFFF", "a", 1, "F643FFFF0000002000000002"},
      {"zh_0900_as_cs", "\uF900", "\u8C48", 0, nullptr},
      {"ja_0900_as_cs", "一", "丁", -1, "54EF0000002000000002"},
      {"ja_0900_as_cs", "z", "あ", -1, nullptr},
      {"ja_0900_as_cs", "一", "α", -1, nullptr},
      {"ja_0900_as_cs", "α", "β", -1, "FB861FB90000002000000002"},
      {"ja_0900_as_cs", "カ", "か", 0, nullptr},
      {"ja_0900_as_cs_ks", "か", "カ", -1, nullptr},
      {"ja_0900_as_cs_ks", "a", "b", -1, "1C470000002000000002"},
      {"ja_0900_as_cs", "カー", "カア", -1, nullptr},
      {"ja_0900_as_cs", "カー", "カイ", -1, nullptr},
      // Before a first mark stands, on the later levels, the end of the text.
      {"ja_0900_as_cs", "ーカ", "ーア", 1, "1C0E1FBC0000002000200000000C0021000E"},
      {"ja_0900_as_cs", "ー㋐\xFFzzzzzzzz", "ーア\xFFzzzzzzzz", -1, nullptr},
      {"ja_0900_as_cs", "㋐ーzzzzzzzz", "アーzzzzzzzz", -1, nullptr},
      {"ja_0900_as_cs", "カーー", "カー", 1, "1FBC1FB61C0E00000020002000200000000E000C00210002"},
      {"ja_0900_as_cs_ks", "かー", "カー", -1, "1FBC1FB60000002000200000000E000C0021000000020002"},
      {"ja_0900_as_cs_ks", "ㇵー", "カー", 1, "1FD01FB60000002000200000000F000C0021"},
  };
  for (auto& [name, a, b, order, key] : cases) {
    const CHARSET_INFO* collation = find(name);
    std::string what = std::string(name) + ": " + std::string(a) + " against " + std::string(b);
    EXPECT_EQ(sign(my_strnncoll(collation, a, b)), order) << what;
    // With the sides swapped the result must turn round, and an equality must remain one.
    EXPECT_EQ(sign(my_strnncoll(collation, b, a)), -order) << what;
    // Equality keys say nothing about order, but they must be the same exactly when the comparison
    // gives 0.
    EXPECT_EQ(equality_key(collation, a) == equality_key(collation, b), order == 0) << what;
    if (key) {
      // Reserves room as if each byte of the text were a character of its own. This decides how
      // much padding the expected keys of general_ci, bin and unicode_ci contain.
      EXPECT_EQ(hex(sort_key(collation, a, a.size() * my_strnxfrmlen(collation, 4))), key) << what;
    }
  }
}

TEST(Collation, CutsAndPadsKeys) {
  // Capacities that don't fit the weights. unicode_ci cuts a weight in half when the room ends, so
  // "ab" in 3 bytes gives 0E330E, while 0900_ai_ci writes whole weights and leaves the third byte.
  // A number of characters above the length of the text adds blanks: "ab" with 3 gives 0E33 0E4A
  // 0209. With `pad_to_max_length` the rest of the capacity is filled too, with zeros under the
  // 0900 collations.
  struct {
    const char* collation;
    std::string_view text;
    size_t capacity;
    uint32_t num_codepoints, flags;
    const char* key;
  } cases[] = {
      {"general_ci", "abc", 5, UINT32_MAX, 0, "0041004200"},
      {"general_ci", "ab", 4, 1, 0, "0041"},
      {"general_ci", "ab", 4, 1, pad_to_max_length, "00410020"},
      {"bin", "ab", 5, UINT32_MAX, 0, "0000610000"},
      {"bin", "ab", 5, 1, pad_to_max_length, "0000610000"},
      {"0900_bin", "abc", 2, UINT32_MAX, 0, "6162"},
      {"0900_bin", "ab", 5, UINT32_MAX, pad_to_max_length, "6162000000"},
      {"unicode_ci", "ab", 8, UINT32_MAX, 0, "0E330E4A02090209"},
      {"unicode_ci", "ab", 7, UINT32_MAX, 0, "0E330E4A0209"},
      {"unicode_ci", "ab", 7, UINT32_MAX, pad_to_max_length, "0E330E4A020902"},
      {"unicode_ci", "ab", 3, UINT32_MAX, 0, "0E330E"},
      {"unicode_ci", "ab", 8, 3, 0, "0E330E4A0209"},
      {"0900_ai_ci", "ab", 3, UINT32_MAX, 0, "1C47"},
      {"0900_ai_ci", "a", 7, UINT32_MAX, pad_to_max_length, "1C4700000000"},
      {"0900_as_cs", "a", 6, UINT32_MAX, 0, "1C4700000020"},
      {"0900_as_cs", "", 8, UINT32_MAX, 0, "00000000"},
      {"0900_as_cs", "ab", 1, UINT32_MAX, pad_to_max_length, ""},
  };
  for (auto& [name, text, capacity, num_codepoints, flags, key] : cases) {
    EXPECT_EQ(hex(sort_key(find(name), text, capacity, num_codepoints, flags)), key) << name << " " << text << capacity;
  }

  // The capacity to reserve for a text of `length` bytes, where up to four bytes count as one
  // character. 0900_as_cs needs 4 bytes even for an empty text, for the two separators between its
  // three levels; with 16 bytes on each level a single character makes 3 * 16 + 4 = 52.
  struct {
    const char* collation;
    size_t length, capacity;
  } lengths[] = {{"general_ci", 4, 2},       {"bin", 4, 3},         {"0900_bin", 4, 4},
                 {"unicode_ci", 4, 32},      {"0900_ai_ci", 0, 0},  {"0900_ai_ci", 1, 16},
                 {"0900_as_cs", 0, 4},       {"0900_as_cs", 4, 52}, {"ja_0900_as_cs", 4, 68},
                 {"ja_0900_as_cs_ks", 4, 86}};
  for (auto& [name, length, capacity] : lengths) EXPECT_EQ(my_strnxfrmlen(find(name), length), capacity) << name;
}

/// Texts of a few neighbours in this list, where everything that collations treat in a special way stands side by side.
std::vector<std::string> random_texts(std::mt19937& random, size_t count, bool well_formed) {
  constexpr std::string_view parts[] = {
      "a",  "A",      "aa",     "å",  "Å",      "\u030A", "ä",  "æ",  "ø", "b",  "c",          "ch",    "h",
      "cs", "ccs",    "s",      "S",  "ss",     "ß",      "d",  "dz", "z", "ž",  "đ",          "i",     "I",
      "ı",  "\u0307", "\u0300", "y",  "j",      "l",      "lj", "ll", "n", "ñ",  "u",          "ü",     "é",
      "ả",  "\u0301", "\u0323", " ",  "  ",     "\t",     "-",  "1",  "½", "я",  "й",          "Й",     "привет, ",
      "α",  "あ",     "ア",     "か", "カ",     "ー",     "が", "ガ", "ｶ", "ゝ", "ヽ",         "一",    "丁",
      "丂", "重",     "庆",     "中", "\uF900", "가",     "힣", "ﷺ",  "😀", "𠀀", "\U00017000", "\uFFFD"};
  constexpr std::string_view ill_formed[] = {"\xFF", "\xC3", "\xE3\x81", "\x80", "\xED\xA0\x80"};
  // Picks a window of six neighbours. The last possible start is six before the end of the list,
  // so `some[5]` is still inside it.
  const std::string_view* some = parts + random() % (std::size(parts) - 5);
  // A beginning that about half of the texts share, so that many pairs differ only after several
  // equal characters, of one byte or of three.
  std::string start = random() % 2 ? "ABCDefgh" : "か庆か庆か庆";
  // Now and then the shared beginning is longer than 300 bytes and ends in a character of two
  // bytes.
  if (random() % 16 == 0) start += std::string(300, 'm') + "é";
  std::vector<std::string> texts;
  while (texts.size() < count) {
    std::string text = random() % 2 ? "" : start;
    for (size_t i = random() % 5; i > 0; i--) text += some[random() % 6];
    // The ill-formed bytes follow whole parts, and the next line may put another part behind them,
    // so they occur in the middle of a text as well as at its end. Some are the start of a
    // character that is cut off, which what follows could seem to complete.
    if (!well_formed && random() % 4 == 0) text += ill_formed[random() % std::size(ill_formed)];
    if (!well_formed && random() % 4 == 0) text += some[random() % 6];
    texts.push_back(text);
  }
  return texts;
}

/// Comparison, equality keys and sort keys tell the same, under every collation.
TEST(Collation, HasOneOrder) {
  std::mt19937 random(1);
  for (std::string name : all_collations) {
    const CHARSET_INFO* collation = find(name);
    // These views are empty and have no data at all, so a null pointer must do no harm. The next
    // line wants them to give the same key as "", and an empty sort key at capacity 0.
    EXPECT_EQ(my_strnncoll(collation, {}, {}), 0);
    EXPECT_EQ(sort_key(collation, {}, 0) + equality_key(collation, {}), equality_key(collation, ""));
    for (int round = 0; round < 40; round++) {
      // Odd rounds have well-formed texts, even rounds may have ill-formed ones; each collation
      // gets twenty of both.
      bool well_formed = round % 2;
      std::vector<std::string> texts = random_texts(random, 30, well_formed);
      // Where this collation meets an ill-formed byte it compares bytes: equality is sound then, the order is not.
      bool has_order = name != "general_ci" || well_formed;
      if (has_order) {
        // std::sort needs a consistent order, or its behaviour is undefined, so it is left out
        // where the comparison doesn't promise one. Sorting comes before the keys are made, since
        // texts and keys are matched by index below.
        std::sort(texts.begin(), texts.end(), [&](auto& a, auto& b) { return my_strnncoll(collation, a, b) < 0; });
      }
      // The keys of these two end at the ill-formed byte.
      bool has_sort_keys = (name != "general_ci" && name != "bin") || well_formed;
      std::vector<std::string> equality_keys, sort_keys;
      for (auto& text : texts) {
        equality_keys.push_back(equality_key(collation, text));
        // Has to hold the longest texts: 300 letters with two bytes on each of three levels take
        // 1800 bytes. A key cut short could make different texts look equal.
        if (has_sort_keys) sort_keys.push_back(sort_key(collation, text, 2500));
      }
      for (size_t i = 0; i < texts.size(); i++) {
        // Starts with j = i, so a text is compared with itself too. Checking all pairs of the
        // sorted list, not just neighbours, also shows whether the order is transitive.
        for (size_t j = i; j < texts.size(); j++) {
          int order = sign(my_strnncoll(collation, texts[i], texts[j]));
          // A function, so that the message is put together only when a check fails.
          auto what = [&] { return name + ": " + hex(texts[i]) + " against " + hex(texts[j]); };
          ASSERT_EQ(sign(my_strnncoll(collation, texts[j], texts[i])), -order) << what();
          // Checked without regard to `has_order`: equality must agree with the keys for
          // ill-formed texts too.
          ASSERT_EQ(order == 0, equality_keys[i] == equality_keys[j]) << what();
          // In the sorted list an earlier text must not come out greater than a later one.
          ASSERT_FALSE(has_order && order > 0) << what();
          // `sort_keys` is empty in this case, so the line below must not be reached.
          if (!has_sort_keys) continue;
          // std::string compares its chars as unsigned bytes, the way sort keys are meant to be
          // compared.
          ASSERT_EQ(sign(sort_keys[i].compare(sort_keys[j])), order) << what();
        }
      }
    }
  }
}

TEST(Utf8, Decodes) {
  // A positive status is the length of the character, 0 means ill-formed, and a negative one that
  // the text is too short: -102 asks for two bytes, -103 for three, -104 for four, and -101 stands
  // for an empty text. The zeros cover forms longer than needed (C0 80), surrogates (ED A0 80) and
  // codes above U+10FFFF (F4 90 80 80). FF alone gives -104 but with three bytes behind it 0, so
  // the length is judged before the lead byte.
  struct {
    std::string_view bytes;
    int status;
    char32_t code = 0;
  } cases[] = {{"\xC3\xA9", 2, 0xE9},
               {"😀", 4, 0x1F600},
               {"\xC0\x80", 0},
               {"\xE0\x80\x80", 0},
               {"\xF0\x80\x80\x80", 0},
               {"\xED\xA0\x80", 0},
               {"\xF4\x90\x80\x80", 0},
               {"\xF5\x80\x80\x80", 0},
               {"\xC3", -102},
               {"\xE2\x82", -103},
               {"\xF0\x9F\x98", -104},
               {"\xFF", -104},
               {"\xFF\x80\x80\x80", 0},
               {"\x80", 0},
               {"", -101}};
  for (auto& [bytes, status, code] : cases) {
    auto start = reinterpret_cast<const uint8_t*>(bytes.data());
    char32_t decoded = 0;
    EXPECT_EQ(mb_wc(decoded, start, start + bytes.size()), status) << hex(bytes);
    // The code is compared only after success; on failure its value doesn't matter.
    EXPECT_TRUE(status <= 0 || decoded == code) << hex(bytes);
  }
}

/// Blocks are checked in another way than single characters.
TEST(Utf8, FindsTheFirstIllFormedByte) {
  std::mt19937 random(1);
  // Codes on both sides of the borders: U+07FF and U+0800 between two and three bytes, U+D7FF and
  // U+E000 around the surrogates, and the first and last codes of four bytes.
  constexpr char32_t codes[] = {'a', 0xE9, 0x430, 0x7FF, 0x800, 0x3042, 0xD7FF, 0xE000, 0x10000, 0x1F600, 0x10FFFF};
  for (int round = 0; round < 20000; round++) {
    std::string text;
    while (text.size() < 70) append_utf8(text, codes[random() % std::size(codes)]);
    // Every second text gets one random byte. It may happen to leave the text well-formed, which
    // is fine, as the expected length is computed and not assumed.
    if (round % 2) text[random() % text.size()] = char(random());
    // The text has at least 70 bytes here, so the remainder is defined. The cut gives lengths from
    // 0 up to one less than before and may fall inside a character, which covers whole blocks as
    // well as the rest behind them.
    text.resize(random() % text.size());
    auto start = reinterpret_cast<const uint8_t*>(text.data()), at = start;
    char32_t code;
    // The slow way, as the measure: decode character by character until a status of 0 or less,
    // which means an ill-formed byte, a cut character or the end.
    for (int length; (length = mb_wc(code, at, start + text.size())) > 0;) at += length;
    ASSERT_EQ(well_formed_length(start, text.size()), size_t(at - start)) << hex(text);
  }
}

TEST(Tailoring, ReadsRules) {
  // One text for many features. "/d" belongs to c alone, so e is placed behind {a} again, and "="
  // leaves e the shifts of c, {0,1,1,0}. The second "&" clears both the shifts and the "before".
  // The escape has six digits and must be read whole, as U+2342F.
  auto rules = parse_tailoring("&[before 2]a<<b<<<c/d=e  &x<y|\\u02342F", enum_uca_ver::UCA_V900).rules;
  using Sequence = MY_COLL_RULE::Sequence;
  using Shift = std::array<int, 4>;
  struct {
    Sequence reset, target;
    Shift shift;
    int before;
    bool has_context;
  } expected[] = {{{'a'}, {'b'}, {0, 1, 0, 0}, 2, false},
                  {{'a', 'd'}, {'c'}, {0, 1, 1, 0}, 2, false},
                  {{'a'}, {'e'}, {0, 1, 1, 0}, 2, false},
                  {{'x'}, {'y', 0x2342F}, {1, 0, 0, 0}, 0, true}};
  // Stops the test on a mismatch, because the loop below uses the same index for both lists.
  ASSERT_EQ(rules.size(), std::size(expected));
  for (size_t i = 0; i < rules.size(); i++) {
    EXPECT_EQ(rules[i].reset_chars, expected[i].reset) << i;
    EXPECT_EQ(rules[i].target_chars, expected[i].target) << i;
    EXPECT_EQ(rules[i].level_shift, expected[i].shift) << i;
    EXPECT_EQ(rules[i].before, expected[i].before) << i;
    EXPECT_EQ(rules[i].has_context, expected[i].has_context) << i;
  }
  // The long lists for Japanese and Chinese must be read to their end; the counts would reveal
  // items that were dropped or split.
  EXPECT_EQ(parse_tailoring(tables::ja_rules, enum_uca_ver::UCA_V900).rules.size(), 968);
  EXPECT_EQ(parse_tailoring(tables::zh_rules, enum_uca_ver::UCA_V900).rules.size(), 526);
}

TEST(Tailoring, RejectsMistakes) {
  // Goes through `tailor`, since the last two messages aren't the parser's. The texts behind "at"
  // show where reading stopped: of "<<<<<" four signs make a shift and the fifth stands where a
  // character should be; in "bcdefgh" the h is the seventh character for six places; and "abcdef"
  // has filled the reset already when "/h" comes.
  struct {
    const char *rules, *message;
  } cases[] = {
      {"a < b", "EOF expected at 'a < b'"},
      {"& a", "Shift expected at ''"},
      {"& a <<<<< b", "Character expected at '< b'"},
      {"& a < bcdefgh", "Contraction is too long at 'h'"},
      {"& abcdef < g/h", "Expansion is too long at 'h'"},
      {"& [before 1]a < b", "Syntax error at ' [before 1]a < b'"},
      {"&[last nonsense] < b", "Syntax error at '[last nonsense] < b'"},
      {"& a < \x01", "Syntax error at ' \x01'"},
      {"& \\u110000 < b", "U+110000 is not a character of this version"},
      {"&[before 1]\\u0301 < b", "nothing primary before U+0301"},
  };
  for (auto& [rules, message] : cases) {
    try {
      tailor(rules, enum_uca_ver::UCA_V900, {});
      // Reached only if nothing was thrown. Another type of exception isn't caught here and fails
      // the test as well.
      ADD_FAILURE() << rules << " should fail";
    } catch (const TailoringError& error) {
      EXPECT_STREQ(error.what(), message);
    }
  }
}

}  // namespace
