#include "mem/opened/scan_atoms.h"

#include <algorithm>
#include <optional>

#include "base/eager.h"
#include "base/worker_pool.h"
#include "mem/atoms/live_atoms.h"
#include "mem/error.h"
#include "mem/read_limits.h"
#include "mem/region/region_read.h"
#include "mem/tables/statements.h"

namespace vorlane {
namespace {

// Each core holds a page at a time, and its thread keeps that much memory afterwards.
constexpr size_t kAtomsPerPage = unless_eager(64, 2);

using AtomPage = std::vector<StoredAtom>;

AtomPage open_page(const RegionView& view, std::span<const int64_t> ids) {
  const ReadLimitScope unbounded(UINT64_MAX);
  Row parameters{Value::integer(view.region().id)};
  const std::string sql = fmt::format("{} WHERE {}", select_atoms(view.region(), AtomDetail::Vector),
                                      atoms_of_region("$1", bind_id_list(ids, parameters)));
  AtomPage page = stored_atoms(view, view.connection().query_rows(sql, parameters));
  for (StoredAtom& atom : page) {
    view.check_cancelled();
    if (view.region().encrypted() && !atom.is_erased()) atom.opened();
  }
  return page;
}

// A page for each core.
std::vector<AtomPage> open_pages(const RegionView& frame, std::span<const int64_t> ids) {
  const auto ids_of_page = [&](size_t page) {
    return ids.subspan(page * kAtomsPerPage, std::min(kAtomsPerPage, ids.size() - page * kAtomsPerPage));
  };
  const TreeState table = frame.atom_table_state();
  WorkLimits limits = frame.database().work_limits();
  limits.spares_cache = true;
  std::vector<AtomPage> pages((ids.size() + kAtomsPerPage - 1) / kAtomsPerPage);
  if (pages.size() > 1)
    parallel_for(pages.size(), [&](size_t page) {
      const WorkScope scope(frame.database(), limits);
      const CoveredRead side(frame.database(), frame.region());
      if (side.atom_table_state() == table) pages[page] = open_page(side, ids_of_page(page));
    });

  // Once somebody has changed the table, only the frame itself still sees its state.
  for (size_t page = 0; page < pages.size(); ++page)
    if (pages[page].empty()) pages[page] = open_page(frame, ids_of_page(page));
  return pages;
}

}  // namespace

void scan_atoms(const RegionView& view, std::span<const int64_t> ids,
                const std::function<void(StoredAtom&)>& visit) {
  // Two pages on a single core, too: the frame itself reads one that comes alone, and keeps what it has read.
  const size_t most = std::max(worker_count(), size_t{2}) * kAtomsPerPage;
  while (!ids.empty()) {
    const size_t count = std::min(ids.size(), most);
    for (AtomPage& page : open_pages(view, ids.first(count))) {
      view.check_cancelled();
      std::ranges::for_each(page, visit);
    }
    ids = ids.subspan(count);
  }
}

std::vector<int64_t> ids_to_scan(const RegionView& view) {
  const ReadLimitScope unbounded(UINT64_MAX);
  // A transaction keeps the leaves in which it looks rows up, and the frame's lasts until all are opened.
  const CoveredRead side(view.database(), view.region());
  const RegionView& reader = side.atom_table_state() == view.atom_table_state() ? side : view;
  return sorted_unique_ids(all_atom_ids(reader.connection(), view.region().atoms()));
}

}  // namespace vorlane
