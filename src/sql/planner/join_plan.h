#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/ascii.h"
#include "sql/planner/column_order.h"
#include "sql/planner/known_column.h"
#include "sql/planner/lasts.h"
#include "sql/planner/leading_column.h"
#include "sql/planner/source_column.h"
#include "sql/planner/table_read.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"
#include "sql/value/batch.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// What an item of FROM has turned out to be.
struct JoinItem {
  enum Kind : uint8_t {
    Table,
    Made,     // rows that each run makes before it joins
    Lateral,  // rows that are made for each row of the items before it
  };

  Kind kind;
  std::vector<SourceColumn> columns;  // with its qualifier in front
  TablePtr table = nullptr;
  std::optional<Expr> where = {};    // of the view that stands for the table
  std::vector<ValueTag> types = {};  // of what is made, as a KnownColumn has them; none: nothing is known

  // `number` is its own in FROM.
  std::vector<KnownColumn> known_columns(uint32_t number) const;
};

// A part of an ON or of WHERE, which a join tests.
struct JoinCondition {
  Expr expr;
  std::vector<uint32_t> sources = {};  // those that it reads, ascending
  std::vector<uint32_t> columns = {};  // the same
  bool is_safe = false;                // nobody hears that it fails
  bool is_transitive = false;          // it says that two columns have the same value, not only equal ones
  // A comparison in a LEFT JOIN of which only the rows without a partner are wanted. Of the right rows that
  // meet all else, those with the least and the greatest value tell whether a row has one.
  bool ends_tell = false;
  bool is_attempt = false;   // it may fail, and is tested again behind the joins
  bool may_give_up = false;  // see AllOfExpr

  Expr as_tested() const { return is_attempt ? AllOfExpr{{expr}, /*is_attempt=*/true, may_give_up} : expr; }
};

// How the items of FROM are read and joined, so that no more is read and joined than the block needs. A
// column is known by its position in a row of all sources as FROM has them. The plan depends on no count of
// rows and never changes; each run chooses its order of work within what `order` allows.
struct JoinPlan {
  // In `where` and `read_columns`, positions count from the source's first column. The `where` of a table
  // has names, by which indexes are recognised.
  struct Source : JoinItem {
    uint32_t first_column = 0;
    std::vector<uint32_t> read_columns = {};  // what anybody reads behind `where`, ascending
    // Of a source that is no table: what WHERE searches for in its rows, behind the joins. Its tables may
    // know.
    std::vector<Expr> searches = {};
    bool ends_join_if_empty = false;  // without a row of it there is neither a result nor an error
    std::unique_ptr<const TableRead> read = nullptr;  // of a table that no other source narrows

    // The join that adds it to those before it, as the text has them.
    JoinType type = JoinType::Inner;
    std::vector<JoinCondition> on = {};
    ColumnScope scope = {};                    // of it and those before it, where `on` has names left
    std::vector<uint32_t> outer_columns = {};  // what a LATERAL query may read of those
    bool only_repeats_rows = false;            // of which the block takes each once
    bool drops_partners = false;               // of a LEFT JOIN, WHERE wants only the rows without one
    bool fails_late = false;                   // of a LEFT JOIN: what its ON fails for, `where` tells

    bool has_safe_conditions() const noexcept { return std::ranges::all_of(on, &JoinCondition::is_safe); }

    // Whether no two rows of the table have the same value in this column, which is its whole key.
    bool has_id(uint32_t column) const noexcept {
      return table != nullptr && table->primary_key.size() == 1 &&
             first_column + table->primary_key.front() == column;
    }
  };

  // A row of source `to` is of no use unless its `column` equals `key` for some row of source `from`.
  // Positions count from the first column of each. `side` is what a condition on the source calls the column.
  struct Link {
    uint32_t to, column;
    Expr side;
    uint32_t from;
    Expr key;
    bool is_transitive = false;  // as the condition, so a unique column has the key once
  };

  // The same, unless one of these leads to the row. All of them have the same table and the same `from`, and
  // the column may be one that only the table's `TreeKeys` have.
  using EitherLink = std::vector<Link>;

  // The same, unless its `column` is at most (LtEq) or at least (GtEq) the key of some row.
  struct Bound {
    Link link;
    BinOp op;
  };

  enum class Order : uint8_t {
    Written,  // the sources are joined as the text has them
    Any,      // nobody can tell in which order they are
    Shorter,  // a run may find another order far better
  };

