#pragma once

#include <exception>
#include <functional>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "ai/graph/belief_graph.h"
#include "mem/atoms/stored_atom.h"
#include "mem/edges/fetch_edges.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/region/region_read.h"
#include "mem/region/region_write.h"
#include "mem/write/prepare_atoms.h"

namespace vorlane {

// How the operations of a belief graph reach its region: each in one frame of the memory engine.

// What `work(const RegionView&)` returns.
template <class Work>
auto read_graph(const BeliefGraph& graph, Work work) {
  return with_mem_errors([&] {
    return read_region(graph.engine().database(), *resolve_region(graph.engine(), graph.region()), work);
  });
}

// What `work(RegionWrite&)` returns. For changes that add no atom.
template <class Work>
auto write_graph(const BeliefGraph& graph, Work work) {
  return with_mem_errors([&] {
    return write_region(graph.engine().database(), *resolve_region(graph.engine(), graph.region()), work);
  });
}

// An edge that leaves a new record.
struct EdgeTo {
  AtomId dst;
  EdgeKind kind;
};

// Stores an atom with its edges in one transaction; the embedder is asked before any lock is taken. When an
// edge is refused, the atom stays with the edges before that one, and the refusal is thrown.
AtomId add_record(const BeliefGraph& graph, NewAtom atom, std::span<const EdgeTo> edges = {});

// A record that has its vector, within the write that may store it.
class PendingRecord {
 public:
  RegionWrite& write() const noexcept { return write_; }

  void set_payload(JsonValue payload) { atom_.payload = std::move(payload); }

  // At most once, and as add_record() does.
  AtomId store(std::span<const EdgeTo> edges = {});

 private:
  friend AtomId write_record(const BeliefGraph&, NewAtom, const std::function<AtomId(PendingRecord&)>&);

  PendingRecord(RegionWrite& write, NewAtom& atom, const PreparedAtom& prepared, std::exception_ptr& refusal)
      : write_(write), atom_(atom), prepared_(prepared), refusal_(refusal) {}

  RegionWrite& write_;
  NewAtom& atom_;
  const PreparedAtom& prepared_;
  std::exception_ptr& refusal_;  // of an edge; it waits for the commit
};

// For a record that depends on what is newest: `work` runs while nobody else writes, and gives the result.
// What it throws undoes all.
AtomId write_record(const BeliefGraph& graph, NewAtom atom,
                    const std::function<AtomId(PendingRecord&)>& work);

// All that follow see only live atoms.

std::optional<AtomHit> find_record(const RegionView& view, AtomId id);
std::optional<AtomHit> find_record(const BeliefGraph& graph, AtomId id);

// The one with the highest id, of those after `after_id`.
std::optional<AtomHit> newest_record(const RegionView& view, std::string_view kind, AtomId after_id = 0);

inline constexpr uint64_t kMaxRecords = 1'000'000;

// Go through the records of a kind in the order of their ids, page by page, up to the maximum. When there are
// more, the first returns false and the second throws `TooManyAtoms`.
using VisitRecord = std::function<void(StoredAtom&)>;
bool visit_first_records(const RegionView& view, std::string_view kind, const VisitRecord& visit);
void visit_all_records(const RegionView& view, std::string_view kind, const VisitRecord& visit);

// In the order of their sources, then of their ends.
std::vector<EdgeRecord> all_edges(const RegionView& view, IdFilter src, IdFilter dst, EdgeKind kind);

}  // namespace vorlane
