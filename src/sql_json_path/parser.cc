#include "sql_json_path/parser.h"

#include <tsl/robin_map.h>

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "base/hash.h"
#include "base/stack.h"
#include "base/utf8.h"
#include "sql_json_path/scanner.h"

namespace vorlane {
namespace {

// How many patterns one path may have: each takes memory of its own.
constexpr size_t kMaxPatterns = 256;
// How much longer than the path its numbers may be together: 1e100000 is kept with all its digits.
constexpr size_t kMaxAddedDigits = 16 << 20;

// Reads by trying one rule after another. A rule that does not fit gives null and leaves the text where it
// was. What is beyond repair throws a JsonPathParseError.
//
// An expression and a predicate may both begin with a parenthesis, so several rules try the same text. The
// outcome of the two that nest is kept for each place: otherwise every level of parentheses would multiply
// the work.
class PathParser {
 public:
  PathParser(std::string_view text, CompiledJsonPath& path, const CancelFlag* cancel)
      : scanner_(text), path_(path), cancel_(cancel) {}

  void parse() {
    scanner_.skip_space();
    path_.strict = scanner_.take_word("strict");
    if (!path_.strict) scanner_.take_word("lax");
    scanner_.skip_space();

    const size_t start = scanner_.offset();
    if (const auto* predicate = parse_or_predicate(); predicate != nullptr && reaches_end()) {
      path_.root = predicate;
    } else {
      scanner_.go_to(start);
      const auto* expr = parse_additive();
      if (expr == nullptr) skip_minus_signs();
      if (expr == nullptr || !reaches_end()) fail();
      path_.root = expr;
    }
    if (misplaced_ != nullptr) throw JsonPathParseError{misplaced_, 0};
  }

 private:
  template <class Node>
  struct Reading {
    const Node* node;
    size_t end;
  };
  template <class Node>
  using Readings = tsl::robin_map<size_t, Reading<Node>, NumberHash>;

  // Which of @ and last have a meaning where the parser is.
  struct Scope {
    bool current = false;
    bool last = false;
  };

  // ---- predicates

  const JsonPathPredicate* parse_or_predicate() {
    return remember(predicates_, [this] {
      return parse_chain(&PathParser::parse_and_predicate, {"||"}, &PathParser::make_or);
    });
  }

  const JsonPathPredicate* parse_and_predicate() {
    return parse_chain(&PathParser::parse_predicate_primary, {"&&"}, &PathParser::make_and);
  }

  const JsonPathPredicate* make_or(char, const JsonPathPredicate* left, const JsonPathPredicate* right) {
    return make_predicate(OrPredicate{left, right}, left, right);
  }
  const JsonPathPredicate* make_and(char, const JsonPathPredicate* left, const JsonPathPredicate* right) {
    return make_predicate(AndPredicate{left, right}, left, right);
  }

  const JsonPathPredicate* parse_predicate_primary() {
    const size_t start = scanner_.offset();
    if (const auto* operand = parse_additive()) {
      scanner_.skip_space();
      if (const auto* test = parse_test_of(operand, start)) return test;
      scanner_.go_to(start);
    }
    if (scanner_.take("!")) {
      scanner_.skip_space();
      const auto* operand = parse_paren_predicate();
      if (operand == nullptr) operand = parse_exists();
      if (operand != nullptr) return make_predicate(NotPredicate{operand}, operand);
      scanner_.go_to(start);
      return nullptr;
    }
    if (const auto* inner = parse_paren_predicate())
      return take_words("is", "unknown") ? make_predicate(IsUnknownPredicate{inner}, inner) : inner;
    return parse_exists();
  }

