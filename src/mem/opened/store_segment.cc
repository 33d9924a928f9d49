#include "mem/opened/store_segment.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "ann/error.h"
#include "base/byte_order.h"
#include "base/random.h"
#include "crypto/content_cipher.h"
#include "mem/error.h"
#include "mem/opened/kind_codes.h"
#include "mem/opened/scan_sealed.h"
#include "mem/opened/segment_format.h"
#include "mem/region/region_read.h"
#include "mem/region/region_write.h"
#include "mem/tables/schema.h"
#include "mem/tables/sealed_segment.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

// What a segment is made of, as one read has seen it.
struct SegmentAtoms {
  std::vector<int64_t> ids;  // ascending
  SegmentDigest fingerprint;
  KindCodes kinds;
  AnnRows rows;
};

struct BuiltSegment {
  std::vector<int64_t> atom_ids;
  SegmentDigest atom_set;
  SecretBytes plaintext;
};

SegmentAtoms read_segment_atoms(const RegionView& view) {
  const Region& region = view.region();
  const std::vector<int64_t> ids = ids_to_scan(view);
  SegmentAtoms atoms{.rows = AnnRows(region.model.dim, 1)};
  AtomSetFingerprint fingerprint(region);
  atoms.rows.reserve(ids.size());
  scan_sealed_atoms(view, ids, [&](StoredAtom& atom) {
    fingerprint.add(atom);
    if (atom.is_erased()) return;
    const uint32_t kind = atoms.kinds.code_of(atom.facts().kind);
    atoms.rows.add(atom.id(), atom.opened().vector(), {&kind, 1});
    atoms.ids.push_back(atom.id());
  });
  if (atoms.ids.empty()) throw invalid("nothing to persist: the sealed region has no live atoms");
  atoms.fingerprint = fingerprint.finish();
  return atoms;
}

// Most of the time goes here, into the graph.
BuiltSegment build_segment(const Region& region, SegmentAtoms atoms, const CancelFlag* cancel) {
  const auto index =
      AnnIndex::make(std::move(atoms.rows), to_ann_metric(region.model.metric), cancel)->with_graph(cancel);
  return {std::move(atoms.ids), atoms.fingerprint,
          encode_sealed_segment_plaintext(region, atoms.fingerprint, atoms.kinds.kinds(), *index, cancel)};
}

// Returns how many chunks it takes.
uint32_t write_chunks(RegionWrite& write, std::string_view sealed) {
  const std::string tree_name = segment_tree_name(write.region().atoms());
  drop_segment_tree(write.connection(), tree_name);  // one without a binding
  WriteTxn& txn = *write.connection().txn().writer();
  OpenTable& tree = txn.create_table(tree_name);

  const auto count = static_cast<uint32_t>((sealed.size() + kSealedChunkSize - 1) / kSealedChunkSize);
  std::string head;
  append_le<uint32_t>(head, count);
  txn.insert(tree, segment_chunk_key(0), head);
  for (uint32_t chunk = 0; chunk < count; ++chunk)
    txn.insert(tree, segment_chunk_key(chunk + 1), sealed.substr(chunk * kSealedChunkSize, kSealedChunkSize));
  return count;
}

AnnManifest store_segment(RegionWrite& write, const BuiltSegment& built) {
  const Region& region = write.region();
  const int64_t id = allocate_ids(write.connection(), kNextAtomId, 1);
  Key32 key;
  fill_random(key);
  const std::string sealed =
      content_cipher::seal(derive_content_keys(key), static_cast<uint64_t>(id), view(built.plaintext));

  write.end_sealed_segment();
  const AnnManifest manifest{.segment_b3 = blake3_cancellable(sealed, write.cancel()),
                             .content_fingerprint = built.atom_set,
                             .n = built.atom_ids.size(),
                             .chunk_count = write_chunks(write, sealed),
                             .dim = region.model.dim,
                             .metric_tag = static_cast<uint8_t>(to_ann_metric(region.model.metric))};
  const NewKey new_key{id, aes_kw_wrap(region.keys->atom_wrap_key, key)};
  write_segment_binding(write.connection(), region.id, write.reserve_keys({&new_key, 1}).front());
  return manifest;
}

}  // namespace

// Atoms that have come or changed in the meantime make a segment useless, as they would a moment later. But
// the vector of one that was forgotten must not be stored again, so then another segment is built.
AnnManifest persist_sealed_segment(DatabaseCore& database, const Region& region) try {
  constexpr int kTriesBesideOthers = 3;
  const std::shared_ptr<CancelFlag> cancel = database.effective_cancel_token();
  for (int i = 0; i < kTriesBesideOthers; ++i) {
    const BuiltSegment built =
        build_segment(region, read_region(database, region, read_segment_atoms), cancel.get());
    const auto manifest = write_region(database, region, [&](RegionWrite& write) {
      const bool are_all_there = std::ranges::includes(ids_to_scan(write), built.atom_ids);
      return are_all_there ? std::optional(store_segment(write, built)) : std::nullopt;
    });
    if (manifest) return *manifest;
  }
  return write_region(database, region, [&](RegionWrite& write) {
    return store_segment(write, build_segment(region, read_segment_atoms(write), cancel.get()));
  });
} catch (const AnnBuildError& error) {
  throw invalid("sealed ANN build: {}", error.what());
} catch (const SegmentError& error) {
  throw invalid("ANN segment operation failed: {}", error.what());
}

}  // namespace vorlane
