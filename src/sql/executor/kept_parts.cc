#include "sql/executor/kept_parts.h"

#include <optional>
#include <utility>

#include "sql/encoding/row_codec.h"
#include "sql/executor/repeatable.h"
#include "sql/planner/wanted_rows.h"
#include "sql/tree/walk.h"
#include "txn/visit_scope.h"

namespace vorlane {
namespace {

// Each costs every later run a comparison.
constexpr size_t kMostParts = 16;

struct KeptBlock final : KeptPart {
  KeptBlock(SelectStmt block, Relation result) : block(std::move(block)), result(std::move(result)) {}

  const SelectStmt block;
  const Relation result;
};

// Hands on the rows of a block, and copies those of its first run.
class RecordedBlock final : public RowStream {
 public:
  RecordedBlock(const QueryContext& queries, const SelectStmt& block,
                StreamPtr (*open)(const QueryContext&, const SelectStmt&))
      : queries_(queries), block_(block), visits_(std::in_place, queries.txn), source_(open(queries, block)) {
    columns = source_->columns;
  }

  void hand_to(const BatchSink& sink) override {
    if (!visits_) return source_->hand_to(sink);
    std::optional<Relation> copy(source_->columns);
    source_->hand_to([&](Batch& batch) {
      if (copy) copy->rows.append(batch);
      const bool wants_more = sink(batch);
      if (copy && (!wants_more || is_too_large(copy->rows))) copy.reset();
      return wants_more;
    });
    if (copy && visits_->count() > kFewEntries && is_repeatable(block_, queries_.catalog))
      keep(*std::move(copy));
    visits_.reset();
  }

  // Of other parameters the next run may want other rows.
  bool narrow(const WantedOutput& wanted) override {
    WantedOutput few = wanted;
    few.by_keys_only = true;
    if (!source_->narrow(few)) return false;
    visits_.reset();
    return true;
  }

  uint64_t count_entries() const override { return source_->count_entries(); }

 private:
  static bool is_too_large(const ColumnRows& rows) {
    return !KeptSize{rows.size() * rows.width(), rows.bytes()}.is_allowed();
  }

  void keep(Relation result) {
    KeptSize size;
    size.add(result.rows);
    queries_.parts->keep(std::make_shared<KeptBlock>(block_, std::move(result)), size);
    limit_to(Lasts::OneRun);  // the next one finds the rows
  }

  bool reopen_sources() override { return source_->reopen(); }

  const QueryContext& queries_;
  const SelectStmt& block_;
  std::optional<VisitScope> visits_;  // until the first run has ended
  const StreamPtr source_;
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

void KeptParts::keep(std::shared_ptr<KeptPart> part, KeptSize size) {
  const KeptSize all{size_.values + size.values, size_.bytes + size.bytes};
  if (parts_.size() == kMostParts || !all.is_allowed()) return;
  parts_.push_back(std::move(part));
  size_ = all;
}

bool may_be_kept_part(const QueryContext& queries, const SelectStmt& block) {
  // What a subquery has given would be kept with the block, however large it is.
  const auto is_of_one_run = [](const Expr& expr) {
    return expr.as<ParameterExpr>() || expr.as<InSetExpr>() || expr.as<BoundColumnExpr>();
  };
  return queries.parts != nullptr && queries.ctes.empty() && !block.from.name.empty() &&
         !any_expr(block, is_of_one_run);
}

StreamPtr recall_or_open(const QueryContext& queries, const SelectStmt& block,
                         StreamPtr (*open)(const QueryContext&, const SelectStmt&)) {
  const auto kept =
      queries.parts->find<KeptBlock>([&](const KeptBlock& part) { return part.block == block; });
  if (kept == nullptr) return std::make_unique<RecordedBlock>(queries, block, open);
  return open_shared_rows({kept, &kept->result});
}

}  // namespace vorlane
