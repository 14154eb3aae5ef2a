/*
 * Keeps a registry of named settings, each tied by address to a variable and to optional hooks.
 * Configured texts are stored first and looked up once, when a setting is defined; a text found
 * there takes the place of the default. A later change by name goes through the same parsing,
 * range check and hooks as a configured text, while a default skips the parsing and the range
 * check. Both lists live in the top memory context, so they outlast the query that added to them.
 */
#include "host/base/settings.hpp"

#include <cfloat>
#include <cstdlib>

#include "host/nodes/traversal.hpp"

// These variables are zero until define_settings gives them their default or configured values.
int work_mem;
bool enable_seqscan, enable_partitionwise_join;
double seq_page_cost, random_page_cost;
double cpu_tuple_cost, cpu_index_tuple_cost, cpu_operator_cost;
double disable_cost;
double net_motion_penalty;

namespace {

enum class Kind { Bool, Int, Real, String };

struct Setting {
  const char* name;
  Kind kind;
  GucContext context;
  // Points to a bool, int, double or char* according to `kind`; the casts in assign and
  // show_setting rely on that match.
  void* address;
  // Read by parse_number alone, so Bool and String settings carry 0 and 0 here without being
  // limited.
  double minimum, maximum;
  void (*check_hook)();  // hooks of the kind's own type
  void (*assign_hook)();
  GucShowHook show_hook;
};

struct Configured {
  const char *name, *value;
};

List* settings;    // Setting, in the top context
List* configured;  // Configured

// Compares names with their case and takes the first match, so the order of the list decides
// between duplicates.
template <typename Entry>
Entry* find(const List* list, const char* name) {
  for (Entry* entry : host::each<Entry>(list))
    if (!strcmp(entry->name, name)) return entry;
  return nullptr;
}

Setting& existing(const char* name) {
  Setting* setting = find<Setting>(settings, name);
  // The ERROR doesn't return, so the dereference below has a setting to work on.
  if (!setting)
    ereport(ERROR, (errcode(ERRCODE_UNDEFINED_OBJECT), errmsg("unrecognized configuration parameter \"%s\"", name)));
  return *setting;
}

[[noreturn]] void invalid(const Setting& setting, const char* text) {
  ereport(ERROR, (errcode(ERRCODE_INVALID_PARAMETER_VALUE),
                  errmsg("invalid value for parameter \"%s\": \"%s\"", setting.name, text)));
}

/// The assign hook runs before the value stands: when it fails, the old one stays.
template <typename T, typename CheckHook, typename AssignHook>
void assign(const Setting& setting, T value, GucSource source) {
  // Whatever the check hook leaves here is handed on to the assign hook.
  void* extra = nullptr;
  auto check = reinterpret_cast<CheckHook>(setting.check_hook);
  // The check hook gets the address of the value and may replace it; the assign hook and the
  // variable then get the replacement. A refusal leaves the variable as it was.
  if (check && !check(&value, &extra, source))
    ereport(ERROR,
            (errcode(ERRCODE_INVALID_PARAMETER_VALUE), errmsg("invalid value for parameter \"%s\"", setting.name)));
  if (auto hook = reinterpret_cast<AssignHook>(setting.assign_hook)) hook(value, extra);
  *static_cast<T*>(setting.address) = value;
}

void assign_string(const Setting& setting, const char* text, GucSource source) {
  // Remembered now and freed only after assign has succeeded, since after a failing hook the
  // variable still points to it.
  char* old = *static_cast<char**>(setting.address);
  char* value = text ? MemoryContextStrdup(TopMemoryContext, text) : nullptr;
  assign<char*, GucStringCheckHook, GucStringAssignHook>(setting, value, source);
  if (old) pfree(old);
}

// Just these four spellings pass, in lower case; "1", "yes" or "ON" end in an ERROR.
bool parse_bool(const Setting& setting, const char* text) {
  if (!strcmp(text, "on") || !strcmp(text, "true")) return true;
  if (!strcmp(text, "off") || !strcmp(text, "false")) return false;
  invalid(setting, text);
}

double parse_number(const Setting& setting, const char* text) {
  char* end;
  double value = strtod(text, &end);
  // Refuses text without a number, anything after the number ("64MB") and, for an Int, a fraction
  // ("4.5"). "1e3" is a valid Int, 1000.
  if (end == text || *end || (setting.kind == Kind::Int && value != static_cast<int64>(value))) invalid(setting, text);
  if (value < setting.minimum || value > setting.maximum)
    ereport(ERROR, (errcode(ERRCODE_INVALID_PARAMETER_VALUE),
                    errmsg("%s is outside the valid range for parameter \"%s\" (%.10g .. %.10g)", text, setting.name,
                           setting.minimum, setting.maximum)));
  return value;
}

void assign_text(const Setting& setting, const char* text, GucSource source) {
  switch (setting.kind) {
    case Kind::Bool:
      return assign<bool, GucBoolCheckHook, GucBoolAssignHook>(setting, parse_bool(setting, text), source);
    case Kind::Int:
      // The limits of an Int setting came from ints, so a number that passed the range check fits
      // the cast.
      return assign<int, GucIntCheckHook, GucIntAssignHook>(setting, static_cast<int>(parse_number(setting, text)),
                                                            source);
    case Kind::Real:
      return assign<double, GucRealCheckHook, GucRealAssignHook>(setting, parse_number(setting, text), source);
    case Kind::String:
      return assign_string(setting, text, source);
  }
}

/// Keeps the setting and assigns its configured value; false when there is none.
bool define(const Setting& setting) {
  if (find<Setting>(settings, setting.name)) elog(ERROR, "attempt to redefine parameter \"%s\"", setting.name);
  MemoryContext old_context = MemoryContextSwitchTo(TopMemoryContext);
  Setting* kept = static_cast<Setting*>(memcpy(palloc(sizeof(Setting)), &setting, sizeof(Setting)));
  // The name is copied, but the variable and the hooks stay the caller's and must last as long as
  // the setting.
  kept->name = pstrdup(setting.name);
  settings = lappend(settings, kept);
  MemoryContextSwitchTo(old_context);
  // configure_setting puts new entries in front, so the last text given for a name wins.
  const Configured* value = find<Configured>(configured, setting.name);
  // A malformed text or one out of range raises its ERROR here, and so out of the DefineCustom
  // call.
  if (value) assign_text(*kept, value->value, PGC_S_FILE);
  return value != nullptr;
}

// Lets hooks of different signatures share one field type. A hook must be cast back to its own
// type before it is called, which assign does through its template arguments.
template <typename Hook>
void (*untyped(Hook hook))() {
  return reinterpret_cast<void (*)()>(hook);
}

}  // namespace

