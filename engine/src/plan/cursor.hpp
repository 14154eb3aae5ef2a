#pragma once
// How scans read the tables of a storage node. Only the remote executor beside the node has cursors, so the nodes
// that use them run only in tasks that are shipped there.

#include <functional>

#include "column/mutable_column.hpp"
#include "task.hpp"

namespace engine {

/// The columns that a cursor delivers, by name and in this order.
using ReadFields = std::vector<std::pair<std::string, ColumnType>>;

/// A cursor belongs to one task, which keeps it from one run to the next.
struct Cursor {
  virtual ~Cursor() = default;

  /// Called once, before the first row is read.
  virtual void set_read_fields(const ReadFields& fields) = 0;
  /// Sends all rows, and what fails as an item too; a parallelism of 0 counts as 1. It stops when a send fails, and
  /// keeps no copy of the sender: the reader waits for the channel's end.
  virtual Async<void> scan(uint64_t parallelism, Sender<TaskOutput> output) = 0;
};

/// Every scan reads the whole table.
struct SeqScanCursor : Cursor {};

/// Reads a range of an index, which is in ascending order with nulls last.
struct IndexCursor : Cursor {
  /// Values of the first columns of the index. They are on loan for the call.
  using Key = std::span<const std::optional<Value>>;
  static constexpr size_t max_key_values = 16;

  virtual size_t key_count() const = 0;
  /// The names of the key's columns. Those of the primary key may follow.
  virtual std::vector<std::string> key_columns() const = 0;

  /// Makes the range the whole index, and goes to its start.
  virtual void reset_range() = 0;
  /// `inclusive` says whether the entries that begin with the key belong to the range.
  virtual void set_lower_bound(Key key, bool inclusive) = 0;
  virtual void set_upper_bound(Key key, bool inclusive) = 0;

  /// Appends the next rows of the range to one builder per read field. Returns how many: 0 at the range's end.
  virtual size_t fetch(std::span<MutableColumn> builders, size_t max_rows) = 0;
};

// A remote executor fills these before it runs its first task. `snapshot_donor` is the connection to the node whose
// view of the data the cursor shares, or 0.

inline std::function<Async<std::unique_ptr<SeqScanCursor>>(std::shared_ptr<Session> session, std::string schema,
                                                           std::string table, uint32_t snapshot_donor)>
    SEQSCAN_CURSOR_OPEN;
inline std::function<Async<std::unique_ptr<IndexCursor>>(std::shared_ptr<Session> session, std::string schema,
                                                         std::string table, std::string index, bool index_only,
                                                         uint32_t snapshot_donor)>
    INDEX_CURSOR_OPEN;

}  // namespace engine
