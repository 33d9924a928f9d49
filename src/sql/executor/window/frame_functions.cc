#include "sql/executor/window/frame_functions.h"

#include "sql/eval/kernels.h"
#include "sql/executor/aggregate/accumulators.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

// An accumulator follows the frame through the partition: it takes rows in at the end and lets them go at the
// beginning. `remove` answers false when what it holds could no longer be told from the rows that are left;
// then it starts again.

class FrameCount {
 public:
  explicit FrameCount(const WindowPartition& partition) : partition_(partition) {}

  void add(size_t position) { count_ += counts(position); }
  bool remove(size_t position) {
    count_ -= counts(position);
    return true;
  }
  Value result() const { return Value::integer(count_); }

 private:
  bool counts(size_t position) const { return partition_.arguments.empty() || !partition_.is_null(position); }

  const WindowPartition& partition_;
  int64_t count_ = 0;
};

// Whole numbers add up exactly, so they can be taken back. Taking back a float would leave a rounding error
// behind, unless it is the only one.
class FrameTotal {
 public:
  explicit FrameTotal(const WindowPartition& partition) : partition_(partition) {}

  // Frames of a few rows spend most of their time here.
  [[gnu::always_inline]] void add(size_t position) {
    const Value value = partition_.argument(position);
    if (value.is_null()) return;
    if (value.tag() == ValueTag::Integer) {
      integers_ += value.as_integer();
    } else if (value.tag() == ValueTag::Real) {
      reals_ = Addition::apply(reals_, value.as_real());
      ++real_count_;
    } else {
      throw type_mismatch("numeric", value);
    }
    ++count_;
  }

  bool remove(size_t position) {
    const Value value = partition_.argument(position);
    if (value.is_null()) return true;
    if (value.tag() == ValueTag::Integer) {
      integers_ -= value.as_integer();
    } else {
      if (real_count_ > 1) return false;
      reals_ = 0;
      real_count_ = 0;
    }
    --count_;
    return true;
  }

 protected:
  double total() const { return static_cast<double>(integers_) + reals_; }

  const WindowPartition& partition_;
  __int128 integers_ = 0;
  double reals_ = 0;
  uint64_t real_count_ = 0;
  uint64_t count_ = 0;  // of all numbers
};

class FrameSum : public FrameTotal {
 public:
  using FrameTotal::FrameTotal;

  Value result() const {
    if (count_ == 0) return Value();
    if (real_count_ > 0) return Value::real(total());
    if (integers_ != static_cast<int64_t>(integers_)) throw SqlError(SqlError::IntegerOverflow);
    return Value::integer(static_cast<int64_t>(integers_));
  }
};

class FrameAverage : public FrameTotal {
 public:
  using FrameTotal::FrameTotal;

  Value result() const { return count_ == 0 ? Value() : Value::real(total() / static_cast<double>(count_)); }
};

using Side = ExtremeAccumulator::Side;

// Keeps the rows that may yet become the extreme of a frame: none is better than the one before it. Of equal
// ones the first counts.
template <Side side>
class FrameExtreme {
 public:
  explicit FrameExtreme(const WindowPartition& partition) : partition_(partition) {}

  void add(size_t position) {
    if (partition_.is_null(position)) return;
    while (has_candidate() && is_better(position, candidates_.back())) candidates_.pop_back();
    candidates_.push_back(static_cast<uint32_t>(position));
  }
  bool remove(size_t position) {
    if (has_candidate() && candidates_[first_] == position) ++first_;
    return true;
  }
  Value result() const { return has_candidate() ? partition_.argument(candidates_[first_]) : Value(); }

 private:
  bool has_candidate() const noexcept { return first_ < candidates_.size(); }
  bool is_better(size_t a, size_t b) const noexcept {
    SortColumn argument{partition_.arguments.front()};
    argument.key.collation = partition_.collation;
    const auto order = compare_rows({&argument, 1}, partition_.rows[a], {&argument, 1}, partition_.rows[b]);
    return side == Side::Smallest ? order < 0 : order > 0;
  }