void DefineCustomBoolVariable(const char* name, const char*, const char*, bool* valueAddr, bool bootValue,
                              GucContext context, int, GucBoolCheckHook check_hook, GucBoolAssignHook assign_hook,
                              GucShowHook show_hook) {
  Setting setting = {name, Kind::Bool, context, valueAddr, 0, 0, untyped(check_hook), untyped(assign_hook), show_hook};
  // The local setting and the kept copy have the same address and hooks, so either serves for the
  // assignment.
  if (!define(setting)) assign<bool, GucBoolCheckHook, GucBoolAssignHook>(setting, bootValue, PGC_S_DEFAULT);
}

void DefineCustomIntVariable(const char* name, const char*, const char*, int* valueAddr, int bootValue, int minValue,
                             int maxValue, GucContext context, int, GucIntCheckHook check_hook,
                             GucIntAssignHook assign_hook, GucShowHook show_hook) {
  Setting setting = {name,
                     Kind::Int,
                     context,
                     valueAddr,
                     double(minValue),
                     double(maxValue),
                     untyped(check_hook),
                     untyped(assign_hook),
                     show_hook};
  if (!define(setting)) assign<int, GucIntCheckHook, GucIntAssignHook>(setting, bootValue, PGC_S_DEFAULT);
}

void DefineCustomRealVariable(const char* name, const char*, const char*, double* valueAddr, double bootValue,
                              double minValue, double maxValue, GucContext context, int, GucRealCheckHook check_hook,
                              GucRealAssignHook assign_hook, GucShowHook show_hook) {
  Setting setting = {
      name, Kind::Real, context, valueAddr, minValue, maxValue, untyped(check_hook), untyped(assign_hook), show_hook};
  if (!define(setting)) assign<double, GucRealCheckHook, GucRealAssignHook>(setting, bootValue, PGC_S_DEFAULT);
}

