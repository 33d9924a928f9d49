#include "sync/message.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/huge_pages.h"
#include "base/utf8.h"
#include "sync/error.h"
#include "sync/limits.h"

namespace vorlane {
namespace {

using namespace message;

constexpr size_t kRootSize = sizeof(PageId) + sizeof(MerkleHash);
constexpr size_t kDigestHeaderSize = 38;

// Of a peer's error, no more is read. The text is copied several times on its way to the user, and each of
// its bytes may become three.
constexpr size_t kLongestErrorText = 64 * 1024;

// What holds in both directions.

void check_count(const char* label, size_t count, size_t most) {
  if (count > most) throw ProtocolError(ProtocolError::CountTooLarge, {label, count, most});
}

void check_name_length(const char* record, size_t length) {
  if (length == 0 || length > SyncLimits::kKey)
    throw ProtocolError(ProtocolError::BadLength, {std::string(record) + " name", length, SyncLimits::kKey});
}

void check_key_length(size_t length) {
  if (length > SyncLimits::kKey)
    throw ProtocolError(ProtocolError::BadLength, {"DiffEntry key", length, SyncLimits::kKey});
}

void check_value_type(ValueType type) {
  if (type > ValueType::Tombstone)
    throw ProtocolError(ProtocolError::BadValueType, {static_cast<uint8_t>(type)});
}

void check_message_size(size_t size) {
  if (size > SyncLimits::kMessage)
    throw ProtocolError(ProtocolError::MessageTooLarge, {size, SyncLimits::kMessage});
}

void check_exact_size(const char* label, size_t expected, size_t actual) {
  if (actual < expected) throw ProtocolError(ProtocolError::ShortInput, {label, expected, actual});
  if (actual > expected) throw ProtocolError(ProtocolError::LengthMismatch, {label, expected, actual});
}

// Appends payloads to a frame.
class Encoder {
 public:
  explicit Encoder(std::string& frame) : frame_(frame) {}

  void write(const Hello& hello) {
    append_be<uint64_t>(frame_, hello.id);
    write_root(hello.page, hello.hash);
    frame_.push_back(hello.crdt_aware);
  }
  void write(const HelloAck& ack) {
    append_be<uint64_t>(frame_, ack.id);
    write_root(ack.page, ack.hash);
    frame_.push_back(ack.in_sync);
    frame_.push_back(ack.crdt_aware);
  }
  void write(const DigestRequest& request) { write_list("page request", request.page_ids); }
  void write(const DigestResponse& response) { write_list(response.kKind.name, response.digests); }
  void write(const EntriesRequest& request) { write_list("page request", request.page_ids); }
  void write(const EntriesResponse& response) { write_list(response.kKind.name, response.entries); }
  void write(const PatchData& data) {
    reserve_huge_pages(frame_, frame_.size() + data.patch.size());
    frame_ += data.patch;
  }
  void write(const PatchAck& ack) {
    for (const uint64_t count : {ack.counts.applied, ack.counts.kept_local, ack.counts.unchanged})
      append_le<uint64_t>(frame_, count);
  }
  void write(const Done&) {}
  void write(const message::Error& error) {
    write_size<uint32_t>(error.message.size());
    frame_ += error.message;
  }
  void write(const PullRequest&) {}
  void write(const PullResponse& response) { write_root(response.page, response.hash); }
  void write(const TableListRequest& request) { frame_.push_back(request.crdt_aware); }
  void write(const TableListResponse& response) { write_list(response.kKind.name, response.tables); }
  void write(const TableSyncBegin& begin) {
    write_name(begin.kKind.name, begin.table.name);
    write_root(begin.table.root_page, begin.table.root_hash);
  }
  void write(const TableSyncEnd& end) { write_name(end.kKind.name, end.name); }

 private:
  void write(PageId id) { append_le<PageId>(frame_, id); }

  void write(const PageDigest& digest) {
    check_count("PageDigest children", digest.children.size(), SyncLimits::kChildren);
    write(digest.page_id);
    append_le<uint16_t>(frame_, static_cast<uint16_t>(digest.page_type));
    frame_ += view(digest.hash);
    write_list("PageDigest children", digest.children);
  }