  // What stands behind the operand that makes it a predicate.
  const JsonPathPredicate* parse_test_of(const JsonPathExpr* operand, size_t start) {
    if (const auto op = take_comparison()) {
      scanner_.skip_space();
      const auto* right = parse_additive();
      return right == nullptr ? nullptr
                              : make_predicate(ComparePredicate{*op, operand, right}, operand, right);
    }
    if (take_words("starts", "with")) {
      scanner_.skip_space();
      const auto* prefix = parse_string();
      if (prefix == nullptr) prefix = parse_variable();
      return prefix == nullptr ? nullptr : make_predicate(StartsWithPredicate{operand, prefix}, operand);
    }
    if (scanner_.take_word("like_regex")) return parse_like_regex(operand, start);
    return nullptr;
  }

  std::optional<PathComparison> take_comparison() {
    using enum PathComparison;
    constexpr std::pair<std::string_view, PathComparison> kOperators[] = {
        {"==", Equal}, {"!=", NotEqual},       {"<>", NotEqual}, {"<=", LessOrEqual},
        {"<", Less},   {">=", GreaterOrEqual}, {">", Greater}};
    for (const auto& [token, op] : kOperators)
      if (scanner_.take(token)) return op;
    return std::nullopt;
  }

  const JsonPathPredicate* parse_like_regex(const JsonPathExpr* operand, size_t start) {
    scanner_.skip_space();
    const auto pattern = scanner_.take_string();
    if (!pattern) return nullptr;
    const size_t end = scanner_.offset();
    scanner_.skip_space();
    std::optional<Text> flags;
    if (scanner_.take_word("flag")) {
      scanner_.skip_space();
      flags = scanner_.take_string();
    }
    if (!flags) scanner_.go_to(end);

    auto compiled = build_like_regex_pattern(*pattern, flags.value_or(""));
    if (!compiled && !compiled.failure().message.empty())
      throw JsonPathParseError{compiled.failure().message, start};
    if (!compiled || ++patterns_ > kMaxPatterns) fail_at(start);
    return make_predicate(LikeRegexPredicate{operand, *std::move(compiled)}, operand);
  }

  const JsonPathPredicate* parse_paren_predicate() {
    return parse_in_parentheses([this] { return parse_or_predicate(); });
  }

  const JsonPathPredicate* parse_exists() {
    const size_t start = scanner_.offset();
    if (!scanner_.take_word("exists")) return nullptr;
    scanner_.skip_space();
    if (const auto* operand = parse_in_parentheses([this] { return parse_additive(); }))
      return make_predicate(ExistsPredicate{operand}, operand);
    scanner_.go_to(start);
    return nullptr;
  }

  // ---- expressions

  const JsonPathExpr* parse_additive() {
    return remember(exprs_, [this] {
      return parse_chain(&PathParser::parse_multiplicative, {"+", "-"}, &PathParser::make_binary);
    });
  }

  const JsonPathExpr* parse_multiplicative() {
    return parse_chain(&PathParser::parse_unary, {"*", "/", "%"}, &PathParser::make_binary);
  }

  const JsonPathExpr* make_binary(char op, const JsonPathExpr* left, const JsonPathExpr* right) {
    return make_expr(PathBinary{static_cast<PathOperator>(op), left, right}, left, right);
  }

  const JsonPathExpr* parse_unary() {
    const size_t start = scanner_.offset();
    std::vector<PathOperator> signs;
    for (;; scanner_.skip_space()) {
      if (scanner_.take("-"))
        signs.push_back(PathOperator::Subtract);
      else if (scanner_.take("+"))
        signs.push_back(PathOperator::Add);
      else
        break;
    }
    const JsonPathExpr* operand = parse_accessors(parse_primary());
    if (operand == nullptr) {
      scanner_.go_to(start);
      return nullptr;
    }
    for (; !signs.empty(); signs.pop_back())
      if (signs.back() == PathOperator::Subtract || !is_number(*operand))
        operand = make_expr(PathUnary{signs.back(), operand}, operand);
    return operand;
  }

  static bool is_number(const JsonPathExpr& expr) {
    const auto* literal = std::get_if<JsonValue>(&expr.node);
    return literal != nullptr && literal->kind() == JsonValue::Number;
  }

