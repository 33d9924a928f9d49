#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "sql/eval/column_scope.h"
#include "sql/value/data_type.h"

namespace vorlane {

// What is known about a column of rows that a statement reads or makes.
struct SourceColumn {
  std::string name;  // with the source in front where there are several: "t.a"
  DataType data_type;
  Collation collation = Collation::Binary;
  size_t text_length = 0;  // as in ScopeColumn
};

// Gives the first columns these names.
inline void rename_first(std::vector<SourceColumn>& columns, std::span<const std::string> names) {
  for (size_t i = 0; i < std::min(columns.size(), names.size()); ++i) {
    columns[i].name = names[i];
    columns[i].text_length = 0;
  }
}

inline ScopeColumn name_of(const SourceColumn& column) {
  return {column.name, column.collation, column.text_length};
}

inline ColumnScope scope_of(const std::vector<SourceColumn>& columns) {
  std::vector<ScopeColumn> described;
  described.reserve(columns.size());
  for (const SourceColumn& column : columns) described.push_back(name_of(column));
  return ColumnScope(described);
}

// The same for a block that calls its only source so.
inline ColumnScope scope_of_only(const std::vector<SourceColumn>& columns, std::string_view source) {
  ColumnScope scope = scope_of(columns);
  scope.set_only_source(source);
  return scope;
}

inline std::vector<Collation> collations_of(const std::vector<SourceColumn>& columns) {
  std::vector<Collation> collations;
  for (const SourceColumn& column : columns) collations.push_back(column.collation);
  return collations;
}

}  // namespace vorlane
