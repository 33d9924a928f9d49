#include "sql/executor/kept_parts.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "base/eager.h"
#include "sql/encoding/row_codec.h"
#include "sql/eval/eval_batch.h"
#include "sql/executor/repeatable.h"
#include "sql/planner/costs.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_select.h"
#include "sql/planner/wanted_rows.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"
#include "txn/visit_scope.h"

namespace vorlane {
namespace {

// Each costs every later run a comparison.
constexpr size_t kMostParts = unless_eager(16, 4);

using BlockOpener = StreamPtr (*)(const QueryContext&, const SelectStmt&);

struct KeptBlock final : KeptPart {
  KeptBlock(SelectStmt block, Relation result) : block(std::move(block)), result(std::move(result)) {}

  const SelectStmt block;
  const Relation result;
};

bool is_too_large(const ColumnRows& rows) {
  return !KeptSize{rows.size() * rows.width(), rows.bytes()}.is_allowed();
}

// Nothing when these are too many, or one fails.
std::optional<Relation> read_if_small(RowStream& stream) {
  Relation all(stream.columns, stream.known_output());
  try {
    stream.hand_to([&](Batch& batch) {
      all.rows.append(batch);
      return !is_too_large(all.rows);
    });
  } catch (const SqlError&) {
    return std::nullopt;
  }
  return is_too_large(all.rows) ? std::nullopt : std::optional(std::move(all));
}

// Of the kept rows those that the reader wants. He tests them himself, but blocks between may fail for
// others:
//
//   SELECT r FROM (SELECT id, 10 / id AS r FROM kept) q WHERE id > 0
class KeptRows final : public RowStream {
 public:
  KeptRows(std::shared_ptr<const KeptBlock> part, const QueryContext& queries)
      : RowStream(part->result.columns),
        part_(std::move(part)),
        parts_(*queries.parts),
        evaluate_{queries.context, no_names_} {}

  void hand_to(const BatchSink& sink) override {
    const ColumnRows& rows = part_->result.rows;
    parts_.count_read_rows(rows.size());
    if (filter_)
      rows.hand_to([&](Batch& batch) { return filter_->pass(batch, sink); });
    else
      rows.hand_to(sink);
  }

  bool narrow(const WantedOutput& wanted) override {
    std::vector<Expr> conditions = find_safe_parts(wanted.conditions, part_->result.known);
    if (conditions.empty()) return false;
    filter_.emplace(condition_.emplace(conjoin(std::move(conditions))), evaluate_);
    return true;
  }

  std::vector<KnownColumn> known_output() const override { return part_->result.known; }

 private:
  bool reopen_sources() override { return true; }

  const std::shared_ptr<const KeptBlock> part_;
  KeptParts& parts_;
  const ColumnScope no_names_;
  const RowEvaluator evaluate_;
  std::optional<Expr> condition_;
  std::optional<BatchFilter> filter_;  // by that
};

// Hands on the rows of a block, and keeps those of its first run.
class RecordedBlock final : public RowStream {
 public:
  RecordedBlock(const QueryContext& queries, const SelectStmt& block, BlockOpener open)
      : queries_(queries),
        block_(block),
        open_(open),
        visits_(std::in_place, queries.txn),
        read_before_(queries.parts->read_rows()),
        source_(open(queries, block)) {
    columns = source_->columns;
  }

  void hand_to(const BatchSink& sink) override {
    older_parts_ = queries_.parts->count();
    if (all_ != nullptr) return hand_all_to(sink);
    if (!visits_) return source_->hand_to(sink);
    std::optional<Relation> copy(std::in_place, source_->columns, known_output());
    source_->hand_to([&](Batch& batch) {
      if (copy) copy->rows.append(batch);
      const bool wants_more = sink(batch);
      if (copy && (!wants_more || is_too_large(copy->rows))) copy.reset();
      return wants_more;
    });
    const uint64_t steps = visits_->count() + queries_.parts->read_rows() - read_before_;
    if (copy && steps > kFewEntries && is_repeatable(block_, queries_.catalog))
      keep(std::make_shared<KeptBlock>(block_, *std::move(copy)));
    visits_.reset();
  }

