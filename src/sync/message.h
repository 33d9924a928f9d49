#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/ids.h"
#include "page/leaf_node.h"
#include "page/page.h"

namespace vorlane {

// What two databases say to each other; docs/sync-protocol.md shows the bytes. What can be large is a view:
// in a decoded message, of the bytes that it was decoded from.

// One page of a tree, as far as it is needed to compare trees.
struct PageDigest {
  PageId page_id;
  PageType page_type;
  MerkleHash hash;
  std::vector<PageId> children;
};

// One entry of a leaf. A long value is whole.
struct DiffEntry {
  std::string_view key;
  std::string_view value;
  ValueType value_type;
};

struct TableInfo {
  std::string name;
  PageId root_page;
  MerkleHash root_hash;
};

// How many entries of a patch were taken, lost against the stored value, or were identical with it.
struct PatchCounts {
  uint64_t applied = 0;
  uint64_t kept_local = 0;
  uint64_t unchanged = 0;
};

// The number of a message on the wire, and its name in errors.
struct MessageKind {
  uint8_t number;
  const char* name;
};

namespace message {

// No session of this version sends Hello, HelloAck, PullRequest, PullResponse or EntriesRequest.

struct Hello {
  static constexpr MessageKind kKind{16, "Hello"};
  uint64_t id;
  PageId page;
  MerkleHash hash;
  bool crdt_aware;
};

struct HelloAck {
  static constexpr MessageKind kKind{17, "HelloAck"};
  uint64_t id;
  PageId page;
  MerkleHash hash;
  bool in_sync;
  bool crdt_aware;
};

struct DigestRequest {
  static constexpr MessageKind kKind{2, "DigestRequest"};
  std::vector<PageId> page_ids;
};

struct DigestResponse {
  static constexpr MessageKind kKind{3, "DigestResponse"};
  std::vector<PageDigest> digests;
};

struct EntriesRequest {
  static constexpr MessageKind kKind{4, "EntriesRequest"};
  std::vector<PageId> page_ids;
};

struct EntriesResponse {
  static constexpr MessageKind kKind{5, "EntriesResponse"};
  std::vector<DiffEntry> entries;
};

struct PatchData {
  static constexpr MessageKind kKind{6, "PatchData"};
  std::string_view patch;
};

struct PatchAck {
  static constexpr MessageKind kKind{7, "PatchAck"};
  PatchCounts counts;
};

struct Done {
  static constexpr MessageKind kKind{8, "Done"};
};

struct Error {
  static constexpr MessageKind kKind{9, "Error"};
  std::string message;
};

struct PullRequest {
  static constexpr MessageKind kKind{10, "PullRequest"};
};

struct PullResponse {
  static constexpr MessageKind kKind{11, "PullResponse"};
  PageId page;
  MerkleHash hash;
};

struct TableListRequest {
  static constexpr MessageKind kKind{18, "TableListRequest"};
  bool crdt_aware;
};

struct TableListResponse {
  static constexpr MessageKind kKind{19, "TableListResponse"};
  std::vector<TableInfo> tables;
};

struct TableSyncBegin {
  static constexpr MessageKind kKind{20, "TableSyncBegin"};
  TableInfo table;  // without a root page when the sender has no such table
};

struct TableSyncEnd {
  static constexpr MessageKind kKind{21, "TableSyncEnd"};
  std::string name;
};

}  // namespace message

using SyncMessage = std::variant<message::Hello, message::HelloAck, message::DigestRequest,
                                 message::DigestResponse, message::EntriesRequest, message::EntriesResponse,
                                 message::PatchData, message::PatchAck, message::Done, message::Error,
                                 message::PullRequest, message::PullResponse, message::TableListRequest,
                                 message::TableListResponse, message::TableSyncBegin, message::TableSyncEnd>;

const char* message_kind_name(const SyncMessage& message);

// Between a message and exactly one whole frame. Both throw ProtocolError.
std::string sync_message_encode(const SyncMessage& message);
SyncMessage sync_message_decode(std::string_view frame);

}  // namespace vorlane
