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

// A segment before it is sealed, and what it was made of.
struct BuiltSegment {
  TreeState table;
  std::vector<KeyRef> atom_keys;
  SegmentDigest atom_set;
  SecretBytes plaintext;
};

BuiltSegment build_segment(const RegionView& view) try {
  const Region& region = view.region();
  const std::vector<int64_t> ids = ids_to_scan(view);
  BuiltSegment built{.table = view.atom_table_state()};
  AtomSetFingerprint fingerprint(region);
  KindCodes kinds;
  AnnRows rows(region.model.dim, 1);
  rows.reserve(ids.size());
  scan_sealed_atoms(view, ids, [&](StoredAtom& atom) {
    fingerprint.add(atom);
    if (atom.is_erased()) return;
    const uint32_t kind = kinds.code_of(atom.facts().kind);
    rows.add(atom.id(), atom.opened().vector(), {&kind, 1});
    built.atom_keys.push_back(atom.key());
  });
  if (rows.ids.empty()) throw invalid("nothing to persist: the sealed region has no live atoms");

  const auto index = AnnIndex::make(std::move(rows), to_ann_metric(region.model.metric), view.cancel())
                         ->with_graph(view.cancel());
  built.atom_set = fingerprint.finish();
  built.plaintext =
      encode_sealed_segment_plaintext(region, built.atom_set, kinds.kinds(), *index, view.cancel());
  return built;
} catch (const AnnBuildError& error) {
  throw invalid("sealed ANN build: {}", error.what());
} catch (const SegmentError& error) {
  throw invalid("ANN segment operation failed: {}", error.what());
}

// An erasure that failed has taken keys and left the table as it was. Their vectors must not be stored again.
bool is_current(const RegionWrite& write, const BuiltSegment& built) {
  return write.atom_table_state() == built.table &&
         write.database().keys().live_atom_keys(built.atom_keys).size() == built.atom_keys.size();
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
                             .n = built.atom_keys.size(),
                             .chunk_count = write_chunks(write, sealed),
                             .dim = region.model.dim,
                             .metric_tag = static_cast<uint8_t>(to_ann_metric(region.model.metric))};
  const NewKey new_key{id, aes_kw_wrap(region.keys->atom_wrap_key, key)};
  write_segment_binding(write.connection(), region.id, write.reserve_keys({&new_key, 1}).front());
  return manifest;
}

}  // namespace

AnnManifest persist_sealed_segment(DatabaseCore& database, const Region& region) {
  BuiltSegment built = build_segment(RegionRead(database, region));
  return write_region(database, region, [&](RegionWrite& write) {
    // This time under the locks, so that it comes to an end however busy the others are.
    if (!is_current(write, built)) built = build_segment(write);
    return store_segment(write, built);
  });
}

}  // namespace vorlane
