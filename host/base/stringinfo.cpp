// Texts that grow.

#include <cstdarg>
#include <cstdio>

#include "host/base.h"

namespace {

void reserve(StringInfo text, int addition) {
  int needed = text->len + addition + 1;
  if (needed <= text->maxlen) return;
  while (text->maxlen < needed) text->maxlen *= 2;
  text->data = static_cast<char*>(repalloc(text->data, text->maxlen));
}

char* print(Size* length, const char* format, va_list arguments) {
  va_list again;
  va_copy(again, arguments);
  *length = vsnprintf(nullptr, 0, format, again);
  va_end(again);
  char* result = static_cast<char*>(palloc(*length + 1));
  vsnprintf(result, *length + 1, format, arguments);
  return result;
}

}  // namespace

char* psprintf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Size length;
  char* result = print(&length, format, arguments);
  va_end(arguments);
  return result;
}

StringInfo makeStringInfo() {
  StringInfo text = static_cast<StringInfo>(palloc(sizeof(StringInfoData)));
  initStringInfo(text);
  return text;
}

void initStringInfo(StringInfo text) {
  text->maxlen = 1024;
  text->data = static_cast<char*>(palloc(text->maxlen));
  resetStringInfo(text);
}

void resetStringInfo(StringInfo text) {
  text->len = text->cursor = 0;
  text->data[0] = '\0';
}

void appendStringInfo(StringInfo text, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Size length;
  char* addition = print(&length, format, arguments);
  va_end(arguments);
  appendBinaryStringInfo(text, addition, static_cast<int>(length));
  pfree(addition);
}

void appendStringInfoString(StringInfo text, const char* addition) {
  appendBinaryStringInfo(text, addition, static_cast<int>(strlen(addition)));
}

void appendStringInfoChar(StringInfo text, char addition) { appendBinaryStringInfo(text, &addition, 1); }

void appendStringInfoSpaces(StringInfo text, int count) {
  if (count <= 0) return;
  reserve(text, count);
  memset(text->data + text->len, ' ', count);
  text->len += count;
  text->data[text->len] = '\0';
}

void appendBinaryStringInfo(StringInfo text, const char* addition, int length) {
  reserve(text, length);
  memcpy(text->data + text->len, addition, length);
  text->len += length;
  text->data[text->len] = '\0';
}
