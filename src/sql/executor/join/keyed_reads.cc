#include "sql/executor/join/keyed_reads.h"

#include <bit>

#include "sql/executor/scan/choose_read.h"
#include "sql/executor/scan/read_rows.h"

namespace vorlane {
namespace {

// The column of the link equals one of so many parameters behind those that are known.
Expr equals_parameter(const JoinPlan::Link& link, size_t known, size_t keys) {
  const auto parameter = [known](size_t key) {
    return ParameterExpr{static_cast<uint32_t>(known + key + 1)};
  };
  if (keys == 1) return binary(link.side, BinOp::Eq, parameter(0));
  InListExpr list{.operand = boxed(link.side)};
  for (size_t key = 0; key < keys; ++key) list.list.push_back(parameter(key));
  return list;
}

// The context of a run with the keys behind its parameters, the last one as often as the read wants.
class KeyedContext {
 public:
  KeyedContext(const StatementContext& around, std::span<const Value> keys) : context_(around) {
    const size_t size = around.parameters.size() + std::bit_ceil(keys.size());
    parameters_.reserve(size);
    parameters_.assign(around.parameters.begin(), around.parameters.end());
    parameters_.insert(parameters_.end(), keys.begin(), keys.end());
    parameters_.resize(size, keys.back());
    context_.parameters = parameters_;
  }
  KeyedContext(const KeyedContext&) = delete;
  KeyedContext& operator=(const KeyedContext&) = delete;

  const StatementContext& operator*() const noexcept { return context_; }

 private:
  Row parameters_;
  StatementContext context_;
};

}  // namespace

const TableRead& KeyedReads::find(const JoinPlan::Link& link, size_t keys, const std::optional<Expr>& own,
                                  const StatementContext& context) {
  const size_t size = std::bit_ceil(keys);
  const std::lock_guard lock(mutex_);
  Read& read = reads_[{&link, size, own.has_value()}];
  if (read.read == nullptr) {
    Expr by_key = equals_parameter(link, context.parameters.size(), size);
    read.where = own ? binary(*own, BinOp::And, std::move(by_key)) : std::move(by_key);
    read.read = std::make_unique<TableRead>(*plan_->sources[link.to].table,
                                            plan_->wanted_of(link.to, read.where), SuppliedRows::of(context));
  }
  return *read.read;
}

void KeyedReads::hand_to(const QueryContext& queries, const JoinPlan::Link& link, std::span<const Value> keys,
                         const BatchSink& sink) {
  const TableRead& read = find(link, keys.size(), plan_->sources[link.to].where, queries.context);
  const KeyedContext context(queries.context, keys);
  read_rows(queries.txn, read, *context, sink);
}

std::optional<uint64_t> KeyedReads::count(const QueryContext& queries, const JoinPlan::Link& link,
                                          std::span<const Value> keys) {
  const TableRead& read = find(link, keys.size(), std::nullopt, queries.context);
  const KeyedContext context(queries.context, keys);
  const AccessPath path = read.bind(*context).path;
  if (leads_to_all_rows(path)) return std::nullopt;
  return estimate_rows(queries.txn, read.table(), path);
}

}  // namespace vorlane
