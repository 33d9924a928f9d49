#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ann/graph_on_demand.h"
#include "ann/rows.h"
#include "mem/search/atom_search.h"
#include "mem/search/candidate.h"
#include "vector/dictionary.h"

namespace vorlane {

class StoredAtom;

// Some atoms of one region: their vectors in an index, texts and payloads in large blocks, and 56 bytes for
// the rest of each. Atoms are first added, then indexed, and from then on only wiped. Any number of threads
// may search at once; whoever changes it is alone.
class OpenedAtoms {
 public:
  struct Atom;

  // An atom where it lies.
  class Ref {
   public:
    Ref() = default;
    Ref(const OpenedAtoms& holder, const Atom& atom) noexcept : holder_(&holder), atom_(&atom) {}

    int64_t id() const noexcept { return atom_->id; }
    std::string_view kind() const { return holder_->kinds_.values()[atom_->kind]; }
    int64_t created_at() const noexcept { return atom_->created_at; }
    std::string_view text() const noexcept { return atom_->text(); }
    std::string_view payload() const noexcept { return atom_->payload(); }  // JSON
    AtomFacts facts() const;  // fails as StoredAtom::facts() did

   private:
    const OpenedAtoms* holder_ = nullptr;
    const Atom* atom_ = nullptr;
  };

  struct Found {
    Ref atom;
    int64_t id;
    std::optional<float> distance;
  };

  OpenedAtoms(const EmbeddingModel& model, size_t expected_count);

  void add(StoredAtom& atom);
  void add_all(const OpenedAtoms& others,
               std::span<const int64_t> hidden);  // but for these and the wiped ones
  void make_index(const CancelFlag* cancel);      // there must be an atom

  // Overwrites all that is kept of these atoms.
  void wipe(std::span<const int64_t> ids);

  size_t size() const noexcept { return atoms_.size() - wiped_count_; }
  size_t wiped_count() const noexcept { return wiped_count_; }
  size_t memory_size() const noexcept;

  bool has(int64_t id) const noexcept { return find(id) != nullptr; }
  bool has_had(int64_t id) const noexcept;  // it may be wiped
  bool is_live(int64_t id, int64_t now) const noexcept;

  // Adds, in any order, atoms among which are the `count` nearest.
  void find_nearest(const AtomSearch& search, uint64_t count, std::vector<Found>& found) const;

  // Adds those that are live and not hidden, by id.
  void find_live(int64_t now, std::span<const int64_t> hidden, std::vector<Ref>& found) const;

  struct Atom {
    int64_t id;
    int64_t created_at;
    int64_t expires_at;  // INT64_MAX unless it expires
    char* contents;      // in one of the blocks: the text, then the payload
    uint32_t text_size, payload_size;
    uint32_t kind;
    float importance, confidence;
    bool expires, immutable;
    bool is_directionless;  // zero, and so without a distance under cosine
    bool is_wiped;

    std::string_view text() const noexcept { return {contents, text_size}; }
    std::string_view payload() const noexcept { return {contents + text_size, payload_size}; }
  };
  static_assert(sizeof(Atom) == 56);

 private:
  void append(Atom atom, std::string_view kind, std::string_view text, std::string_view payload);
  char* make_room(size_t size);
  const Atom* find(int64_t id) const noexcept;  // null for a wiped one too
  bool is_directionless(std::span<const float> vector) const noexcept;
  bool is_index_enough(const AtomSearch& search) const noexcept;
  std::vector<uint8_t> mark_wanted(const AtomSearch& search) const;

  const EmbeddingMetric metric_;
  std::vector<Atom> atoms_;                 // by id, once they are indexed
  std::map<int64_t, std::string> damages_;  // why facts of an atom cannot be told
  std::vector<SecretBytes> blocks_;
  size_t block_bytes_ = 0;  // of all
  std::span<char> room_;    // what is left of the last
  Dictionary kinds_;
  size_t wiped_count_ = 0;
  int64_t first_expiry_ = INT64_MAX;
  bool has_directionless_ = false;

  AnnRows rows_;  // until they are indexed
  std::unique_ptr<GraphOnDemand> graph_;
};

}  // namespace vorlane
