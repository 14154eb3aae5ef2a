#!/usr/bin/env python3
"""Makes the weight tables of the collations from published Unicode data.

    collation/tools/make_tables.py FOLDER_WITH_THE_DATA

writes collation/tables/tables.bin and tables.inc. The build uses these two only; run this again when the
format of the tables changes. collation/tables/README.md says where the data comes from.
"""

import re
import struct
import sys
from pathlib import Path

source = Path(sys.argv[1])
target = Path(__file__).resolve().parent.parent / "tables"


def expect(what, found, wanted):
    if found != wanted:
        sys.exit(f"{what}: {found}, but should be {wanted}")


# ---- What one code point weighs, packed into 32 bits. collation/weights.hpp reads this. ----

PREFIXED, IMPLICIT, STRING, HANGUL, TANGUT = (kind << 29 for kind in (1, 2, 3, 6, 7))
HIDDEN_SCRIPT_LEAD = 0xFB86


class WeightPages:
    """Pages of 256 packed code points, each kept once for all collations."""

    def __init__(self):
        self.pages, self.strings, self.places = {}, [], {}

    def add(self, elements, unlisted):
        """Returns for every page of Unicode the number of the one that holds it. `unlisted` packs the code points
        without an entry in `elements`: whole pages of these are few different ones."""
        numbers = []
        for page in range(0x1100):
            codes = range(page << 8, (page + 1) << 8)
            packed = tuple(self.pack(elements[c]) if c in elements else unlisted(c) for c in codes)
            numbers.append(self.pages.setdefault(packed, len(self.pages)))
        return numbers

    def pack(self, elements):
        if not elements:
            return 0
        rest = list(elements)
        primary, secondary, tertiary = rest[0]
        bits = 0
        if primary and secondary == 0x20 and tertiary:
            bits = primary | tertiary << 16
            if primary == HIDDEN_SCRIPT_LEAD:
                bits = PREFIXED | rest.pop(1)[0] | tertiary << 16
            rest.pop(0)
        if rest and rest[0][0] == 0 and 0x20 < rest[0][1] <= 0x11F and rest[0][2] == 2:
            bits |= rest.pop(0)[1] - 0x20 << 21
        return STRING | self.place(tuple(elements)) if rest else bits

    def place(self, elements):
        """Where the elements stand among the strings: their number, then three weights each."""
        if elements not in self.places:
            self.places[elements] = len(self.strings)
            self.strings += [len(elements)] + [weight for element in elements for weight in element]
        return self.places[elements]


# ---- The default tables of the Unicode Collation Algorithm ----


def read_elements(version):
    """Code point -> list of (primary, secondary, tertiary). Sequences of several code points are left out."""
    elements = {}
    for line in (source / f"allkeys-{version}.txt").read_text("utf-8").splitlines():
        match = re.match(r"([0-9A-F]+)\s*;\s*(\S+)", line)
        if match:
            weights = re.findall(r"\[[.*]([0-9A-F]+)\.([0-9A-F]+)\.([0-9A-F]+)", match[2])
            elements[int(match[1], 16)] = [tuple(int(w, 16) for w in element) for element in weights]
    return elements


def last_regular_character(elements):
    return max((weights[0][0], code) for code, weights in elements.items() if weights and weights[0][0] < 0xFB00)[1]


def within(code, *ranges):
    return any(first <= code <= last for first, last in ranges)


def implicit_lead_520(code):
    base = 0xFB80 if within(code, (0x3400, 0x4DB5)) else 0xFB40 if within(code, (0x4E00, 0x9FA5)) else 0xFBC0
    return base + (code >> 15)


def implicit_lead_900(code):
    rare_han = (0x3400, 0x4DB5), (0x20000, 0x2A6D6), (0x2A700, 0x2B734), (0x2B740, 0x2B81D), (0x2B820, 0x2CEA1)
    if within(code, (0x17000, 0x18AFF)):
        return 0xFB00
    if within(code, (0x4E00, 0x9FD5), (0xFA0E, 0xFA29)):
        return 0xFB40 + (code >> 15)
    return (0xFB80 if within(code, *rare_han) else 0xFBC0) + (code >> 15)


