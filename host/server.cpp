#include "host/server.hpp"

#include <dlfcn.h>

#include <utility>

#include "host/base/protect.hpp"
#include "host/base/settings.hpp"
#include "host/catalog/entries.hpp"
#include "host/executor/node_kind.hpp"
#include "host/host.h"
#include "host/planner/stages.hpp"
#include "host/shards/sharding.hpp"
#include "host/sql/analyse.hpp"
#include "host/types/values.hpp"

namespace host {
namespace {

std::vector<std::string> notices;

void keep_notice(const ErrorData* report) {
  if (report->elevel < NOTICE) return;
  notices.push_back(std::string(report->elevel == WARNING ? "WARNING: " : "NOTICE: ") + report->message);
}

void start_server() {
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
  Transaction() {
    InterruptPending = false;  // a cancel that came too late for the last statement
    QueryCancelPending = false;
    CurrentMemoryContext = planning;
    CurrentResourceOwner = portal;
  }
  Transaction(const Transaction&) = delete;

  ~Transaction() {
    if (!committed_) finish(false);
    CurrentResourceOwner = nullptr;
    ResourceOwnerDelete(owner);
    CurrentMemoryContext = TopMemoryContext;
    MemoryContextDelete(planning);
    MemoryContextDelete(execution);
  }

  void commit() {
    committed_ = true;
    finish(true);
  }

  MemoryContext planning = AllocSetContextCreate(TopMemoryContext, "planner", ALLOCSET_DEFAULT_SIZES);
  MemoryContext execution = AllocSetContextCreate(TopMemoryContext, "executor", ALLOCSET_DEFAULT_SIZES);

 private:
  void finish(bool commit) {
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
  ResourceOwner portal = ResourceOwnerCreate(owner, "portal");
  bool committed_ = false;
};

ParamListInfo make_parameters(const std::vector<Parameter>& parameters) {
  if (parameters.empty()) return nullptr;
  ParamListInfo list;
  protect([&] {
    list = static_cast<ParamListInfo>(palloc0(sizeof(ParamListInfoData) + parameters.size() * sizeof(ParamExternData)));
  });
  for (const Parameter& parameter : parameters) {
    Typed type = parse_type(parameter.type);
    ParamExternData& entry = list->params[list->numParams++];
    entry.ptype = type.type;
    entry.isnull = !parameter.value;
    if (parameter.value) protect([&] { entry.value = input_value(type.type, type.typmod, parameter.value->c_str()); });
  }
  return list;
}

enum class Mode { Run, Explain, Analyze };

/// The plan is copied out of the planner's memory, which is given back before the plan starts: whoever keeps a pointer
/// into it is found out.
std::string execute(const Server::Statement& statement, const std::vector<Parameter>& parameters, Mode mode,
                    const std::function<void(const TupleTableSlot&)>& receive) {
  Transaction transaction;
  PlannedStmt* plan = nullptr;
  protect([&] { plan = statement.plan(); });
  CurrentMemoryContext = transaction.execution;
  protect([&] { plan = copyObject(plan); });
  MemoryContextReset(transaction.planning);
  ParamListInfo list = make_parameters(parameters);
  const char* explanation = "";
  protect([&] {
    PlanState* top;
    EState* estate =
        start_execution(plan, list, mode == Mode::Analyze, mode == Mode::Explain ? EXEC_FLAG_EXPLAIN_ONLY : 0, &top);
    MemoryContext for_row = AllocSetContextCreate(transaction.execution, "receiver", ALLOCSET_DEFAULT_SIZES);
    // Where a node passes on rows as they are, only the plan knows what their columns are called.
    TupleDesc columns = ExecTypeFromTL(plan->planTree->targetlist, false);
    for (TupleTableSlot* row; mode != Mode::Explain && !TupIsNull(row = ExecProcNode(top));) {
      MemoryContextSwitchTo(for_row);
      TupleTableSlot named = *row;
      named.tts_tupleDescriptor = columns;
      receive(named);
      MemoryContextReset(for_row);
      MemoryContextSwitchTo(transaction.execution);
    }
    if (mode != Mode::Run) explanation = explain_plan(plan, top, mode == Mode::Analyze);
    end_execution(estate, top);
  });
  std::string result = explanation;
  transaction.commit();
  return result;
}

NameData make_name(const std::string& text) {
  NameData name = {};
  text.copy(NameStr(name), NAMEDATALEN - 1);
  return name;
}

void fill_column(Form_pg_attribute attribute, const Column& column, int position) {
  Typed type = parse_type(column.type);
  const FormData_pg_type* row = type_row(type.type);
  attribute->attname = make_name(column.name);
  attribute->attnum = static_cast<AttrNumber>(position);
  attribute->atttypid = type.type;
  attribute->atttypmod = type.typmod;
  attribute->attlen = row->typlen;
  attribute->attbyval = row->typbyval;
  attribute->attcollation = column.collation.empty() ? row->typcollation : collation_id(column.collation.c_str());
}

LocalRow* make_row(TupleDesc columns, const std::vector<Cell>& cells) {
  LocalRow* row = static_cast<LocalRow*>(palloc(sizeof(LocalRow)));
  row->values = static_cast<Datum*>(palloc0(columns->natts * sizeof(Datum)));
  row->nulls = static_cast<bool*>(palloc0(columns->natts * sizeof(bool)));
  for (int i = 0; i < columns->natts; i++) {
    const FormData_pg_attribute* column = TupleDescAttr(columns, i);
    const Cell& cell = cells.at(static_cast<size_t>(i));
    row->nulls[i] = !cell;
    if (cell) protect([&] { row->values[i] = input_value(column->atttypid, column->atttypmod, cell->c_str()); });
  }
  return row;
}

}  // namespace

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
  void* handle = dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!handle) fail(dlerror());
  auto magic = reinterpret_cast<const Pg_magic_struct* (*)()>(dlsym(handle, "Pg_magic_func"));
  auto init = reinterpret_cast<void (*)()>(dlsym(handle, "_PG_init"));
  if (!magic || !init) fail("missing magic block");
  const Pg_magic_struct ours = {sizeof(Pg_magic_struct), 1100, FUNC_MAX_ARGS, INDEX_MAX_KEYS, NAMEDATALEN, 1, 1};
  const Pg_magic_struct* theirs = nullptr;
  protect([&] { theirs = magic(); });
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
  size_t dot = definition.name.find('.'), natts = definition.columns.size();
  Table* table = static_cast<Table*>(palloc0(sizeof(Table)));
  table->rd_rel = static_cast<Form_pg_class>(palloc0(sizeof(FormData_pg_class)));
  table->rd_rel->relname = make_name(definition.name.substr(dot + 1));
  table->rd_rel->relnamespace = namespace_id(definition.name.substr(0, dot).c_str());
  table->rd_rel->relkind = 'r';
  table->rd_rel->relshardid = definition.shard;
  table->rd_att = static_cast<TupleDesc>(palloc0(sizeof(tupleDesc) + natts * sizeof(FormData_pg_attribute)));
  for (const Column& column : definition.columns) {
    Form_pg_attribute attribute = TupleDescAttr(table->rd_att, table->rd_att->natts);
    fill_column(attribute, column, ++table->rd_att->natts);
  }
  for (const std::vector<Cell>& row : definition.contents)
    table->contents = lappend(table->contents, make_row(table->rd_att, row));
  table->rows = definition.shard ? definition.rows : static_cast<double>(definition.contents.size());
  table->rd_rel->reltuples = static_cast<float>(table->rows);
  table->rd_rel->relpages = static_cast<int32>(table->rows * 100 / BLCKSZ) + 1;
  add_table(table);
}

