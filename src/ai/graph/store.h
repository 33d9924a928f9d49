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

// A record stays when one of its edges is refused, with the edges before that one.
struct StoredRecord {
  AtomId id;
  std::exception_ptr refusal = nullptr;
};

StoredRecord store(RegionWrite& write, const PreparedAtom& atom, std::span<const EdgeTo> edges = {});

// Stores an atom with its edges in one transaction. The embedder is asked before any lock is taken. Throws
// the refusal of an edge after the commit.
AtomId add_record(const BeliefGraph& graph, const NewAtom& atom, std::span<const EdgeTo> edges = {});

// The same for a record that depends on what is newest: `work` runs while nobody else writes, and stores the
// atom, whose payload it may still change, or does without it. What it throws undoes all.
using StoreRecord = std::function<StoredRecord(RegionWrite&, const PreparedAtom&)>;
AtomId write_record(const BeliefGraph& graph, const NewAtom& atom, const StoreRecord& work);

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
