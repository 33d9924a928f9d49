#include "mem/opened/opened_region.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/lock_or_cancel.h"
#include "base/sort.h"
#include "mem/atoms/live_atoms.h"
#include "mem/opened/load_segment.h"
#include "mem/opened/scan_atoms.h"
#include "mem/region/atom_history.h"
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

std::string_view distance_operator(EmbeddingMetric metric) noexcept {
  if (metric == EmbeddingMetric::Cosine) return "<=>";
  return metric == EmbeddingMetric::L2 ? "<->" : "<#>";
}

// The index of a plaintext table is made or loaded by the first search with SQL.
std::optional<AnnCacheStatus> try_column_index(const RegionView& view) {
  const Region& region = view.region();
  const Value any[] = {Value::vector(std::vector<float>(region.model.dim, 1))};
  view.connection().query_rows(fmt::format("SELECT id FROM {} ORDER BY embedding {} $1 LIMIT 1",
                                           region.atom_table, distance_operator(region.model.metric)),
                               any);
  return view.connection().ann_cache_status(region.atom_table, "embedding");
}

AnnCacheStatus try_segment(const RegionView& view, const KeyRef& key) {
  SegmentTrial trial(view, key);
  scan_atoms(view, ids_to_scan(view), [&](StoredAtom& atom) { trial.add(atom); });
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
  if (auto known = find_locked(read)) return known;
  region.ann_slot.take();  // so that the atoms are not in memory twice
  const auto opened = std::make_shared<OpenedRegion>(read);
  region.ann_slot.keep(opened, opened->memory_size());
  return opened;
}

std::shared_ptr<const OpenedRegion> OpenedRegion::find(const RegionRead& read) {
  const std::unique_lock lock(read.region().ann_lock, std::chrono::milliseconds(5));
  return lock ? find_locked(read) : nullptr;
}

std::shared_ptr<const OpenedRegion> OpenedRegion::find_locked(const RegionRead& read) {
  const Region& region = read.region();
  const TreeState table = read.atom_table_state();
  const std::shared_ptr<const OpenedRegion> kept = as_opened(region.ann_slot.use());
  if (kept == nullptr || kept->table_ == table) return kept;
  const auto changed =
      AtomHistory::of(read.database(), region.atom_table).difference(region.id, kept->table_, table);
  if (!changed) return nullptr;

  const auto opened = std::make_shared<OpenedRegion>(*kept, *changed, read);
  if (opened->generation_ < kept->generation_) return opened;  // a writer was faster than this read
  region.ann_slot.keep(opened, opened->memory_size());
  return opened;
}

bool OpenedRegion::still_has_all(const RegionRead& read) const {
  const Region& region = read.region();
  const auto changed = AtomHistory::of(read.database(), region.atom_table)
                           .difference(region.id, table_, read.atom_table_state());
  return !layers_.empty() && changed && !has_had(*changed);
}