def unlisted_400(code):
    return 2 << 16 | 0xFFFD if code > 0xFFFF else unlisted_520(code)


def unlisted_520(code):
    return IMPLICIT | 2 << 16 | implicit_lead_520(code)


def unlisted_900(code, change_lead=lambda lead: lead):
    if within(code, (0xAC00, 0xD6FF)):
        return HANGUL
    return (TANGUT if within(code, (0x17000, 0x18AFF)) else IMPLICIT) | 2 << 16 | change_lead(implicit_lead_900(code))


def expect_pages(version, elements, count):
    expect(f"pages of {version}", len({code >> 8 for code in elements}), count)


def old_elements(version, last_code, page_count, last_regular):
    """The older collations look at primary weights only, at most eight of a character."""
    elements = {
        code: [(primary, 0x20, tertiary) for primary, _, tertiary in weights if primary][:8]
        for code, weights in read_elements(version).items()
        if code <= last_code
    }
    expect(f"last regular character of {version}", last_regular_character(elements), last_regular)
    expect_pages(version, elements, page_count)
    return elements


def elements_900():
    elements = {}
    for code, weights in read_elements("9.0.0").items():
        weights = [] if all(w == (0, 0, 0) for w in weights) else weights[:8]
        for level in range(3):  # a character without a first weight has none at all
            if weights and not weights[0][level] and any(w[level] for w in weights):
                sys.exit(f"U+{code:04X}: a later weight without a first one")
        elements[code] = weights
    for code in range(0xD700, 0xD7A4):  # the only syllables in a page that holds other characters, too
        syllable = code - 0xAC00
        letters = [0x1100 + syllable // 588, 0x1161 + syllable % 588 // 28]
        if syllable % 28:
            letters.append(0x11A7 + syllable % 28)
        elements[code] = [(elements[letter][0][0], 0x20, 3) for letter in letters]
    for code in range(0x20, 0x7F):
        if len(elements[code]) != 1 or 0 in elements[code][0]:
            sys.exit(f"U+{code:04X} isn't one element with three weights")
    expect("last regular character of 9.0.0", last_regular_character(elements), 0x14646)
    expect("its weight", elements[0x14646][0][0], 0x54A3)
    expect_pages("9.0.0", elements, 149)
    return elements


# ---- Orders that put other scripts first ----


def move_scripts(elements, moves):
    """Moves ranges of primary weights. What moves to 0 goes behind the Han characters, by a lead of its own."""

    def moved(element):
        primary, secondary, tertiary = element
        for old_first, old_last, new_first in moves:
            if old_first <= primary <= old_last:
                if new_first == 0:
                    return [(HIDDEN_SCRIPT_LEAD, secondary, tertiary), (primary, 0, 0)]
                return [(primary - old_first + new_first, secondary, tertiary)]
        return [element]

    return {code: [new for element in weights for new in moved(element)] for code, weights in elements.items()}


def read_order(name, count):
    order = [ord(char) for char in (source / name).read_text("utf-8") if not char.isspace()]
    expect(name, (len(order), len(set(order))), (count, count))
    return order


LATIN_THEN_KANA = (0x1C47, 0x1FB5, 0x1C47), (0x3D5A, 0x3D8B, 0x1FB6), (0x1FB6, 0x3D59, 0), (0x3D8C, 0x54A3, 0)
LATIN_THEN_CYRILLIC = (0x1C47, 0x1FB5, 0x1C47), (0x2022, 0x21E1, 0x1FB6), (0x1FB6, 0x2021, 0x2176)
CYRILLIC_FIRST = (0x2022, 0x21E1, 0x1C47), (0x1C47, 0x2021, 0x1E07)


def japanese_elements(elements):
    """The Han characters of the Japanese standard follow all regular characters."""
    order = read_order("ja_jisx0208_order.txt", 6355)
    han = {code: [(0x54A4 + place, 0x20, 2)] for place, code in enumerate(order)}
    expect("Japanese weights", [han[0x4E00][0][0], han[0x4E01][0][0]], [0x54EF, 0x5BF7])
    return move_scripts(elements, LATIN_THEN_KANA) | han


def chinese_lead(lead):
    leads = {0xFB00: 0xF621, 0xFB40: 0xBDBF, 0xFB41: 0xBDC0, 0xFB80: 0xBDC1, 0xFB84: 0xBDC2, 0xFB85: 0xBDC3}
    return leads.get(lead, lead - 0x059E)


def chinese_elements(elements):
    """The Han characters stand where Latin begins, ordered by their sound, and every other script behind them."""
    order = read_order("zh_pinyin_order_cldr34.txt", 41336)
    han = {code: 0x1C47 + place for place, code in enumerate(order)}
    expect("Chinese weights", [han[0x4E00], han[0x4E01], han[0x2E80]], [0xA63E, 0x33F8, 0xAC63])
    expect("Chinese pages", len({code >> 8 for code in han}), 295)

    def changed(weights):
        weights, result = list(weights), []
        while weights:
            primary, secondary, tertiary = weights.pop(0)
            if within(primary, (0x1C47, 0x54A3)):
                primary += 0xBDC4 - 0x1C47
            elif primary >= 0xFB00 and weights:  # the first of two implicit weights
                trail = weights.pop(0)
                base = 0xFB40 if primary < 0xFB80 else 0xFB80 if primary < 0xFBC0 else 0xFBC0
                code = primary - base << 15 | trail[0] & 0x7FFF
                if within(primary, (0xFB40, 0xFBC1)) and code in han:
                    result += [(han[code], secondary, tertiary), (0, *trail[1:])]
                else:
                    result += [(chinese_lead(primary), secondary, tertiary), trail]
                continue
            elif primary >= 0xFB00:
                primary = chinese_lead(primary)
            result.append((primary, secondary, tertiary))
        return result

    return {code: changed(w) for code, w in elements.items()} | {code: [(w, 0x20, 2)] for code, w in han.items()}


# ---- The character database ----


def read_characters(version):
    """Code point -> fields. Ranges are given by their ends, which is enough here."""
    lines = (source / f"UnicodeData-{version}.txt").read_text("utf-8").splitlines()
    return {int(fields[0], 16): fields for fields in (line.split(";") for line in lines)}


def canonical_decomposition(characters, code):
    mapping = characters[code][5] if code in characters else ""
    if not mapping or mapping.startswith("<"):
        return [code]
    return [part for piece in mapping.split() for part in canonical_decomposition(characters, int(piece, 16))]


def decompositions():
    """Rows of a code point and the up to four that it is composed of."""
    characters = read_characters("9.0.0")
    rows = []
    for code, fields in characters.items():
        if fields[5] and not fields[5].startswith("<"):
            parts = canonical_decomposition(characters, code)
            rows.append([code] + parts + [0] * (4 - len(parts)))
    expect("all decompositions", sum(fields[5] != "" for fields in characters.values()), 5722)
    expect("canonical decompositions", len(rows), 2060)
    return rows


def combining_marks():
    """Rows of a mark and its class."""
    marks = [[code, int(f[3])] for code, f in read_characters("9.0.0").items() if int(f[3]) and f[2] == "Mn"]
    expect("combining marks", len(marks), 794)
    return marks


# The pages that hold letters with case or diacritics. Every other character weighs its own code point.
GENERAL_PAGES = {0x00, 0x01, 0x02, 0x03, 0x04, 0x05, 0x1E, 0x1F, 0x21, 0x24, 0xFF}


def general_weights():
    """A letter weighs as the capital of its base letter."""
    characters = read_characters("3.0.0")
    exceptions = {0xDF: ord("S"), 0x419: 0x419, 0x439: 0x419}

    def capital(code):
        upper = characters[code][12] if code in characters else ""
        return int(upper, 16) if upper else code

    def weight(code):
        if code in exceptions:
            return exceptions[code]
        if code in characters and characters[code][2].startswith("L"):
            code = canonical_decomposition(characters, code)[0]
        return capital(code)

    pinned = {
        0x20: 0x20, 0x61: 0x41, 0xC5: 0x41, 0xE6: 0xC6, 0xE9: 0x45, 0xF7: 0xF7, 0xFF: 0x59, 0x130: 0x49, 0x131: 0x49,
        0x153: 0x152, 0x1C4: 0x1C4, 0x1C5: 0x1C4, 0x1C6: 0x1C4, 0x3C2: 0x3A3, 0x3C3: 0x3A3, 0x401: 0x415, 0x451: 0x415,
        0x2170: 0x2160, 0xFF41: 0xFF21, 0xFFFD: 0xFFFD,
    }  # fmt: skip
    for code, wanted in pinned.items():
        expect(f"general weight of U+{code:04X}", weight(code), wanted)
    return [weight(code) if code >> 8 in GENERAL_PAGES else code for code in range(0x10000)]


# ---- Tailorings ----


def read_rules(name):
    """The rules with most characters written as themselves: half the size."""

    def plain(match):
        code = int(match[1], 16)
        return chr(code) if 0x80 <= code <= 0xFFFF else match[0]

    return re.sub(r"\\u([0-9A-Fa-f]+)", plain, (source / name).read_text("utf-8").strip()).encode("utf-8") + b"\0"


# ---- Output ----

weights = WeightPages()
regular = elements_900()
orders = {
    "uca400": weights.add(old_elements("4.0.0", 0xFFFF, 59, 0xA48C), unlisted_400),
    "uca520": weights.add(old_elements("5.2.0", 0x10FFFF, 111, 0x1342E), unlisted_520),
    "uca900": weights.add(regular, unlisted_900),
    "latin_then_cyrillic": weights.add(move_scripts(regular, LATIN_THEN_CYRILLIC), unlisted_900),
    "cyrillic_first": weights.add(move_scripts(regular, CYRILLIC_FIRST), unlisted_900),
    "japanese": weights.add(japanese_elements(regular), unlisted_900),
    "chinese": weights.add(chinese_elements(regular), lambda code: unlisted_900(code, chinese_lead)),
}
tables = [("weight_pages", "uint32_t", [packed for page in weights.pages for packed in page])]
tables += [("weight_strings", "uint16_t", weights.strings)]
tables += [(f"{name}_order", "uint16_t", numbers) for name, numbers in orders.items()]
tables += [("decompositions", "Decomposition", decompositions())]
tables += [("combining_marks", "CombiningMark", combining_marks())]
tables += [("general_weights", "uint16_t", general_weights())]
tables += [("ja_rules", "char", read_rules("ja_cldr_30.rules.txt"))]
tables += [("zh_rules", "char", read_rules("zh_cldr_30.rules.txt"))]

# How the types of collation/tables.hpp lie in memory.
formats = {"uint32_t": "I", "uint16_t": "H", "char": "B", "Decomposition": "5I", "CombiningMark": "2I"}
data = bytearray()
lines = ["// Made by collation/tools/make_tables.py: type, name, count, and where it lies in tables.bin.\n"]
for name, type_name, values in tables:
    data += b"\0" * (-len(data) % 64)
    start = len(data)
    for value in values:
        data += struct.pack("<" + formats[type_name], *(value if isinstance(value, list) else [value]))
    lines.append(f"TABLE({type_name}, {name}, {len(values)}, {start}, {len(data) - start})\n")
target.mkdir(exist_ok=True)
(target / "tables.bin").write_bytes(data)
(target / "tables.inc").write_text("".join(lines))
