#pragma once
// The catalogue: types, operators, functions, collations, relations, shards, and the making of values.

#include "host/nodes.h"

#pragma GCC visibility push(default)
extern "C" {

enum {
  BOOLOID = 16,
  BYTEAOID = 17,
  NAMEOID = 19,
  INT8OID = 20,
  INT2OID = 21,
  INT4OID = 23,
  TEXTOID = 25,
  FLOAT4OID = 700,
  FLOAT8OID = 701,
  BPCHAROID = 1042,
  VARCHAROID = 1043,
  DATEOID = 1082,
  TIMEOID = 1083,
  TIMESTAMPOID = 1114,
  TIMESTAMPTZOID = 1184,
  INTERVALOID = 1186,
  NUMERICOID = 1700,
  INTERNALOID = 2281,
};

// ---- rows of the catalogue ----

enum SysCacheIdentifier { TYPEOID, OPEROID, PROCOID };

using HeapTuple = struct HeapTupleData*;
struct HeapTupleData {
  const void* row;
};
#define HeapTupleIsValid(tuple) ((tuple) != nullptr)
#define GETSTRUCT(tuple) (const_cast<char*>(static_cast<const char*>((tuple)->row)))

struct FormData_pg_type {
  Oid oid;
  NameData typname;
  int16 typlen;  // -1 for a value with a length of its own
  bool typbyval;
  int32 typtypmod;
  Oid typcollation;
};
using Form_pg_type = FormData_pg_type*;

struct FormData_pg_operator {
  Oid oid;
  NameData oprname;
  Oid oprleft, oprright, oprresult;
  Oid oprcom;  // the operator with its sides exchanged
};
using Form_pg_operator = FormData_pg_operator*;

struct oidvector {
  Oid values[2];
};

struct FormData_pg_proc {
  Oid oid;
  NameData proname;
  int16 pronargs;
  oidvector proargtypes;
  Oid prorettype;
};
using Form_pg_proc = FormData_pg_proc*;

/// The row with that id, or null. Every row is given back with `ReleaseSysCache`; at the end of a query none may be
/// out.
HeapTuple SearchSysCache1(SysCacheIdentifier cache, Datum key);
void ReleaseSysCache(HeapTuple tuple);

void get_typlenbyval(Oid type, int16* length, bool* byval);
/// The collation's name in the current context, or null.
char* get_collation_name(Oid collation);
char* get_rel_name(Oid relation);

/// The name in double quotes, where it needs them.
const char* quote_identifier(const char* ident);
/// The operator with the long names of its types: "<(integer,integer)".
char* format_operator(Oid operator_oid);

// ---- operator families: the comparisons that agree with one order, or with one hash function ----

enum { BTREE_AM_OID = 403, HASH_AM_OID = 405 };
enum {
  InvalidStrategy,
  BTLessStrategyNumber,
  BTLessEqualStrategyNumber,
  BTEqualStrategyNumber,
  BTGreaterEqualStrategyNumber,
  BTGreaterStrategyNumber,
};
enum { HTEqualStrategyNumber = 1 };

/// The operator, or 0.
Oid get_opfamily_member(Oid opfamily, Oid lefttype, Oid righttype, int16 strategy);
/// 0 for an operator that isn't of the family.
int get_op_opfamily_strategy(Oid opno, Oid opfamily);
/// An ERROR for an operator that isn't of the family.
void get_op_opfamily_properties(Oid opno, Oid opfamily, bool ordering_op, int* strategy, Oid* lefttype, Oid* righttype);

/// Exchanges the sides of a binary operator, in place.
void CommuteOpExpr(OpExpr* clause);
/// True when the expression may have a value although something in it is null.
bool contain_nonstrict_functions(Node* clause);

// ---- relations ----

struct FormData_pg_attribute {
  NameData attname;
  Oid atttypid;
  int16 attlen;
  AttrNumber attnum;
  int32 atttypmod;
  bool attbyval;
  Oid attcollation;
  bool attisdropped;
};
using Form_pg_attribute = FormData_pg_attribute*;

/// What a row looks like.
using TupleDesc = struct tupleDesc*;
struct tupleDesc {
  int natts;
  FormData_pg_attribute attrs[];
};
#define TupleDescAttr(descriptor, i) (&(descriptor)->attrs[i])

struct FormData_pg_class {
  NameData relname;
  Oid relnamespace;
  char relkind;
  Oid relam;       // of an index: BTREE_AM_OID or HASH_AM_OID
  Oid relshardid;  // 0: lives in this server
  int32 relpages;
};
using Form_pg_class = FormData_pg_class*;

enum { RELKIND_RELATION = 'r', RELKIND_PARTITIONED_TABLE = 'p', RELKIND_INDEX = 'i' };

enum { INDEX_MAX_KEYS = 32 };

struct FormData_pg_index {
  int16 indnkeyatts;
  bool indisunique, indisprimary;
  struct {
    AttrNumber values[INDEX_MAX_KEYS];
  } indkey;  // the table's column for each column of the index; 0 would be an expression
};
using Form_pg_index = FormData_pg_index*;

using Relation = struct RelationData*;
struct RelationData {
  Oid rd_id;
  Form_pg_class rd_rel;
  TupleDesc rd_att;
  // of an index
  Form_pg_index rd_index;
  Oid* rd_opfamily;  // one per column
};
#define RelationGetDescr(relation) ((relation)->rd_att)
#define RelationGetRelationName(relation) (NameStr((relation)->rd_rel->relname))
#define RelationGetNamespace(relation) ((relation)->rd_rel->relnamespace)
#define IndexRelationGetNumberOfKeyAttributes(relation) ((relation)->rd_index->indnkeyatts)

enum LOCKMODE { NoLock, AccessShareLock };

Relation index_open(Oid index, LOCKMODE lockmode);
void index_close(Relation index, LOCKMODE lockmode);
Relation relation_open(Oid relation);
void relation_close(Relation relation);
/// `schema`.`relation`.`column`, quoted even where it needn't be; parts that are null are left out.
char* make_qualified_name(Oid schema, const char* relation, const char* column);
char* get_namespace_name(Oid schema);

// ---- values ----

/// A value with its own length: four bytes of total size, then the data.
struct varlena {
  uint32 size;
  char data[];
};
using text = varlena;
using Numeric = struct NumericData*;
enum { VARHDRSZ = 4 };
#define VARSIZE(value) (reinterpret_cast<const varlena*>(value)->size)
#define SET_VARSIZE(value, length) (reinterpret_cast<varlena*>(value)->size = (length))
#define VARDATA(value) (reinterpret_cast<varlena*>(value)->data)
#define VARSIZE_ANY_EXHDR(value) (VARSIZE(value) - VARHDRSZ)

text* cstring_to_text(const char* value);
text* cstring_to_text_with_len(const char* value, int length);
char* text_to_cstring(const text* value);
#define CStringGetTextDatum(value) PointerGetDatum(cstring_to_text(value))
#define TextDatumGetCString(value) text_to_cstring(reinterpret_cast<const text*>(DatumGetPointer(value)))

/// Characters of a UTF-8 text.
int pg_mbstrlen_with_len(const char* value, int length);
/// Bytes of the first `limit` characters.
int pg_mbcharcliplen(const char* value, int length, int limit);

using DateADT = int32;    // days since 2000-01-01
using Timestamp = int64;  // microseconds since 2000-01-01 00:00:00
inline constexpr DateADT DATEVAL_NOBEGIN = INT32_MIN, DATEVAL_NOEND = INT32_MAX;

struct Interval {
  int64 time;  // microseconds
  int32 day;
  int32 month;
};

inline Numeric DatumGetNumeric(Datum value) { return reinterpret_cast<Numeric>(value); }
inline Datum NumericGetDatum(Numeric value) { return PointerGetDatum(value); }
inline Interval* DatumGetIntervalP(Datum value) { return reinterpret_cast<Interval*>(value); }
inline Datum IntervalPGetDatum(const Interval* value) { return PointerGetDatum(value); }

/// The value in the current context.
Datum datumCopy(Datum value, bool typByVal, int typLen);

// ---- functions on values ----

enum { FUNC_MAX_ARGS = 100 };

struct FmgrInfo {
  Oid fn_oid;
};

struct FunctionCallInfoData {
  Datum arg[2];
};
using FunctionCallInfo = FunctionCallInfoData*;
#define PG_FUNCTION_ARGS FunctionCallInfo fcinfo
using PGFunction = Datum (*)(FunctionCallInfo fcinfo);

/// Calls a function whose arguments and result are not null.
Datum DirectFunctionCall1Coll(PGFunction function, Oid collation, Datum arg1);
Datum DirectFunctionCall2Coll(PGFunction function, Oid collation, Datum arg1, Datum arg2);
#define DirectFunctionCall1(function, arg1) DirectFunctionCall1Coll(function, InvalidOid, arg1)
#define DirectFunctionCall2(function, arg1, arg2) DirectFunctionCall2Coll(function, InvalidOid, arg1, arg2)

/// (numeric, type modifier): rounds to the declared scale and refuses too many digits.
Datum numeric(PG_FUNCTION_ARGS);
/// (numeric): its text.
Datum numeric_out(PG_FUNCTION_ARGS);

// ---- partitions ----

enum { PARTITION_STRATEGY_HASH = 'h', PARTITION_STRATEGY_LIST = 'l', PARTITION_STRATEGY_RANGE = 'r' };

/// How a table is partitioned. The arrays have an entry for each column of the key.
using PartitionScheme = struct PartitionSchemeData*;
struct PartitionSchemeData {
  char strategy;
  int16 partnatts;
  Oid* partopfamily;
  Oid* partcollation;
  FmgrInfo* partsupfunc;  // compares two keys, or hashes one; its first argument has the type of the bounds
};

enum PartitionRangeDatumKind {
  PARTITION_RANGE_DATUM_MINVALUE = -1,
  PARTITION_RANGE_DATUM_VALUE,
  PARTITION_RANGE_DATUM_MAXVALUE
};

/// The bounds of a table's partitions, as rows in ascending order. Partitions go by their position; -1 is none.
using PartitionBoundInfo = struct PartitionBoundInfoData*;
struct PartitionBoundInfoData {
  int ndatums;
  Datum** datums;                  // of a hash partition: its modulus and its remainder
  PartitionRangeDatumKind** kind;  // null unless partitioned by range
  /// List: the partition of each row. Range: the partition that ends at each row, and one more for all above.
  /// Hash: the partition of each remainder of the greatest modulus.
  int* indexes;
  int null_index, default_index;
};

// ---- shards ----

/// The storage node that holds a copy of a shard.
struct Shard_node_t {
  const char* user_name;
  Oid shard_id;
  Oid svr_node_id;
  uint16 port;
  int16 ro_weight;
  Oid id;
  const char* hostaddr;
  const char* passwd;
};

/// A table that any shard can serve.
inline constexpr Oid AnyShard = 2147483647;

Oid GetRandomShard();
Oid GetShardMasterNodeId(Oid shard);
/// False when the node isn't known; the record is untouched then.
bool FindCachedShardNode(Oid shard, Oid node, Shard_node_t* record);

/// The server's own transactions on storage nodes.
extern int MyXactFlags;
struct AsyncStmtInfo {
  struct st_mysql* conn;
  Oid shard_id, node_id;
};
void force_start_transaction(Oid shard, Oid node, bool is_write);
AsyncStmtInfo* GetAsyncStmtInfoNode(Oid shard, Oid node, bool will_write, bool request_connection);

}  // extern "C"
#pragma GCC visibility pop
