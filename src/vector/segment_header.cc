#include "vector/segment_header.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/bytes.h"
#include "sql/value/sql_error.h"
#include "sql/value/take_bytes.h"

namespace vorlane {
namespace {

constexpr std::string_view kMagic("ANNSEG\0", 7);
constexpr std::string_view kWriter = "vorlane-sql 2.7.0";

void require(bool holds, std::string_view otherwise) {
  if (!holds) throw invalid_value(fmt::format("ANN segment header: {}", otherwise));
}

constexpr const char* kTruncated = "ANN segment header: truncated";

template <std::integral T>
T take(std::string_view& record) {
  return take_number<T>(record, kTruncated);
}

template <std::integral T>
void take(std::string_view& record, T& number) {
  number = take<T>(record);
}
void take(std::string_view& record, SegmentDigest& digest) {
  std::ranges::copy(take_bytes(record, digest.size(), kTruncated), digest.begin());
}

void put(std::string& record, const SegmentDigest& digest) { record += view(digest); }

template <std::integral T>
void put(std::string& record, T number) {
  append_le<T>(record, number);
}

// What stands before its own digest.
std::string_view open_record(std::string_view record) {
  require(record.size() >= sizeof(SegmentDigest), "truncated");
  const std::string_view fields = record.substr(0, record.size() - sizeof(SegmentDigest));
  require(record.ends_with(view(blake3_cancellable(fields, nullptr))), "self-hash mismatch (corrupt)");
  return fields;
}

Dictionary take_dictionary(std::string_view& record) {
  constexpr size_t kSmallestEntry = sizeof(uint64_t) + sizeof(uint32_t);
  const auto count = take<uint64_t>(record);
  require(count <= record.size() / kSmallestEntry, "dictionary entry count exceeds the header");
  Dictionary dictionary;
  for (uint64_t code = 0; code < count; ++code) {
    const auto size = take<uint64_t>(record);
    dictionary.code_of(take_bytes(record, size, kTruncated));
    require(take<uint32_t>(record) == code, "dictionary codes are not canonical");
  }
  require(dictionary.values().size() == count, "dictionary contains duplicate keys");
  return dictionary;
}

void put_dictionary(std::string& record, const Dictionary& dictionary) {
  put(record, uint64_t{dictionary.values().size()});
  for (uint32_t code = 0; const std::string& value : dictionary.values()) {
    put(record, uint64_t{value.size()});
    record += value;
    put(record, code++);
  }
}

}  // namespace

SegmentHeader SegmentHeader::parse(std::string_view record) {
  record = open_record(record);
  require(take_bytes(record, kMagic.size(), kTruncated) == kMagic, "bad magic");
  SegmentHeader header;
  const auto fill = [&](auto&... fields) { (take(record, fields), ...); };
  fill(header.version, header.config, header.dim, header.metric, header.point_count, header.max_row_id,
       header.root_page, header.root_txn, header.column);

  const auto count = take<uint32_t>(record);
  require(count <= record.size() / sizeof(uint32_t), "filter column count exceeds the header");
  for (uint32_t i = 0; i < count; ++i) header.filters.push_back(take<uint32_t>(record));
  require(take<uint32_t>(record) == count, "dictionary count does not match filter columns");
  require(count <= record.size() / sizeof(uint64_t), "dictionary count exceeds the header");
  for (uint32_t i = 0; i < count; ++i) header.dictionaries.push_back(take_dictionary(record));

  fill(header.content, header.body, header.chunk_count);
  const auto writer_size = take<uint32_t>(record);
  take_bytes(record, writer_size, kTruncated);
  require(record.empty(), "trailing bytes");
  return header;
}

std::string SegmentHeader::encode() const {
  std::string record(kMagic);
  const auto add = [&](const auto&... fields) { (put(record, fields), ...); };
  add(version, config, dim, metric, point_count, max_row_id, root_page, root_txn, column);
  add(static_cast<uint32_t>(filters.size()));
  for (const uint32_t filter : filters) add(filter);
  add(static_cast<uint32_t>(dictionaries.size()));
  for (const Dictionary& dictionary : dictionaries) put_dictionary(record, dictionary);
  add(content, body, chunk_count, static_cast<uint32_t>(kWriter.size()));
  record += kWriter;
  add(blake3_cancellable(record, nullptr));
  return record;
}

}  // namespace vorlane
