#include "sql/parser/dialect.h"

#include <bitset>
#include <initializer_list>

namespace vorlane {
namespace {

using K = Keyword;

class KeywordSet {
 public:
  constexpr KeywordSet(std::initializer_list<Keyword> keywords) {
    for (const Keyword keyword : keywords) words_[index(keyword) / 64] |= uint64_t{1} << index(keyword) % 64;
  }
  constexpr bool contains(Keyword keyword) const noexcept {
    return (words_[index(keyword) / 64] >> index(keyword) % 64 & 1) != 0;
  }

 private:
  static constexpr size_t index(Keyword keyword) noexcept { return static_cast<size_t>(keyword); }

  uint64_t words_[kKeywordCount / 64 + 1] = {};
};

constexpr KeywordSet kNoExpression = {
    K::And,  K::As, K::Between, K::Else,   K::Exists, K::From, K::Having, K::In,   K::Interval, K::Is,
    K::Like, K::Or, K::Select,  K::Struct, K::Then,   K::Trim, K::Union,  K::When, K::Where};

constexpr KeywordSet kNoTableName = {K::Having, K::Into, K::Limit, K::Where};

constexpr KeywordSet kNoColumnAlias = {
    K::Analyze, K::Cluster, K::Distribute, K::End,    K::Except, K::Exclude,   K::Explain,
    K::Fetch,   K::For,     K::From,       K::Group,  K::Having, K::Intersect, K::Into,
    K::Lateral, K::Limit,   K::Minus,      K::Offset, K::On,     K::Order,     K::Returning,
    K::Select,  K::Sort,    K::Top,        K::Union,  K::View,   K::Where,     K::With};

constexpr KeywordSet kNoTableAlias = {
    K::Analyze,        K::Anti,        K::Asof,      K::Cluster,   K::Connect,
    K::Cross,          K::Distribute,  K::End,       K::Except,    K::Explain,
    K::Fetch,          K::For,         K::Format,    K::From,      K::Full,
    K::Global,         K::Group,       K::Having,    K::Inner,     K::Intersect,
    K::Join,           K::Lateral,     K::Left,      K::Limit,     K::MatchCondition,
    K::MatchRecognize, K::Minus,       K::Natural,   K::Offset,    K::On,
    K::Open,           K::Order,       K::Outer,     K::Partition, K::Pivot,
    K::Prewhere,       K::Qualify,     K::Returning, K::Right,     K::Sample,
    K::Select,         K::Semi,        K::Set,       K::Settings,  K::Sort,
    K::Start,          K::Tablesample, K::Top,       K::Union,     K::Unpivot,
    K::Using,          K::View,        K::Where,     K::Window,    K::With};

// The most frequent ones stand first.
constexpr InfixSymbol kInfixSymbols[] = {
    {',', 0, {}},
    {')', 0, {}},
    {';', 0, {}},
    {'=', strength::kComparison, BinOp::Eq},
    {'.', strength::kMember, {}},
    {'>', strength::kComparison, BinOp::Gt},
    {'<', strength::kComparison, BinOp::Lt},
    {'+', strength::kAdditive, BinOp::Add},
    {'-', strength::kAdditive, BinOp::Sub},
    {'*', strength::kMultiplicative, BinOp::Mul},
    {'/', strength::kMultiplicative, BinOp::Div},
    {'%', strength::kMultiplicative, BinOp::Mod},
    {"<>"_symbol, strength::kComparison, BinOp::NotEq},
    {"!="_symbol, strength::kComparison, BinOp::NotEq},
    {">="_symbol, strength::kComparison, BinOp::GtEq},
    {"<="_symbol, strength::kComparison, BinOp::LtEq},
    {"::"_symbol, strength::kCast, {}},
    {"||"_symbol, strength::kOther, BinOp::Concat},
    {"->"_symbol, strength::kOther, BinOp::JsonGet},
    {"->>"_symbol, strength::kOther, BinOp::JsonGetText},
    {"#>"_symbol, strength::kOther, BinOp::JsonPath},
    {"#>>"_symbol, strength::kOther, BinOp::JsonPathText},
    {"@>"_symbol, strength::kOther, BinOp::JsonContains},
    {"<@"_symbol, strength::kOther, BinOp::JsonContainedBy},
    {'?', strength::kOther, BinOp::JsonHasKey},
    {"?|"_symbol, strength::kOther, BinOp::JsonHasAnyKey},
    {"?&"_symbol, strength::kOther, BinOp::JsonHasAllKeys},
    {"#-"_symbol, strength::kOther, BinOp::JsonDeletePath},
    {"@?"_symbol, strength::kOther, BinOp::JsonPathExists},
    {"@@"_symbol, strength::kOther, BinOp::JsonPathMatch},
    {"<->"_symbol, strength::kOther, BinOp::VectorL2},
    {"<#>"_symbol, strength::kComparison, BinOp::VectorInner},
    {"<=>"_symbol, strength::kComparison, BinOp::VectorCosine},
    {"=="_symbol, strength::kComparison, BinOp::Eq},
    {'[', strength::kSubscript, {}},
    {'^', strength::kPower, {}},
    {'~', strength::kComparison, {}},
    {'(', 0, {}},
    {']', 0, {}},
    {'{', 0, {}},
    {'}', 0, {}},
    {':', 0, {}},
    {"=>"_symbol, 0, {}},
    {"|>"_symbol, 0, {}},
};
constexpr InfixSymbol kUnknownSymbol = {0, strength::kOther, {}};

}  // namespace

const InfixSymbol& infix_symbol(SymbolCode symbol) noexcept {
  for (const InfixSymbol& known : kInfixSymbols)
    if (known.symbol == symbol) return known;
  return kUnknownSymbol;
}

bool begins_no_expression(Keyword keyword) noexcept { return kNoExpression.contains(keyword); }
bool is_no_table_name(Keyword keyword) noexcept { return kNoTableName.contains(keyword); }
bool is_no_column_alias(Keyword keyword) noexcept { return kNoColumnAlias.contains(keyword); }
bool is_no_table_alias(Keyword keyword) noexcept { return kNoTableAlias.contains(keyword); }

}  // namespace vorlane
