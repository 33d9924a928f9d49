#pragma once

#include <cstdint>

#include "base/ids.h"
#include "sync/patch.h"

namespace vorlane {

class ReadTxn;
class SyncTransport;

// What a peer may lack of a local tree, as a plain patch from the node `source`. Both fail with a
// StorageError only, also when the patch would not fit into a message.

// All entries, in the order of their keys.
PatchWriter collect_tree_entries(ReadTxn& snapshot, PageId root, uint64_t source);

struct PagePair {
  PageId local;
  PageId remote;
};

// Walks down both trees in step, and takes the local entries wherever the hashes differ: of a leaf, or of a
// whole subtree where the shapes differ too. The peer's entries are never looked at.
PatchWriter compute_diff(ReadTxn& snapshot, PagePair roots, uint64_t source, SyncTransport& peer);

}  // namespace vorlane
