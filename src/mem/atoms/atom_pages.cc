#include "mem/atoms/atom_pages.h"

#include <algorithm>
#include <utility>

#include "mem/atoms/stored_json.h"
#include "mem/region/region_view.h"
#include "sql/json/contains.h"

namespace vorlane {

AtomPages::AtomPages(const RegionView& view, const AtomFilter& filter, AtomDetail detail, Direction direction)
    : view_(view),
      filter_(filter),
      parameters_(2),
      cursor_(direction == Ascending ? filter.after_id : std::numeric_limits<int64_t>::max()) {
  const Region& region = view.region();
  if (region.encrypted() && filter.payload_contains) detail = std::max(detail, AtomDetail::Content);

  sql_ = select_atoms(region, detail) + (direction == Ascending ? " WHERE id > $1" : " WHERE id < $1");
  require("region_id = ${}", Value::integer(region.id));
  if (direction == Descending) require("id > ${}", Value::integer(filter.after_id));
  if (filter.kind) require("kind = ${}", Value::text(*filter.kind));
  if (filter.created_from) require("created_at >= ${}", Value::timestamp(*filter.created_from));
  if (filter.created_before) require("created_at < ${}", Value::timestamp(*filter.created_before));
  if (filter.unexpired_at)
    require("(expires_at IS NULL OR expires_at > ${})", Value::timestamp(*filter.unexpired_at));
  if (filter.only_mutable) sql_ += " AND immutable = 0";
  if (filter.payload_contains && !region.encrypted())
    require("payload @> ${}", payload_filter_as_jsonb(*filter.payload_contains, view.cancel()));
  sql_ += direction == Ascending ? " ORDER BY id LIMIT $2" : " ORDER BY id DESC LIMIT $2";
}

void AtomPages::require(std::string_view condition, Value parameter) {
  parameters_.push_back(std::move(parameter));
  sql_ += " AND " + fmt::format(fmt::runtime(condition), parameters_.size());
}

// Where SQL cannot tell which rows count, each statement reads twice as many as the last one.
std::span<StoredAtom> AtomPages::next(size_t at_most) {
  page_.clear();
  for (size_t count = at_most; !at_end_ && page_.size() < at_most; count *= 2) {
    count = std::min(count, kAtomsPerStatement);
    std::vector<StoredAtom> atoms = read_rows(count);
    for (StoredAtom& atom : atoms) {
      if (page_.size() == at_most) return page_;
      view_.check_cancelled();
      cursor_ = atom.id();
      if (accepts(atom)) page_.push_back(std::move(atom));
    }
    at_end_ = atoms.size() < count;
  }
  return page_;
}

std::vector<StoredAtom> AtomPages::read_rows(size_t count) {
  view_.check_cancelled();
  parameters_[0] = Value::integer(cursor_);
  parameters_[1] = Value::integer(static_cast<int64_t>(count));
  return stored_atoms(view_, view_.connection().query_rows(sql_, parameters_));
}

bool AtomPages::accepts(StoredAtom& atom) const {
  if (!view_.region().encrypted()) return true;
  if (atom.is_erased()) return filter_.without_key_too && !filter_.payload_contains;
  return !filter_.payload_contains ||
         json_contains_tree(atom.payload(), *filter_.payload_contains, view_.cancel());
}

}  // namespace vorlane
