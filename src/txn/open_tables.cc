#include "txn/open_tables.h"

#include <algorithm>
#include <cstdint>

#include "base/storage_error.h"
#include "base/utf8.h"
#include "txn/commit/slot_tables.h"
#include "txn/read_txn.h"

namespace vorlane {
namespace {

constexpr TableRecord kNoTable = {.root = kNoPage, .entries = 0, .depth = 1};

TableState open(const TableRecord& record) {
  return {.root = record.root, .depth = record.depth, .entry_count = record.entries};
}

OpenTable open(std::string_view name, const TableRecord& record) {
  return {std::string(name), record, open(record)};
}

// Whether the directory's record of the table is out of date. Trees change by getting another root.
bool is_new(const OpenTable& table) { return table.tree.root != table.committed.root || table.rewrite; }

TouchedTable describe_table(const OpenTable& table) {
  const TableState& tree = table.tree;
  return {.entry = {named_table_hash(table.name), tree.entry_count, tree.root, tree.depth},
          .change = is_new(table) ? TouchedTable::Unrecorded : TouchedTable::None};
}

}  // namespace

OpenTables::OpenTables(TxnManager& manager, const CommitSlot& base)
    : manager_(manager), base_(base), default_table_(open("", {base.root, base.entry_count, base.depth})) {}

OpenTable& OpenTables::at(std::string_view name, const std::shared_ptr<CancelFlag>& cancel) {
  if (const auto known = tables_.find(name); known != tables_.end()) return *known->second;
  const std::unique_ptr<ReadTxn> before = manager_.begin_read();
  before->limits.cancel = cancel;
  const std::optional<TreeInfo> tree = before->find_tree(name);
  const TableRecord committed = tree ? TableRecord{tree->root, tree->entries, tree->depth} : kNoTable;
  std::unique_ptr<OpenTable> table(new OpenTable(open(name, committed)));
  return *tables_.emplace(table->name, std::move(table)).first->second;
}

bool OpenTables::exists(std::string_view name) const {
  const auto known = tables_.find(name);
  return known == tables_.end() || known->second->exists();
}

void OpenTables::check_is_free(const OpenTable& name, const OpenTable* renamed) {
  if (name.exists()) throw StorageError(StorageError::TableAlreadyExists, to_utf8_lossy(name.name));
  if (!committed_names_) committed_names_ = manager_.begin_read()->table_names();

  const uint32_t hash = named_table_hash(name.name);
  const auto check = [&](std::string_view other) {
    if (named_table_hash(other) != hash || !exists(other) || (renamed && other == renamed->name)) return;
    throw StorageError(StorageError::NamedTableHashCollision, to_utf8_lossy(name.name), to_utf8_lossy(other),
                       hash);
  };
  for (const std::string& other : *committed_names_) check(other);
  for (const auto& [other, table] : tables_) check(other);
}

OpenTables::Mark OpenTables::mark() {
  Mark mark;
  mark.reserve(tables_.size() + 1);
  mark.push_back({&default_table_, default_table_.record(), default_table_.changes});
  for (const auto& [name, table] : tables_) mark.push_back({table.get(), table->record(), table->changes});
  return mark;
}

void OpenTables::roll_back(const Mark& mark) {
  for (const auto& [name, table] : tables_) {
    table->tree = open(table->committed);
    table->verified_key.reset();
    table->changes = 0;
  }
  for (const auto& [table, record, changes] : mark) {
    table->tree = open(record);
    table->changes = changes;
  }
}

void OpenTables::forget_paths() noexcept {
  default_table_.tree.path.clear();
  for (const auto& [name, table] : tables_) table->tree.path.clear();
}

std::vector<const OpenTable*> OpenTables::all() const {
  std::vector<const OpenTable*> all;
  all.reserve(tables_.size());
  for (const auto& [name, table] : tables_) all.push_back(table.get());
  return all;
}

CommitRequest OpenTables::describe(WritePages& pages) const {
  CommitRequest request{.default_tree = default_table_.tree, .catalog_root = base_.catalog_root};
  bool needs_record = manager_.options().sync_mode != SyncMode::Off;
  for (const auto& [name, table] : tables_) {
    if (table->exists())
      request.tables.push_back(describe_table(*table));
    else if (table->existed())
      request.gone_tables.push_back(named_table_hash(name));
    needs_record |= table->exists() != table->existed() || table->rewrite;
  }
  const auto listed = list_slot_tables(base_, request.tables, request.gone_tables);
  if (!needs_record && listed.size() <= CommitSlot::kMaxTables) return request;

  request.catalog_root = write_directory(pages);
  for (TouchedTable& table : request.tables)
    if (table.change == TouchedTable::Unrecorded) table.change = TouchedTable::Recorded;
  return request;
}

PageId OpenTables::write_directory(WritePages& pages) const {
  TableState directory{.root = base_.catalog_root,
                       .entry_count = uint64_t{1} << 32};  // nobody counts the names
  for (const auto& [name, table] : tables_) {
    if (!is_new(*table)) continue;
    if (directory.root == kNoPage) directory.root = pages.add(PageType::Leaf).page_id();
    BTree tree(pages, directory);
    const bool is_known = tree.find(name);
    const std::string record = table->record().encode();
    const LeafCell cell{name, ValueType::Inline, record};
    if (!table->exists())
      tree.remove();
    else if (is_known)
      tree.replace(cell);
    else
      tree.insert(cell);
  }
  return directory.root;
}

}  // namespace vorlane
