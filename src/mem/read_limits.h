#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string_view>

#include "core/work_scope.h"
#include "json/value.h"
#include "txn/read_budget.h"

namespace vorlane {

// The two budgets of a request.
enum class ReadLimit : uint8_t {
  Materialize,  // what is decoded or decrypted on the way, by SQL too
  Output,       // what the caller gets
};

// Bounds what the memory engine reads on this thread, for a request whose answer must fit into `frame_limit`
// bytes. Of nested scopes the innermost counts. It can only live in a block of code.
class ReadLimitScope {
 public:
  explicit ReadLimitScope(uint64_t frame_limit);
  ~ReadLimitScope();
  ReadLimitScope(const ReadLimitScope&) = delete;
  ReadLimitScope& operator=(const ReadLimitScope&) = delete;
  static void* operator new(size_t) = delete;

  // The budget in force; null outside a scope.
  static ReadBudget* current(ReadLimit limit) noexcept;

 private:
  const std::shared_ptr<ReadBudget> materialize_;
  const std::shared_ptr<ReadBudget> output_;
  const WorkScope sql_reads_;
  const ReadLimitScope* const outer_;
};

// Charge one item for good, or throw `ReadBudgetExceeded` and charge nothing. Outside a scope they do
// nothing.
void charge_read_budget(ReadLimit limit, uint64_t bytes);
void charge_read_budget(ReadLimit limit, uint64_t text_bytes, const JsonValue& payload);

// For what is about to be stored: texts, and a document that belongs to them. Within a scope it throws
// `ReadLimitExceeded` where that takes so much of a reply that whoever meets it could not be answered.
void check_readable(std::initializer_list<std::string_view> texts, const JsonValue& document);

// What a JSON value is charged. The measuring stops as soon as the result is above `cap`.
uint64_t json_value_size_capped(const JsonValue& value, uint64_t cap);

}  // namespace vorlane