  // Of other parameters the next run may want other rows. So the first one makes all, unless keys lead to the
  // few that are wanted now, the reader leaves early, or they were too many once.
  bool narrow(const WantedOutput& wanted) override {
    WantedOutput few = wanted;
    if (!few.most_entries)
      few.most_entries = std::max(kFewEntries, source_->count_entries() / kRowsPerSearch);
    const bool reads_few = source_->narrow(few);
    if (!reads_few && (wanted.most_entries || !source_->narrow(wanted))) return false;
    const bool ends_early = wanted.limit && wanted.order_by.empty() && keeps_rows_apart(block_);
    const bool has_search = std::ranges::any_of(wanted.conditions, vorlane::has_search);
    if (reads_few || ends_early || has_search || queries_.parts->makes_only_wanted() ||
        !is_repeatable(block_, queries_.catalog))
      visits_.reset();
    else
      all_ = open_(queries_, block_);
    wanted_ = wanted;
    return true;
  }

  std::vector<KnownColumn> known_output() const override { return source_->known_output(); }

  uint64_t count_entries() const override { return source_->count_entries(); }

 private:
  // If a row fails, that need not be one that the reader wants. Only the source tells.
  void hand_all_to(const BatchSink& sink) {
    std::optional<Relation> all = read_if_small(*std::exchange(all_, nullptr));
    visits_.reset();
    if (!all) {
      queries_.parts->make_only_wanted();
      return source_->hand_to(sink);
    }
    const auto part = std::make_shared<KeptBlock>(block_, *std::move(all));
    keep(part);
    KeptRows rows(part, queries_);
    rows.narrow(wanted_);
    rows.hand_to(sink);
  }

  void keep(const std::shared_ptr<KeptBlock>& part) {
    KeptSize size;
    size.add(part->result.rows);
    if (queries_.parts->keep(part, size, older_parts_))
      limit_to(Lasts::OneRun);  // the next one finds the rows
    else
      queries_.parts->make_only_wanted();
  }

  bool reopen_sources() override { return source_->reopen(); }

  const QueryContext& queries_;
  const SelectStmt& block_;
  const BlockOpener open_;
  std::optional<VisitScope> visits_;  // until the first run has ended
  const uint64_t read_before_;        // rows of other parts
  size_t older_parts_ = 0;            // that were kept before this run
  const StreamPtr source_;
  // The same block, to make all rows, where the source makes only those that are wanted now. Null after the
  // first run.
  StreamPtr all_;
  WantedOutput wanted_;
};

}  // namespace

void KeptSize::add(const Value& value) {
  ++values;
  bytes += sizeof value + (value.is_null() ? 0 : cell_payload_size(value));
}

void KeptSize::add(const ColumnRows& rows) {
  bytes += rows.bytes();
  for (size_t position = 0; position < rows.width(); ++position) {
    const Column column = rows.column(position);
    if (column.form == Column::Values)
      for (const Value& value : std::span(column.values(), rows.size())) add(value);
    else if (column.form != Column::Nulls)
      values += rows.size();
  }
}

bool KeptParts::keep(std::shared_ptr<KeptPart> part, KeptSize size, size_t older) {
  const auto has_room_behind = [&](size_t count) {
    KeptSize all = size_of_first(count);
    all.add(size);
    return count < kMostParts && all.is_allowed();
  };
  size_t staying = parts_.size();
  if (!has_room_behind(staying)) staying = std::min(staying, older);
  if (!has_room_behind(staying)) return false;
  parts_.resize(staying);
  parts_.push_back({std::move(part), size});
  return true;
}

KeptSize KeptParts::size_of_first(size_t count) const noexcept {
  KeptSize all;
  for (const Entry& entry : std::span(parts_).first(count)) all.add(entry.size);
  return all;
}

bool may_be_kept_part(const QueryContext& queries, const SelectStmt& block) {
  // What a subquery has given would be kept with the block, however large it is.
  const auto is_of_one_run = [](const Expr& expr) {
    return expr.as<ParameterExpr>() || expr.as<InSetExpr>() || expr.as<BoundColumnExpr>();
  };
  return queries.parts != nullptr && queries.ctes.empty() && !block.from.name.empty() &&
         !any_expr(block, is_of_one_run);
}

StreamPtr recall_or_open(const QueryContext& queries, const SelectStmt& block, BlockOpener open) {
  const auto kept =
      queries.parts->find<KeptBlock>([&](const KeptBlock& part) { return part.block == block; });
  if (kept == nullptr) return std::make_unique<RecordedBlock>(queries, block, open);
  return std::make_unique<KeptRows>(kept, queries);
}

}  // namespace vorlane
