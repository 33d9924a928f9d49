#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "sql/datetime/zone.h"
#include "sql/value/value.h"

namespace vorlane {

class CancelFlag;
class DatabaseCore;
struct TriggerRows;  // sql/eval/column_scope.h

// What an expression sees beside its row: the same for the whole statement, its subqueries, its workers and
// the trigger bodies it fires. Whoever runs the statement owns it; everybody else passes it on by reference.
struct StatementContext {
  int64_t clock = 0;                  // NOW(): when the transaction began; microseconds since 1970 in UTC
  int64_t start = 0;                  // STATEMENT_TIMESTAMP(): when this statement began
  TimeZone zone;                      // the session's
  int32_t date = 0;                   // the clock's date in that zone, as days since 1970
  bool reads_now = true;              // the text 'now' means the clock; else it is an invalid literal
  std::span<const Value> parameters;  // $1 is the first
  const TriggerRows* trigger_rows = nullptr;  // OLD and NEW while a row trigger's body runs
  const CancelFlag* cancel = nullptr;         // may be null
  DatabaseCore* database = nullptr;           // for what it keeps to be fast; null outside a session
  // Whether a condition that is tried early has let a row pass for which it fails (AllOfExpr). Null: nobody
  // asks.
  std::atomic<bool>* has_passed_failure = nullptr;

  bool may_have_passed_failure() const noexcept {
    return has_passed_failure == nullptr || has_passed_failure->load(std::memory_order_relaxed);
  }
  void note_passed_failure() const noexcept {
    if (has_passed_failure != nullptr) has_passed_failure->store(true, std::memory_order_relaxed);
  }
};

}  // namespace vorlane
