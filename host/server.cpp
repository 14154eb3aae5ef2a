/*
 * Runs SQL statements inside the calling process, on PostgreSQL's planner and executor interfaces,
 * and hands the rows out as slots or as texts. A query passes through analysis, planning, a copy
 * of the plan into the executor's memory, execution and commit; if an exception cuts this short,
 * destructors roll it back. Calls into server code mostly go through `protect`. Memory contexts,
 * the current resource owner, the cancel flags and the collected notices are globals, so all
 * Server objects share them, and the first one sets them up.
 */
#include "host/server.hpp"

#include <dlfcn.h>

#include <utility>

#include "host/base/protect.hpp"
#include "host/base/settings.hpp"
#include "host/catalog/entries.hpp"
#include "host/catalog/tables.hpp"
#include "host/executor/node_kind.hpp"
#include "host/host.h"
#include "host/planner/stages.hpp"
#include "host/shards/sharding.hpp"
#include "host/sql/analyse.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

// Grows across statements, through the log hook and through failed releases, until `take_notices`
// empties it.
std::vector<std::string> notices;

void keep_notice(const ErrorData* report) {
  if (report->elevel < NOTICE) return;
  notices.push_back(std::string(report->elevel == WARNING ? "WARNING: " : "NOTICE: ") + report->message);
}

void start_server() {
  // The contexts come first, as whatever is set up after them may allocate. The non-null
  // TopMemoryContext also tells later Server objects that the start is done.
  TopMemoryContext = AllocSetContextCreate(nullptr, "TopMemoryContext", ALLOCSET_DEFAULT_SIZES);
  ErrorContext = AllocSetContextCreate(TopMemoryContext, "ErrorContext", ALLOCSET_DEFAULT_SIZES);
  CurrentMemoryContext = TopMemoryContext;
  emit_log_hook = keep_notice;
  collation_id("utf8mb4_0900_bin");  // the first one is the default
  define_settings();
}

/// The transaction around one statement, with the memory for planning and for running it. Whatever way the statement
/// ends, what it held is released.
class Transaction {
 public:
  // The members below are initialised before this body runs, so both contexts and both owners
  // exist by now.
  Transaction() {
    InterruptPending = false;  // a cancel that came too late for the last statement
    QueryCancelPending = false;
    CurrentMemoryContext = planning;
    CurrentResourceOwner = portal;
  }
  Transaction(const Transaction&) = delete;

  // The globals are turned away from the owner and the contexts before these are deleted, or they
  // would dangle until the next statement. Deleting the owner deletes its child, the portal, too.
  ~Transaction() {
    if (!committed_) finish(false);
    CurrentResourceOwner = nullptr;
    ResourceOwnerDelete(owner);
    CurrentMemoryContext = TopMemoryContext;
    MemoryContextDelete(planning);
    MemoryContextDelete(execution);
  }

  void commit() {
    // Set before the work, so that an exception from `finish` doesn't make the destructor finish a
    // second time, as a rollback.
    committed_ = true;
    finish(true);
  }

  MemoryContext planning = AllocSetContextCreate(TopMemoryContext, "planner", ALLOCSET_DEFAULT_SIZES);
  MemoryContext execution = AllocSetContextCreate(TopMemoryContext, "executor", ALLOCSET_DEFAULT_SIZES);

 private:
  void finish(bool commit) {
    // A resource owner must go through all three phases in this order. An error in one becomes a
    // warning, and the next phase still runs.
    for (auto phase : {RESOURCE_RELEASE_BEFORE_LOCKS, RESOURCE_RELEASE_LOCKS, RESOURCE_RELEASE_AFTER_LOCKS})
      release(phase, commit);
    check_released(commit);
    finish_storage_transactions(commit);
  }

  void release(ResourceReleasePhase phase, bool commit) {
    try {
      protect([=, this] { ResourceOwnerRelease(owner, phase, commit, true); });
    } catch (const Error& error) {  // the statement's outcome stands
      notices.push_back("WARNING: " + error.message);
    }
  }

  ResourceOwner owner = ResourceOwnerCreate(nullptr, "transaction");
  // What a statement acquires is recorded here. Releasing the parent reaches it, as a release
  // descends to the children.
  ResourceOwner portal = ResourceOwnerCreate(owner, "portal");
  bool committed_ = false;
};

