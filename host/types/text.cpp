// Texts as values. They are UTF-8.

#include "host/catalog.h"

// The length is in bytes. The stored size includes the header, and no terminator is added, so
// readers must go by the size.
text* cstring_to_text_with_len(const char* value, int length) {
  text* result = static_cast<text*>(palloc(VARHDRSZ + length));
  SET_VARSIZE(result, VARHDRSZ + length);
  memcpy(result->data, value, length);
  return result;
}

text* cstring_to_text(const char* value) { return cstring_to_text_with_len(value, static_cast<int>(strlen(value))); }

char* text_to_cstring(const text* value) {
  Size length = VARSIZE_ANY_EXHDR(value);
  char* result = static_cast<char*>(palloc(length + 1));
  memcpy(result, value->data, length);
  result[length] = '\0';
  return result;
}

namespace {

// UTF-8 continuation bytes have the form 10xxxxxx; any other byte starts a character.
bool begins_character(char byte) { return (byte & 0xC0) != 0x80; }

}  // namespace

int pg_mbstrlen_with_len(const char* value, int length) {
  int characters = 0;
  for (int i = 0; i < length; i++) characters += begins_character(value[i]);
  return characters;
}

int pg_mbcharcliplen(const char* value, int length, int limit) {
  for (int i = 0; i < length; i++)
    if (begins_character(value[i]) && limit-- == 0) return i;
  return length;
}
