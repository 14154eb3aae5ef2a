#pragma once
// What everything in the server stands on: values, memory, text buffers, errors, settings and resource owners.

#include <csetjmp>
#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cstring>

#pragma GCC visibility push(default)
extern "C" {

// ---- values ----

using int16 = int16_t;
using int32 = int32_t;
using int64 = int64_t;
using uint8 = uint8_t;
using uint16 = uint16_t;
using uint32 = uint32_t;
using uint64 = uint64_t;
using Size = size_t;

using Datum = uintptr_t;
using Oid = uint32;
using Index = uint32;
using AttrNumber = int16;

inline constexpr Oid InvalidOid = 0;
inline constexpr int BLCKSZ = 8192;
inline constexpr int NAMEDATALEN = 64;

struct NameData {
  char data[NAMEDATALEN];
};
using Name = NameData*;

#define OidIsValid(id) ((id) != InvalidOid)
#define NameStr(name) ((name).data)

inline Datum PointerGetDatum(const void* value) { return reinterpret_cast<Datum>(value); }
inline char* DatumGetPointer(Datum value) { return reinterpret_cast<char*>(value); }
inline Datum CStringGetDatum(const char* value) { return PointerGetDatum(value); }
inline char* DatumGetCString(Datum value) { return DatumGetPointer(value); }
inline Datum BoolGetDatum(bool value) { return value ? 1 : 0; }
inline bool DatumGetBool(Datum value) { return value != 0; }
inline Datum Int16GetDatum(int16 value) { return static_cast<Datum>(static_cast<int64>(value)); }
inline int16 DatumGetInt16(Datum value) { return static_cast<int16>(value); }
inline Datum Int32GetDatum(int32 value) { return static_cast<Datum>(static_cast<int64>(value)); }
inline int32 DatumGetInt32(Datum value) { return static_cast<int32>(value); }
inline Datum Int64GetDatum(int64 value) { return static_cast<Datum>(value); }
inline int64 DatumGetInt64(Datum value) { return static_cast<int64>(value); }
inline Datum ObjectIdGetDatum(Oid value) { return value; }
inline Oid DatumGetObjectId(Datum value) { return static_cast<Oid>(value); }
inline Datum NameGetDatum(const NameData* value) { return PointerGetDatum(value); }
inline Name DatumGetName(Datum value) { return reinterpret_cast<Name>(value); }

inline Datum Float4GetDatum(float value) {
  uint32 bits;
  memcpy(&bits, &value, sizeof bits);
  return bits;
}
inline float DatumGetFloat4(Datum value) {
  uint32 bits = static_cast<uint32>(value);
  float result;
  memcpy(&result, &bits, sizeof result);
  return result;
}
inline Datum Float8GetDatum(double value) {
  Datum result;
  memcpy(&result, &value, sizeof result);
  return result;
}
inline double DatumGetFloat8(Datum value) {
  double result;
  memcpy(&result, &value, sizeof result);
  return result;
}

// ---- memory ----

/// Memory is taken from the current context and given back with it: contexts form a tree, and resetting or deleting
/// one frees all that was allocated in it and everything below it.
using MemoryContext = struct MemoryContextData*;

extern MemoryContext CurrentMemoryContext;
extern MemoryContext TopMemoryContext;
extern MemoryContext ErrorContext;

#define ALLOCSET_DEFAULT_MINSIZE 0
#define ALLOCSET_DEFAULT_INITSIZE (8 * 1024)
#define ALLOCSET_DEFAULT_MAXSIZE (8 * 1024 * 1024)
#define ALLOCSET_DEFAULT_SIZES ALLOCSET_DEFAULT_MINSIZE, ALLOCSET_DEFAULT_INITSIZE, ALLOCSET_DEFAULT_MAXSIZE

/// The name must outlive the context. The first block has the initial size; later ones double up to the largest.
MemoryContext AllocSetContextCreate(MemoryContext parent, const char* name, Size minimum, Size initial_block,
                                    Size largest_block);
void MemoryContextReset(MemoryContext context);
void MemoryContextDelete(MemoryContext context);
MemoryContext GetMemoryChunkContext(void* pointer);
/// Bytes held from the system, the contexts below included.
Size MemoryContextMemAllocated(MemoryContext context);

inline MemoryContext MemoryContextSwitchTo(MemoryContext context) {
  MemoryContext old = CurrentMemoryContext;
  CurrentMemoryContext = context;
  return old;
}

void* palloc(Size size);
void* palloc0(Size size);
void* repalloc(void* pointer, Size size);
void pfree(void* pointer);
void* MemoryContextAllocZero(MemoryContext context, Size size);
char* MemoryContextStrdup(MemoryContext context, const char* text);
char* pstrdup(const char* text);
char* pnstrdup(const char* text, Size length);
char* pvsprintf(const char* format, va_list arguments);
char* psprintf(const char* format, ...) __attribute__((format(printf, 1, 2)));

/// A text that grows. It lives in the context that was current when it was started.
struct StringInfoData {
  char* data;  // ends with a NUL
  int len, maxlen;
};
using StringInfo = StringInfoData*;

StringInfo makeStringInfo();
void initStringInfo(StringInfo text);
void appendStringInfo(StringInfo text, const char* format, ...) __attribute__((format(printf, 2, 3)));
void appendStringInfoString(StringInfo text, const char* addition);
void appendStringInfoChar(StringInfo text, char addition);
void appendStringInfoSpaces(StringInfo text, int count);
void appendBinaryStringInfo(StringInfo text, const char* addition, int length);

// ---- errors ----

enum { DEBUG1 = 14, NOTICE = 18, WARNING, ERROR };

#define MAKE_SQLSTATE(a, b, c, d, e) \
  (((a) - '0') + (((b) - '0') << 6) + (((c) - '0') << 12) + (((d) - '0') << 18) + (((e) - '0') << 24))

enum {
  ERRCODE_WARNING = MAKE_SQLSTATE('0', '1', '0', '0', '0'),
  ERRCODE_FEATURE_NOT_SUPPORTED = MAKE_SQLSTATE('0', 'A', '0', '0', '0'),
  ERRCODE_CARDINALITY_VIOLATION = MAKE_SQLSTATE('2', '1', '0', '0', '0'),
  ERRCODE_STRING_DATA_RIGHT_TRUNCATION = MAKE_SQLSTATE('2', '2', '0', '0', '1'),
  ERRCODE_NUMERIC_VALUE_OUT_OF_RANGE = MAKE_SQLSTATE('2', '2', '0', '0', '3'),
  ERRCODE_DIVISION_BY_ZERO = MAKE_SQLSTATE('2', '2', '0', '1', '2'),
  ERRCODE_INVALID_PARAMETER_VALUE = MAKE_SQLSTATE('2', '2', '0', '2', '3'),
  ERRCODE_INVALID_TEXT_REPRESENTATION = MAKE_SQLSTATE('2', '2', 'P', '0', '2'),
  ERRCODE_INSUFFICIENT_PRIVILEGE = MAKE_SQLSTATE('4', '2', '5', '0', '1'),
  ERRCODE_SYNTAX_ERROR = MAKE_SQLSTATE('4', '2', '6', '0', '1'),
  ERRCODE_AMBIGUOUS_COLUMN = MAKE_SQLSTATE('4', '2', '7', '0', '2'),
  ERRCODE_GROUPING_ERROR = MAKE_SQLSTATE('4', '2', '8', '0', '3'),
  ERRCODE_DATATYPE_MISMATCH = MAKE_SQLSTATE('4', '2', '8', '0', '4'),
  ERRCODE_UNDEFINED_COLUMN = MAKE_SQLSTATE('4', '2', '7', '0', '3'),
  ERRCODE_UNDEFINED_OBJECT = MAKE_SQLSTATE('4', '2', '7', '0', '4'),
  ERRCODE_UNDEFINED_FUNCTION = MAKE_SQLSTATE('4', '2', '8', '8', '3'),
  ERRCODE_UNDEFINED_TABLE = MAKE_SQLSTATE('4', '2', 'P', '0', '1'),
  ERRCODE_UNDEFINED_PARAMETER = MAKE_SQLSTATE('4', '2', 'P', '0', '2'),
  ERRCODE_OUT_OF_MEMORY = MAKE_SQLSTATE('5', '3', '2', '0', '0'),
  ERRCODE_CANT_CHANGE_RUNTIME_PARAM = MAKE_SQLSTATE('5', '5', 'P', '0', '2'),
  ERRCODE_QUERY_CANCELED = MAKE_SQLSTATE('5', '7', '0', '1', '4'),
  ERRCODE_CONNECTION_FAILURE = MAKE_SQLSTATE('0', '8', '0', '0', '6'),
  ERRCODE_INTERNAL_ERROR = MAKE_SQLSTATE('X', 'X', '0', '0', '0'),
};

struct ErrorData {
  int elevel;
  int sqlerrcode;
  char *message, *detail, *context;
};

/// A report of ERROR or above doesn't return: it jumps to `PG_exception_stack`, over every frame in between, and no
/// destructor runs.
#define ereport(elevel, fields)                          \
  do {                                                   \
    const int ereport_level = (elevel);                  \
    errstart(ereport_level);                             \
    (void)(fields);                                      \
    errfinish();                                         \
    if (ereport_level >= ERROR) __builtin_unreachable(); \
  } while (0)
#define elog(elevel, ...) ereport(elevel, errmsg_internal(__VA_ARGS__))

void errstart(int elevel);
void errfinish();
int errcode(int sqlerrcode);
int errmsg(const char* format, ...) __attribute__((format(printf, 1, 2)));
int errmsg_internal(const char* format, ...) __attribute__((format(printf, 1, 2)));
int errdetail(const char* format, ...) __attribute__((format(printf, 1, 2)));
/// Adds a line to the context.
int errcontext(const char* format, ...) __attribute__((format(printf, 1, 2)));

/// Where an ERROR jumps to.
extern sigjmp_buf* PG_exception_stack;

/// Called for every report, innermost first, to add a line with `errcontext`.
struct ErrorContextCallback {
  ErrorContextCallback* previous;
  void (*callback)(void* arg);
  void* arg;
};
extern ErrorContextCallback* error_context_stack;

/// Given every finished report below ERROR; without it they go to the standard error stream.
extern void (*emit_log_hook)(const ErrorData* report);

/// Raises the pending error again, unchanged.
[[noreturn]] void pg_re_throw();
/// A copy of the pending error in the current context.
ErrorData* CopyErrorData();
/// Forgets the pending errors: whoever catches one and doesn't raise it again calls this.
void FlushErrorState();

/// Checked in every build: some assertions keep a callback from reading a foreign record.
#define Assert(condition) ((condition) ? (void)0 : ExceptionalCondition("!(" #condition ")", __FILE__, __LINE__))
[[noreturn]] void ExceptionalCondition(const char* text, const char* filename, int lineno);

/// Set from another thread, served by the backend where it is safe to leave by an ERROR. No bools: the sanitizer's
/// check of these reads a volatile one only once in a loop.
extern volatile int InterruptPending;
extern volatile int QueryCancelPending;
void ProcessInterrupts();
#define CHECK_FOR_INTERRUPTS()                 \
  do {                                         \
    if (InterruptPending) ProcessInterrupts(); \
  } while (0)

// ---- settings ----

/// Who may change a setting, and when.
enum GucContext { PGC_POSTMASTER, PGC_SUSET, PGC_USERSET };
enum GucSource { PGC_S_DEFAULT, PGC_S_FILE, PGC_S_SESSION };

using GucBoolCheckHook = bool (*)(bool* newval, void** extra, GucSource source);
using GucIntCheckHook = bool (*)(int* newval, void** extra, GucSource source);
using GucRealCheckHook = bool (*)(double* newval, void** extra, GucSource source);
using GucStringCheckHook = bool (*)(char** newval, void** extra, GucSource source);
using GucBoolAssignHook = void (*)(bool newval, void* extra);
using GucIntAssignHook = void (*)(int newval, void* extra);
using GucRealAssignHook = void (*)(double newval, void* extra);
using GucStringAssignHook = void (*)(const char* newval, void* extra);
using GucShowHook = const char* (*)();

/// Defining a setting assigns its default, or the configured value, and runs the assign hook at once.
void DefineCustomBoolVariable(const char* name, const char* short_desc, const char* long_desc, bool* valueAddr,
                              bool bootValue, GucContext context, int flags, GucBoolCheckHook check_hook,
                              GucBoolAssignHook assign_hook, GucShowHook show_hook);
void DefineCustomIntVariable(const char* name, const char* short_desc, const char* long_desc, int* valueAddr,
                             int bootValue, int minValue, int maxValue, GucContext context, int flags,
                             GucIntCheckHook check_hook, GucIntAssignHook assign_hook, GucShowHook show_hook);
void DefineCustomRealVariable(const char* name, const char* short_desc, const char* long_desc, double* valueAddr,
                              double bootValue, double minValue, double maxValue, GucContext context, int flags,
                              GucRealCheckHook check_hook, GucRealAssignHook assign_hook, GucShowHook show_hook);
void DefineCustomStringVariable(const char* name, const char* short_desc, const char* long_desc, char** valueAddr,
                                const char* bootValue, GucContext context, int flags, GucStringCheckHook check_hook,
                                GucStringAssignHook assign_hook, GucShowHook show_hook);

extern int work_mem;  // kB
extern bool enable_seqscan;
extern bool enable_partitionwise_join;  // for extensions to read: this server joins whole tables only
extern double seq_page_cost, random_page_cost;
extern double cpu_tuple_cost, cpu_index_tuple_cost, cpu_operator_cost;
extern double disable_cost;
extern double net_motion_penalty;

// ---- resource owners ----

/// What a query has taken hold of is recorded against an owner and released with it, at commit and at abort.
using ResourceOwner = struct ResourceOwnerData*;
extern ResourceOwner CurrentResourceOwner;

enum ResourceReleasePhase { RESOURCE_RELEASE_BEFORE_LOCKS = 1, RESOURCE_RELEASE_LOCKS, RESOURCE_RELEASE_AFTER_LOCKS };
using ResourceReleaseCallback = void (*)(ResourceReleasePhase phase, bool isCommit, bool isTopLevel, void* arg);

/// The callback runs in every phase for every owner, with `CurrentResourceOwner` naming the one being released.
void RegisterResourceReleaseCallback(ResourceReleaseCallback callback, void* arg);
ResourceOwner ResourceOwnerCreate(ResourceOwner parent, const char* name);
void ResourceOwnerRelease(ResourceOwner owner, ResourceReleasePhase phase, bool isCommit, bool isTopLevel);
void ResourceOwnerDelete(ResourceOwner owner);

}  // extern "C"
#pragma GCC visibility pop