  void write(const DiffEntry& entry) {
    check_value_type(entry.value_type);
    check_key_length(entry.key.size());
    if (entry.value.size() > SyncLimits::kValue)
      throw ProtocolError(ProtocolError::ValueTooLarge, {entry.value.size(), SyncLimits::kValue});
    write_size<uint16_t>(entry.key.size());
    write_size<uint32_t>(entry.value.size());
    frame_.push_back(static_cast<char>(entry.value_type));
    frame_ += entry.key;
    frame_ += entry.value;
  }

  void write(const TableInfo& table) {
    write_name("TableInfo", table.name);
    write_root(table.root_page, table.root_hash);
  }

  template <class Record>
  void write_list(const char* label, const std::vector<Record>& records) {
    check_count(label, records.size(), SyncLimits::kCount);
    write_size<uint32_t>(records.size());
    for (const Record& record : records) write(record);
  }

  void write_name(const char* record, std::string_view name) {
    check_name_length(record, name.size());
    write_size<uint16_t>(name.size());
    frame_ += name;
  }

  void write_root(PageId page, const MerkleHash& hash) {
    write(page);
    frame_ += view(hash);
  }

  template <class Width>
  void write_size(size_t size) {
    append_le<Width>(frame_, static_cast<Width>(size));
  }

  std::string& frame_;
};

// Reads one payload. The order of its checks decides which error the peer's user sees.
class Decoder {
 public:
  Decoder(const char* label, std::string_view payload)
      : label_(label), size_(payload.size()), bytes_(payload) {}

  void read(Hello& hello) {
    expect_rest(sizeof hello.id + kRootSize + 1);
    hello.id = read_node_id();
    read_root(hello.page, hello.hash);
    hello.crdt_aware = read_bool("crdt_aware");
  }
  void read(HelloAck& ack) {
    expect_rest(sizeof ack.id + kRootSize + 2);
    ack.id = read_node_id();
    read_root(ack.page, ack.hash);
    ack.in_sync = read_bool("in_sync");
    ack.crdt_aware = read_bool("crdt_aware");
  }
  void read(DigestRequest& request) { read_list(request.page_ids, sizeof(PageId)); }
  void read(DigestResponse& response) { read_list(response.digests, kDigestHeaderSize); }
  void read(EntriesRequest& request) { read_list(request.page_ids, sizeof(PageId)); }
  void read(EntriesResponse& response) { read_list(response.entries, SyncLimits::kEntryHeader); }
  void read(PatchData& data) { data.patch = bytes_.rest(); }
  void read(PatchAck& ack) {
    expect_rest(3 * sizeof(uint64_t));
    ack.counts = {bytes_.take<uint64_t>(), bytes_.take<uint64_t>(), bytes_.take<uint64_t>()};
  }
  void read(Done&) { expect_rest(0); }
  void read(message::Error& error) {
    expect_rest(read_size<uint32_t>(label_));
    error.message = to_utf8_lossy(bytes_.rest().substr(0, kLongestErrorText));
  }
  void read(PullRequest&) { expect_rest(0); }
  void read(PullResponse& response) {
    expect_rest(kRootSize);
    read_root(response.page, response.hash);
  }
  void read(TableListRequest& request) {
    expect_rest(1);
    request.crdt_aware = read_bool("crdt_aware");
  }
  void read(TableListResponse& response) { read_list(response.tables, sizeof(uint16_t) + kRootSize); }
  void read(TableSyncBegin& begin) {
    begin.table.name = read_name_before(kRootSize);
    read_root(begin.table.root_page, begin.table.root_hash);
  }
  void read(TableSyncEnd& end) { end.name = read_name_before(0); }

 private:
  void read(PageId& id) { id = bytes_.take<PageId>(); }

  void read(PageDigest& digest) {
    require("PageDigest header", kDigestHeaderSize);
    read(digest.page_id);
    const auto type = bytes_.take<uint16_t>();
    digest.page_type = PageType(type);
    if (digest.page_type < PageType::Branch || digest.page_type > PageType::PendingFree)
      throw ProtocolError(ProtocolError::BadPageType, {type});
    bytes_.take(digest.hash);
    const size_t children = bytes_.take<uint32_t>();
    check_count("PageDigest children", children, SyncLimits::kChildren);
    read_records("PageDigest children", children, sizeof(PageId), digest.children);
  }

