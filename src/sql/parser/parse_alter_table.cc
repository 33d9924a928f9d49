#include "sql/parser/parse_alter_table.h"

#include "base/ascii.h"
#include "sql/parser/parse_table.h"

namespace vorlane {
namespace {

using K = Keyword;

AddColumn parse_add_column(Parser& parser) {
  AddColumn add;
  add.if_not_exists = parser.accept(K::If, K::Not, K::Exists);
  ColumnDefinition definition = parse_column_definition(parser);
  if (definition.unique && !definition.column.is_primary_key)
    parser.refuse("UNIQUE in ADD COLUMN; create the index afterwards with CREATE UNIQUE INDEX");
  add.column = std::move(definition.column);
  add.further_checks = std::move(definition.further_checks);
  add.foreign_keys = std::move(definition.foreign_keys);
  if (!parser.accept(K::First) && parser.accept(K::After)) parser.take_name();
  return add;
}

bool begins_operation(Keyword word) noexcept {
  return word == K::Add || word == K::Drop || word == K::Alter || word == K::Rename;
}

DropColumn parse_drop_column(Parser& parser) {
  DropColumn drop;
  drop.if_exists = parser.accept(K::If, K::Exists);
  drop.name = parser.take_name();
  while (parser.at(',') && !begins_operation(parser.next(1).keyword())) {
    parser.accept(',');
    parser.take_name();
    parser.refuse("DROP COLUMN with multiple columns");
  }
  if (!parser.accept(K::Cascade)) parser.accept(K::Restrict);
  return drop;
}

SwitchTrigger parse_switch_trigger(Parser& parser, bool enable) {
  std::string name = ascii_lower(parser.take_name());
  if (name == "all") return {{}, enable};
  return {std::move(name), enable};
}

// Whether ADD or DROP is about something that is no column.
bool at_constraint(const Parser& parser) noexcept {
  return parser.at(K::Constraint) || parser.at(K::Primary, K::Key) || parser.at(K::Foreign, K::Key) ||
         parser.at(K::Unique, '(') || parser.at(K::Check, '(') || parser.at(K::Index);
}

std::optional<AlterTableOp> parse_known_operation(Parser& parser) {
  if (parser.accept(K::Add)) {
    if (at_constraint(parser)) return std::nullopt;
    parser.accept(K::Column);
    return parse_add_column(parser);
  }
  if (parser.accept(K::Drop)) {
    if (at_constraint(parser)) return std::nullopt;
    parser.accept(K::Column);
    return parse_drop_column(parser);
  }
  if (parser.accept(K::Rename, K::To)) return RenameTable{parser.take_object_name()};
  if (parser.accept(K::Rename)) {
    if (parser.at(K::Constraint)) return std::nullopt;
    parser.accept(K::Column);
    std::string old_name = parser.take_name();
    parser.expect(K::To);
    return RenameColumn{std::move(old_name), parser.take_name()};
  }
  if (parser.accept(K::Enable, K::Trigger)) return parse_switch_trigger(parser, true);
  if (parser.accept(K::Disable, K::Trigger)) return parse_switch_trigger(parser, false);
  if (!parser.at_name()) parser.fail("an operation on the table");
  return std::nullopt;
}

AlterTableOp parse_operation(Parser& parser) {
  const size_t begin = parser.position();
  if (auto operation = parse_known_operation(parser)) return std::move(*operation);
  while (!parser.at(',') && !parser.at_end_of_query()) parser.skip_token();
  parser.refuse("ALTER TABLE operation: ", begin);
  return {};
}

}  // namespace

AlterTableStmt parse_alter_table(Parser& parser) {
  AlterTableStmt alter;
  ClauseRefusals refusals(parser);
  parser.accept(K::If, K::Exists);
  if (parser.at_name(1)) parser.accept(K::Only);
  alter.table = parser.take_object_name();
  alter.op = parse_operation(parser);
  while (parser.accept(',')) {
    parse_operation(parser);
    refusals.note(0, "ALTER TABLE with multiple operations");
  }
  return alter;
}

}  // namespace vorlane
