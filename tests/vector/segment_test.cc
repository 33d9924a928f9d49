#include "vector/segment.h"

#include <functional>

#include "ann/error.h"
#include "ann/graph/search_graph.h"
#include "base/bytes.h"
#include "base/storage_error.h"
#include "support/ann_rows.h"
#include "vector/segment_header.h"

namespace vorlane {
namespace {

std::string encode(const AnnIndex& index) {
  std::string body;
  encode_ann_segment(index, [&](std::string_view piece) { body += piece; }, nullptr);
  EXPECT_EQ(body.size(), ann_segment_size(index));
  return body;
}

std::shared_ptr<AnnIndex> load(std::string_view body) {
  return index_from_parts(decode_ann_segment(body, nullptr), nullptr);
}

// Cells (1, 3) = {40}, (1, 9) = {20} and (2, 3) = {10, 30}.
std::string small_body() {
  AnnRows rows(2, 2);
  rows.add(30, {{0, 2}}, {{2, 3}});
  rows.add(10, {{3, 4}}, {{2, 3}});
  rows.add(40, {{0, 0}}, {{1, 3}});
  rows.add(20, {{-1, 0}}, {{1, 9}});
  return encode(*AnnIndex::make(rows, Metric::Cosine, nullptr));
}

const AnnIndex& large_index() {
  static const auto index =
      AnnIndex::make(random_rows(20'001, 3, {250}), Metric::L2, nullptr)->with_graph(nullptr);
  return *index;
}

enum SectionNumber { kGraph, kSq8, kBinary, kTree, kIds, kAttrs, kVectors };

// The body with one payload changed, under a digest that fits.
std::string with_payload(std::string_view body, int number, const std::function<void(std::string&)>& change) {
  std::string changed;
  for (ByteReader reader(body); !reader.rest().empty(); reader.take(32)) {
    changed += reader.take(1);
    std::string payload(reader.take(reader.take<uint64_t>()));
    if (number-- == 0) change(payload);
    append_le<uint64_t>(changed, payload.size());
    changed += payload;
    changed += view(blake3_cancellable(payload, nullptr));
  }
  return changed;
}

TEST(Segment, HoldsThePartsOfAnIndex) {
  const std::string body = small_body();
  const IndexParts parts = decode_ann_segment(body, nullptr);
  EXPECT_EQ(body.size(), 482 + 4 * (5 + 3 * 2 + 3 + 2 * 4 + 8) + 8 * (2 + 4) + (3 * 24 + 4 * 4) + 2 * 24U);
  EXPECT_EQ(parts.row_ids, (std::vector<int64_t>{40, 20, 10, 30}));
  EXPECT_EQ(parts.original_ids, (std::vector<uint32_t>{3, 1, 0, 2}));
  EXPECT_EQ(parts.medoids, (std::vector<uint32_t>{0, 1, 2}));
  EXPECT_EQ(parts.vectors, (SecretVector<float>{0, 0, -1, 0, 0.6F, 0.8F, 0, 1}));
  EXPECT_TRUE(check_attribute_codes(parts, {{3, 10}}, nullptr));
  EXPECT_FALSE(check_attribute_codes(parts, {{3, 9}}, nullptr));
  EXPECT_FALSE(check_attribute_codes(parts, {}, nullptr));
}

// Files hold these.
TEST(Segment, NeverChanges) {
  const auto first_bytes = [](const SegmentDigest& digest) { return load_be<uint64_t>(digest.data()); };
  const auto wide = AnnIndex::make(
      [] {
        AnnRows rows(100, 0);
        rows.add(1, std::vector<float>(100, 0.5));
        return rows;
      }(),
      Metric::L2, nullptr);
  EXPECT_EQ(first_bytes(blake3_cancellable(small_body() + encode(*wide), nullptr)), 0xB3FA533DCF1092C7U);
  EXPECT_EQ(first_bytes(ann_config_fingerprint({.metric = Metric::Cosine})), 0x356DBF11386F71E7U);
}

TEST(Segment, HasAHeaderThatNeverChanges) {
  using namespace std::string_literals;
  SegmentHeader header{.dim = 3,
                       .metric = 2,
                       .point_count = 5,
                       .max_row_id = -2,
                       .root_page = 6,
                       .root_txn = 7,
                       .column = 8,
                       .filters = {9},
                       .chunk_count = 10};
  header.config.fill('f');
  header.dictionaries.emplace_back().code_of("key");
  header.content.fill('c');
  header.body.fill('b');
  const auto number = [](char value, size_t width) { return value + std::string(width - 1, '\0'); };
  const std::string fields = "ANNSEG\0"s + number(4, 2) + std::string(32, 'f') + number(3, 2) + number(2, 1) +
                             number(5, 8) + "\xFE\xFF\xFF\xFF\xFF\xFF\xFF\xFF" + number(6, 8) + number(7, 8) +
                             number(8, 4) + number(1, 4) + number(9, 4) + number(1, 4) + number(1, 8) +
                             number(3, 8) + "key" + number(0, 4) + std::string(32, 'c') +
                             std::string(32, 'b') + number(10, 4) + number(17, 4) + "vorlane-sql 2.7.0";
  EXPECT_EQ(header.encode(), fields + std::string(view(blake3_cancellable(fields, nullptr))));
}

TEST(Segment, GivesTheSameIndexBack) {
  for (const std::string& body : {small_body(), encode(large_index())})
    EXPECT_TRUE(encode(*load(body)) == body);
  const auto loaded = load(encode(large_index()));
  EXPECT_EQ(loaded->search({{1, 0, 1}}, {.k = 5, .ef = 5}),
            large_index().search({{1, 0, 1}}, {.k = 5, .ef = 5}));
  EXPECT_TRUE(std::ranges::equal(loaded->vector_of(77), large_index().vector_of(77)));
}

TEST(Segment, TakesWhatEarlierVersionsStored) {
  const auto exact = AnnIndex::make(repeat_first(2000, random_rows(20'001, 3)), Metric::L2, nullptr);
  const IndexParts today = decode_ann_segment(encode(*exact->with_graph(nullptr)), nullptr);
  IndexParts older = today;
  older.graph = Graph();  // copies had edges like all others
  for (uint32_t point = 0; point < older.point_count; ++point) {
    std::vector<uint32_t> row(today.graph.row(point).begin(), today.graph.row(point).end());
    for (const uint32_t other : {0, 1, 2, 3})
      if (other != point) row.push_back(other);
    older.graph.append_row(row);
  }
  older.sq8.codes.clear();  // and stood for other ranges
  for (float& scale : older.sq8.scales) scale /= 2;
  older.sq8.append(older.vectors, nullptr);
  for (const IndexParts& stored : {today, older}) {
    const auto index = index_from_parts(stored, nullptr);
    EXPECT_EQ(index->search({{1, 0, 1}}, {.k = 8}), exact->search({{1, 0, 1}}, {.k = 8}));
    EXPECT_EQ(index->graph()->codes, today.sq8);
  }
}

TEST(Segment, TakesVectorsFromElsewhere) {
  const std::string body = small_body();
  const auto rehydrate = [&](SecretVector<float> vectors, uint64_t count) {
    return message_of<SegmentError>([&] {
      EXPECT_EQ(encode(*rehydrate_index(decode_ann_segment(body, nullptr), vectors, count, nullptr)), body);
    });
  };
  EXPECT_EQ(rehydrate({0, 0, -5, 0, 3, 4, 0, 9}, 4), "no error");
  EXPECT_EQ(rehydrate({}, 3), "rehydration filled 3 of 4 vector slots");
  EXPECT_EQ(rehydrate({1}, 4), "rehydrated vectors length 1 != n*dim 8");
}

TEST(Segment, RefusesDamagedBodies) {
  const std::string body = small_body();
  const auto refusal = [](const std::string& bytes) {
    return message_of<SegmentError>([&] { load(bytes); });
  };
  EXPECT_EQ(refusal(""), "segment truncated in graph");
  EXPECT_EQ(refusal("\3"), "segment section tag mismatch: expected 1, got 3");
  EXPECT_EQ(refusal(body + "x"), "segment has trailing data in body");
  EXPECT_EQ(refusal(body.substr(0, body.size() - 1) + "x"),
            "segment section vectors failed its BLAKE3 check (corrupt)");
  for (size_t at = 0; at < body.size(); ++at) {
    std::string damaged = body;
    damaged[at] ^= 0x40;
    EXPECT_NE(refusal(damaged), "no error") << at;
    EXPECT_NE(refusal(body.substr(0, at)), "no error") << at;
  }
  CancelFlag tripped;
  tripped.trip();
  EXPECT_THROW(decode_ann_segment(body, &tripped), StorageError);
}

TEST(Segment, RefusesWrongContentsUnderRightDigests) {
  const struct {
    SectionNumber section;
    size_t at;
    uint8_t byte;
    const char* ending;
  } cases[] = {
      {kGraph, 0, 9, "internal inconsistency: graph offsets length != n+1"},
      {kGraph, 15, 0xFF, "segment truncated in graph"},
      {kGraph, 20, 1, "graph offsets at node 0 are not monotone and within neighbor storage"},
      {kSq8, 0, 3, "decoded segment: invalid format: SQ8 mins/scales lengths (2/2) must equal dimension 3"},
      {kSq8, 43, 0xBF, "SQ8 scale for dimension 0 must be finite and positive, got -1"},
      {kSq8, 27, 1, "SQ8 codes or metadata do not match the persisted point store"},
      {kBinary, 8, 3, "binary block size 3 must be a nonzero power of two dividing dimension 2"},
      {kBinary, 8, 1, "binary codes or transform metadata do not match the persisted point store"},
      {kTree, 9, 1, "segment count in tree split order exceeds the available payload"},
      {kTree, 16, 1, "partition split order must be a permutation of 0..k"},
      {kTree, 33, 1, "segment count in tree cells exceeds the available payload"},
      {kTree, 52, 9, "partition cell 1 duplicates a full attribute tuple"},
      {kTree, 64, 1, "partition cells must cover contiguous point IDs; expected 0, got 1"},
      {kIds, 0, 41, "segment snapshot max 41 does not match maximum row id 40"},
      {kIds, 8, 3, "segment metric tag 3 unknown"},
      {kIds, 9, 3, "vector section dimension disagrees with ids dimension"},
      {kIds, 11, 1, "an index without global graph traversal must use deterministic global_medoid 0"},
      {kIds, 15, 1, "segment value in global medoid exceeds its supported range"},
      {kIds, 35, 3, "scan-only medoid for partition cell 2 must be its deterministic first point 2"},
      {kIds, 47, 1, "point_cell maps point 0 to cell 1, expected 0"},
      {kIds, 71, 1, "original ids are not a permutation of 0..n"},
      {kIds, 103, 10, "segment contains duplicate external row id 10"},
      {kIds, 103, 9, "external row ids do not follow original-id order"},
      {kAttrs, 8, 3, "attr column length != n"},
      {kAttrs, 24, 2, "point 0 attribute 0 does not match partition cell 0"},
      {kVectors, 19, 63, "cosine point 0 must be zero or unit-normalized, got squared norm 0.25"},
  };
  const std::string body = small_body();
  for (const auto& test : cases) {
    const std::string changed =
        with_payload(body, test.section, [&](auto& bytes) { bytes[test.at] = test.byte; });
    const std::string message = message_of<Error>([&] { load(changed); });
    EXPECT_TRUE(message.ends_with(test.ending)) << message << "\nwanted " << test.ending;
  }
}

TEST(Segment, RefusesGraphsThatWalksCannotTrust) {
  const struct {
    void (*change)(IndexParts&);
    const char* part_of_message;
  } cases[] = {
      {[](IndexParts& parts) { parts.graph.neighbors[0] = 0; }, "graph contains a self-edge at point 0"},
      {[](IndexParts& parts) { parts.graph.neighbors[2] = 0; }, "point 1 must be strictly increasing"},
      {[](IndexParts& parts) { parts.graph.neighbors[parts.graph.offsets[1] - 1] = 20'000; },
       "local-only graph edge 0->20000 crosses partition cells"},
      {[](IndexParts& parts) { parts.graph = {std::vector<uint32_t>(20'002), {}}; },
       "local graph reaches 1 of"},
      {[](IndexParts& parts) { parts.sq8.codes.back() ^= 1; }, "SQ8 codes or metadata do not match"},
  };
  const IndexParts sound = decode_ann_segment(encode(large_index()), nullptr);
  for (const auto& [change, part_of_message] : cases) {
    IndexParts parts = sound;
    change(parts);
    const std::string message = message_of<FennoxError>([&] { index_from_parts(std::move(parts), nullptr); });
    EXPECT_NE(message.find(part_of_message), std::string::npos) << message;
  }
}

}  // namespace
}  // namespace vorlane
