// Reports and errors. A report is put together on a small stack, because making one can raise another.

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <initializer_list>

#include "host/base.h"

sigjmp_buf* PG_exception_stack;
ErrorContextCallback* error_context_stack;
void (*emit_log_hook)(const ErrorData* report);
volatile int InterruptPending, QueryCancelPending;

namespace {

constexpr int stack_size = 5;
ErrorData reports[stack_size];
// Index of the report being made, -1 when there is none. An ERROR leaves it raised until
// FlushErrorState.
int depth = -1;

ErrorData& current() {
  if (depth < 0) {
    fputs("PANIC: no report is being made\n", stderr);
    abort();
  }
  return reports[depth];
}

// Texts go to ErrorContext so that they outlive the context in which the error arose.
char* format_message(const char* format, va_list arguments) {
  MemoryContext old_context = MemoryContextSwitchTo(ErrorContext);
  char* message = pvsprintf(format, arguments);
  MemoryContextSwitchTo(old_context);
  return message;
}

void print(const ErrorData& report) {
  fprintf(stderr, "%s: %s\n",
          report.elevel >= ERROR     ? "ERROR"
          : report.elevel == WARNING ? "WARNING"
                                     : "LOG",
          report.message ? report.message : "missing error text");
}

}  // namespace

void errstart(int elevel) {
  if (++depth >= stack_size) {
    fputs("PANIC: too many errors while reporting an error\n", stderr);
    abort();
  }
  // A default that errcode may replace later in the same ereport.
  int code = elevel >= ERROR ? ERRCODE_INTERNAL_ERROR : elevel == WARNING ? ERRCODE_WARNING : 0;
  reports[depth] = {elevel, code, nullptr, nullptr, nullptr};
}

// Context callbacks run first, so the hook and whoever catches the error see their lines. An ERROR
// leaves by the jump with its report still on the stack and ErrorContext still current, so the
// catcher has to switch contexts itself.
void errfinish() {
  ErrorData& report = current();
  MemoryContext old_context = MemoryContextSwitchTo(ErrorContext);
  for (ErrorContextCallback* entry = error_context_stack; entry; entry = entry->previous) entry->callback(entry->arg);
  if (report.elevel >= ERROR) {
    if (!PG_exception_stack) {
      print(report);
      abort();
    }
    siglongjmp(*PG_exception_stack, 1);
  }
  emit_log_hook ? emit_log_hook(&report) : print(report);
  MemoryContextSwitchTo(old_context);
  // A nested report shares ErrorContext with the one around it, so the texts are freed only when
  // the outermost is done. A hook must copy what it wants to keep.
  if (--depth < 0) MemoryContextReset(ErrorContext);
}

int errcode(int sqlerrcode) {
  current().sqlerrcode = sqlerrcode;
  return 0;
}

// The functions return 0 merely to fit into the expression that ereport evaluates. A second call
// for the same field replaces the text.
#define DEFINE_REPORT_TEXT(function, field)              \
  int function(const char* format, ...) {                \
    va_list arguments;                                   \
    va_start(arguments, format);                         \
    current().field = format_message(format, arguments); \
    va_end(arguments);                                   \
    return 0;                                            \
  }
DEFINE_REPORT_TEXT(errmsg, message)
DEFINE_REPORT_TEXT(errmsg_internal, message)
DEFINE_REPORT_TEXT(errdetail, detail)

int errcontext(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char* line = format_message(format, arguments);
  va_end(arguments);
  ErrorData& report = current();
  // Lines are joined in order of arrival: "inner", then "outer", gives "inner\nouter".
  if (report.context) {
    MemoryContext old_context = MemoryContextSwitchTo(ErrorContext);
    line = psprintf("%s\n%s", report.context, line);
    MemoryContextSwitchTo(old_context);
  }
  report.context = line;
  return 0;
}

// The report stays as it is on the stack, so this must come before any FlushErrorState, and
// PG_exception_stack must already point to the outer handler.
void pg_re_throw() {
  if (!PG_exception_stack) {
    print(current());
    abort();
  }
  siglongjmp(*PG_exception_stack, 1);
}

// Call it before FlushErrorState, which frees the originals, and from a context other than
// ErrorContext, where the copy would be freed too.
ErrorData* CopyErrorData() {
  const ErrorData& report = current();
  Assert(CurrentMemoryContext != ErrorContext);
  ErrorData* copy = static_cast<ErrorData*>(palloc(sizeof(ErrorData)));
  *copy = report;
  for (char** field : {&copy->message, &copy->detail, &copy->context})
    if (*field) *field = pstrdup(*field);
  return copy;
}

void FlushErrorState() {
  // Drops every level at once, including reports that were unfinished when a nested error jumped
  // out.
  depth = -1;
  MemoryContextReset(ErrorContext);
}

void ExceptionalCondition(const char* text, const char* filename, int lineno) {
  ereport(ERROR, (errmsg_internal("%s", text), errcontext("%s:%d", filename, lineno)));
}

void ProcessInterrupts() {
  // The flags are cleared before raising because ereport doesn't return here; a cancel flag left
  // set would hit the next statement as well.
  InterruptPending = false;
  if (QueryCancelPending) {
    QueryCancelPending = false;
    ereport(ERROR, (errcode(ERRCODE_QUERY_CANCELED), errmsg("canceling statement due to user request")));
  }
}
