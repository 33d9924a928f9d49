#pragma once

#include <cstdint>
#include <optional>

#include "json/value.h"
#include "sql_json_path/datetime/convert.h"
#include "sql_json_path/error.h"
#include "sql_json_path/item.h"
#include "sql_json_path/tree.h"

namespace vorlane {

// Whether a predicate holds. In this order AND is the smaller and OR the greater of two.
enum class Truth : uint8_t { False, Unknown, True };

// What all steps of one evaluation share.
struct PathEvaluation {
  const JsonValue& root;  // $
  const JsonValue* vars;  // null when there are none
  const PathSession& session;
  bool strict;
  PathMemory memory;
  ObjectIds ids = {};
  int64_t last_id = 0;
  std::optional<JsonPathEvalError> error = {};  // why the last step failed
};

// Where an evaluation is. Each step passes it on by value, with what it changes.
struct PathEvalContext {
  PathEvaluation& shared;
  const PathItem* current;  // @
  int64_t last = 0;         // the last index of the array whose subscripts are evaluated
  bool first_only = false;  // nobody looks at the second item

  bool is_lax() const noexcept { return !shared.strict; }
  bool may_stop_early() const noexcept { return first_only && is_lax(); }

  // Every long loop calls one of these: the second one where each step may take long.
  void tick() const { shared.memory.ticker().tick(); }
  void poll() const { shared.memory.ticker().poll(); }

  bool fail(const JsonPathEvalError& error) const {
    shared.error = error;
    return false;
  }
  bool fail(JsonPathEvalError::Kind kind, Text first = {}, Text second = {}, Text third = {}) const {
    shared.error.emplace(kind, std::move(first), std::move(second), std::move(third));
    return false;
  }
};

// These append to `out`, and return false when they have left an error.
bool eval_path_expr(const PathEvalContext& context, const JsonPathExpr& expr, PathSequence& out);
bool apply_accessor(const PathEvalContext& context, const PathItem& item, const PathAccessor& accessor,
                    PathSequence& out);
bool eval_item_method(const PathEvalContext& context, const PathItem& item, const ItemMethod& method,
                      PathSequence& out);

// None when it has left an error.
std::optional<Truth> eval_path_predicate(const PathEvalContext& context, const JsonPathPredicate& predicate);

// The value of a variable; null when it has left an error.
const JsonValue* find_path_variable(const PathEvalContext& context, const PathVariable& variable);

}  // namespace vorlane