// The variable is cleared first because assign_string frees what it finds there, and a pointer
// that didn't come from palloc, such as a literal, can't be freed that way.
void DefineCustomStringVariable(const char* name, const char*, const char*, char** valueAddr, const char* bootValue,
                                GucContext context, int, GucStringCheckHook check_hook, GucStringAssignHook assign_hook,
                                GucShowHook show_hook) {
  Setting setting = {name,     Kind::String, context, valueAddr, 0, 0, untyped(check_hook), untyped(assign_hook),
                     show_hook};
  *valueAddr = nullptr;  // a default is given as `bootValue`
  if (!define(setting)) assign_string(setting, bootValue, PGC_S_DEFAULT);
}

namespace host {

bool enable_remote_filter;
double own_node_cost;

// Calls to configure_setting have to come before this: an entry added after a setting is defined
// no longer reaches it.
void define_settings() {
  DefineCustomIntVariable("work_mem", nullptr, nullptr, &work_mem, 4096, 64, 2147483647, PGC_USERSET, 0, nullptr,
                          nullptr, nullptr);
  struct {
    const char* name;
    bool *address, boot;
  } switches[] = {{"enable_seqscan", &enable_seqscan, true},
                  {"enable_remote_filter", &enable_remote_filter, true},
                  {"enable_partitionwise_join", &enable_partitionwise_join, false}};
  for (const auto& setting : switches)
    DefineCustomBoolVariable(setting.name, nullptr, nullptr, setting.address, setting.boot, PGC_USERSET, 0, nullptr,
                             nullptr, nullptr);
  struct {
    const char* name;
    double *address, boot;
  } costs[] = {{"seq_page_cost", &seq_page_cost, 1},
               {"random_page_cost", &random_page_cost, 4},
               {"cpu_tuple_cost", &cpu_tuple_cost, 0.01},
               {"cpu_index_tuple_cost", &cpu_index_tuple_cost, 0.005},
               {"cpu_operator_cost", &cpu_operator_cost, 0.0025},
               {"disable_cost", &disable_cost, 1e10},
               {"net_motion_penalty", &net_motion_penalty, 100},
               {"own_node_cost", &own_node_cost, 1}};
  // The range from 0 to DBL_MAX makes parse_number refuse negative and infinite costs.
  for (const auto& cost : costs)
    DefineCustomRealVariable(cost.name, nullptr, nullptr, cost.address, cost.boot, 0, DBL_MAX, PGC_USERSET, 0, nullptr,
                             nullptr, nullptr);
}

// The name isn't looked up, so one that no setting has raises no ERROR; its entry just waits in
// the list.
void configure_setting(const char* name, const char* value) {
  MemoryContext old_context = MemoryContextSwitchTo(TopMemoryContext);
  Configured* entry = static_cast<Configured*>(palloc(sizeof(Configured)));
  *entry = {pstrdup(name), pstrdup(value)};
  configured = lcons(entry, configured);
  MemoryContextSwitchTo(old_context);
}

void set_setting(const char* name, const char* value, bool superuser) {
  const Setting& setting = existing(name);
  // Holds for superusers too, as `superuser` is looked at only in the next test.
  if (setting.context == PGC_POSTMASTER)
    ereport(ERROR, (errcode(ERRCODE_CANT_CHANGE_RUNTIME_PARAM),
                    errmsg("parameter \"%s\" cannot be changed without restarting the server", name)));
  if (setting.context == PGC_SUSET && !superuser)
    ereport(ERROR,
            (errcode(ERRCODE_INSUFFICIENT_PRIVILEGE), errmsg("permission denied to set parameter \"%s\"", name)));
  assign_text(setting, value, PGC_S_SESSION);
}

char* show_setting(const char* name) {
  const Setting& setting = existing(name);
  // The hook's text stands in for the stored value whatever the kind, and the caller gets a copy
  // of it.
  if (setting.show_hook) return pstrdup(setting.show_hook());
  switch (setting.kind) {
    case Kind::Bool:
      return pstrdup(*static_cast<bool*>(setting.address) ? "on" : "off");
    case Kind::Int:
      return psprintf("%d", *static_cast<int*>(setting.address));
    case Kind::Real:
      // %g keeps six significant digits: 1e10 shows as 1e+10, and 0.12345678 as 0.123457.
      return psprintf("%g", *static_cast<double*>(setting.address));
    case Kind::String:
      break;
  }
  const char* value = *static_cast<char**>(setting.address);
  // A null string and an empty one look the same to the caller.
  return pstrdup(value ? value : "");
}

}  // namespace host
