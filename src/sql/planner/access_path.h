#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "sql/fts/tsquery.h"
#include "sql/planner/key_bounds.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// What of a WHERE is true for every row on a path, so that nobody has to test it: nothing, a part, or all.
class Answered {
 public:
  Answered() = default;
  // The part is as `with_safe_parts_first` tests it before what may fail.
  explicit Answered(Expr part) : part_(boxed(std::move(part))) {}
  static Answered all() {
    Answered all;
    all.is_all_ = true;
    return all;
  }

  bool is_all() const noexcept { return is_all_; }
  bool is_nothing() const noexcept { return !is_all_ && !part_; }
  const Expr* part() const noexcept { return part_ ? &*part_ : nullptr; }  // null: none in particular

 private:
  bool is_all_ = false;
  Box<Expr> part_;  // may be empty
};

// How the rows of one table are found that may satisfy a WHERE: which tree is read, and which of its keys.
// All rows for which the WHERE is true are on the path, and others may be. It holds the parameters of one
// statement.
struct AccessPath {
  enum Kind : uint8_t {
    FullScan,
    PkLookup,      // all columns of the primary key are known
    PkPrefix,      // the leading ones are
    PkRange,       // the only one lies within bounds
    IndexScan,     // entries of a B-tree index lead to the rows
    InvertedScan,  // postings of an inverted index do
    ListedRows,    // the keys of the rows have been found
  };

  Kind kind = FullScan;
  const IndexDef* index = nullptr;  // of IndexScan and InvertedScan; belongs to the table

  // What is known of the key's columns: the leading ones equal values, the one behind them has bounds.
  std::vector<Value> equal;
  std::vector<KeyBound> bounds;

  // So many leading columns of the primary key have one value in all rows that satisfy the WHERE.
  size_t known_key_columns = 0;

  // The keys to read, ascending, of the table's tree or the index's. One range without limits is all. Of an
  // InvertedScan: those of the rows.
  std::vector<KeyRange> ranges = {{}};
  // The index serves conditions that EXPLAIN does not credit to it: the rows come in the order that they
  // would have without it, which is that of the primary key.
  bool keeps_key_order = false;
  // The same where EXPLAIN names another index, which lies otherwise: the rows must be given its order.
  const IndexDef* ordering_index = nullptr;

  // What the terms of a row satisfy, as the lexemes of a document do.
  TsQuery terms;
  bool comes_first = false;  // the search of an InvertedScan cannot fail, so it is tested before what may
  // Of an IndexScan: an inverted index that knows which of the rows have them. The others are passed over.
  const IndexDef* inverted_index = nullptr;

  RowKeys row_keys;          // of ListedRows, in the order in which the rows come
  bool is_covering = false;  // the entries of the index hold all columns that are read
  Answered answered;
};

// The WHERE must be as it was parsed: an index is recognised by the names in it.
AccessPath plan_table_access(const TableSchema& table, const Expr* where, const StatementContext& context);

// Whether the path leads to all rows of the table.
bool leads_to_all_rows(const AccessPath& path);
// Whether it leads to no other rows than another path for the same WHERE, whatever the table has: that one
// goes only by values which this one goes by as well.
bool lies_within(const AccessPath& path, const AccessPath& other, const TableSchema& table);
// Whether each of its entries leads to a row that satisfies the WHERE.
bool leads_to_hits_only(const AccessPath& path);

// Whether the table or an index lies by this column first, so that keys lead to the rows that equal a value.
bool has_tree_by(const TableSchema& table, ColumnPosition column);

// Whether the rows come in the order of their primary key.
bool follows_key_order(const AccessPath& path, const TableSchema& table);
// The index in whose order the rows come. Null: they come in that of their key.
const IndexDef* find_visible_order(const AccessPath& path, const TableSchema& table);
// Whether the entries on the path lie as those of an index that has the same rows would.
bool lies_like(const AccessPath& path, const IndexDef& index);

// The path as EXPLAIN describes it. It knows neither lists nor computed constants, for an index no BETWEEN,
// and no inverted index.
AccessPath plan_described_access(const TableSchema& table, const Expr* where,
                                 const StatementContext& context);

}  // namespace vorlane
