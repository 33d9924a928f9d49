#include "sql/parser/parse_statement.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "sql/parser/parse_alter_table.h"
#include "sql/parser/parse_dml.h"
#include "sql/parser/parse_expr.h"
#include "sql/parser/parse_index.h"
#include "sql/parser/parse_query.h"
#include "sql/parser/parse_set.h"
#include "sql/parser/parse_table.h"
#include "sql/parser/parse_trigger.h"
#include "sql/parser/parse_view.h"

namespace vorlane {
namespace {

using K = Keyword;

// A statement of a kind that the engine lacks.
Statement refuse_statement(Parser& parser, size_t begin) {
  parser.skip_statement();
  parser.refuse("statement type: ", begin);
  return {};
}

// --- Transactions.

void accept_transaction_word(Parser& parser) {
  if (!parser.accept(K::Transaction) && !parser.accept(K::Work)) parser.accept(K::Tran);
}

bool accept_isolation_level(Parser& parser) {
  if (!parser.accept(K::Isolation, K::Level)) return false;
  if (!parser.accept(K::Read, K::Uncommitted) && !parser.accept(K::Read, K::Committed) &&
      !parser.accept(K::Repeatable, K::Read) && !parser.accept(K::Serializable))
    parser.expect(K::Snapshot);
  return true;
}

// Every transaction is serializable, so a level changes nothing.
BeginStmt parse_transaction_modes(Parser& parser) {
  BeginStmt begin;
  for (;;) {
    if (parser.accept(K::Read, K::Only))
      begin.access_mode = AccessMode::ReadOnly;
    else if (parser.accept(K::Read, K::Write))
      begin.access_mode = AccessMode::ReadWrite;
    else if (!accept_isolation_level(parser))
      return begin;
    parser.accept(',');
  }
}

void parse_chain(Parser& parser, const char* statement) {
  accept_transaction_word(parser);
  if (parser.accept(K::And, K::Chain)) parser.refuse(fmt::format("{} AND CHAIN", statement));
  parser.accept(K::And, K::No, K::Chain);
}

std::string parse_savepoint(Parser& parser) {
  if (parser.at_name(1)) parser.accept(K::Savepoint);
  return ascii_lower(parser.take_name());
}

Statement parse_rollback(Parser& parser) {
  parser.expect(K::Rollback);
  parse_chain(parser, "ROLLBACK");
  if (!parser.accept(K::To)) return {RollbackStmt{}};
  return {RollbackToStmt{parse_savepoint(parser)}};
}

// --- DROP and TRUNCATE.

// Only a materialized view remembers CASCADE; RESTRICT and PURGE change nothing anywhere.
bool parse_drop_behavior(Parser& parser) {
  const bool cascade = parser.accept(K::Cascade);
  parser.accept(K::Restrict);
  parser.accept(K::Purge);
  return cascade;
}

struct DroppedObject {
  std::string name;
  bool if_exists;
  bool cascade;
};

// What stands behind DROP and the kind of object. A list is refused with this text.
DroppedObject parse_dropped_object(Parser& parser, const char* list_refusal) {
  DroppedObject object;
  object.if_exists = parser.accept(K::If, K::Exists);
  object.name = parser.take_object_name();
  while (parser.accept(',')) {
    parser.take_object_name();
    parser.refuse(list_refusal);
  }
  object.cascade = parse_drop_behavior(parser);
  return object;
}

DropTriggerStmt parse_drop_trigger(Parser& parser) {
  DropTriggerStmt drop;
  drop.if_exists = parser.accept(K::If, K::Exists);
  drop.name = parser.take_object_name();
  if (parser.accept(K::On)) drop.table = parser.take_object_name();
  parse_drop_behavior(parser);
  return drop;
}

Statement parse_drop(Parser& parser) {
  const size_t begin = parser.position();
  parser.expect(K::Drop);
  if (!parser.accept(K::Temporary)) parser.accept(K::Temp);
  if (parser.accept(K::Table)) {
    DroppedObject table = parse_dropped_object(parser, "multi-table DROP");
    return {DropTableStmt{std::move(table.name), table.if_exists}};
  }
  if (parser.accept(K::View)) {
    DroppedObject view = parse_dropped_object(parser, "multi-view DROP");
    return {DropViewStmt{std::move(view.name), view.if_exists}};
  }
  if (parser.accept(K::Materialized, K::View)) {
    DroppedObject view = parse_dropped_object(parser, "multi-matview DROP");
    return {DropMatviewStmt{std::move(view.name), view.if_exists, view.cascade}};
  }
  if (parser.accept(K::Index)) {
    DroppedObject index = parse_dropped_object(parser, "multi-index DROP");
    return {DropIndexStmt{std::move(index.name), index.if_exists}};
  }
  if (parser.accept(K::Trigger)) return {parse_drop_trigger(parser)};
  return refuse_statement(parser, begin);
}

Statement parse_truncate(Parser& parser) {
  enum Rank { kCascade, kIfExists, kPartition, kOnCluster };
  ClauseRefusals refusals(parser);
  TruncateStmt truncate;
  parser.expect(K::Truncate);
  parser.accept(K::Table);
  if (parser.accept(K::If, K::Exists)) refusals.note(kIfExists, "TRUNCATE IF EXISTS");
  if (parser.next().kind == Token::End || parser.at(';'))
    parser.refuse(SqlError(SqlError::Parse, "TRUNCATE requires at least one table"));
  else
    do {
      if (parser.at_name(1)) parser.accept(K::Only);
      truncate.tables.push_back(parser.take_object_name());
    } while (parser.accept(','));
  if (parser.accept(K::Partition)) {
    parser.skip_group();
    refusals.note(kPartition, "TRUNCATE PARTITION");
  }
  if (!parser.accept(K::Restart, K::Identity)) parser.accept(K::Continue, K::Identity);
  if (parser.accept(K::Cascade)) refusals.note(kCascade, "TRUNCATE CASCADE");
  parser.accept(K::Restrict);
  if (parser.accept(K::On, K::Cluster)) {
    parser.take_name();
    refusals.note(kOnCluster, "TRUNCATE ON CLUSTER");
  }
  return {truncate};
}

// --- EXPLAIN.

// What an option in parentheses is set to; it is on when nothing is said.
bool parse_explain_bool(Parser& parser, const std::string& option) {
  if (parser.at(',') || parser.at(')')) return true;
  const size_t begin = parser.position();
  parse_expr(parser);
  const std::string text = parser.rendering(begin);
  const std::string value = ascii_lower(text);
  if (value == "1" || value == "on" || value == "yes" || value == "true") return true;
  if (value != "0" && value != "off" && value != "no" && value != "false")
    parser.refuse(
        SqlError(SqlError::Parse, fmt::format("EXPLAIN option {} expects a boolean, got {}", option, text)));
  return false;
}

// True for ANALYZE.
bool parse_explain_options(Parser& parser) {
  bool analyze = false, seen = false;
  parser.expect('(');
  do {
    const std::string option = parser.take_name();
    const bool value = parse_explain_bool(parser, option);
    if (!equals_ignore_case(option, "analyze"))
      parser.refuse(fmt::format("EXPLAIN option {}", option));
    else if (std::exchange(seen, true))
      parser.refuse(SqlError(SqlError::Parse, "EXPLAIN option ANALYZE was specified more than once"));
    else
      analyze = value;
  } while (parser.accept(','));
  parser.expect(')');
  return analyze;
}

Statement parse_explain(Parser& parser) {
  enum Rank { kVerbose, kQueryPlan, kEstimate, kFormat };
  ClauseRefusals refusals(parser);
  ExplainStmt explain;
  parser.accept(parser.next().keyword());  // EXPLAIN, DESCRIBE or DESC
  if (parser.accept(K::Query, K::Plan)) refusals.note(kQueryPlan, "EXPLAIN QUERY PLAN");
  if (parser.accept(K::Estimate)) refusals.note(kEstimate, "EXPLAIN ESTIMATE");
  explain.analyze = parser.accept(K::Analyze);
  if (parser.accept(K::Verbose)) refusals.note(kVerbose, "EXPLAIN VERBOSE");
  if (parser.at('(')) explain.analyze = parse_explain_options(parser);
  if (parser.accept(K::Format)) {
    const char* separator = parser.accept('=') ? "=" : " ";
    refusals.note(kFormat, fmt::format("EXPLAIN FORMAT{}{}", separator, parser.take_name()));
  }
  explain.inner = make_box<Statement>(parse_statement(parser));
  return {std::move(explain)};
}

// --- CREATE.

Statement parse_create(Parser& parser) {
  const size_t begin = parser.position();
  parser.expect(K::Create);
  const bool or_replace = parser.accept(K::Or, K::Replace);
  const bool temporary = parser.accept(K::Temporary) || parser.accept(K::Temp);
  if (parser.accept(K::Table)) return {parse_create_table(parser, temporary)};
  if (parser.accept(K::View)) return {parse_create_view(parser, or_replace)};
  if (parser.accept(K::Materialized, K::View)) return {parse_create_matview(parser)};
  if (parser.accept(K::Unique, K::Index)) return {parse_create_index(parser, true)};
  if (parser.accept(K::Index)) return {parse_create_index(parser, false)};
  if (parser.accept(K::Trigger) || parser.accept(K::Constraint, K::Trigger))
    return {parse_create_trigger(parser)};
  return refuse_statement(parser, begin);
}

// --- Statements that change rows.

// Only as statements of their own these may carry limits that belong to them and not to a query.
void refuse_limits(Parser& parser, const char* statement) {
  if (parser.accept(K::Order, K::By)) {
    skip_clause(parser);
    parser.refuse(fmt::format("{} ORDER BY", statement));
  }
  if (parser.accept(K::Limit)) {
    skip_clause(parser);
    parser.refuse(fmt::format("{} LIMIT", statement));
  }
}

Statement parse_update_statement(Parser& parser) {
  UpdateStmt update = parse_update(parser);
  refuse_limits(parser, "UPDATE");
  return {std::move(update)};
}

Statement parse_delete_statement(Parser& parser) {
  DeleteStmt statement = parse_delete(parser);
  refuse_limits(parser, "DELETE");
  return {std::move(statement)};
}

// Words that begin statements of SQL, though none of ours.
bool begins_other_statement(Keyword word) noexcept {
  switch (word) {
    case K::Analyze:
    case K::Attach:
    case K::Call:
    case K::Close:
    case K::Comment:
    case K::Copy:
    case K::Deallocate:
    case K::Declare:
    case K::Detach:
    case K::Discard:
    case K::Execute:
    case K::Fetch:
    case K::Grant:
    case K::Kill:
    case K::Listen:
    case K::Load:
    case K::Lock:
    case K::Merge:
    case K::Notify:
    case K::Pragma:
    case K::Prepare:
    case K::Reset:
    case K::Revoke:
    case K::Show:
    case K::Unlisten:
    case K::Use:
    case K::Vacuum:
      return true;
    default:
      return false;
  }
}

}  // namespace

Statement parse_statement(Parser& parser) {
  const Parser::Level level(parser);
  const size_t begin = parser.position();
  const Keyword word = parser.next().keyword();
  switch (word) {
    case K::Select:
    case K::With:
    case K::From:
    case K::Values:
    case K::Table:
      return {parse_query(parser)};
    case K::Insert:
    case K::Replace:
      return {parse_insert(parser)};
    case K::Update:
      return parse_update_statement(parser);
    case K::Delete:
      return parse_delete_statement(parser);
    case K::Create:
      return parse_create(parser);
    case K::Drop:
      return parse_drop(parser);
    case K::Alter:
      if (!parser.accept(K::Alter, K::Table)) return refuse_statement(parser, begin);
      return {parse_alter_table(parser)};
    case K::Truncate:
      return parse_truncate(parser);
    case K::Refresh:
      return {parse_refresh(parser)};
    case K::Reindex:
      return {parse_reindex(parser)};
    case K::Begin:
      parser.accept(K::Begin);
      if (!parser.accept(K::Deferred) && !parser.accept(K::Immediate)) parser.accept(K::Exclusive);
      accept_transaction_word(parser);
      return {parse_transaction_modes(parser)};
    case K::Start:
      parser.expect(K::Start, K::Transaction);
      return {parse_transaction_modes(parser)};
    case K::Commit:
    case K::End:
      parser.accept(word);
      parse_chain(parser, "COMMIT");
      return {CommitStmt{}};
    case K::Rollback:
      return parse_rollback(parser);
    case K::Savepoint:
      parser.accept(word);
      return {SavepointStmt{ascii_lower(parser.take_name())}};
    case K::Release:
      parser.accept(word);
      return {ReleaseSavepointStmt{parse_savepoint(parser)}};
    case K::Set:
      if (auto set = parse_set_timezone(parser)) return {std::move(*set)};
      return refuse_statement(parser, begin);
    case K::Explain:
      return parse_explain(parser);
    case K::Describe:
    case K::Desc:
      if (parser.at(word, K::Select) || parser.at(word, K::Analyze)) return parse_explain(parser);
      return refuse_statement(parser, begin);
    default:
      if (parser.at('(')) return {parse_query(parser)};
      if (begins_other_statement(word)) return refuse_statement(parser, begin);
      parser.fail("a statement");
  }
}

}  // namespace vorlane