  const JsonPathExpr* parse_primary() {
    if (scanner_.take("null")) return make_expr(JsonValue());
    if (scanner_.take("true")) return make_expr(JsonValue(true));
    if (scanner_.take("false")) return make_expr(JsonValue(false));
    if (const auto* number = parse_number()) return number;
    if (const auto* string = parse_string()) return string;
    if (const auto* variable = parse_variable()) return variable;
    if (scanner_.take("$")) return make_expr(PathRoot());
    if (scanner_.take("@"))
      return make_placed(PathCurrent(), scope_.current, "@ is not allowed in root expressions");
    if (scanner_.take_word("last"))
      return make_placed(PathLast(), scope_.last, "LAST is allowed only in array subscripts");
    return parse_in_parentheses([this]() -> const JsonPathExpr* {
      if (const auto* predicate = parse_or_predicate()) return make_expr(PathCondition{predicate}, predicate);
      return parse_additive();
    });
  }

  const JsonPathExpr* parse_number() {
    const size_t start = scanner_.offset();
    auto number = scanner_.take_number();
    if (!number) return nullptr;
    digits_ += number->size();
    if (digits_ > scanner_.text().size() + kMaxAddedDigits) fail_at(start);
    return make_expr(JsonValue::number(*std::move(number)));
  }

  const JsonPathExpr* parse_string() {
    auto string = scanner_.take_string();
    return string ? make_expr(JsonValue(*std::move(string))) : nullptr;
  }

  const JsonPathExpr* parse_variable() {
    const size_t start = scanner_.offset();
    if (scanner_.take("$"))
      if (auto name = scanner_.take_identifier()) return make_expr(PathVariable{*std::move(name)});
    scanner_.go_to(start);
    return nullptr;
  }

  // A node that has no meaning everywhere. The whole text is read before the first such fault is told.
  template <class Node>
  const JsonPathExpr* make_placed(Node node, bool allowed, const char* fault) {
    if (!allowed && misplaced_ == nullptr) misplaced_ = fault;
    return make_expr(node);
  }

  // ---- accessors

  const JsonPathExpr* parse_accessors(const JsonPathExpr* base) {
    while (base != nullptr) {
      const size_t end = scanner_.offset();
      scanner_.skip_space();
      auto accessor = parse_accessor();
      if (!accessor) {
        scanner_.go_to(end);
        break;
      }
      const uint32_t height = std::max(base->height, height_of(*accessor));
      base = add(path_.exprs, PathAccess{base, *std::move(accessor)}, height);
    }
    return base;
  }

  std::optional<PathAccessor> parse_accessor() {
    if (scanner_.take(".**")) return DescendantAccessor{parse_levels()};
    if (scanner_.take(".*")) return AnyMember();
    const size_t start = scanner_.offset();
    std::optional<PathAccessor> accessor;
    if (scanner_.take("."))
      accessor = parse_named_accessor();
    else if (scanner_.take("["))
      accessor = parse_element_accessor();
    else if (scanner_.take("?"))
      accessor = parse_filter();
    if (!accessor) scanner_.go_to(start);
    return accessor;
  }

  // The braces that may follow .** at once.
  LevelRange parse_levels() {
    constexpr LevelRange kAll = {{0, false}, {0, true}};
    const size_t start = scanner_.offset();
    if (!scanner_.take("{")) return kAll;
    scanner_.skip_space();
    const auto from = parse_level_bound();
    auto to = from;
    scanner_.skip_space();
    if (scanner_.take_word("to")) {
      scanner_.skip_space();
      to = parse_level_bound();
      scanner_.skip_space();
    }
    if (from && to && scanner_.take("}")) return {*from, *to};
    scanner_.go_to(start);
    return kAll;
  }

  std::optional<LevelBound> parse_level_bound() {
    if (scanner_.take_word("last")) return LevelBound{0, true};
    if (const auto depth = scanner_.take_depth()) return LevelBound{*depth, false};
    return std::nullopt;
  }

