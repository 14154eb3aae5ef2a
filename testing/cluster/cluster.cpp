/*
 * Joins a server to two storage nodes and spreads its tables over them. The constructor tells the
 * server where the shards are and creates the trigger function that refuses writes. place() has
 * describe_pieces list the table or its leaf partitions, deals them out to the shards in turn, and
 * copies them in parallel through files that the server writes and the nodes load. Marks and
 * triggers come last, so a copy that fails leaves the table unmarked.
 */
#include "testing/cluster/cluster.hpp"

#include <atomic>
#include <future>

/// For each table that holds rows, what a storage node makes it of, and the columns as it takes them.
static constexpr char describe_pieces[] = R"sql(
  WITH leaf AS (
    SELECT c.oid, nspname, relname FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace
    WHERE relkind = 'r' AND (c.oid = $table$ OR c.oid IN (SELECT relid FROM pg_partition_tree($table$)))
  ), index AS (
    SELECT indrelid, indisprimary, indkey, CASE WHEN indisprimary THEN 'PRIMARY KEY' ELSE
             CASE WHEN indisunique THEN 'UNIQUE ' ELSE '' END || format('KEY `%s`', relname) END ||
           format(' (%s)', (SELECT string_agg(format('`%s`', attname), ', ' ORDER BY place)
                            FROM unnest(indkey::int2[]) WITH ORDINALITY key (number, place)
                            JOIN pg_attribute ON attrelid = indrelid AND attnum = number
                            WHERE place <= indnkeyatts)) AS definition
    FROM pg_index JOIN pg_class c ON c.oid = indexrelid WHERE indexprs IS NULL
  ), field AS (
    SELECT attrelid, attnum, format('`%s` ', attname) ||
           CASE typname
             WHEN 'bool' THEN 'BOOL'          WHEN 'float4' THEN 'FLOAT'
             WHEN 'int2' THEN 'SMALLINT'      WHEN 'float8' THEN 'DOUBLE'
             WHEN 'int4' THEN 'INT'           WHEN 'time' THEN 'TIME(6)'
             WHEN 'int8' THEN 'BIGINT'        WHEN 'timestamp' THEN 'DATETIME(6)'
             WHEN 'date' THEN 'DATE'          WHEN 'timestamptz' THEN 'TIMESTAMP(6) NULL'
             WHEN 'numeric' THEN CASE atttypmod WHEN -1 THEN 'DECIMAL(65,20)'
               ELSE format('DECIMAL(%s,%s)', (atttypmod - 4) >> 16 & 65535, (atttypmod - 4) & 2047) END
             ELSE CASE WHEN typname IN ('bpchar', 'varchar') AND atttypmod > 4
                         THEN format(CASE typname WHEN 'bpchar' THEN 'CHAR(%s)' ELSE 'VARCHAR(%s)' END, atttypmod - 4)
                       WHEN EXISTS (SELECT 1 FROM index WHERE indrelid = attrelid AND attnum = ANY (indkey))
                         THEN 'VARCHAR(200)'
                       ELSE 'LONGTEXT' END || ' COLLATE ' ||
                  CASE WHEN collname LIKE 'utf8mb4%' THEN collname ELSE 'utf8mb4_nopad_bin' END
           END || CASE WHEN attnotnull THEN ' NOT NULL' ELSE '' END AS definition,
           format(CASE typname WHEN 'bool' THEN '%I::int' WHEN 'timestamptz' THEN '%I AT TIME ZONE ''UTC''' ELSE '%I' END,
                  attname) AS value
    FROM pg_attribute JOIN pg_type t ON t.oid = atttypid LEFT JOIN pg_collation l ON l.oid = attcollation
    WHERE attnum > 0 AND NOT attisdropped
  )
  SELECT oid, nspname, relname,
         (SELECT string_agg(definition, ', ' ORDER BY attnum) FROM field WHERE attrelid = oid) ||
         coalesce((SELECT ', ' || string_agg(definition, ', ') FROM index WHERE indrelid = oid), ''),
         (SELECT string_agg(value, ', ' ORDER BY attnum) FROM field WHERE attrelid = oid)
  FROM leaf ORDER BY oid
)sql";

// The strings follow the order of the columns in the last SELECT of describe_pieces: `definition`
// is for the storage node's CREATE TABLE, `values` is the list that the server selects for it.
struct Cluster::Piece {
  std::string oid, schema, name, definition, values;

  explicit Piece(const std::vector<Cell>& row)
      : oid(*row[0]), schema(*row[1]), name(*row[2]), definition(*row[3]), values(*row[4]) {}

  std::string server_name() const { return "\"" + schema + "\".\"" + name + "\""; }
};

