#include <algorithm>
#include <bit>
#include <new>

#include "ann/error.h"
#include "base/bytes.h"
#include "base/huge_pages.h"
#include "vector/segment.h"
#include "vector/segment_format.h"

namespace vorlane {
namespace {

using namespace segment_format;

void require(bool holds, fmt::format_string<const char*> message, const char* detail) {
  if (!holds) throw SegmentError(fmt::format(message, std::move(detail)));
}

void require_consistent(bool holds, const char* reason) {
  require(holds, "segment internal inconsistency: {}", reason);
}

void reserve(auto& list, size_t count, const char* name) {
  try {
    reserve_huge_pages(list, count);
  } catch (const std::bad_alloc&) {
    throw SegmentAllocationError(fmt::format("ANN segment allocation failed in {}", name));
  }
}

// Takes bytes apart that may end anywhere, and says by their name when they do.
class Reader {
 public:
  Reader(std::string_view bytes, const char* name, const CancelFlag* cancel)
      : bytes_(bytes), name_(name), cancel_(cancel) {}

  size_t left() const noexcept { return bytes_.rest().size(); }
  void rename(const char* name) noexcept { name_ = name; }

  std::string_view take(uint64_t count) {
    require_whole(count <= left());
    return bytes_.take(count);
  }

  template <class T>
  T take() {
    return load_le<T>(take(sizeof(T)).data());
  }

  void take_array(auto& values) { take_values(values, take<uint64_t>(), name_); }

  template <class List>
  void take_values(List& values, uint64_t count, const char* name) {
    using T = typename List::value_type;
    require_whole(count <= left() / sizeof(T));
    reserve(values, count, name);
    while (values.size() < count) {
      poll_cancel(cancel_);
      const size_t step = std::min(count - values.size(), kStep / sizeof(T));
      const char* const from = take(step * sizeof(T)).data();
      values.resize(values.size() + step);
      T* const to = values.data() + values.size() - step;
      for (size_t i = 0; i < step; ++i) to[i] = std::bit_cast<T>(load_le<Stored<T>>(from + i * sizeof(T)));
    }
  }

  void finish() const { require(left() == 0, "segment has trailing data in {}", name_); }

 private:
  void require_whole(bool holds) const { require(holds, "segment truncated in {}", name_); }

  ByteReader bytes_;
  const char* name_;
  const CancelFlag* cancel_;
};

void require_room(uint64_t count, uint64_t room, const char* name) {
  require(count <= room, "segment count in {} exceeds the available payload", name);
}

class Decoder {
 public:
  Decoder(std::string_view body, const CancelFlag* cancel) : body_(body, "body", cancel), cancel_(cancel) {}

  IndexParts run() && {
    read_graph(open(kGraph));
    read_sq8(open(kSq8));
    read_binary(open(kBinary));
    read_tree(open(kTree));
    read_ids(open(kIds));
    read_attrs(open(kAttrs));
    Reader vectors = open(kVectors);
    body_.rename("body");
    body_.finish();
    read_vectors(vectors);
    check_lengths();
    check_row_ids();
    validate_parts();
    return std::move(parts_);
  }

 private:
  // The payload of the next section, when its digest is right.
  Reader open(Section section) {
    poll_cancel(cancel_);
    body_.rename(section.name);
    if (const auto tag = body_.take<uint8_t>(); tag != section.tag)
      throw SegmentError(fmt::format("segment section tag mismatch: expected {}, got {}", section.tag, tag));
    const std::string_view payload = body_.take(body_.take<uint64_t>());
    const std::string_view digest = body_.take(sizeof(SegmentDigest));
    require(view(blake3_cancellable(payload, cancel_)) == digest,
            "segment section {} failed its BLAKE3 check (corrupt)", section.name);
    return Reader(payload, section.name, cancel_);
  }

  void read_graph(Reader in) {
    const auto node_count = in.take<uint64_t>();
    parts_.graph.offsets.clear();
    in.take_array(parts_.graph.offsets);
    in.take_array(parts_.graph.neighbors);
    in.finish();
    require_consistent(!parts_.graph.offsets.empty() && parts_.graph.size() == node_count,
                       "graph offsets length != n+1");
  }

  void read_sq8(Reader in) {
    parts_.sq8.dim = in.take<uint64_t>();
    in.take_array(parts_.sq8.codes);
    in.take_array(parts_.sq8.mins);
    in.take_array(parts_.sq8.scales);
    in.finish();
  }

  void read_binary(Reader in) {
    parts_.binary.code_words = in.take<uint64_t>();
    parts_.binary.block_size = in.take<uint64_t>();
    in.take_array(parts_.binary.words);
    in.take_array(parts_.binary.signs);
    in.finish();
  }

