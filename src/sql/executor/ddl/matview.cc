#include "sql/executor/ddl/matview.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <set>

#include "base/ascii.h"
#include "sql/executor/ddl/atomically.h"
#include "sql/executor/ddl/constraint_indexes.h"
#include "sql/executor/ddl/create_table.h"
#include "sql/executor/ddl/definition.h"
#include "sql/executor/ddl/drop.h"
#include "sql/executor/ddl/matview_contents.h"
#include "sql/executor/ddl/view.h"
#include "sql/parser/lexer.h"
#include "sql/schema/catalog_save.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Creating.

// Whether the statement has something to do.
bool is_name_free(const Catalog& catalog, const CreateMatviewStmt& create) {
  if (catalog.find_matview(create.name) != nullptr) {
    if (create.if_not_exists) return false;
    refuse(fmt::format("materialized view '{}' already exists", create.name));
  }
  if (catalog.relation_exists(create.name) || catalog.find_view(create.name) != nullptr)
    refuse(fmt::format("name '{}' already in use", create.name));
  if (is_reserved_name(ascii_lower(create.name))) refuse("cannot create table with internal name");
  return true;
}

// A column is TEXT until its values say something else.
TableSchema define_storage(const Catalog& catalog, std::string name, Relation& result) {
  if (result.columns.empty()) refuse("materialized view must project at least one column");
  std::vector<ColumnSpec> columns;
  for (const SourceColumn& column : result.columns) {
    const bool is_for_texts = column.collation != Collation::IntervalLength;
    columns.push_back({.name = column.name,
                       .data_type = ValueTag::Text,
                       .nullable = !columns.empty(),
                       .collation = is_for_texts ? column.collation : Collation::Binary});
  }
  TableSchema storage{.name = std::move(name), .columns = make_columns(columns), .primary_key = {0}};
  storage.check_physical_layout();
  storage.compute_layout();
  fit_column_types(storage, result);
  add_primary_key_index(storage, catalog);
  return storage;
}

// Dropping.

// Only the name behind the first FROM, JOIN, INTO, UPDATE and TABLE counts.
bool sql_references_relation(std::string_view sql, std::string_view name) {
  const std::vector<Token> tokens = tokenize(sql);
  const auto is_word = [&](const Token& token, std::string_view word) {
    return token.kind == Token::Word && equals_ignore_case(sql.substr(token.offset, token.length), word);
  };
  for (const char* word : {"from", "join", "into", "update", "table"}) {
    const auto found = std::ranges::find_if(tokens, [&](const Token& token) { return is_word(token, word); });
    if (found != tokens.end() && is_word(found[1], name)) return true;
  }
  return false;
}

struct Dependents {
  std::set<std::string> views;
  std::set<std::string> matviews;
};

Dependents find_readers(const SchemaObjects& objects, const std::string& matview) {
  Dependents readers;
  for (const auto& [name, view] : objects.views)
    if (sql_references_relation(view->sql, matview)) readers.views.insert(name);
  for (const auto& [name, view] : objects.matviews)
    if (name != matview && sql_references_relation(view->definition, matview)) readers.matviews.insert(name);
  return readers;
}

void check_is_unread(const SchemaObjects& objects, const MatviewDef& view, std::string_view written_name) {
  const Dependents readers = find_readers(objects, view.name);
  std::vector<std::string> described;
  for (const std::string& name : readers.views) described.push_back(fmt::format("view '{}'", name));
  for (const std::string& name : readers.matviews)
    described.push_back(fmt::format("materialized view '{}'", name));
  if (!described.empty())
    refuse(fmt::format("cannot drop materialized view '{}': depended on by {}", written_name,
                       fmt::join(described, ", ")));
}

// The view itself, its readers, and those of each materialised view among them. They may read each other.
Dependents find_all_that_go(const SchemaObjects& objects, const std::string& matview) {
  Dependents all{.matviews = {matview}};
  for (std::vector<std::string> waiting = {matview}; !waiting.empty();) {
    Dependents readers = find_readers(objects, waiting.back());
    waiting.pop_back();
    all.views.merge(readers.views);
    for (const std::string& name : readers.matviews)
      if (all.matviews.insert(name).second) waiting.push_back(name);
  }
  return all;
}

void drop_matview(const DdlContext& ddl, const MatviewDef& view) {
  if (const TablePtr storage = ddl.catalog.get_table(view.storage_table))
    drop_table(ddl, *storage, view.name);
  delete_record(ddl.txn, kMatviewTree, view.name);
  ddl.catalog.change([&](SchemaObjects& objects) { objects.matviews.erase(view.name); });
}

}  // namespace

void execute_create_matview(const DdlContext& ddl, const CreateMatviewStmt& create) {
  if (!is_name_free(ddl.catalog, create)) return;
  Relation result = run_matview_query({ddl.txn, ddl.catalog, ddl.context}, create.select_parsed);
  const TableSchema storage = define_storage(ddl.catalog, ascii_lower(create.name), result);
  const MatviewDef view{.name = storage.name,
                        .definition = create.select_sql,
                        .storage_table = storage.name,
                        .populated = create.with_data,
                        .created = static_cast<uint64_t>(ddl.context.clock)};

  atomically(ddl, [&] {
    create_trees(ddl.txn, storage);
    if (create.with_data) insert_matview_rows(ddl, storage, result.rows);
    save_matview(ddl, view, storage);
    ddl.txn.check();
  });
}

void execute_drop_matview(const DdlContext& ddl, const DropMatviewStmt& drop) {
  const auto view = ddl.catalog.find_matview(drop.name);
  if (view == nullptr) {
    if (drop.if_exists) return;
    throw SqlError(SqlError::TableNotFound, drop.name);
  }
  if (!drop.cascade) check_is_unread(ddl.catalog.objects(), *view, drop.name);
  const Dependents going = find_all_that_go(ddl.catalog.objects(), view->name);
  for (const std::string& name : going.views) execute_drop_view(ddl, {.name = name});
  for (const std::string& name : going.matviews) drop_matview(ddl, *ddl.catalog.find_matview(name));
}

}  // namespace vorlane