  void read(DiffEntry& entry) {
    require("DiffEntry header", SyncLimits::kEntryHeader);
    const size_t key_size = bytes_.take<uint16_t>();
    const size_t value_size = bytes_.take<uint32_t>();
    entry.value_type = ValueType(bytes_.take<uint8_t>());
    check_key_length(key_size);
    check_value_type(entry.value_type);
    require("DiffEntry data", key_size + value_size);
    entry.key = bytes_.take(key_size);
    entry.value = bytes_.take(value_size);
  }

  void read(TableInfo& table) {
    const size_t length = read_size<uint16_t>("TableInfo name_len");
    check_name_length("TableInfo", length);
    require("TableInfo", length + kRootSize);
    table.name = bytes_.take(length);
    read_root(table.root_page, table.root_hash);
  }

  // A list that is the whole payload.
  template <class Record>
  void read_list(std::vector<Record>& records, size_t least_size) {
    read_records(label_, read_size<uint32_t>(label_), least_size, records);
    expect_rest(0);
  }

  // A count is believed only when the bytes that are there could hold so many.
  template <class Record>
  void read_records(const char* label, size_t count, size_t least_size, std::vector<Record>& records) {
    check_count(label, count, std::min(bytes_.rest().size() / least_size, SyncLimits::kCount));
    records.resize(count);
    for (Record& record : records) read(record);
  }

  // A name behind which the payload has exactly `rest` bytes.
  std::string_view read_name_before(size_t rest) {
    const size_t length = read_size<uint16_t>(label_);
    check_name_length(label_, length);
    expect_rest(length + rest);
    return bytes_.take(length);
  }

  template <class Width>
  size_t read_size(const char* label) {
    require(label, sizeof(Width));
    return bytes_.take<Width>();
  }

  uint64_t read_node_id() { return load_be<uint64_t>(bytes_.take(sizeof(uint64_t)).data()); }

  void read_root(PageId& page, MerkleHash& hash) {
    read(page);
    bytes_.take(hash);
  }

  bool read_bool(const char* field) {
    const auto byte = bytes_.take<uint8_t>();
    if (byte > 1) throw ProtocolError(ProtocolError::BadBool, {std::string(label_) + ' ' + field, byte});
    return byte == 1;
  }

  size_t position() const noexcept { return size_ - bytes_.rest().size(); }

  void require(const char* label, size_t count) const {
    if (count > bytes_.rest().size())
      throw ProtocolError(ProtocolError::ShortInput, {label, position() + count, size_});
  }

  void expect_rest(size_t count) const { check_exact_size(label_, position() + count, size_); }

  const char* const label_;  // the name of the message
  const size_t size_;
  ByteReader bytes_;
};

// Looks for the kind among the alternatives of SyncMessage, from this one on.
template <size_t Index = 0>
SyncMessage decode_payload(uint8_t kind, std::string_view payload) {
  if constexpr (Index == std::variant_size_v<SyncMessage>) {
    throw ProtocolError(ProtocolError::UnknownType, {kind});
  } else {
    using Message = std::variant_alternative_t<Index, SyncMessage>;
    if (kind != Message::kKind.number) return decode_payload<Index + 1>(kind, payload);
    Message message{};
    Decoder(Message::kKind.name, payload).read(message);
    return message;
  }
}

MessageKind kind_of(const SyncMessage& message) {
  return std::visit([](const auto& alternative) { return alternative.kKind; }, message);
}

}  // namespace

const char* message_kind_name(const SyncMessage& message) { return kind_of(message).name; }

std::string sync_message_encode(const SyncMessage& message) {
  std::string frame(SyncLimits::kMessageHeader, '\0');
  std::visit([&](const auto& alternative) { Encoder(frame).write(alternative); }, message);
  check_message_size(frame.size());
  frame[0] = static_cast<char>(kind_of(message).number);
  store_le<uint32_t>(&frame[1], static_cast<uint32_t>(frame.size() - SyncLimits::kMessageHeader));
  return frame;
}

SyncMessage sync_message_decode(std::string_view frame) {
  if (frame.size() < SyncLimits::kMessageHeader)
    throw ProtocolError(ProtocolError::ShortInput,
                        {"message header", SyncLimits::kMessageHeader, frame.size()});
  ByteReader bytes(frame);
  const auto kind = bytes.take<uint8_t>();
  const size_t size = SyncLimits::kMessageHeader + bytes.take<uint32_t>();
  check_message_size(size);
  check_exact_size(frame.size() < size ? "message payload" : "message frame", size, frame.size());
  return decode_payload(kind, bytes.rest());
}

}  // namespace vorlane
