#include <algorithm>
#include <bit>
#include <numeric>
#include <optional>

#include "ann/graph/search_graph.h"
#include "ann/points.h"
#include "base/bytes.h"
#include "crypto/blake3.h"
#include "vector/segment.h"
#include "vector/segment_format.h"

namespace vorlane {
namespace {

using namespace segment_format;

// The payloads of the sections, for an `Out` that takes single values with put() and arrays with put_array().
class Payloads {
 public:
  explicit Payloads(const AnnIndex& index)
      : points_(index.points()),
        cells_(points_.cells),
        graph_(index.graph()),
        point_cell_(cells_.point_cells()) {
    VORLANE_CHECK(points_.wiped.empty(), "an index with wiped rows is not stored");
    VORLANE_CHECK(points_.params.builds_sq8_codes(points_.size()) == (graph_ != nullptr),
                  "an index is stored with its graph");
    VORLANE_CHECK(graph_ == nullptr || graph_->linked == nullptr, "a linked index is not stored");
    if (graph_ == nullptr) graph_ = &stand_in_.emplace(make_empty_graph());
  }

  // Calls write(section, payload) for each, where payload(out) may be called any number of times.
  template <class Write>
  void for_each(Write write) const {
    write(kGraph, [this](auto& out) { put_graph(out); });
    write(kSq8, [this](auto& out) { put_sq8(out); });
    write(kBinary, [this](auto& out) { put_binary(out); });
    write(kTree, [this](auto& out) { put_tree(out); });
    write(kIds, [this](auto& out) { put_ids(out); });
    write(kAttrs, [this](auto& out) { put_attrs(out); });
    write(kVectors, [this](auto& out) { put_vectors(out); });
  }

 private:
  SearchGraph make_empty_graph() const {
    SearchGraph empty{.codes = Sq8Codes::empty(points_.dim)};
    empty.graph.offsets.resize(points_.size() + 1);
    for (size_t cell = 0; cell < cells_.size(); ++cell) empty.medoids.push_back(cells_.points(cell).begin);
    return empty;
  }

  void put_graph(auto& out) const {
    out.put(uint64_t{points_.size()});
    out.put_array(graph_->graph.offsets);
    out.put_array(graph_->graph.neighbors);
  }

  void put_sq8(auto& out) const {
    out.put(graph_->codes.dim);
    out.put_array(graph_->codes.codes);
    out.put_array(graph_->codes.mins);
    out.put_array(graph_->codes.scales);
  }

  void put_binary(auto& out) const {
    const BinaryCodes binary = BinaryCodes::empty(points_.dim);
    out.put(binary.code_words);
    out.put(binary.block_size);
    out.put_array(binary.words);
    out.put_array(binary.signs);
  }

  void put_tree(auto& out) const {
    out.put(uint64_t{cells_.attribute_count()});
    out.put_array(cells_.split_order());
    out.put(uint64_t{cells_.size()});
    std::vector<uint32_t> members;
    for (size_t cell = 0; cell < cells_.size(); ++cell) {
      members.resize(cells_.points(cell).size());
      std::iota(members.begin(), members.end(), cells_.points(cell).begin);
      out.put_array(cells_.values(cell));
      out.put_array(members);
    }
  }

  void put_ids(auto& out) const {
    constexpr uint64_t kGlobalMedoid = 0;
    std::vector<uint32_t> original_ids(points_.size());
    for (uint32_t place = 0; place < points_.size(); ++place) original_ids[points_.by_id[place]] = place;
    out.put(points_.ids[points_.by_id.back()]);
    out.put(static_cast<uint8_t>(points_.params.metric));
    out.put(points_.dim);
    out.put(kGlobalMedoid);
    out.put_array(graph_->medoids);
    out.put_array(point_cell_);
    out.put_array(original_ids);
    out.put_array(points_.ids);
  }

  void put_attrs(auto& out) const {
    out.put(uint64_t{cells_.attribute_count()});
    out.put(uint64_t{points_.size()});
    std::vector<uint32_t> column(points_.size());
    for (size_t i = 0; i < cells_.attribute_count(); ++i) {
      std::ranges::transform(point_cell_, column.begin(),
                             [&](uint32_t cell) { return cells_.values(cell)[i]; });
      out.put_array(column);
    }
  }

  void put_vectors(auto& out) const {
    out.put(uint64_t{points_.dim});
    out.put_array(points_.vectors);
  }

  const Points& points_;
  const Cells& cells_;
  std::optional<SearchGraph> stand_in_;  // in an index that wants no graph
  const SearchGraph* graph_;
  const std::vector<uint32_t> point_cell_;
};

struct ByteCounter {
  void put(auto value) noexcept { size += sizeof value; }
  void put_array(const auto& values) noexcept { size += sizeof(uint64_t) + std::span(values).size_bytes(); }

  uint64_t size = 0;
};

uint64_t size_of(const auto& payload) {
  ByteCounter counter;
  payload(counter);
  return counter.size;
}

// Hands a payload to the sink and hashes it on the way.
class PayloadWriter {
 public:
  PayloadWriter(const SegmentSink& sink, const CancelFlag* cancel) : sink_(sink), cancel_(cancel) {}

  void put(auto value) { put_values(std::span(&value, 1)); }
  void put_array(const auto& values) {
    put(uint64_t{values.size()});
    put_values(std::span(values));
  }

  SegmentDigest finish() {
    flush();
    return hasher_.finish<sizeof(SegmentDigest)>();
  }

 private:
  template <class T>
  void put_values(std::span<T> values) {
    using Word = Stored<std::remove_const_t<T>>;
    while (!values.empty()) {
      if (kStep - used_ < sizeof(T)) flush();
      const size_t count = std::min(values.size(), (kStep - used_) / sizeof(T));
      char* const to = &buffer_[used_];
      for (size_t i = 0; i < count; ++i) store_le<Word>(to + i * sizeof(T), std::bit_cast<Word>(values[i]));
      used_ += count * sizeof(T);
      values = values.subspan(count);
    }
  }

  void flush() {
    poll_cancel(cancel_);
    const std::string_view bytes(buffer_.data(), std::exchange(used_, 0));
    hasher_.add(bytes);
    sink_(bytes);
  }

  const SegmentSink& sink_;
  const CancelFlag* const cancel_;
  Blake3 hasher_;
  SecretBytes buffer_ = SecretBytes(kStep);
  size_t used_ = 0;
};

constexpr size_t kTagAndLength = sizeof(uint8_t) + sizeof(uint64_t);

}  // namespace

void encode_ann_segment(const AnnIndex& index, const SegmentSink& sink, const CancelFlag* cancel) {
  Payloads(index).for_each([&](Section section, const auto& payload) {
    poll_cancel(cancel);
    std::array<uint8_t, kTagAndLength> head = {section.tag};
    store_le<uint64_t>(&head[1], size_of(payload));
    sink(view(head));
    PayloadWriter writer(sink, cancel);
    payload(writer);
    sink(view(writer.finish()));
  });
}

uint64_t ann_segment_size(const AnnIndex& index) {
  uint64_t size = 0;
  Payloads(index).for_each([&](Section, const auto& payload) {
    size += kTagAndLength + size_of(payload) + sizeof(SegmentDigest);
  });
  return size;
}

}  // namespace vorlane
