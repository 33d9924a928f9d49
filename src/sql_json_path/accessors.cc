#include <algorithm>
#include <span>

#include "sql_json_path/context.h"
#include "sql_json_path/numeric.h"

namespace vorlane {
namespace {

using Fault = JsonPathEvalError;

// The integer that a subscript gives for an array of `size` elements; a fraction is cut off. None when it has
// left an error.
std::optional<int64_t> eval_subscript_index(const PathEvalContext& context, const JsonPathExpr& expr,
                                            int64_t size) {
  PathSequence result(context.shared.memory);
  PathEvalContext inside = context;
  inside.last = size - 1;
  if (!eval_path_expr(inside, expr, result)) return std::nullopt;
  if (result.size() != 1 || !result[0].is(JsonValue::Number)) {
    context.fail(Fault::SubscriptNotSingleNumber);
    return std::nullopt;
  }
  if (const auto index = result[0].json()->integer<int32_t>()) return *index;  // written as one
  const auto number = parse_exact_numeric(result[0].json()->number());
  const auto index = number ? parse_integer_literal(render_exact_numeric(*number, 0)) : std::nullopt;
  if (index && fits_32_bits(index->value)) return index->value;
  context.fail(Fault::SubscriptOutOfIntegerRange);
  return std::nullopt;
}

// Applies an accessor to one item: one function for each kind.
struct AccessorEvaluator {
  const PathEvalContext& context;
  const PathItem& item;
  PathSequence& out;

  bool operator()(const MemberAccessor& member) const {
    const size_t before = out.size();
    if (item.json() == nullptr) return refuse(Fault::MemberAccessorNotObject, before);
    for (const JsonValue& candidate : unwrapped()) {
      if (candidate.kind() != JsonValue::Object) return refuse(Fault::MemberAccessorNotObject, before);
      const JsonValue* value = candidate.object().find(member.key);
      if (value == nullptr) return refuse(Fault::NoSuchKey, before, member.key);
      out.push_back(item.part(*value));
    }
    return true;
  }

  bool operator()(const AnyMember&) const {
    const size_t before = out.size();
    if (item.json() == nullptr) return refuse(Fault::WildcardMemberAccessorNotObject, before);
    for (const JsonValue& candidate : unwrapped()) {
      if (candidate.kind() != JsonValue::Object)
        return refuse(Fault::WildcardMemberAccessorNotObject, before);
      push_members(candidate, item, out);
    }
    return true;
  }

  bool operator()(const AnyElement&) const {
    if (!item.is(JsonValue::Array)) {
      if (!context.is_lax()) return context.fail(Fault::WildcardArrayAccessorNotArray);
      out.push_back(item);
      return true;
    }
    for (const JsonValue& element : item.json()->array()) {
      out.push_back(item.part(element));
      if (context.may_stop_early()) break;
    }
    return true;
  }

  bool operator()(const ElementAccessor& accessor) const {
    if (!context.is_lax() && !item.is(JsonValue::Array)) return context.fail(Fault::ArrayAccessorNotArray);
    return std::all_of(accessor.subscripts.begin(), accessor.subscripts.end(),
                       [this](const ArraySubscript& subscript) { return push_elements(subscript); });
  }

  // Level 0 is the item, and each further one what the objects of the last one hold.
  bool operator()(const DescendantAccessor& accessor) const {
    const auto [from, to] = accessor.levels;
    PathSequence found(context.shared.memory);
    if (item.json() == nullptr) found.push_back(item);
    for (const JsonValue& value : unwrapped()) found.push_back(item.part(value));

    std::vector<size_t> levels = {0, found.size()};  // where each begins, and where the last one ends
    while (to.last || levels.size() - 2 < to.depth) {
      for (size_t i = levels.end()[-2]; i < levels.back(); ++i)
        if (found[i].is(JsonValue::Object)) push_members(*found[i].json(), PathItem(found[i]), found);
      if (found.size() == levels.back()) break;
      levels.push_back(found.size());
    }
    const size_t deepest = levels.size() - 2;
    const size_t first = from.last ? deepest : from.depth;
    const size_t last = to.last ? deepest : std::min<size_t>(to.depth, deepest);
    if (first > last) return true;
    for (size_t i = levels[first]; i < levels[last + 1]; ++i) out.push_back(found[i]);
    return true;
  }

  bool operator()(const FilterAccessor& filter) const {
    if (item.json() == nullptr) return push_if(*filter.predicate, item);
    const size_t before = out.size();
    for (const JsonValue& candidate : unwrapped()) {
      if (!push_if(*filter.predicate, item.part(candidate))) return false;
      if (context.may_stop_early() && out.size() > before) break;
    }
    return true;
  }

  bool operator()(const ItemMethod& method) const { return eval_item_method(context, item, method, out); }

 private:
  // The item's JSON, or in lax mode the elements of an array.
  std::span<const JsonValue> unwrapped() const {
    if (item.json() == nullptr) return {};
    if (context.is_lax() && item.is(JsonValue::Array)) return item.json()->array();
    return {item.json(), 1};
  }

  // What does not fit is an error in strict mode. In lax mode the item then gives nothing at all, whatever
  // its other elements have given.
  bool refuse(Fault::Kind kind, size_t before, Text field = {}) const {
    if (!context.is_lax()) return context.fail(kind, std::move(field));
    out.shrink(before);
    return true;
  }

  static void push_members(const JsonValue& object, const PathItem& owner, PathSequence& to) {
    for (const JsonMember& member : object.object()) to.push_back(owner.part(member.value));
  }

  // In lax mode a value that is no array counts as the only element of one.
  bool push_elements(const ArraySubscript& subscript) const {
    const bool is_array = item.is(JsonValue::Array);
    const auto size = static_cast<int64_t>(is_array ? item.json()->array().size() : 1);
    const auto from = eval_subscript_index(context, *subscript.from, size);
    if (!from) return false;
    const auto to = subscript.to == nullptr ? from : eval_subscript_index(context, *subscript.to, size);
    if (!to) return false;
    if (!context.is_lax() && (*from < 0 || *from > *to || *to >= size))
      return context.fail(Fault::SubscriptOutOfBounds);
    for (int64_t i = std::max<int64_t>(*from, 0); i <= std::min(*to, size - 1); ++i)
      out.push_back(is_array ? item.part(item.json()->array()[i]) : item);
    return true;
  }

  bool push_if(const JsonPathPredicate& predicate, const PathItem& candidate) const {
    context.tick();
    PathEvalContext inside = context;
    inside.current = &candidate;
    const auto truth = eval_path_predicate(inside, predicate);
    if (truth == Truth::True) out.push_back(candidate);
    return truth.has_value();
  }
};

}  // namespace

bool apply_accessor(const PathEvalContext& context, const PathItem& item, const PathAccessor& accessor,
                    PathSequence& out) {
  return std::visit(AccessorEvaluator{context, item, out}, accessor);
}

}  // namespace vorlane
