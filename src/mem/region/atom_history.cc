#include "mem/region/atom_history.h"

#include <map>
#include <string>
#include <utility>

#include "base/ordered_set.h"
#include "core/database.h"

namespace vorlane {
namespace {

struct AtomHistories {
  std::mutex mutex;
  std::map<std::string, AtomHistory, std::less<>> by_table;
};

size_t size_of(const AtomTableChange& change) noexcept {
  return sizeof change + change.atoms.size() * sizeof(int64_t);
}

}  // namespace

AtomHistory& AtomHistory::of(DatabaseCore& database, std::string_view table) {
  auto& histories = database.attachments().get<AtomHistories>();
  const std::lock_guard lock(histories.mutex);
  const auto known = histories.by_table.find(table);
  return known != histories.by_table.end() ? known->second : histories.by_table[std::string(table)];
}

void AtomHistory::add(AtomTableChange change) {
  if (change.before == change.after) return;
  const std::lock_guard lock(mutex_);
  bytes_ += size_of(changes_.emplace_back(std::move(change)));
  for (; bytes_ > kMostBytes; changes_.pop_front()) bytes_ -= size_of(changes_.front());
}

// Goes back from whichever of the two is the newer one.
std::optional<std::vector<int64_t>> AtomHistory::difference(int64_t region_id, TreeState a,
                                                            TreeState b) const {
  std::vector<int64_t> atoms;
  const std::lock_guard lock(mutex_);
  bool is_on_way = false;
  for (auto change = changes_.rbegin(); change != changes_.rend() && a != b; ++change) {
    if (!is_on_way && change->after == b) std::swap(a, b);
    if (change->after != a) continue;
    if (change->region_id == region_id) atoms.insert(atoms.end(), change->atoms.begin(), change->atoms.end());
    a = change->before;
    is_on_way = true;
  }
  if (a != b) return std::nullopt;
  make_ordered_set(atoms);
  return atoms;
}

}  // namespace vorlane