  std::vector<Source> sources;
  uint32_t width = 0;  // of a row of all sources
  std::vector<Link> links;
  std::vector<EitherLink> either_links;
  std::vector<Bound> bounds;
  // Columns of two sources that have the same value in each joined row.
  std::vector<std::pair<uint32_t, uint32_t>> same_columns;
  Order order = Order::Written;
  bool restores_order = false;  // the rows of a shorter one are sorted back, since somebody can tell
  // Where the first rows of the block are what the joins make of the first rows of one source. Without ORDER
  // BY, or by columns that have one value, these are the first as they come, and the orders are empty.
  struct FirstRows {
    uint32_t source;
    std::vector<OrderByItem> order_by = {};           // by its columns, not by what an index computes
    std::optional<ColumnOrder> order = {};            // of a table, where a tree may have it,
    std::unique_ptr<const TableRead> read = nullptr;  // and the way to them
    std::optional<LeadingColumn> leading = {};        // where the block makes groups, in rows of the source
    // Whether the source may come to them without making all of its rows.
    bool has_way = true;
    bool decides = false;      // ORDER BY says nothing of other sources
    uint32_t sorted_keys = 0;  // of ORDER BY: the first ones, which say nothing of these

    bool are_as_they_come() const noexcept {
      return order_by.empty() && !leading && (!order || order->columns.empty());
    }
  };
  std::optional<FirstRows> first_rows;
  Lasts lasts = Lasts::Always;  // no longer than the values that a parameter, the clock or OLD has given it
  // Constants on whose types the first rows hang. Another run may have a parameter of another type.
  struct TypedConstant {
    Expr constant;
    ValueTag type;
  };
  std::vector<TypedConstant> typed_constants;

  // For the rest of the block: the columns that it reads, what its names mean there, what is left of WHERE.
  std::vector<uint32_t> output;
  std::vector<uint32_t> decisive;  // those of them by which it tests and sorts its rows
  std::vector<SourceColumn> columns;
  ColumnScope scope;
  std::optional<Expr> where;
  // Whether the joined rows meet all of that, unless a part of it has failed for one before.
  bool has_tried_where = false;
  bool where_may_fail = false;  // the WHERE as it was written, for some row
  bool rest_may_fail = false;   // what it says beside subqueries
  // The same of the select list, where ORDER BY names what that makes: then it is worked out for all rows.
  bool result_may_fail = false;

  // Whether the parameters of a run have the types for which it was made.
  bool suits(const StatementContext& context) const;
  // The one source that has all of these columns. Nothing: there are several, or no columns.
  std::optional<uint32_t> find_only_source(std::span<const uint32_t> positions) const;
  // The column of the source that has the value of this one in all joined rows. Nothing: it has none.
  std::optional<uint32_t> find_column_in(uint32_t source, uint32_t position) const;
  // What these rows of a source are for the rest of the block, as far as they tell.
  Batch output_of(uint32_t source, const Batch& rows) const;
  // The same of a row that an outer join puts in the place of a missing one: NULLs.
  Batch missing_output() const;
  // Whether there may be a joined row without one of the source.
  bool may_lack(uint32_t source) const;
  // What is wanted of a table under a condition, which outlives that.
  WantedRows wanted_of(uint32_t source, const std::optional<Expr>& condition) const;
};

// A condition that may fail is evaluated for no row that would not meet it if each join were made as it is
// written, and for the same rows whichever order and links a run chooses.
JoinPlan plan_join(const SelectStmt& select, std::vector<JoinItem> items, const StatementContext& context);

inline const FromItem& from_item(const SelectStmt& select, size_t source) noexcept {
  return source == 0 ? select.from : select.joins[source - 1].source;
}

// The columns of an item as the block around knows them.
inline std::vector<SourceColumn> qualified(const FromItem& item, std::vector<SourceColumn> columns) {
  for (SourceColumn& column : columns) column.name = ascii_lower(item.qualifier() + "." + column.name);
  return columns;
}

// The names of the columns of some items, one behind the other.
template <class Items>
ColumnScope scope_of_items(const Items& items) {
  std::vector<ScopeColumn> columns;
  for (const JoinItem& item : items)
    for (const SourceColumn& column : item.columns) columns.push_back(name_of(column));
  return ColumnScope(columns);
}

inline bool keeps_unmatched_left_rows(JoinType type) noexcept {
  return type == JoinType::Left || type == JoinType::FullOuter;
}
inline bool keeps_unmatched_right_rows(JoinType type) noexcept {
  return type == JoinType::Right || type == JoinType::FullOuter;
}

// Whether leaving out rows of one side before the join is the same as leaving out what it makes of them.
inline bool passes_left_rows(JoinType type) noexcept { return !keeps_unmatched_right_rows(type); }
inline bool passes_right_rows(JoinType type) noexcept { return !keeps_unmatched_left_rows(type); }
inline bool is_inner(JoinType type) noexcept { return passes_left_rows(type) && passes_right_rows(type); }

}  // namespace vorlane