/// "shards.nodes = '1 127.0.0.1 PORT USER PASSWORD, 2 ...'"
static Server::Options with_nodes(Server::Options options, Cluster::Shard (&shards)[2]) {
  // Shards count from 1, so shards[0] is entered as 1. The port is that of the executor's relay,
  // not the node's own.
  std::string nodes;
  for (unsigned i = 0; i < 2; i++) {
    const StorageNode& node = shards[i].node;
    nodes += (i > 0 ? ", " : "") + std::to_string(i + 1) + " " + node.host + " " +
             std::to_string(shards[i].executor.relay_port()) + " " + node.user + " " + node.password;
  }
  options.settings = "shards.nodes = '" + nodes + "'\n" + options.settings;
  return options;
}

// with_nodes reads shards_ while `server` is being initialised, so shards_ has to be declared
// before `server`, and `server` before `session`.
Cluster::Cluster(Server::Options options) : server(with_nodes(std::move(options), shards_)), session(server.address()) {
  // In pg_catalog the function is found under any search_path; place() names it without a schema.
  session.run(
      "CREATE FUNCTION pg_catalog.refuse() RETURNS trigger LANGUAGE plpgsql AS "
      "$$BEGIN RAISE 'a table on a shard can only be read here'; END$$");
}

void Cluster::copy(Session& from, const Piece& piece, unsigned number) {
  // The oid in the name keeps parallel copies apart.
  const std::string file = server.folder() + "/rows-" + piece.oid;
  // COPY's text format, with tabs, \N for null and backslash escapes, is what LOAD DATA reads by
  // default. Booleans need the cast to int in `values`, as they would be written as t and f.
  from.run("COPY (SELECT " + piece.values + " FROM ONLY " + piece.server_name() + ") TO '" + file + "'");
  const std::string name = "`" + piece.schema + "`.`" + piece.name + "`";
  for (unsigned candidate : {1, 2}) {
    if (number != candidate && number != everywhere) continue;
    // The table is written once. Without transactions, that takes a node a quarter of the work.
    shard(candidate).node.run("CREATE DATABASE IF NOT EXISTS `" + piece.schema + "`; CREATE OR REPLACE TABLE " + name +
                              " (" + piece.definition + ") ENGINE = MyISAM; LOAD DATA INFILE '" + file +
                              "' INTO TABLE " + name + " CHARACTER SET utf8mb4");
    shard(candidate).executor.read_table(piece.schema + "." + piece.name);
  }
  std::filesystem::remove(file);
}

void Cluster::place(const std::string& table, const std::vector<unsigned>& shards) {
  std::string query = describe_pieces;
  const std::string placeholder = "$table$";
  for (size_t at; (at = query.find(placeholder)) != query.npos;)
    query.replace(at, placeholder.size(), "'" + table + "'::regclass");
  std::vector<Piece> pieces;
  std::string marks;
  // With the shards {1, 2}, three pieces go to 1, 2 and 1. `shards` must not be empty, or this
  // divides by zero.
  auto shard_of = [&](size_t piece) { return shards[piece % shards.size()]; };
  for (const auto& row : session.run(query).rows) {
    const Piece& piece = pieces.emplace_back(row);
    // relrewrite is zero in an ordinary table at rest; here it carries the shard's number. The
    // statements are gathered now and run after the copies.
    marks += "UPDATE pg_class SET relrewrite = " + std::to_string(shard_of(pieces.size() - 1)) +
             " WHERE oid = " + piece.oid + ";";
  }
  // Such a trigger sees only the statements that name its table.
  for (const auto& row :
       session.run("SELECT '" + table + "'::regclass UNION SELECT relid FROM pg_partition_tree('" + table + "')").rows)
    marks += "CREATE TRIGGER refuse BEFORE INSERT OR UPDATE OR DELETE OR TRUNCATE ON " + *row[0] +
             " EXECUTE FUNCTION refuse();";

  std::atomic<size_t> next = 0;
  auto copy_pieces = [&](Session& from) {
    // The atomic counter hands each index to one thread, so no piece is copied twice, and a quick
    // thread takes more of them.
    for (size_t i; (i = next++) < pieces.size();) copy(from, pieces[i], shard_of(i));
  };
  constexpr size_t most_helpers = 7;
  // This thread copies too, so three pieces need two helpers, and twenty get seven. The futures
  // are declared after what the threads refer to: if a copy throws here, their destructors wait
  // for the threads before those locals go.
  std::vector<std::future<void>> helpers(std::min(pieces.size() - 1, most_helpers));
  for (auto& helper : helpers)
    helper = std::async(std::launch::async, [&] {
      // A helper needs a connection of its own, as `session` is busy in the calling thread.
      Session own(server.address());
      copy_pieces(own);
    });
  copy_pieces(session);
  // get() rethrows what a helper threw, so the marks below are run only if all copies succeeded.
  for (auto& helper : helpers) helper.get();
  session.run("ANALYZE " + table + ";" + marks);
}