// The list is allocated in the current context, so call this once the executor's memory is
// current. `numParams` starts at 0 from palloc0 and serves as the next index: after two parameters
// it is 2. A parameter without a value keeps a zero datum and is marked null.
ParamListInfo make_parameters(const std::vector<Parameter>& parameters) {
  if (parameters.empty()) return nullptr;
  auto list =
      static_cast<ParamListInfo>(palloc0(sizeof(ParamListInfoData) + parameters.size() * sizeof(ParamExternData)));
  for (const Parameter& parameter : parameters) {
    Typed type = parse_type(parameter.type);
    ParamExternData& entry = list->params[list->numParams++];
    entry.ptype = type.type;
    entry.isnull = !parameter.value;
    if (parameter.value) entry.value = input_value(type.type, type.typmod, parameter.value->c_str());
  }
  return list;
}

/// A query in its transaction, planned and ready to run. The plan is copied out of the planner's memory, which is given
/// back before the plan starts: whoever keeps a pointer into it is found out.
class Statement {
 public:
  enum class Mode { Run, Explain, Analyze };

  Statement(const std::string& sql, const std::vector<Parameter>& parameters, Mode mode) : mode_(mode) {
    Query* query = analyse(sql, parameters);
    protect([&] { plan_ = plan_query(query); });
    // The copy must land in the executor's memory, because the planner's is reset right after it.
    CurrentMemoryContext = transaction_.execution;
    protect([&] {
      plan_ = copyObject(plan_);
      MemoryContextReset(transaction_.planning);
      // Where a node passes on rows as they are, only the plan knows what their columns are called.
      columns_ = ExecTypeFromTL(plan_->planTree->targetlist, false);
      // Hides the junk columns, such as a sort key that isn't selected. Three entries of which one
      // is junk leave `natts` at 2. This works because junk entries stand at the end of a target
      // list.
      for (TargetEntry* entry : each<TargetEntry>(plan_->planTree->targetlist)) columns_->natts -= entry->resjunk;
      int flags = mode == Mode::Explain ? EXEC_FLAG_EXPLAIN_ONLY : 0;
      estate_ = start_execution(plan_, make_parameters(parameters), mode == Mode::Analyze, flags, &top_);
    });
  }

  const tupleDesc& columns() const { return *columns_; }

  // Returns the number of rows. What the receiver allocates in the current context lasts for one
  // row only, so it must copy what it wants to keep.
  size_t deliver(const std::function<void(const TupleTableSlot&)>& receive) {
    size_t count = 0;
    protect([&] {
      MemoryContext for_row = AllocSetContextCreate(transaction_.execution, "receiver", ALLOCSET_DEFAULT_SIZES);
      for (TupleTableSlot* row; !TupIsNull(row = ExecProcNode(top_)); count++) {
        MemoryContextSwitchTo(for_row);
        // A shallow copy, so that the executor's own slot keeps its descriptor. The values still
        // belong to the row.
        TupleTableSlot named = *row;
        named.tts_tupleDescriptor = columns_;
        receive(named);
        MemoryContextReset(for_row);
        MemoryContextSwitchTo(transaction_.execution);
      }
    });
    return count;
  }

  /// Runs the query first if it is to be measured, and finishes it.
  std::string explain(Server::Format format) {
    if (mode_ == Mode::Analyze) deliver([](const TupleTableSlot&) {});
    const char* text = nullptr;
    protect(
        [&] { text = explain_plan(top_, format == Server::Format::Text ? EXPLAIN_FORMAT_TEXT : EXPLAIN_FORMAT_YAML); });
    finish();
    return text;
  }

  void finish() {
    // The executor must let go of its resources before the commit, which reports those still held
    // as leaks.
    protect([&] { end_execution(estate_, top_); });
    transaction_.commit();
  }

 private:
  // Declared first, hence built before the query is analysed and destroyed last. If the
  // constructor throws halfway, this member still rolls back.
  Transaction transaction_;
  Mode mode_;
  PlannedStmt* plan_ = nullptr;
  TupleDesc columns_ = nullptr;
  EState* estate_ = nullptr;
  PlanState* top_ = nullptr;
};

}  // namespace

// A row of "1" and a null gives `1|NULL`. A text that reads NULL looks the same as a null here.
std::vector<std::string> Rows::lines() const {
  std::vector<std::string> result;
  for (const std::vector<Cell>& row : rows) {
    std::string& line = result.emplace_back();
    for (const Cell& cell : row) {
      if (&cell != &row.front()) line += '|';
      line += cell.value_or("NULL");
    }
  }
  return result;
}

unsigned operator_id(const char* name, unsigned left_type, unsigned right_type) {
  const OperatorRow* row = find_operator(name, left_type, right_type);
  return row ? row->oid : InvalidOid;
}

unsigned function_id(const char* name, unsigned argument_type) {
  const FunctionRow* row = find_function(name, argument_type);
  return row ? row->oid : InvalidOid;
}

Server::Server() {
  if (!TopMemoryContext) start_server();
}

