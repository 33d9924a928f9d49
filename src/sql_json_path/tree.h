#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <variant>
#include <vector>

#include "base/text.h"
#include "json/value.h"
#include "sql_json_path/like_regex.h"

namespace vorlane {

// The tree of a path. An expression gives a sequence of items, a predicate tells whether something is true.

struct JsonPathExpr;
struct JsonPathPredicate;

// How deep the nodes of a path may lie in one another.
inline constexpr uint32_t kMaxPathDepth = 1000;

// How deep .** descends.
struct LevelBound {
  uint32_t depth;
  bool last;  // the deepest level that there is, instead of `depth`

  bool operator==(const LevelBound&) const = default;
};
struct LevelRange {
  LevelBound from;
  LevelBound to;

  bool is_single() const noexcept { return from == to; }
};

// [index] or [from to to].
struct ArraySubscript {
  const JsonPathExpr* from;
  const JsonPathExpr* to;  // null for a single index
};

struct ItemMethod {
  // In the order in which their names are looked for: one name may begin with another.
  enum Kind : uint8_t {
    Type,
    Size,
    Double,
    Ceiling,
    Floor,
    Abs,
    KeyValue,
    Datetime,
    TimestampTz,
    Timestamp,
    TimeTz,
    Time,
    Date,
    Decimal,
    BigInt,
    Boolean,
    Integer,
    Number,
    String,
  };

  Kind kind;
  std::optional<Text> format;        // of Datetime
  std::optional<int64_t> precision;  // of Decimal and the kinds with a time
  std::optional<int64_t> scale;      // of Decimal, where there is a precision

  std::string_view name() const noexcept;
};
inline constexpr size_t kItemMethodCount = ItemMethod::String + 1;

// What stands behind an expression and takes each of its items further.
struct AnyMember {};   // .*
struct AnyElement {};  // [*]
struct MemberAccessor {
  Text key;
};
struct ElementAccessor {
  std::vector<ArraySubscript> subscripts;  // at least one
};
struct DescendantAccessor {
  LevelRange levels;
};
struct FilterAccessor {
  const JsonPathPredicate* predicate;
};
using PathAccessor = std::variant<AnyMember, AnyElement, MemberAccessor, ElementAccessor, DescendantAccessor,
                                  FilterAccessor, ItemMethod>;

// The value is the sign.
enum class PathOperator : char { Add = '+', Subtract = '-', Multiply = '*', Divide = '/', Modulo = '%' };

struct PathRoot {};     // $
struct PathCurrent {};  // @
struct PathLast {};     // last
struct PathVariable {
  Text name;
};
struct PathCondition {  // a predicate as a value
  const JsonPathPredicate* predicate;
};
struct PathAccess {
  const JsonPathExpr* base;
  PathAccessor accessor;
};
struct PathUnary {
  PathOperator sign;
  const JsonPathExpr* operand;
};
struct PathBinary {
  PathOperator op;
  const JsonPathExpr* left;
  const JsonPathExpr* right;
};

struct JsonPathExpr {
  // A JsonValue is a literal: null, a boolean, a number in its plain decimal form, or a string.
  std::variant<PathRoot, PathCurrent, PathLast, JsonValue, PathVariable, PathCondition, PathAccess, PathUnary,
               PathBinary>
      node;
  uint32_t height;  // 1 for a node without others below it
};

enum class PathComparison : uint8_t { Equal, NotEqual, Less, LessOrEqual, Greater, GreaterOrEqual };

struct ComparePredicate {
  PathComparison op;
  const JsonPathExpr* left;
  const JsonPathExpr* right;
};
struct ExistsPredicate {
  const JsonPathExpr* operand;
};
struct AndPredicate {
  const JsonPathPredicate* left;
  const JsonPathPredicate* right;
};
struct OrPredicate {
  const JsonPathPredicate* left;
  const JsonPathPredicate* right;
};
struct NotPredicate {
  const JsonPathPredicate* operand;
};
struct IsUnknownPredicate {
  const JsonPathPredicate* operand;
};
struct StartsWithPredicate {
  const JsonPathExpr* operand;
  const JsonPathExpr* prefix;  // a string or a variable
};
struct LikeRegexPredicate {
  const JsonPathExpr* operand;
  LikeRegexPattern pattern;
};

struct JsonPathPredicate {
  std::variant<ComparePredicate, ExistsPredicate, AndPredicate, OrPredicate, NotPredicate, IsUnknownPredicate,
               StartsWithPredicate, LikeRegexPredicate>
      node;
  uint32_t height;
};

// A parsed path. It owns its nodes, which point to each other, and never changes: any thread may read it.
class CompiledJsonPath {
 public:
  CompiledJsonPath() = default;
  CompiledJsonPath(CompiledJsonPath&&) = default;
  CompiledJsonPath& operator=(CompiledJsonPath&&) = default;

  bool strict = false;
  std::variant<const JsonPathExpr*, const JsonPathPredicate*> root;

  // Every node, and those of readings that the parser gave up.
  std::deque<JsonPathExpr> exprs;
  std::deque<JsonPathPredicate> predicates;
};

// Whether the result may depend on the session's time zone even where no function with _TZ is used.
bool depends_on_time_zone(const CompiledJsonPath& path) noexcept;

}  // namespace vorlane