Server::Statement::Statement(const Query& query)
    : plan([query] {
        ::Query* analysed = analyse(query);
        PlannedStmt* planned = nullptr;
        protect([&] { planned = plan_query(analysed); });
        return planned;
      }) {}

size_t Server::run(const Statement& statement, const std::vector<Parameter>& parameters,
                   const std::function<void(const TupleTableSlot&)>& receive) {
  size_t count = 0;
  execute(statement, parameters, Mode::Run, [&](const TupleTableSlot& row) {
    receive(row);
    count++;
  });
  return count;
}

Rows Server::run(const Statement& statement, const std::vector<Parameter>& parameters) {
  Rows result;
  run(statement, parameters, [&result](const TupleTableSlot& row) {
    const tupleDesc* columns = row.tts_tupleDescriptor;
    if (result.columns.empty())
      for (int i = 0; i < columns->natts; i++) result.columns.emplace_back(NameStr(columns->attrs[i].attname));
    std::vector<Cell>& cells = result.rows.emplace_back();
    for (int i = 0; i < columns->natts; i++) {
      const char* text = row.tts_isnull[i] ? nullptr : output_value(columns->attrs[i].atttypid, row.tts_values[i]);
      cells.push_back(text ? Cell(text) : std::nullopt);
    }
  });
  return result;
}

std::string Server::explain(const Statement& statement, const std::vector<Parameter>& parameters) {
  return execute(statement, parameters, Mode::Explain, nullptr);
}

std::string Server::explain_analyze(const Statement& statement, const std::vector<Parameter>& parameters) {
  return execute(statement, parameters, Mode::Analyze, [](const TupleTableSlot&) {});
}

void Server::cancel() {
  QueryCancelPending = true;
  InterruptPending = true;
}

std::vector<std::string> Server::take_notices() { return std::exchange(notices, {}); }

}  // namespace host
