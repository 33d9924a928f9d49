#pragma once

#include <fmt/format.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/secret.h"
#include "base/storage_error.h"
#include "txn/txn.h"

namespace vorlane {

struct OpenTable;
class WriteTxn;

// A stored vector index is far longer than an entry of a tree may be, so it has a tree of its own:
//
//   an index of 2.5 MB    0: its head    1: 1 MB    2: 1 MB    3: 0.5 MB
//
// The head tells how many chunks follow. All but the last are full.

inline constexpr size_t kChunkSize = 1 << 20;

constexpr uint32_t chunks_for(size_t size) noexcept {
  return static_cast<uint32_t>((size + kChunkSize - 1) / kChunkSize);
}

std::string chunk_key(uint32_t number);  // 0 is the head

// Nothing as well when it cannot be read.
std::optional<std::string> read_chunk(Txn& txn, std::string_view tree, uint32_t number);

void drop_chunked_tree(WriteTxn& txn, std::string_view tree);  // unless it is missing

// Writes one in the place of another, and holds a chunk at a time.
class ChunkedTreeWriter {
 public:
  ChunkedTreeWriter(WriteTxn& txn, std::string_view tree, std::string_view head);

  void append(std::string_view piece);
  void finish();  // once, after the last piece

 private:
  void end_chunk();

  WriteTxn& txn_;
  OpenTable& tree_;
  uint32_t number_ = 0;
  SecretBytes chunk_;
};

// Why a stored index is not used. It only saves work, so whatever is wrong with one is no error: the rows are
// read instead, and `ann_cache_status` tells the reason.
struct SegmentRefusal {
  std::string reason;
  bool is_damage = true;  // else it is a sound index of something else
};

// What a step gives, unless it fails with an E. An interruption is no refusal.
template <class E, class Step>
auto result_or_refusal(std::string_view name, Step step) {
  try {
    return step();
  } catch (const E& error) {
    if constexpr (std::is_same_v<E, StorageError>)
      if (error.kind() == StorageError::Interrupted) throw;
    throw SegmentRefusal{fmt::format("{}: {}", name, error.what())};
  }
}

}  // namespace vorlane
