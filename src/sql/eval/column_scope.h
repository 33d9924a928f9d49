#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/hash.h"
#include "sql/value/collation.h"
#include "sql/value/value.h"

namespace vorlane {

struct ScopeColumn {
  std::string_view name;  // may hold dots: "t.a" is column a of source t
  Collation collation = Collation::Binary;
  // An expression without an alias is called like its text, which ends the name and is so long. Its dots
  // belong to no source: "1 - t.a" is no column a.
  size_t text_length = 0;

  // The dot before the column's own name, or npos.
  size_t end_of_source() const noexcept { return name.substr(0, name.size() - text_length).rfind('.'); }

  // Whether a name can mean it. SELECT 'price' gives no column price.
  bool has_name() const noexcept;
};

// The names of the columns of a row, and their collations. Immutable; any thread may read it.
class ColumnScope {
 public:
  static constexpr uint32_t kMissing = UINT32_MAX;
  static constexpr uint32_t kAmbiguous = UINT32_MAX - 1;

  ColumnScope() = default;
  explicit ColumnScope(std::span<const ScopeColumn> columns);

  // The position of a column, kMissing or kAmbiguous. Names are lower-case. A name without a dot finds a full
  // name first, then the only column whose name ends in it.
  uint32_t find(std::string_view name) const noexcept;
  uint32_t find_qualified(std::string_view table, std::string_view column) const;

  // The same, failing with `ColumnNotFound` or `AmbiguousColumn`.
  uint32_t resolve(std::string_view name) const;
  uint32_t resolve_qualified(std::string_view table, std::string_view column) const;

  // Describes rows that have only these columns, in this order. Each name means the column that it meant
  // before; that column must be there when somebody asks.
  void keep_columns(std::span<const uint32_t> positions);

  // Lets `source` stand before each column, where a block joins nothing to its source: the columns may still
  // be called as inside of that. FROM (SELECT p.id, q.name FROM p, q) q has a q.id.
  void set_only_source(std::string_view source);

  // Whether some column's name begins with it, up to the first or the last dot.
  bool knows_qualifier(std::string_view table) const noexcept;

  // Binary for a position beyond the last column.
  Collation collation_of(uint32_t position) const noexcept {
    return position < collations_.size() ? collations_[position] : Collation::Binary;
  }

  // Whether some text column does not compare bytewise.
  bool has_non_binary_collation() const noexcept { return has_non_binary_collation_; }
  size_t size() const noexcept { return collations_.size(); }

 private:
  using Names = tsl::robin_map<std::string, uint32_t, BytesHash, std::equal_to<>>;

  static void insert(Names& names, std::string_view name, uint32_t position);
  void add_short_names(std::span<const ScopeColumn> columns);
  void add_qualifier(std::string_view table);
  static uint32_t look_up(const Names& names, std::string_view name) noexcept;

  std::vector<Collation> collations_;
  Names full_names_;
  Names bare_names_;                     // without the source in front
  std::vector<std::string> qualifiers_;  // what may stand before it, each once
  bool has_non_binary_collation_ = false;
};

// OLD and NEW of the row trigger whose body runs.
struct TriggerRows {
  std::shared_ptr<const ColumnScope> columns;
  const Row* old_row = nullptr;  // null in an INSERT trigger
  const Row* new_row = nullptr;  // null in a DELETE trigger
};

}  // namespace vorlane
