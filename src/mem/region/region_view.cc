#include "mem/region/region_view.h"

#include "mem/error.h"
#include "mem/tables/statements.h"

namespace vorlane {
namespace {

std::shared_ptr<CancelFlag> untripped_flag(const DatabaseCore& database) {
  std::shared_ptr<CancelFlag> flag = database.effective_cancel_token();
  poll_cancel(flag.get());
  return flag;
}

}  // namespace

RegionView::RegionView(DatabaseCore& database, const Region& region)
    : database_(database),
      region_(region),
      cancel_(untripped_flag(database)),
      connection_(database.shared_from_this()) {}

TreeState RegionView::atom_table_state() const { return table_state(connection_, region_.atom_table); }

void RegionView::revalidate(AcceptedMark accepted) {
  const std::optional<RegionRow> row = region_row_by_id(connection_, region_.id);
  if (!row || row->name != region_.name || row->encrypted != region_.encrypted()) throw_region_gone();
  if (row->model != region_.model)
    throw invalid(
        "region '{}' was re-embedded to '{}' ({} dim) while this handle was in use; re-attach it before "
        "reading or writing again",
        region_.name, row->model.id, row->model.dim);
  check_repair_mark(*row);
  check_reembed_mark(*row, accepted);
  if (row->encrypted && !has_live_key(database_, *row)) throw_region_gone();
}

void RegionView::throw_region_gone() {
  forgotten_ = database_.keys().notify_region_changed(region_.id);
  throw MemError(MemError::RegionNotFound, region_.name);
}

}  // namespace vorlane