void Server::configure(const std::string& name, const std::string& value) {
  protect([&] { configure_setting(name.c_str(), value.c_str()); });
}

void Server::load(const std::string& library) {
  auto fail = [&](const std::string& reason) {
    throw Error("58P01", "could not load library \"" + library + "\": " + reason);
  };
  // RTLD_NOW resolves the library's functions at once, so a missing symbol fails here and not in
  // the middle of a query.
  void* handle = dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!handle) fail(dlerror());
  auto magic = reinterpret_cast<const Pg_magic_struct* (*)()>(dlsym(handle, "Pg_magic_func"));
  auto init = reinterpret_cast<void (*)()>(dlsym(handle, "_PG_init"));
  if (!magic || !init) fail("missing magic block");
  const Pg_magic_struct ours = {sizeof(Pg_magic_struct), 1100, FUNC_MAX_ARGS, INDEX_MAX_KEYS, NAMEDATALEN, 1, 1};
  const Pg_magic_struct* theirs = nullptr;
  protect([&] { theirs = magic(); });
  // Compared as bytes, so one differing limit is enough to refuse the library, before its
  // `_PG_init` has run.
  if (memcmp(theirs, &ours, sizeof ours) != 0) fail("version mismatch");
  protect([&] { init(); });
}

void Server::set(const std::string& name, const std::string& value, bool superuser) {
  protect([&] { set_setting(name.c_str(), value.c_str(), superuser); });
}

std::string Server::show(const std::string& name) {
  const char* value = nullptr;
  protect([&] { value = show_setting(name.c_str()); });
  return value;
}

void Server::add_shard(unsigned shard, const NodeAddress& master) {
  host::add_shard(shard, master.hostaddr.c_str(), master.port, master.user_name.c_str(), master.passwd.c_str());
}

void Server::create_table(const TableDefinition& definition) {
  protect([&] {
    // A table's definition has to outlive the statements, whose contexts are deleted with them.
    MemoryContextSwitchTo(TopMemoryContext);
    define_table(definition);
  });
}

void Server::believe_rows(const std::string& table, double rows) {
  protect([&] { host::believe_rows(find_table(table), rows); });
}

// Builds a row from the cells and lets `leaf_for` choose the partition, given back as
// `schema.name`. The transaction is never committed, so it ends as a rollback, after the result
// has been put together.
std::string Server::partition_of(const std::string& name, const std::vector<Cell>& row) {
  Transaction transaction;  // for its memory
  const Table* leaf = nullptr;
  protect([&] {
    Table* table = find_table(name);
    leaf = leaf_for(table, *make_row(table, row));
  });
  return get_namespace_name(RelationGetNamespace(leaf)) + std::string(".") + RelationGetRelationName(leaf);
}

size_t Server::run(const std::string& sql, const std::vector<Parameter>& parameters,
                   const std::function<void(const TupleTableSlot&)>& receive) {
  Statement statement(sql, parameters, Statement::Mode::Run);
  size_t count = statement.deliver(receive);
  statement.finish();
  return count;
}

Rows Server::run(const std::string& sql, const std::vector<Parameter>& parameters) {
  Statement statement(sql, parameters, Statement::Mode::Run);
  const tupleDesc& columns = statement.columns();
  Rows result;
  for (int i = 0; i < columns.natts; i++) result.columns.emplace_back(NameStr(columns.attrs[i].attname));
  statement.deliver([&](const TupleTableSlot& row) {
    std::vector<Cell>& cells = result.rows.emplace_back();
    for (int i = 0; i < columns.natts; i++) {
      // The output text may lie in the memory for one row, so the cell takes its own copy. Junk
      // columns are beyond `natts` and left out.
      const char* text = row.tts_isnull[i] ? nullptr : output_value(columns.attrs[i].atttypid, row.tts_values[i]);
      cells.push_back(text ? Cell(text) : std::nullopt);
    }
  });
  statement.finish();
  return result;
}

std::string Server::explain(const std::string& sql, const std::vector<Parameter>& parameters, Format format) {
  // The temporary statement lives until the end of this expression, so the string is complete
  // before its memory goes.
  return Statement(sql, parameters, Statement::Mode::Explain).explain(format);
}

std::string Server::explain_analyze(const std::string& sql, const std::vector<Parameter>& parameters, Format format) {
  return Statement(sql, parameters, Statement::Mode::Analyze).explain(format);
}

void Server::cancel() {
  // Set before InterruptPending, which the server's checks look at first. The other way round, a
  // check in between could clear that flag and miss the cancel. With no statement running, the
  // next transaction clears both.
  QueryCancelPending = true;
  InterruptPending = true;
}

std::vector<std::string> Server::take_notices() { return std::exchange(notices, {}); }

}  // namespace host
