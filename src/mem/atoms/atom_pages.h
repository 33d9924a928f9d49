#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "mem/atoms/stored_atom.h"

namespace vorlane {

// Which atoms of a region are seen. What it points to must outlive the pages.
struct AtomFilter {
  std::optional<int64_t> unexpired_at = {};  // nothing: expired atoms as well
  std::optional<std::string_view> kind = {};
  const JsonValue* payload_contains = nullptr;
  int64_t after_id = std::numeric_limits<int64_t>::min();
  std::optional<int64_t> created_from = {};
  std::optional<int64_t> created_before = {};
  bool only_mutable = false;
  bool without_key_too = false;  // sealed atoms whose key was erased
};

// The atoms of a region in the order of their ids, or against it, one page after the other. It lives within
// the frame of its view.
class AtomPages {
 public:
  enum Direction : uint8_t { Ascending, Descending };

  AtomPages(const RegionView& view, const AtomFilter& filter, AtomDetail detail,
            Direction direction = Ascending);

  // Fewer than were asked for only at the end. They last until the next call.
  std::span<StoredAtom> next(size_t at_most = kAtomsPerStatement);

 private:
  void require(std::string_view condition, Value parameter);
  std::vector<StoredAtom> read_rows(size_t count);
  bool accepts(StoredAtom& atom) const;

  const RegionView& view_;
  const AtomFilter filter_;
  std::string sql_;
  std::vector<Value> parameters_;  // the first two: the cursor, and how many rows are wanted
  int64_t cursor_;                 // the last id that was looked at
  bool at_end_ = false;
  std::vector<StoredAtom> page_;
};

// Calls `visit(StoredAtom&)` for each atom, in ascending order.
template <class Visit>
void for_each_atom(const RegionView& view, const AtomFilter& filter, AtomDetail detail, Visit visit) {
  AtomPages pages(view, filter, detail);
  for (std::span<StoredAtom> page; !(page = pages.next()).empty();)
    for (StoredAtom& atom : page) visit(atom);
}

}  // namespace vorlane
