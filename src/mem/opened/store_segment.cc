#include "mem/opened/store_segment.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "ann/error.h"
#include "base/byte_order.h"
#include "base/random.h"
#include "crypto/content_cipher.h"
#include "mem/error.h"
#include "mem/opened/scan_atoms.h"
#include "mem/opened/segment_format.h"
#include "mem/region/region_read.h"
#include "mem/region/region_write.h"
#include "mem/tables/schema.h"
#include "mem/tables/sealed_segment.h"
#include "vector/chunked_tree.h"
#include "vector/dictionary.h"

namespace vorlane {
namespace {

// What a segment is made of, as one read has seen it.
struct SegmentAtoms {
  std::vector<int64_t> ids;  // ascending
  SegmentDigest fingerprint;
  Dictionary kinds;
  AnnRows rows;
};

struct Segment {
  std::string sealed;
  NewKey key;
  std::vector<int64_t> atom_ids;
  AnnManifest manifest;
};

SegmentAtoms read_segment_atoms(const RegionView& view) {
  const Region& region = view.region();
  const std::vector<int64_t> ids = ids_to_scan(view);
  SegmentAtoms atoms{.rows = AnnRows(region.model.dim, 1)};
  AtomSetFingerprint fingerprint(region);
  atoms.rows.reserve(ids.size());
  scan_atoms(view, ids, [&](StoredAtom& atom) {
    fingerprint.add(atom);
    if (atom.is_erased()) return;
    const uint32_t kind = atoms.kinds.code_of(atom.facts().kind);
    atoms.rows.add(atom.id(), atom.vector(), {&kind, 1});
    atoms.ids.push_back(atom.id());
  });
  if (atoms.ids.empty()) throw invalid("nothing to persist: the sealed region has no live atoms");
  atoms.fingerprint = fingerprint.finish();
  return atoms;
}

// The graph takes most of the time, and then the encryption. The id is that of the segment.
Segment build_segment(const Region& region, int64_t id, SegmentAtoms atoms, const CancelFlag* cancel) {
  const EmbeddingModel& model = region.model;
  const auto index =
      AnnIndex::make(std::move(atoms.rows), to_ann_metric(model.metric), cancel)->with_graph(cancel);
  const SecretBytes plaintext =
      encode_sealed_segment_plaintext(region, atoms.fingerprint, atoms.kinds.values(), *index, cancel);
  Key32 key;
  fill_random(key);
  std::string sealed =
      content_cipher::seal(derive_content_keys(key), static_cast<uint64_t>(id), view(plaintext));

  const AnnManifest manifest{.segment_b3 = blake3_cancellable(sealed, cancel),
                             .content_fingerprint = atoms.fingerprint,
                             .n = atoms.ids.size(),
                             .chunk_count = chunks_for(sealed.size()),
                             .dim = model.dim,
                             .metric_tag = static_cast<uint8_t>(to_ann_metric(model.metric))};
  return {
      std::move(sealed), {id, aes_kw_wrap(region.keys->atom_wrap_key, key)}, std::move(atoms.ids), manifest};
}

void store_segment(RegionWrite& write, const Segment& segment) {
  write.end_sealed_segment();
  std::string head;
  append_le<uint32_t>(head, segment.manifest.chunk_count);
  ChunkedTreeWriter chunks(*write.connection().txn().writer(), segment_tree_name(write.region().atoms()),
                           head);
  chunks.append(segment.sealed);
  chunks.finish();
  write_segment_binding(write.connection(), write.region().id, write.reserve_keys({&segment.key, 1}).front());
}

int64_t allocate_id(RegionWrite& write) { return allocate_ids(write.connection(), kNextAtomId, 1); }

}  // namespace

// Atoms that have come or changed in the meantime make a segment useless, as they would a moment later. But
// the vector of one that was forgotten must not be stored again, so then another segment is built.
AnnManifest persist_sealed_segment(DatabaseCore& database, const Region& region) try {
  constexpr int kTriesBesideOthers = 3;
  const std::shared_ptr<CancelFlag> cancel = database.effective_cancel_token();
  for (int i = 0; i < kTriesBesideOthers; ++i) {
    SegmentAtoms atoms = read_region(database, region, read_segment_atoms);
    const int64_t id = write_region(database, region, allocate_id);
    const Segment segment = build_segment(region, id, std::move(atoms), cancel.get());
    const bool is_stored = write_region(database, region, [&](RegionWrite& write) {
      if (!std::ranges::includes(ids_to_scan(write), segment.atom_ids)) return false;
      store_segment(write, segment);
      return true;
    });
    if (is_stored) return segment.manifest;
  }
  return write_region(database, region, [&](RegionWrite& write) {
    SegmentAtoms atoms = read_segment_atoms(write);
    const Segment segment = build_segment(region, allocate_id(write), std::move(atoms), cancel.get());
    store_segment(write, segment);
    return segment.manifest;
  });
} catch (const AnnBuildError& error) {
  throw invalid("sealed ANN build: {}", error.what());
} catch (const SegmentError& error) {
  throw invalid("ANN segment operation failed: {}", error.what());
}

}  // namespace vorlane
