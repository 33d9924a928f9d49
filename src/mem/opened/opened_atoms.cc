#include "mem/opened/opened_atoms.h"

#include <algorithm>
#include <utility>

#include "ann/error.h"
#include "ann/points.h"
#include "base/eager.h"
#include "base/worker_pool.h"
#include "mem/atoms/stored_atom.h"
#include "mem/error.h"
#include "mem/search/payload_filter.h"

namespace vorlane {
namespace {

constexpr size_t kAtomsPerTask = unless_eager(4096, 2);
constexpr size_t kLargestBlock = 1 << 20;  // but for an atom that is larger

template <class Build>
void build_index(Build build) {
  try {
    build();
  } catch (const AnnBuildError& error) {
    throw invalid("sealed ANN index build: {}", error.what());
  }
}

std::vector<Neighbour> search_index(GraphOnDemand& index, std::span<const float> vector,
                                    const AnnSearch& how) {
  try {
    return index.search(vector, how);
  } catch (const FennoxError& error) {
    throw invalid("sealed ANN search failed: {}", error.what());
  }
}

}  // namespace

OpenedAtoms::OpenedAtoms(const EmbeddingModel& model, size_t expected_count)
    : metric_(model.metric), rows_(model.dim, 0) {
  atoms_.reserve(expected_count);
  rows_.reserve(expected_count);
}

// A row that plain SQL has damaged fails only those who would get it.
void OpenedAtoms::add(StoredAtom& atom) {
  AtomFacts facts{
      .id = atom.id(), .kind = atom.kind(), .created_at = atom.created_at(), .expires_at = atom.expires_at()};
  try {
    facts = atom.facts();
  } catch (const MemError& damage) {
    damages_[facts.id] = damage.what();
  }
  const Text text = atom.text(), payload = atom.payload_text();
  const Embedding vector = atom.vector();
  if (find_unfit_value(vector, vector.size()))
    throw invalid("the vector of atom {} has a component that is too large to be compared; forget that atom",
                  facts.id);
  build_index([&] { rows_.add(facts.id, vector); });
  append({.id = facts.id,
          .created_at = facts.created_at,
          .expires_at = facts.expires_at.value_or(INT64_MAX),
          .importance = facts.importance,
          .confidence = facts.confidence,
          .expires = facts.expires_at.has_value(),
          .immutable = facts.immutable,
          .is_directionless = is_directionless(vector)},
         facts.kind, text, payload);
}

void OpenedAtoms::add_all(const OpenedAtoms& others, std::span<const int64_t> hidden) {
  others.graph_->index()->copy_rows_to(rows_, hidden);
  for (const Atom& atom : others.atoms_) {
    if (atom.is_wiped || std::ranges::binary_search(hidden, atom.id)) continue;
    append(atom, others.kinds_.values()[atom.kind], atom.text(), atom.payload());
    if (const auto damage = others.damages_.find(atom.id); damage != others.damages_.end())
      damages_.insert(*damage);
  }
}

void OpenedAtoms::append(Atom atom, std::string_view kind, std::string_view text, std::string_view payload) {
  atom.kind = kinds_.code_of(kind);
  atom.contents = make_room(text.size() + payload.size());
  std::ranges::copy(payload, std::ranges::copy(text, atom.contents).out);
  atom.text_size = static_cast<uint32_t>(text.size());
  atom.payload_size = static_cast<uint32_t>(payload.size());
  atoms_.push_back(atom);
  first_expiry_ = std::min(first_expiry_, atom.expires_at);
  has_directionless_ |= atom.is_directionless;
}

// Blocks grow with what is there, so that a few atoms take little.
char* OpenedAtoms::make_room(size_t size) {
  if (room_.size() < size) {
    room_ = blocks_.emplace_back(std::max(size, std::min(block_bytes_, kLargestBlock)));
    block_bytes_ += room_.size();
  }
  return std::exchange(room_, room_.subspan(size)).data();
}

void OpenedAtoms::make_index(const CancelFlag* cancel) {
  std::ranges::sort(atoms_, {}, &Atom::id);
  build_index([&] {
    graph_ =
        std::make_unique<GraphOnDemand>(AnnIndex::make(std::move(rows_), to_ann_metric(metric_), cancel));
  });
}

void OpenedAtoms::wipe(std::span<const int64_t> ids) {
  const size_t wiped_before = wiped_count_;
  for (const int64_t id : ids) {
    const Atom* const atom = find(id);
    if (atom == nullptr) continue;
    OPENSSL_cleanse(atom->contents, size_t{atom->text_size} + atom->payload_size);
    atoms_[atom - atoms_.data()].is_wiped = true;
    ++wiped_count_;
  }
  if (wiped_count_ != wiped_before) graph_->wipe(ids);
}

size_t OpenedAtoms::memory_size() const noexcept {
  return atoms_.capacity() * sizeof(Atom) + block_bytes_ + graph_->index()->memory_size();
}

const OpenedAtoms::Atom* OpenedAtoms::find(int64_t id) const noexcept {
  const auto atom = std::ranges::lower_bound(atoms_, id, {}, &Atom::id);
  return atom == atoms_.end() || atom->id != id || atom->is_wiped ? nullptr : &*atom;
}

bool OpenedAtoms::has_had(int64_t id) const noexcept {
  return std::ranges::binary_search(atoms_, id, {}, &Atom::id);
}

bool OpenedAtoms::is_live(int64_t id, int64_t now) const noexcept {
  const Atom* const atom = find(id);
  return atom != nullptr && atom->expires_at > now;
}

void OpenedAtoms::find_live(int64_t now, std::span<const int64_t> hidden, std::vector<Ref>& found) const {
  for (const Atom& atom : atoms_)
    if (!atom.is_wiped && atom.expires_at > now && !std::ranges::binary_search(hidden, atom.id))
      found.emplace_back(*this, atom);
}

AtomFacts OpenedAtoms::Ref::facts() const {
  if (const auto damage = holder_->damages_.find(id()); damage != holder_->damages_.end())
    throw invalid("{}", damage->second);
  return {.id = id(),
          .kind = kind(),
          .importance = atom_->importance,
          .confidence = atom_->confidence,
          .created_at = atom_->created_at,
          .expires_at = atom_->expires ? std::optional(atom_->expires_at) : std::nullopt,
          .immutable = atom_->immutable};
}

bool OpenedAtoms::is_directionless(std::span<const float> vector) const noexcept {
  return metric_ == EmbeddingMetric::Cosine &&
         std::ranges::all_of(vector, [](float value) { return value == 0; });
}

// Whether every atom in the index is wanted and has a distance.
bool OpenedAtoms::is_index_enough(const AtomSearch& search) const noexcept {
  return search.query.kinds.empty() && !search.query.payload_filter && first_expiry_ > search.now &&
         !has_directionless_ && !is_directionless(search.vector);
}

std::vector<uint8_t> OpenedAtoms::mark_wanted(const AtomSearch& search) const {
  std::vector<bool> wanted_kinds;
  for (const std::string& kind : kinds_.values()) wanted_kinds.push_back(search.query.wants_kind(kind));
  const PayloadFilter filter(search.query.payload_filter);

  std::vector<uint8_t> wanted(atoms_.size());
  parallel_for_ranges(atoms_.size(), kAtomsPerTask, [&](size_t begin, size_t end) {
    poll_cancel(search.cancel);
    for (size_t i = begin; i < end; ++i) {
      const Atom& atom = atoms_[i];
      wanted[i] = !atom.is_wiped && atom.expires_at > search.now && wanted_kinds[atom.kind] &&
                  !std::ranges::binary_search(search.hidden, atom.id) &&
                  filter.passes(atom.payload(), search.cancel);
    }
  });
  return wanted;
}

// The index has no attributes, so it orders equal distances by id alone. What is not wanted is hidden from
// it.
void OpenedAtoms::find_nearest(const AtomSearch& search, uint64_t count, std::vector<Found>& found) const {
  const bool has_no_distances = is_directionless(search.vector);
  std::vector<int64_t> unwanted;
  std::span<const int64_t> hidden = search.hidden;
  if (!is_index_enough(search)) {
    const std::vector<uint8_t> wanted = mark_wanted(search);
    uint64_t without_distance = 0;
    for (size_t i = 0; i < atoms_.size(); ++i) {
      if (wanted[i] && !has_no_distances && !atoms_[i].is_directionless) continue;
      unwanted.push_back(atoms_[i].id);
      if (wanted[i] && without_distance++ < count)
        found.push_back({Ref(*this, atoms_[i]), atoms_[i].id, std::nullopt});
    }
    if (unwanted.size() == atoms_.size()) return;
    hidden = unwanted;
  }
  for (const Neighbour neighbour :
       search_index(*graph_, search.vector, {.k = count, .hidden = hidden, .cancel = search.cancel}))
    found.push_back({Ref(*this, *find(neighbour.row)), neighbour.row, neighbour.distance});
}

}  // namespace vorlane
