#pragma once

#include "sql_json_path/context.h"

namespace vorlane {

// One item method on its way over one item.
struct MethodCall {
  const PathEvalContext& context;
  const PathItem& item;
  const ItemMethod& method;
  PathSequence& out;

  bool give_item() const {
    out.push_back(item);
    return true;
  }
  bool give(JsonValue scalar) const {
    out.push_back(PathItem::make(std::move(scalar)));
    return true;
  }

  bool fail(JsonPathEvalError::Kind kind, Text first = {}, Text second = {}) const {
    return context.fail(kind, std::move(first), std::move(second));
  }
  bool fail_argument(Text argument, const char* type) const {
    return context.fail(JsonPathEvalError::InvalidMethodArgument, std::move(argument), method.name(), type);
  }
};

// .double(), .ceiling(), .floor(), .abs(), .bigint(), .integer(), .number() and .decimal().
bool apply_number_method(const MethodCall& call);

}  // namespace vorlane
