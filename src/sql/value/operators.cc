#include "sql/value/operators.h"

#include <cstddef>

namespace vorlane {
namespace {

struct OperatorNames {
  const char* sql;
  const char* debug;
};

// In the order of BinOp.
constexpr OperatorNames kNames[] = {
    {"+", "Add"},
    {"-", "Sub"},
    {"*", "Mul"},
    {"/", "Div"},
    {"%", "Mod"},
    {"=", "Eq"},
    {"<>", "NotEq"},
    {"<", "Lt"},
    {">", "Gt"},
    {"<=", "LtEq"},
    {">=", "GtEq"},
    {"AND", "And"},
    {"OR", "Or"},
    {"||", "Concat"},
    {"->", "JsonGet"},
    {"->>", "JsonGetText"},
    {"#>", "JsonPath"},
    {"#>>", "JsonPathText"},
    {"@>", "JsonContains"},
    {"<@", "JsonContainedBy"},
    {"?", "JsonHasKey"},
    {"?|", "JsonHasAnyKey"},
    {"?&", "JsonHasAllKeys"},
    {"#-", "JsonDeletePath"},
    {"@?", "JsonPathExists"},
    {"@@", "JsonPathMatch"},
    {"@?_tz", "JsonPathExistsTz"},
    {"@@_tz", "JsonPathMatchTz"},
    {"<->", "VectorL2"},
    {"<#>", "VectorInner"},
    {"<=>", "VectorCosine"},
};

}  // namespace

const char* operator_sql(BinOp op) noexcept { return kNames[static_cast<size_t>(op)].sql; }
const char* operator_debug_name(BinOp op) noexcept { return kNames[static_cast<size_t>(op)].debug; }

}  // namespace vorlane
