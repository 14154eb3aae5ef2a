// Comparison and sort keys beside ICU at the same strength.

#include <unicode/uchar.h>
#include <unicode/ucol.h>
#include <unicode/unistr.h>

#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <unordered_map>

#include "bench/bench.hpp"
#include "collation/ctype_lib.hpp"
#include "collation/utf8.hpp"

namespace {

// Times our comparison and sort keys against ICU on texts in five scripts, and our lookup by name
// against a hash map. For each script, main has make_pairs cut random texts out of the decoded
// sample, then hands the same pairs to compare_with_icu once per collation. Text holds both
// encodings, so that no conversion runs on the clock. Only times are compared here, not the
// results of the two sides.
struct Script {
  const char* name;
  const char* sample;
};
// The samples in scripts that put spaces between words end with one, which keeps the last word
// apart from a piece that make_pairs appends after it.
constexpr Script scripts[] = {
    {"ASCII",
     "the harbour lies still in the morning and two boats come back with empty nets while children count gulls on the "
     "wall, nobody asks where the captain went last winter because every family here keeps one letter in a drawer "},
    {"accented Latin",
     "un été très léger où les élèves rêvaient déjà à la forêt, Žluťoučký kůň příšerně úpěl ďábelské ódy, "
     "größere Bäume hören später auf zu blühen, la niñez del señor Muñoz pasó más allá del río "},
    {"Cyrillic",
     "утром в гавани тихо и две лодки возвращаются с пустыми сетями, дети считают чаек на стене и никто не спрашивает "
     "куда ушёл капитан прошлой зимой потому что каждая семья хранит одно письмо в ящике стола "},
    {"Japanese",
     "朝の港は静かで、二そうの船が空の網を積んで帰ってくる。子どもたちは壁の上のカモメを数え、去年の冬に船長がどこへ"
     "行ったのかをだれもたずねない。どの家も引き出しに一通のてがみをしまっているからだ。カタカナのラベルもある。"},
    {"Chinese",
     "清晨的港口很安静两条船带着空网回来了孩子们数着墙上的海鸥没有人问船长去年冬天去了哪里因为这里每个家庭的抽屉里"
     "都放着一封信风从北方吹来老人关上窗户点起灯继续写他的故事直到天亮"},
};

std::u32string decode(const char* text) {
  std::u32string characters;
  auto at = reinterpret_cast<const uint8_t*>(text), end = at + std::string_view(text).size();
  char32_t code;
  // mb_wc gives the length of the character in bytes, which is the step to the next one. Zero or
  // less ends the loop, and that must also happen at the end of the text, since nothing else
  // checks for it.
  for (int length; (length = collation::mb_wc(code, at, end)) > 0; at += length) characters += code;
  return characters;
}

struct Text {
  explicit Text(const std::u32string& characters) {
    for (char32_t code : characters) collation::append_utf8(utf8, code);
    utf16 = icu::UnicodeString::fromUTF8(utf8);
  }
  std::string utf8;
  icu::UnicodeString utf16;
};

struct Pair {
  Text a, b;
};

/// Texts of 5 to 200 characters, short ones more often. Each stands beside one that has nothing to do with it, one that
/// differs at its end, and one that differs in the case of its first letter, as they meet in a sort or a join.
std::vector<Pair> make_pairs(const Script& script) {
  // The fixed seed gives the same texts on every run, so that times of two runs can be compared.
  std::mt19937 random(1);
  std::u32string sample = decode(script.sample);
  auto text = [&] {
    // The exponent is uniform in [0, 1), so the length is spread evenly on a logarithmic scale: 0
    // gives 5, 0.5 gives 31, and values near 1 give 199. Half of the texts thus have at most 31
    // characters.
    size_t length = size_t(5 * std::pow(40, std::uniform_real_distribution<>()(random)));
    // Each piece starts at a random place and stops at the sample's end or at the wanted length.
    // It has at least one character, so the loop ends, with exactly that length.
    std::u32string result;
    while (result.size() < length) result += sample.substr(random() % sample.size(), length - result.size());
    return result;
  };
  std::vector<Pair> pairs;
  for (int i = 0; i < 60; i++) {
    std::u32string a = text(), changed = a, capital = a;
    // By chance this may be the same character again, and then the two texts are equal.
    changed.back() = sample[random() % sample.size()];
    // Maps one code point to one code point. Where there is no case, as in Chinese, the text stays
    // equal to a.
    capital[0] = char32_t(u_toupper(UChar32(a[0])));
    for (const std::u32string& b : {text(), changed, capital}) pairs.push_back({Text(a), Text(b)});
  }
  // Without this the three kinds would follow each other in a fixed pattern.
  std::shuffle(pairs.begin(), pairs.end(), random);
  return pairs;
}

struct Rival {
  const char* name;
  const char* locale;
  UCollationStrength strength;
};
// ICU's primary strength ignores accents and case, like ai_ci, and its tertiary strength tells
// both apart, like as_cs.
constexpr Rival rivals[] = {{"utf8mb4_0900_ai_ci", "", UCOL_PRIMARY},
                            {"utf8mb4_general_ci", "", UCOL_PRIMARY},
                            {"utf8mb4_bin", "", UCOL_IDENTICAL},
                            {"utf8mb4_ja_0900_as_cs", "ja", UCOL_TERTIARY}};

void compare_with_icu(Bench& bench, const Rival& rival, const Script& script, const std::vector<Pair>& pairs) {
  using namespace collation;
  UErrorCode status = U_ZERO_ERROR;
  UCollator* icu = ucol_open(rival.locale, &status);
  ucol_setStrength(icu, rival.strength);
  const CHARSET_INFO* ours = get_collation_by_name(rival.name);
  // Cuts by length alone, so the names of all rivals must begin with this prefix.
  std::string name = std::string(script.name) + " " + std::string(rival.name).substr(std::strlen("utf8mb4_"));

  int sum = 0;
  bench.compare(
      "collation/compare " + name, pairs.size(),
      [&] {
        for (auto& [a, b] : pairs) sum += my_strnncoll(ours, a.utf8, b.utf8) < 0;
        keep(sum);
      },
      [&] {
        for (auto& [a, b] : pairs) {
          sum +=
              ucol_strcollUTF8(icu, a.utf8.data(), int(a.utf8.size()), b.utf8.data(), int(b.utf8.size()), &status) < 0;
        }
        keep(sum);
      });

  static uint8_t key[16384];
  size_t factor = my_strnxfrmlen(ours, 4);
  bench.compare(
      "collation/sort key " + name, pairs.size(),
      [&] {
        // Makes a key of a but not of b, so that one pair counts as one item.
        for (auto& [a, b] : pairs) {
          sum += int(my_strnxfrm(ours, key, a.utf8.size() * factor, UINT32_MAX, a.utf8, 0));
          keep(key);
        }
      },
      [&] {
        for (auto& [a, b] : pairs) {  // from UTF-16, converted before
          sum += ucol_getSortKey(icu, a.utf16.getBuffer(), a.utf16.length(), key, sizeof key);
          keep(key);
        }
      });
  ucol_close(icu);
}

void look_up(Bench& bench) {
  std::unordered_map<std::string, const collation::CHARSET_INFO*> map;
  for (const Rival& rival : rivals) map[rival.name] = collation::get_collation_by_name(rival.name);
  bench.compare(
      "collation/look up by name", std::size(rivals),
      [&] {
        for (const Rival& rival : rivals) keep(collation::get_collation_by_name(rival.name));
      },
      [&] {
        // find needs a std::string, so the rival's time includes making one from the name.
        for (const Rival& rival : rivals) keep(map.find(rival.name));
      });
}

}  // namespace

int main(int argc, char** argv) {
  Bench bench(argc, argv);
  look_up(bench);
  for (const Script& script : scripts) {
    std::vector<Pair> pairs = make_pairs(script);
    for (const Rival& rival : rivals) compare_with_icu(bench, rival, script, pairs);
  }
}