std::optional<AnnCacheStatus> OpenedRegion::status(DatabaseCore& database, const Region& region) {
  AnnCacheStatus tried;
  KeyRef segment{};
  {
    const RegionRead read(database, region);
    std::unique_lock lock = lock_or_cancel(region.ann_lock, read.cancel());
    const std::shared_ptr<OpenedRegion> opened = as_opened(region.ann_slot.peek());
    if (opened == nullptr || !opened->still_has_all(read)) return std::nullopt;
    if (!region.encrypted()) {
      lock.unlock();
      return try_column_index(read);
    }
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
      generation_(generation_of(read)),
      source_{.generation = generation_},
      untried_segment_(read_segment_binding(read.connection(), read.region().id)) {
  read_layer(read, ids_to_scan(read));
}

OpenedRegion::OpenedRegion(const OpenedRegion& other, std::span<const int64_t> changed,
                           const RegionRead& read)
    : table_(read.atom_table_state()),
      generation_(generation_of(read)),
      layers_(other.layers_),
      source_(other.source_),
      untried_segment_(other.untried_segment_) {
  if (has_had(changed)) {
    source_ = {.generation = generation_};
    untried_segment_.reset();
  }
  for (Layer& layer : layers_) layer.hide(changed);
  read_layer(read, changed);
  merge_layers(read);
}

void OpenedRegion::Layer::hide(std::span<const int64_t> ids) {
  std::vector<int64_t> own;
  std::ranges::copy_if(ids, std::back_inserter(own), [&](int64_t id) { return atoms->has(id); });
  if (own.empty()) return;
  std::vector<int64_t> both;
  std::ranges::set_union(hidden, own, std::back_inserter(both));
  hidden = std::move(both);
}

bool OpenedRegion::has_had(std::span<const int64_t> ids) const {
  return std::ranges::any_of(ids, [&](int64_t id) {
    return std::ranges::any_of(layers_, [&](const Layer& layer) { return layer.atoms->has_had(id); });
  });
}

void OpenedRegion::read_layer(const RegionRead& read, std::span<const int64_t> atom_ids) {
  auto atoms = std::make_shared<OpenedAtoms>(read.region().model, atom_ids.size());
  scan_atoms(read, atom_ids, [&](StoredAtom& atom) {
    if (!atom.is_erased()) atoms->add(atom);
  });
  if (atoms->size() == 0) return;
  atoms->make_index(read.cancel());
  layers_.push_back({std::move(atoms)});
}

// Makes one of all from the first that is too small for its place, or of which most has gone.
void OpenedRegion::merge_layers(const RegionRead& read) {
  std::erase_if(layers_, [](const Layer& layer) { return layer.size() == 0; });
  size_t first = layers_.size(), merged_size = 0, behind = 0;
  for (size_t i = layers_.size(); i-- > 0; behind += layers_[i].size()) {
    const size_t gone = layers_[i].hidden.size() + layers_[i].atoms->wiped_count();
    if (layers_[i].size() > std::max(behind, gone)) continue;
    first = i;
    merged_size = behind + layers_[i].size();
  }
  if (first == layers_.size()) return;

  auto merged = std::make_shared<OpenedAtoms>(read.region().model, merged_size);
  for (const Layer& layer : std::span(layers_).subspan(first)) merged->add_all(*layer.atoms, layer.hidden);
  merged->make_index(read.cancel());
  layers_.resize(first + 1);
  layers_.back() = {std::move(merged)};
}

uint64_t OpenedRegion::memory_size() const noexcept {
  uint64_t bytes = sizeof *this;
  for (const Layer& layer : layers_) bytes += layer.atoms->memory_size();
  return bytes;
}

std::vector<RecallCandidate> OpenedRegion::nearest(const AtomSearch& search, uint64_t count) const {
  std::vector<OpenedAtoms::Found> found;
  for (const Layer& layer : layers_) {
    std::vector<int64_t> hidden;
    std::ranges::set_union(search.hidden, layer.hidden, std::back_inserter(hidden));
    AtomSearch in_layer = search;
    in_layer.hidden = hidden;
    layer.atoms->find_nearest(in_layer, count, found);
  }
  stable_sort(found, is_nearer, search.cancel);
  found.resize(std::min(found.size(), count));

  std::vector<RecallCandidate> candidates;
  candidates.reserve(found.size());
  for (const auto& [atom, id, distance] : found)
    candidates.push_back({atom.facts(), atom.text(), atom.payload(), distance});
  return candidates;
}

std::vector<int64_t> OpenedRegion::live_among(std::span<const int64_t> ids, int64_t now) const {
  std::vector<int64_t> live = sorted_unique_ids(ids);
  std::erase_if(live, [&](int64_t id) {
    return std::ranges::none_of(
        layers_, [&](const Layer& layer) { return layer.atoms->is_live(id, now) && !layer.hides(id); });
  });
  return live;
}

std::vector<OpenedAtoms::Ref> OpenedRegion::live_atoms(int64_t now) const {
  std::vector<OpenedAtoms::Ref> live;
  for (const Layer& layer : layers_) {
    const auto behind = static_cast<ptrdiff_t>(live.size());
    layer.atoms->find_live(now, layer.hidden, live);
    std::inplace_merge(live.begin(), live.begin() + behind, live.end(),
                       [](const auto& a, const auto& b) { return a.id() < b.id(); });
  }
  return live;
}

void OpenedRegion::wipe(std::span<const int64_t> atom_ids) {
  for (const Layer& layer : layers_) layer.atoms->wipe(atom_ids);
}

}  // namespace vorlane
