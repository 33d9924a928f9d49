#include "mem/opened/opened_region.h"

#include <algorithm>
#include <utility>

#include "base/lock_or_cancel.h"
#include "base/sort.h"
#include "mem/atoms/live_atoms.h"
#include "mem/opened/load_segment.h"
#include "mem/opened/opened_atoms.h"
#include "mem/opened/scan_sealed.h"
#include "mem/region/region_read.h"
#include "mem/region/region_write.h"
#include "mem/tables/sealed_segment.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

std::shared_ptr<OpenedRegion> as_opened(std::shared_ptr<RegionAnnState> state) noexcept {
  return std::static_pointer_cast<OpenedRegion>(std::move(state));
}

uint64_t generation_of(const RegionRead& read) { return read.connection().txn().generation(); }

AnnCacheStatus try_segment(const RegionView& view, const KeyRef& key) {
  SegmentTrial trial(view, key);
  scan_sealed_atoms(view, ids_to_scan(view), [&](StoredAtom& atom) { trial.add(atom); });
  return trial.verdict();
}

// While somebody writes, a backup included, the segment stays: it does no harm.
void end_segment_unless_busy(DatabaseCore& database, const Region& region, const KeyRef& key) {
  if (database.txn_manager().try_begin_write() == nullptr) return;
  try {
    write_region(database, region, [&](RegionWrite& write) {
      if (read_segment_binding(write.connection(), region.id) == key) write.end_sealed_segment();
    });
  } catch (const SqlError& error) {
    if (!is_writer_busy(error)) throw;
  }
}

}  // namespace

std::shared_ptr<const OpenedRegion> OpenedRegion::of(const RegionRead& read) {
  const Region& region = read.region();
  const auto lock = lock_or_cancel(region.ann_lock, read.cancel());
  std::shared_ptr<OpenedRegion> opened = as_opened(region.ann_slot.use());
  if (opened != nullptr && opened->table_ == read.atom_table_state()) {
    if (opened->unread_.empty() && !opened->is_revised_) return opened;
    opened->catch_up(read);
  } else {
    opened.reset();
    region.ann_slot.take();  // so that the atoms are not in memory twice
    opened = std::make_shared<OpenedRegion>(read);
  }
  region.ann_slot.keep(opened, opened->memory_size());
  return opened;
}

std::optional<AnnCacheStatus> OpenedRegion::status(DatabaseCore& database, const Region& region) {
  AnnCacheStatus tried;
  KeyRef segment{};
  {
    const RegionRead read(database, region);
    std::unique_lock lock = lock_or_cancel(region.ann_lock, read.cancel());
    const std::shared_ptr<OpenedRegion> opened = as_opened(region.ann_slot.peek());
    if (opened == nullptr || opened->table_ != read.atom_table_state()) return std::nullopt;
    if (opened->is_revised_ || opened->layers_.empty()) return std::nullopt;
    // Another one may have taken its place since.
    if (opened->untried_segment_)
      opened->untried_segment_ = read_segment_binding(read.connection(), region.id);
    if (!opened->untried_segment_) return opened->source_;

    segment = *opened->untried_segment_;
    lock.unlock();  // it takes as long as the first recall
    tried = try_segment(read, segment);
    lock = lock_or_cancel(region.ann_lock, read.cancel());
    tried.generation = opened->source_.generation;
    opened->source_ = tried;
    opened->untried_segment_.reset();
  }
  if (tried.refusal) end_segment_unless_busy(database, region, segment);
  return tried;
}

OpenedRegion::OpenedRegion(const RegionRead& read)
    : table_(read.atom_table_state()),
      source_{.generation = generation_of(read)},
      untried_segment_(read_segment_binding(read.connection(), read.region().id)) {
  read_layer(read, ids_to_scan(read));
}

OpenedRegion::~OpenedRegion() = default;

// Each step leaves it sound: what a failure leaves undone, a later reader does.
void OpenedRegion::catch_up(const RegionRead& read) {
  read_layer(read, unread_);
  unread_ = {};
  merge_layers(read);
  if (!std::exchange(is_revised_, false)) return;
  source_ = {.generation = generation_of(read)};
  untried_segment_.reset();
}

void OpenedRegion::read_layer(const RegionRead& read, std::span<const int64_t> atom_ids) {
  auto layer = std::make_unique<OpenedAtoms>(read.region().model, atom_ids.size());
  scan_sealed_atoms(read, atom_ids, [&](StoredAtom& atom) {
    if (!atom.is_erased()) layer->add(atom);
  });
  if (layer->size() == 0) return;
  layer->make_index(read.cancel());
  layers_.push_back(std::move(layer));
}

// Makes one of all from the first that is too small for its place, or mostly wiped.
void OpenedRegion::merge_layers(const RegionRead& read) {
  std::erase_if(layers_, [](const auto& layer) { return layer->size() == 0; });
  size_t first = layers_.size(), merged_size = 0, behind = 0;
  for (size_t i = layers_.size(); i-- > 0; behind += layers_[i]->size()) {
    if (layers_[i]->size() > std::max(behind, layers_[i]->wiped_count())) continue;
    first = i;
    merged_size = behind + layers_[i]->size();
  }
  if (first == layers_.size()) return;

  auto merged = std::make_unique<OpenedAtoms>(read.region().model, merged_size);
  for (const auto& layer : std::span(layers_).subspan(first)) merged->add_all(*layer);
  merged->make_index(read.cancel());
  layers_.resize(first + 1);
  layers_.back() = std::move(merged);
}

uint64_t OpenedRegion::memory_size() const noexcept {
  uint64_t bytes = sizeof *this;
  for (const auto& layer : layers_) bytes += layer->memory_size();
  return bytes;
}

std::vector<RecallCandidate> OpenedRegion::nearest(const AtomSearch& search, uint64_t count) const {
  std::vector<OpenedAtoms::Found> found;
  for (const auto& layer : layers_) layer->find_nearest(search, count, found);
  stable_sort(found, is_nearer, search.cancel);
  found.resize(std::min(found.size(), count));

  std::vector<RecallCandidate> candidates;
  candidates.reserve(found.size());
  for (const OpenedAtoms::Found& atom : found) candidates.push_back(atom.candidate());
  return candidates;
}

std::vector<int64_t> OpenedRegion::live_among(std::span<const int64_t> ids, int64_t now) const {
  std::vector<int64_t> live = sorted_unique_ids(ids);
  std::erase_if(live, [&](int64_t id) {
    return std::ranges::none_of(layers_, [&](const auto& layer) { return layer->is_live(id, now); });
  });
  return live;
}

void OpenedRegion::table_changed(TreeState before, TreeState after, std::span<const int64_t> atom_ids) {
  // It stands at no state until it has taken in all of the change.
  if (std::exchange(table_, std::nullopt) != before) return layers_.clear();
  atoms_erased(atom_ids);  // as they were
  for (const int64_t id : sorted_unique_ids(atom_ids)) {
    const auto place = std::ranges::lower_bound(unread_, id);
    if (place == unread_.end() || *place != id) unread_.insert(place, id);
  }
  table_ = after;
}

void OpenedRegion::atoms_erased(std::span<const int64_t> atom_ids) {
  for (const auto& layer : layers_) is_revised_ |= layer->wipe(atom_ids);
  is_revised_ |=
      std::ranges::any_of(atom_ids, [&](int64_t id) { return std::ranges::binary_search(unread_, id); });
}

}  // namespace vorlane