  void read_tree(Reader in) {
    constexpr size_t kCount = sizeof(uint64_t);
    attribute_count_ = in.take<uint64_t>();
    const auto split_count = in.take<uint64_t>();
    require_room(split_count, (std::max(in.left(), kCount) - kCount) / sizeof(uint64_t), "tree split order");
    in.take_values(split_order_, split_count, "tree split order");
    const auto cell_count = in.take<uint64_t>();
    require_room(cell_count, in.left() / (2 * kCount), "tree cells");
    reserve(cells_, cell_count, "tree cells");
    cells_.resize(cell_count);
    for (PartitionCell& cell : cells_) {
      in.take_array(cell.values);
      in.take_array(cell.points);
    }
    in.finish();
  }

  void read_ids(Reader in) {
    parts_.max_row_id = in.take<uint64_t>();
    const auto metric = in.take<uint8_t>();
    if (metric > static_cast<uint8_t>(Metric::Cosine))
      throw SegmentError(fmt::format("segment metric tag {} unknown", metric));
    parts_.metric = static_cast<Metric>(metric);
    parts_.dim = in.take<uint16_t>();
    const auto global_medoid = in.take<uint64_t>();
    require(global_medoid <= UINT32_MAX, "segment value in {} exceeds its supported range", "global medoid");
    parts_.global_medoid = static_cast<uint32_t>(global_medoid);
    in.take_array(parts_.medoids);
    in.take_array(parts_.point_cell);
    in.take_array(parts_.original_ids);
    in.take_array(parts_.row_ids);
    in.finish();
  }

  void read_attrs(Reader in) {
    const auto column_count = in.take<uint64_t>();
    parts_.point_count = in.take<uint64_t>();
    require_room(column_count, in.left() / sizeof(uint64_t), "attribute columns");
    reserve(parts_.attr_columns, column_count, "attribute columns");
    parts_.attr_columns.resize(column_count);
    for (auto& column : parts_.attr_columns) {
      in.take_array(column);
      require_consistent(column.size() == parts_.point_count, "attr column length != n");
    }
    in.finish();
  }

  void read_vectors(Reader in) {
    vector_dim_ = in.take<uint64_t>();
    in.take_array(parts_.vectors);
    in.finish();
  }

  void check_lengths() const {
    const uint64_t count = parts_.point_count;
    size_t values;
    require_consistent(!__builtin_mul_overflow(count, parts_.dim, &values), "n*dim overflows usize");
    require_consistent(vector_dim_ == parts_.dim, "vector section dimension disagrees with ids dimension");
    if (parts_.vectors.size() != values) throw wrong_vector_length(parts_.vectors.size(), values);
    require_consistent(parts_.row_ids.size() == count && parts_.original_ids.size() == count &&
                           parts_.point_cell.size() == count,
                       "id arrays disagree on n");
    require_consistent(count <= UINT32_MAX, "point count exceeds u32 ids");
  }

  void check_row_ids() const {
    const size_t count = parts_.point_count;
    CancelTicker ticker(cancel_);
    std::vector<uint64_t> ids;
    reserve(ids, count, "external row-id order");
    ids.resize(count);
    std::vector<bool> is_taken(count);
    for (size_t point = 0; point < count; ++point) {
      ticker.tick();
      const uint32_t place = parts_.original_ids[point];
      require_consistent(place < count && !is_taken[place], "original ids are not a permutation of 0..n");
      is_taken[place] = true;
      ids[place] = static_cast<uint64_t>(parts_.row_ids[point]);
    }
    for (size_t i = 1; i < count; ++i) {
      if (ids[i] == ids[i - 1])
        throw SegmentError(fmt::format("segment contains duplicate external row id {}", ids[i]));
      require_consistent(ids[i] > ids[i - 1], "external row ids do not follow original-id order");
    }
    if (count != 0 && ids.back() != parts_.max_row_id)
      throw SegmentError(fmt::format("segment snapshot max {} does not match maximum row id {}",
                                     parts_.max_row_id, ids.back()));
  }

  void validate_parts() {
    try {
      parts_.graph.validate();
      poll_cancel(cancel_);
      parts_.sq8.validate();
      parts_.binary.validate();
      parts_.cells = validate_partition_cells(cells_, split_order_, attribute_count_,
                                              static_cast<uint32_t>(parts_.point_count));
      poll_cancel(cancel_);
    } catch (const FennoxError& error) {
      throw rejected(error);
    }
  }

  Reader body_;
  const CancelFlag* const cancel_;
  IndexParts parts_;

  // What is only read to be checked.
  uint64_t attribute_count_ = 0;
  std::vector<uint64_t> split_order_;
  std::vector<PartitionCell> cells_;
  uint64_t vector_dim_ = 0;
};

}  // namespace

IndexParts decode_ann_segment(std::string_view body, const CancelFlag* cancel) {
  return Decoder(body, cancel).run();
}

}  // namespace vorlane
