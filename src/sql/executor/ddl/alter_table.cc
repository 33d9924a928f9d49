#include "sql/executor/ddl/alter_table.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "sql/executor/ddl/add_column.h"
#include "sql/executor/ddl/drop_column.h"
#include "sql/executor/ddl/rename.h"
#include "sql/executor/ddl/trigger.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Hands an action the table that it is for.
class Actions {
 public:
  Actions(const DdlContext& ddl, std::string name) : ddl_(ddl), name_(std::move(name)) {}

  void operator()(const AddColumn& add) const {
    add_column(ddl_, *find_plain_table("ADD COLUMN"), name_, add);
  }
  void operator()(const DropColumn& drop) const { drop_column(ddl_, *find_plain_table("DROP COLUMN"), drop); }
  void operator()(const RenameColumn& rename) const { rename_table_column(ddl_, *find_table(), rename); }
  void operator()(const RenameTable& rename) const {
    if (is_reserved_name(ascii_lower(rename.new_name))) refuse("cannot rename to internal table name");
    rename_table(ddl_, *find_plain_table("RENAME TO"), rename);
  }
  void operator()(const SwitchTrigger& change) const { switch_triggers(ddl_, name_, change); }

 private:
  TablePtr find_table() const {
    TablePtr table = ddl_.catalog.find_table(name_);
    if (table == nullptr) throw SqlError(SqlError::TableNotFound, name_);
    return table;
  }

  // The table of a materialised view must keep the name of the view and the width of its query.
  TablePtr find_plain_table(std::string_view action) const {
    TablePtr table = find_table();
    if (ddl_.catalog.objects().matviews.contains(table->name))
      refuse(fmt::format("{} on a materialized view", action));
    return table;
  }

  const DdlContext& ddl_;
  const std::string name_;  // in lower case
};

}  // namespace

void execute_alter_table(const DdlContext& ddl, const AlterTableStmt& alter) {
  std::string name = ascii_lower(alter.table);
  if (is_reserved_name(name)) refuse("cannot alter internal table");
  std::visit(Actions(ddl, std::move(name)), alter.op);
}

}  // namespace vorlane
