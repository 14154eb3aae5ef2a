#pragma once
// Most keys and texts are short, and a call of the C library would cost more than the work on them. These take whole
// words instead, which overlap where they must, and touch nothing outside the bytes.

#include <cstdint>
#include <cstring>
#include <string_view>

namespace engine {

template <class Word>
Word load_word(const void* from) {
  Word word;
  std::memcpy(&word, from, sizeof word);
  return word;
}

/// The last 1 to 7 bytes as a little-endian number: all there are, unless there are at least eight.
inline uint64_t last_bytes(std::string_view bytes, size_t count) {
  if (bytes.size() >= 8) return load_word<uint64_t>(bytes.end() - 8) >> (64 - 8 * count);
  if (count >= 4)
    return load_word<uint32_t>(bytes.data()) | uint64_t(load_word<uint32_t>(bytes.end() - 4)) << 8 * (count - 4);
  auto in_place = [&](size_t i) { return uint64_t(uint8_t(bytes[i])) << 8 * i; };
  return in_place(0) | in_place(count / 2) | in_place(count - 1);
}

inline bool equal_bytes(std::string_view a, std::string_view b) {
  size_t size = a.size();
  if (size != b.size()) return false;
  if (size < 8) return size == 0 || last_bytes(a, size) == last_bytes(b, size);
  auto differ_at = [&](size_t i) { return load_word<uint64_t>(&a[i]) != load_word<uint64_t>(&b[i]); };
  for (size_t i = 0; i + 8 < size; i += 8)
    if (differ_at(i)) return false;
  return !differ_at(size - 8);
}

/// Copies the first and the last `Word` of a text that is at least one and at most two of them long.
template <class Word>
void copy_ends(char* to, std::string_view text) {
  Word first = load_word<Word>(text.data()), last = load_word<Word>(text.end() - sizeof(Word));
  std::memcpy(to, &first, sizeof(Word));
  std::memcpy(to + text.size() - sizeof(Word), &last, sizeof(Word));
}

inline void copy_text(char* to, std::string_view text) {
  if (text.size() > 16)
    std::memcpy(to, text.data(), text.size());
  else if (text.size() >= 8)
    copy_ends<uint64_t>(to, text);
  else if (text.size() >= 4)
    copy_ends<uint32_t>(to, text);
  else
    for (size_t i = 0; i < text.size(); i++) to[i] = text[i];
}

}  // namespace engine