  // A method, or else a member, which may have the name of a method.
  std::optional<PathAccessor> parse_named_accessor() {
    scanner_.skip_space();
    const size_t start = scanner_.offset();
    if (auto method = parse_method()) return *std::move(method);
    scanner_.go_to(start);
    auto key = scanner_.take_string();
    if (!key) key = scanner_.take_identifier();
    if (!key) return std::nullopt;
    return MemberAccessor{*std::move(key)};
  }

  std::optional<ItemMethod> parse_method() {
    auto method = take_method_name();
    if (!method) return std::nullopt;
    scanner_.skip_space();
    if (!scanner_.take("(")) return std::nullopt;
    scanner_.skip_space();
    if (!parse_arguments(*method)) return std::nullopt;
    scanner_.skip_space();
    if (!scanner_.take(")")) return std::nullopt;
    return method;
  }

  std::optional<ItemMethod> take_method_name() {
    for (size_t kind = 0; kind < kItemMethodCount; ++kind) {
      const ItemMethod method{static_cast<ItemMethod::Kind>(kind)};
      if (scanner_.take_word(method.name())) return method;
    }
    return std::nullopt;
  }

  // Those that are written. False when one of them makes no sense.
  bool parse_arguments(ItemMethod& method) {
    switch (method.kind) {
      case ItemMethod::Datetime:
        method.format = scanner_.take_string();
        return true;
      case ItemMethod::Time:
      case ItemMethod::TimeTz:
      case ItemMethod::Timestamp:
      case ItemMethod::TimestampTz:
        method.precision = scanner_.take_integer();
        return true;
      case ItemMethod::Decimal:
        method.precision = scanner_.take_signed_integer();
        scanner_.skip_space();
        if (!method.precision || !scanner_.take(",")) return true;
        scanner_.skip_space();
        method.scale = scanner_.take_signed_integer();
        return method.scale.has_value();
      default:
        return true;
    }
  }

  std::optional<PathAccessor> parse_element_accessor() {
    const size_t start = scanner_.offset();
    scanner_.skip_space();
    if (scanner_.take("*")) {
      scanner_.skip_space();
      if (scanner_.take("]")) return AnyElement();
    }
    scanner_.go_to(start);

    const Scope outside = std::exchange(scope_, {true, true});
    ElementAccessor accessor;
    bool complete;
    do complete = parse_subscript(accessor.subscripts);
    while (complete && scanner_.take(","));
    scope_ = outside;
    if (!complete || !scanner_.take("]")) return std::nullopt;
    return accessor;
  }

  bool parse_subscript(std::vector<ArraySubscript>& subscripts) {
    scanner_.skip_space();
    const auto* from = parse_additive();
    if (from == nullptr) return false;
    scanner_.skip_space();
    const JsonPathExpr* to = nullptr;
    if (scanner_.take_word("to")) {
      scanner_.skip_space();
      to = parse_additive();
      if (to == nullptr) return false;
      scanner_.skip_space();
    }
    subscripts.push_back({from, to});
    return true;
  }

  std::optional<PathAccessor> parse_filter() {
    scanner_.skip_space();
    const Scope outside = std::exchange(scope_, {true, scope_.last});
    const auto* predicate = parse_paren_predicate();
    scope_ = outside;
    if (predicate == nullptr) return std::nullopt;
    return FilterAccessor{predicate};
  }

  // ---- what the rules are made of

  // A rule's outcome, from the first time that it was tried at this place.
  template <class Node, class Rule>
  const Node* remember(Readings<Node>& readings, Rule rule) {
    poll_cancel(cancel_);
    const size_t start = scanner_.offset();
    if (const auto known = readings.find(start); known != readings.end()) {
      scanner_.go_to(known->second.end);
      return known->second.node;
    }
    if (nesting_ == kMaxNesting || stack_is_low()) fail();
    ++nesting_;
    const Node* node = rule();
    --nesting_;
    readings.emplace(start, Reading<Node>{node, scanner_.offset()});
    return node;
  }

