#include "sql/parser/parse_trigger.h"

#include "base/ascii.h"
#include "sql/parser/parse_condition.h"
#include "sql/parser/parse_expr.h"
#include "sql/parser/parse_statement.h"

namespace vorlane {
namespace {

using K = Keyword;

void refuse_as_malformed(Parser& parser, const char* message) {
  parser.refuse(SqlError(SqlError::Parse, message));
}

TriggerTiming parse_timing(Parser& parser) {
  if (parser.accept(K::Before)) return TriggerTiming::Before;
  if (parser.accept(K::After)) return TriggerTiming::After;
  if (parser.accept(K::Instead, K::Of)) return TriggerTiming::InsteadOf;
  parser.accept(K::For);
  refuse_as_malformed(parser, "CREATE TRIGGER requires BEFORE, AFTER, or INSTEAD OF");
  return {};
}

TriggerEvent parse_event(Parser& parser) {
  if (parser.accept(K::Insert)) return {TriggerEvent::Insert, {}};
  if (parser.accept(K::Delete)) return {TriggerEvent::Delete, {}};
  if (parser.accept(K::Truncate)) {
    parser.refuse("TRUNCATE triggers are not supported");
    return {};
  }
  TriggerEvent event = {TriggerEvent::Update, {}};
  parser.expect(K::Update);
  if (!parser.accept(K::Of)) return event;
  do event.columns.push_back(ascii_lower(parser.take_name()));
  while (parser.accept(','));
  return event;
}

std::vector<TriggerEvent> parse_events(Parser& parser) {
  std::vector<TriggerEvent> events;
  if (parser.at(K::On)) {
    refuse_as_malformed(parser, "CREATE TRIGGER requires at least one event (INSERT/UPDATE/DELETE)");
    return events;
  }
  do events.push_back(parse_event(parser));
  while (parser.accept(K::Or));
  return events;
}

TriggerGranularity parse_granularity(Parser& parser) {
  if (!parser.accept(K::For)) return TriggerGranularity::ForEachRow;
  parser.accept(K::Each);
  if (parser.accept(K::Statement)) return TriggerGranularity::ForEachStatement;
  parser.expect(K::Row);
  return TriggerGranularity::ForEachRow;
}

// The names under which the body sees the changed rows as tables.
std::optional<TransitionTables> parse_transition_tables(Parser& parser) {
  if (!parser.accept(K::Referencing)) return std::nullopt;
  TransitionTables tables;
  do {
    std::optional<std::string>& alias =
        parser.accept(K::New) ? tables.new_table_alias : tables.old_table_alias;
    if (&alias == &tables.old_table_alias) parser.expect(K::Old);
    parser.expect(K::Table);
    parser.accept(K::As);
    alias = parser.take_object_name();
  } while (parser.at(K::New) || parser.at(K::Old));
  return tables;
}

// The statements between BEGIN and END; or without these words one statement in a script, and all up to the
// end in a text of its own.
void parse_body(Parser& parser, CreateTriggerStmt& trigger) {
  const bool in_block = parser.accept(K::Begin);
  const bool only_one = !in_block && parser.extent() == Parser::Script;
  const auto at_end = [&] { return parser.next().kind == Token::End || parser.at(K::End); };
  if (!in_block && (at_end() || parser.at(';') || parser.at(K::Execute))) {
    parser.skip_statement();
    refuse_as_malformed(parser, "CREATE TRIGGER body must contain BEGIN ... END or one or more statements");
    return;
  }
  do {
    while (!only_one && parser.accept(';')) {
    }
    if (at_end()) break;
    const size_t begin = parser.position();
    trigger.body.push_back(parse_statement(parser));
    if (!trigger.body_sql.empty()) trigger.body_sql += ';';
    trigger.body_sql += parser.rendering(begin);
  } while (!only_one && parser.at(';'));
  if (in_block) parser.expect(K::End);
}

}  // namespace

CreateTriggerStmt parse_create_trigger(Parser& parser) {
  CreateTriggerStmt trigger;
  trigger.if_not_exists = parser.accept(K::If, K::Not, K::Exists);
  trigger.name = parser.take_object_name();
  trigger.timing = parse_timing(parser);
  trigger.events = parse_events(parser);
  parser.expect(K::On);
  trigger.target = parser.take_object_name();
  trigger.referencing = parse_transition_tables(parser);
  trigger.granularity = parse_granularity(parser);
  if (trigger.timing == TriggerTiming::InsteadOf &&
      trigger.granularity == TriggerGranularity::ForEachStatement)
    parser.refuse("INSTEAD OF triggers must be FOR EACH ROW");
  if (parser.accept(K::When)) {
    trigger.when = parse_stored_expr(parser);
    check_condition(parser, trigger.when->expr);
  }
  parse_body(parser, trigger);
  return trigger;
}

}  // namespace vorlane
