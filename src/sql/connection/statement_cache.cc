#include "sql/connection/statement_cache.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "sql/parser/parse.h"
#include "sql/tree/statement_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

constexpr size_t kSessionCapacity = 64;
constexpr size_t kSharedCapacity = 256;
// A longer text holds lists of values: it seldom comes again, and its tree is many times its size.
constexpr size_t kMaxKeptText = 4096;

size_t count_parameters(const Statement& statement) {
  size_t highest = 0;
  any_expr(statement, [&](const Expr& expr) {
    if (const auto* parameter = expr.as<ParameterExpr>())
      highest = std::max<size_t>(highest, parameter->number);
    return false;
  });
  return highest;
}

}  // namespace

// What short-lived sessions hand on to each other. Only texts with parameters: others hold the values
// themselves, so they seldom come again, and nobody expects the database to remember them.
class StatementCache::Shared {
 public:
  std::shared_ptr<const ParsedStatement> find(std::string_view sql) {
    const std::lock_guard lock(mutex_);
    const auto* const found = statements_.find(sql);
    return found != nullptr ? *found : nullptr;
  }
  void put(std::string_view sql, std::shared_ptr<const ParsedStatement> parsed) {
    const std::lock_guard lock(mutex_);
    statements_.put(sql, std::move(parsed));
  }

 private:
  std::mutex mutex_;
  LruMap<std::shared_ptr<const ParsedStatement>> statements_{kSharedCapacity};
};

StatementCache::StatementCache(Attachments& database)
    : statements_(kSessionCapacity), shared_(database.get<Shared>()) {}

std::shared_ptr<const ParsedStatement> StatementCache::parse(std::string_view sql) {
  if (const auto* const known = statements_.find(sql)) return *known;
  if (auto known = shared_.find(sql)) return statements_.put(sql, std::move(known));

  auto parsed = std::make_shared<ParsedStatement>(parse_sql(sql, TextOrigin::User));
  const StatementTraits traits = traits_of(parsed->statement);
  if (traits.takes_parameters) parsed->parameter_count = count_parameters(parsed->statement);
  if (sql.size() > kMaxKeptText) return parsed;
  if (parsed->parameter_count > 0) shared_.put(sql, parsed);
  if (traits.comes_again) statements_.put(sql, parsed);
  return parsed;
}

}  // namespace vorlane
