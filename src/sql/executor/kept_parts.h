#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/eager.h"
#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"

namespace vorlane {

struct SelectStmt;

// What took no more steps over entries is made again as fast as it is copied.
inline constexpr uint64_t kFewEntries = unless_eager(1000, 2);

// How much is kept of a statement's run: of its result, or of all its parts.
struct KeptSize {
  static constexpr uint64_t kMostValues = unless_eager(262'144, 100);
  static constexpr uint64_t kMostBytes = 16 << 20;

  uint64_t values = 0;
  uint64_t bytes = 0;  // about

  void add(const Value& value);
  void add(const ColumnRows& rows);
  void add(const KeptSize& other) noexcept {
    values += other.values;
    bytes += other.bytes;
  }
  bool is_allowed() const noexcept { return values <= kMostValues && bytes <= kMostBytes; }
};

// Something that a query has worked out of tables alone. Any number of threads may have it.
struct KeptPart {
  virtual ~KeptPart() = default;
};

// What runs of one query with other parameters have worked out of the same state: the rows of a block, the
// set of a subquery, a side of a join. A run has a copy of its own, which shares the parts. The runs of a
// subquery have one for all of them.
class KeptParts {
 public:
  // Null when there is none of the kind that passes the test.
  template <class Part, class Test>
  std::shared_ptr<Part> find(Test test) const {
    for (const auto& [part, size] : parts_)
      if (auto* found = dynamic_cast<Part*>(part.get()); found != nullptr && test(*found))
        return {part, found};
    return nullptr;
  }

  // False: all would be too much then. Where there is no room, it takes that of the parts behind the first
  // `older` ones, of which it was made.
  bool keep(std::shared_ptr<KeptPart> part, KeptSize size, size_t older = SIZE_MAX);

  // From then on, runs make nothing just to keep it. So it is for all of a query, in other states as well,
  // once something was too large.
  void make_only_wanted() noexcept { makes_only_wanted_ = true; }
  bool makes_only_wanted() const noexcept { return makes_only_wanted_; }

  // Of parts. What is made of them takes time, though no tree is read.
  void count_read_rows(uint64_t rows) noexcept { read_rows_ += rows; }
  uint64_t read_rows() const noexcept { return read_rows_; }

  size_t count() const noexcept { return parts_.size(); }
  const KeptPart* newest() const noexcept { return parts_.empty() ? nullptr : parts_.back().part.get(); }
  uint64_t bytes() const noexcept { return size_of_first(parts_.size()).bytes; }

 private:
  struct Entry {
    std::shared_ptr<KeptPart> part;
    KeptSize size;
  };

  KeptSize size_of_first(size_t count) const noexcept;

  std::vector<Entry> parts_;
  bool makes_only_wanted_ = false;
  uint64_t read_rows_ = 0;
};

// Whether the run keeps parts, and the block reads neither a parameter nor an entry of WITH.
bool may_be_kept_part(const QueryContext& queries, const SelectStmt& block);

// The rows that an earlier run has kept of such a block. Else those of `open`, which are kept if they all
// come, were worth it and will be the same next time.
StreamPtr recall_or_open(const QueryContext& queries, const SelectStmt& block,
                         StreamPtr (*open)(const QueryContext&, const SelectStmt&));

}  // namespace vorlane