  const WindowPartition& partition_;
  std::vector<uint32_t> candidates_;  // positions; those before `first_` have left the frame
  size_t first_ = 0;
};

// The same where the order of the values is not consistent, and only looking at all of them tells.
template <Side side>
class InconsistentExtreme {
 public:
  explicit InconsistentExtreme(const WindowPartition& partition)
      : partition_(partition), extreme_(side, partition.collation) {}

  void add(size_t position) { extreme_.add(partition_.argument(position)); }
  bool remove(size_t position) const { return partition_.is_null(position); }
  Value result() const { return extreme_.result(); }

 private:
  const WindowPartition& partition_;
  ExtremeAccumulator extreme_;
};

// Integers and floats compare as floats, so that two integers which no float tells apart are equal to the
// same float, but not to each other.
bool has_consistent_order(const WindowPartition& partition) {
  constexpr int64_t kExact = int64_t{1} << 53;
  if (partition.arguments.front().form != Column::Values) return true;
  bool has_real = false, has_large_integer = false;
  for (size_t position = 0; position < partition.size(); ++position) {
    const Value value = partition.argument(position);
    if (value.tag() == ValueTag::Array) return false;
    has_real |= value.tag() == ValueTag::Real;
    has_large_integer |=
        value.tag() == ValueTag::Integer && (value.as_integer() > kExact || value.as_integer() < -kExact);
  }
  return !has_real || !has_large_integer;
}

template <class Accumulator>
void accumulate_frames(const WindowPartition& partition) {
  std::optional<Accumulator> accumulator(partition);
  FrameWalk frames(partition);
  Positions held;
  Value result = accumulator->result();
  for (size_t position = 0; position < partition.size(); ++position) {
    partition.ticker.tick();
    const Positions frame = frames.at(position);
    if (frame != held) {
      size_t added = std::max(frame.begin, held.end);
      for (size_t left = held.begin; left < std::min(frame.begin, held.end); ++left) {
        partition.ticker.tick();
        if (accumulator->remove(left)) continue;
        accumulator.emplace(partition);
        added = frame.begin;
        break;
      }
      for (; added < frame.end; ++added) {
        partition.ticker.tick();
        accumulator->add(added);
      }
      result = accumulator->result();
      held = frame;
    }
    partition.set_result(position, result);
  }
}

template <Side side>
void extreme_of_frame(const WindowPartition& partition) {
  if (has_consistent_order(partition))
    accumulate_frames<FrameExtreme<side>>(partition);
  else
    accumulate_frames<InconsistentExtreme<side>>(partition);
}

// The argument in the row at chosen(frame), for each frame that has rows.
template <class Chosen>
void value_in_frame(const WindowPartition& partition, Chosen chosen) {
  FrameWalk frames(partition);
  for (size_t position = 0; position < partition.size(); ++position) {
    partition.ticker.tick();
    const Positions frame = frames.at(position);
    if (frame.begin < frame.end) partition.set_result(position, partition.argument(chosen(frame)));
  }
}

}  // namespace

void first_value_of_frame(const WindowPartition& partition) {
  value_in_frame(partition, [](const Positions& frame) { return frame.begin; });
}
void last_value_of_frame(const WindowPartition& partition) {
  value_in_frame(partition, [](const Positions& frame) { return frame.end - 1; });
}
void count_of_frame(const WindowPartition& partition) { accumulate_frames<FrameCount>(partition); }
void sum_of_frame(const WindowPartition& partition) { accumulate_frames<FrameSum>(partition); }
void average_of_frame(const WindowPartition& partition) { accumulate_frames<FrameAverage>(partition); }
void minimum_of_frame(const WindowPartition& partition) { extreme_of_frame<Side::Smallest>(partition); }
void maximum_of_frame(const WindowPartition& partition) { extreme_of_frame<Side::Largest>(partition); }

}  // namespace vorlane
