#include "sql/executor/row_stream.h"

#include <algorithm>

#include "base/eager.h"
#include "base/usable_memory.h"
#include "sql/eval/shortcuts.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"
#include "txn/turn.h"

namespace vorlane {
namespace {

class SharedRows final : public RowStream {
 public:
  explicit SharedRows(std::shared_ptr<const Relation> relation)
      : RowStream(relation->columns), relation_(std::move(relation)) {}

  void hand_to(const BatchSink& sink) override { relation_->rows.hand_to(sink); }
  std::vector<KnownColumn> known_output() const override { return relation_->known; }

 private:
  bool reopen_sources() override { return true; }

  const std::shared_ptr<const Relation> relation_;
};

class MadeRows final : public RowStream {
 public:
  explicit MadeRows(Relation relation)
      : RowStream(std::move(relation.columns)), rows_(std::move(relation.rows)) {}

  void hand_to(const BatchSink& sink) override { rows_.hand_to(sink); }
  ColumnRows take_rows() override { return std::move(rows_); }

 private:
  ColumnRows rows_;
};

}  // namespace

ColumnRows RowStream::take_rows() {
  ColumnRows rows(columns.size());
  hand_to(append_to(rows));
  return rows;
}

StreamPtr open_shared_rows(std::shared_ptr<const Relation> relation) {
  return std::make_unique<SharedRows>(std::move(relation));
}

StreamPtr open_made_rows(Relation relation) { return std::make_unique<MadeRows>(std::move(relation)); }

Relation read_all(StreamPtr stream) {
  ColumnRows rows = stream->take_rows();
  return {std::move(stream->columns), std::move(rows)};
}

size_t most_kept_bytes() {
  static const size_t most = std::min<uint64_t>(usable_memory() / 8, unless_eager(256 << 20, 8 << 10));
  return Shortcuts::kept_sources ? most : 0;
}

bool read_up_to(RowStream& stream, uint64_t most_rows, ColumnRows& rows, size_t most_bytes) {
  const auto has_room = [&] { return rows.size() <= most_rows && rows.bytes() <= most_bytes; };
  stream.hand_to([&](Batch& batch) {
    rows.append(batch);
    return has_room();
  });
  return has_room();
}

bool try_to_hand_on(const BatchProducer& produce, const BatchSink& sink) {
  bool has_begun = false;
  try {
    produce([&](Batch& batch) {
      has_begun = true;
      return sink(batch);
    });
    return true;
  } catch (const SqlError&) {
    if (has_begun) throw;
    return false;
  }
}

BatchSink hand_on_from(Turn& turn, const BatchSink& sink) {
  return [&](Batch& batch) {
    turn.stay();
    return sink(batch);
  };
}

const std::vector<SourceColumn>& RepeatedQuery::hand_to(const BatchSink& sink) {
  StreamPtr stream = open_next();
  stream->hand_to(sink);
  stream_ = std::move(stream);
  return stream_->columns;
}

const std::vector<SourceColumn>& RepeatedQuery::find_columns() {
  stream_ = open_next();
  return stream_->columns;
}

StreamPtr RepeatedQuery::open_next() {
  check_stack();
  StreamPtr stream = std::move(stream_);
  return stream != nullptr && stream->reopen() ? std::move(stream) : open_();
}

}  // namespace vorlane
