// Texts that grow.

#include <cstdarg>
#include <cstdio>

#include "host/base.h"

namespace {

void reserve(StringInfo text, int addition) {
  // One more byte for the terminator, which `len` doesn't count. With 1000 bytes in a buffer of
  // 1024, adding 100 needs 1101 and doubles it to 2048.
  int needed = text->len + addition + 1;
  if (needed <= text->maxlen) return;
  while (text->maxlen < needed) text->maxlen *= 2;
  text->data = static_cast<char*>(repalloc(text->data, text->maxlen));
}

}  // namespace

char* pvsprintf(const char* format, va_list arguments) {
  va_list again;
  // The measuring pass uses up its va_list, so it gets a copy and the original is left for the
  // writing pass.
  va_copy(again, arguments);
  Size size = vsnprintf(nullptr, 0, format, again) + 1;
  va_end(again);
  char* result = static_cast<char*>(palloc(size));
  vsnprintf(result, size, format, arguments);
  return result;
}

char* psprintf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char* result = pvsprintf(format, arguments);
  va_end(arguments);
  return result;
}

StringInfo makeStringInfo() {
  StringInfo text = static_cast<StringInfo>(palloc(sizeof(StringInfoData)));
  initStringInfo(text);
  return text;
}

void initStringInfo(StringInfo text) {
  // Must be above zero, because reserve grows it by doubling.
  text->maxlen = 1024;
  text->data = static_cast<char*>(palloc(text->maxlen));
  text->len = 0;
  text->data[0] = '\0';
}

void appendStringInfo(StringInfo text, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  // Formatted into a buffer of its own first, so the arguments may point into `text` itself.
  char* addition = pvsprintf(format, arguments);
  va_end(arguments);
  appendStringInfoString(text, addition);
  pfree(addition);
}

void appendStringInfoString(StringInfo text, const char* addition) {
  appendBinaryStringInfo(text, addition, static_cast<int>(strlen(addition)));
}

void appendStringInfoChar(StringInfo text, char addition) { appendBinaryStringInfo(text, &addition, 1); }

void appendStringInfoSpaces(StringInfo text, int count) {
  // A negative count, as from a width already exceeded, adds nothing.
  if (count <= 0) return;
  reserve(text, count);
  memset(text->data + text->len, ' ', count);
  text->len += count;
  text->data[text->len] = '\0';
}

// Zero bytes in `addition` are copied like others. It must lie outside text->data, which reserve
// may move before the copy.
void appendBinaryStringInfo(StringInfo text, const char* addition, int length) {
  reserve(text, length);
  memcpy(text->data + text->len, addition, length);
  text->len += length;
  text->data[text->len] = '\0';
}