  // Operands with operators between them, which bind to the left.
  template <class Node>
  const Node* parse_chain(const Node* (PathParser::*parse_operand)(),
                          std::initializer_list<std::string_view> operators,
                          const Node* (PathParser::*combine)(char, const Node*, const Node*)) {
    const Node* left = (this->*parse_operand)();
    while (left != nullptr) {
      const size_t end = scanner_.offset();
      scanner_.skip_space();
      const auto* op = std::find_if(operators.begin(), operators.end(),
                                    [this](std::string_view token) { return scanner_.take(token); });
      if (op != operators.end()) scanner_.skip_space();
      const Node* right = op != operators.end() ? (this->*parse_operand)() : nullptr;
      if (right == nullptr) {
        scanner_.go_to(end);
        break;
      }
      left = (this->*combine)(op->front(), left, right);
    }
    return left;
  }

  template <class Rule>
  auto parse_in_parentheses(Rule content) -> decltype(content()) {
    const size_t start = scanner_.offset();
    if (scanner_.take("(")) {
      scanner_.skip_space();
      if (auto* node = content()) {
        scanner_.skip_space();
        if (scanner_.take(")")) return node;
      }
    }
    scanner_.go_to(start);
    return nullptr;
  }

  bool take_words(std::string_view first, std::string_view second) {
    const size_t start = scanner_.offset();
    scanner_.skip_space();
    if (scanner_.take_word(first)) {
      scanner_.skip_space();
      if (scanner_.take_word(second)) return true;
    }
    scanner_.go_to(start);
    return false;
  }

  bool reaches_end() {
    scanner_.skip_space();
    return scanner_.at_end();
  }

  void skip_minus_signs() {
    while (scanner_.take("-")) scanner_.skip_space();
  }

  [[noreturn]] void fail() { fail_at(scanner_.offset()); }
  [[noreturn]] void fail_at(size_t offset) { throw path_syntax_error(scanner_.text(), offset); }

  // ---- nodes

  // A new node over those below it.
  template <class Node, class... Below>
  const JsonPathExpr* make_expr(Node node, const Below*... below) {
    return add(path_.exprs, std::move(node), std::max({0U, below->height...}));
  }
  template <class Node, class... Below>
  const JsonPathPredicate* make_predicate(Node node, const Below*... below) {
    return add(path_.predicates, std::move(node), std::max({0U, below->height...}));
  }

  template <class Node, class Content>
  const Node* add(std::deque<Node>& nodes, Content content, uint32_t height_below) {
    poll_cancel(cancel_);
    if (height_below == kMaxPathDepth) fail();
    return &nodes.emplace_back(Node{std::move(content), height_below + 1});
  }

  static uint32_t height_of(const PathAccessor& accessor) {
    if (const auto* filter = std::get_if<FilterAccessor>(&accessor)) return filter->predicate->height;
    uint32_t height = 0;
    if (const auto* elements = std::get_if<ElementAccessor>(&accessor))
      for (const ArraySubscript& subscript : elements->subscripts)
        height =
            std::max({height, subscript.from->height, subscript.to != nullptr ? subscript.to->height : 0});
    return height;
  }

  static constexpr uint32_t kMaxNesting = 2 * kMaxPathDepth;  // a parenthesis is two readings

  PathScanner scanner_;
  CompiledJsonPath& path_;
  const CancelFlag* cancel_;
  Readings<JsonPathExpr> exprs_;
  Readings<JsonPathPredicate> predicates_;
  Scope scope_;
  const char* misplaced_ = nullptr;  // the first fault of that kind
  uint32_t nesting_ = 0;
  size_t patterns_ = 0;
  size_t digits_ = 0;
};

}  // namespace

Result<CompiledJsonPath, JsonPathParseError> parse_json_path(std::string_view text,
                                                             const CancelFlag* cancel) {
  if (trim_white_space(text).empty()) return JsonPathParseError{"empty jsonpath", 0};
  CompiledJsonPath path;
  try {
    PathParser(text, path, cancel).parse();
  } catch (JsonPathParseError& error) {
    return std::move(error);
  }
  return path;
}

}  // namespace vorlane
