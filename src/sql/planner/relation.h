#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "sql/planner/known_column.h"
#include "sql/planner/source_column.h"
#include "sql/planner/table_columns.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// Rows that were made, with what is known about their columns.
struct Relation {
  Relation() = default;
  explicit Relation(std::vector<SourceColumn> columns, std::vector<KnownColumn> known = {})
      : columns(std::move(columns)),
        known(std::move(known)),
        known_tables(lent_tables(this->known)),
        rows(this->columns.size()) {}
  Relation(std::vector<SourceColumn> columns, ColumnRows rows)
      : columns(std::move(columns)), rows(std::move(rows)) {}
  // For what is made row by row.
  Relation(std::vector<SourceColumn> columns, std::vector<Row> rows)
      : columns(std::move(columns)), rows(this->columns.size(), std::move(rows)) {}

  std::vector<SourceColumn> columns;
  std::vector<KnownColumn> known;      // of these, or of none
  std::vector<TablePtr> known_tables;  // of these, what the catalog does not have
  ColumnRows rows;                     // as wide as `columns`
};

// The relations that a query knows by name beside those of the catalog: what WITH has made, and derived
// tables. An inner query sees those around it; the last one of a name counts. Copying it costs a few
// pointers.
class CteMap {
 public:
  // Names are lower-case.
  void add(std::string name, std::shared_ptr<const Relation> relation) {
    relations_.emplace_back(std::move(name), std::move(relation));
  }

  // Null when there is none.
  std::shared_ptr<const Relation> find(std::string_view name) const noexcept {
    for (auto entry = relations_.rbegin(); entry != relations_.rend(); ++entry)
      if (entry->first == name) return entry->second;
    return nullptr;
  }

  bool empty() const noexcept { return relations_.empty(); }

 private:
  std::vector<std::pair<std::string, std::shared_ptr<const Relation>>> relations_;
};

}  // namespace vorlane
