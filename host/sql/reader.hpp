#pragma once
// A query as it is written, before any name is looked up.

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace host {

struct Select;

struct Term {
  enum Kind {
    Column,      // `text` of the table `qualifier`, which may be empty
    AllColumns,  // likewise
    Number,
    String,  // takes its type from where it stands, as `Null` does
    Null,
    Parameter,
    Operator,
    Call,
    Cast,  // to the type `text`
    And,
    Or,
    Not,
    IsNull,
    IsNotNull,
    Subselect,
    Exists,
    In,
  };

  Kind kind;
  int location;
  std::string text = {};
  std::vector<Term> args = {};
  std::string qualifier = {};
  bool distinct = false;  // of a call
  std::shared_ptr<const Select> select = {};
};

/// A table, a sub-select, or a join of two sources.
struct Source {
  std::string table, alias;
  std::shared_ptr<const Select> select;
  bool lateral = false;
  std::vector<Source> sides;
  bool left = false;
  std::optional<Term> on;
};

struct Select {
  struct Output {
    Term value;
    std::string name;  // or empty
  };
  struct OrderKey {
    Term value;
    bool descending, nulls_first;
  };

  std::vector<Output> outputs;
  std::optional<Source> from;
  std::optional<Term> where;
  std::vector<Term> group_by;
  std::optional<Term> having;

  std::vector<Select> sides;  // of a union, which has none of the above
  bool all = false;

  std::vector<OrderKey> order_by;
  std::optional<Term> limit, offset;
};

/// Throws `Error`.
Select read_select(std::string_view sql);

}  // namespace host
