#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <map>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "txn/tree/cursor.h"
#include "txn/whole_file/integrity.h"
#include "txn/write_txn.h"

namespace vorlane {

// What a database should hold, by the names of its tables.
using Entries = std::map<std::string, std::string>;
using Tables = std::map<std::string, Entries>;

inline Entries read_entries(Txn& txn, const TreeInfo& tree) {
  Entries entries;
  Cursor cursor(txn, tree.root);
  for (bool more = cursor.seek(""); more; more = cursor.next())
    entries.emplace_hint(entries.end(), cursor.key(), cursor.value());
  EXPECT_EQ(entries.size(), tree.entries);
  return entries;
}

inline Tables read_tables(ReadTxn& txn) {
  Tables tables;
  for (const std::string& name : txn.table_names()) tables[name] = read_entries(txn, *txn.find_tree(name));
  return tables;
}

// Besides, every page of the file is part of one tree, part of the chain of free pages, or listed there.
inline void expect_no_finding(TxnManager& manager) {
  const IntegrityReport report = integrity_check(manager);
  for (const IntegrityFinding& finding : report.findings) ADD_FAILURE() << finding.message;
  EXPECT_EQ(report.lost_pages, 0);
}

// How the tests run their transactions.
struct WriteSetting {
  bool secure_delete;
  size_t most_pages;
};
inline constexpr WriteSetting kWriteSettings[] = {
    {false, SIZE_MAX}, {true, SIZE_MAX}, {false, 12}, {true, 3}};

// Makes random changes to tables, the same in a transaction and in maps.
class RandomChanges {
 public:
  // Now and then the transaction is told to spill when it has more than `most_pages`.
  explicit RandomChanges(unsigned seed, size_t most_pages = SIZE_MAX)
      : random_(seed), most_pages_(most_pages) {}

  unsigned pick(unsigned count) { return random_() % count; }
  bool chance(unsigned one_in) { return pick(one_in) == 0; }

  void make(WriteTxn& txn, Tables& tables, unsigned count) {
    savepoints_.clear();
    while (count-- > 0) {
      if (chance(100)) change_savepoints(txn, tables);
      if (chance(20)) change_tables(txn, tables);
      if (OpenTable* const table = txn.find_table(any_name())) {
        change_entry(txn, *table, tables.at(table->name));
        if (chance(100)) {
          EXPECT_EQ(read_entries(txn, txn.open_tree(table->name)), tables.at(table->name));
        }
      }
      if (chance(4)) txn.spill_beyond(most_pages_);
    }
  }

 private:
  std::string any_name() { return std::string(1, static_cast<char>('a' + pick(10))); }

  std::string any_key() { return std::string(chance(50) ? 1500 : 0, 'k') + std::to_string(pick(400)); }

  std::string any_value() {
    static constexpr size_t kLengths[] = {1920, 1921, 8092, 8093, 30000};
    return std::string(chance(15) ? kLengths[pick(5)] : pick(200), static_cast<char>('a' + pick(26)));
  }

  void change_entry(WriteTxn& txn, OpenTable& table, Entries& expected) {
    const std::string key = any_key();
    std::string value = any_value();
    const bool is_known = expected.contains(key);
    if (is_known && chance(3)) {
      value = expected[key];
      if (!value.empty()) value[pick(value.size())] ^= 1;
    }
    switch (pick(5)) {
      case 0:
        EXPECT_EQ(txn.insert_if_absent(table, key, value), !is_known);
        expected.try_emplace(key, value);
        break;
      case 1:
      case 2:
        EXPECT_EQ(txn.remove(table, key), is_known);
        expected.erase(key);
        break;
      default:
        EXPECT_EQ(txn.insert(table, key, value), !is_known);
        expected[key] = value;
    }
    std::string found;
    const auto entry = expected.find(key);
    ASSERT_EQ(txn.get(table, key, found), entry != expected.end());
    if (entry != expected.end()) {
      EXPECT_EQ(found, entry->second);
    }
  }

  void change_tables(WriteTxn& txn, Tables& tables) {
    const std::string name = any_name();
    const std::string other = any_name();
    if (!tables.contains(name)) {
      txn.create_table(name);
      tables[name];
    } else if (!tables.contains(other)) {
      txn.rename_table(name, other);
      tables[other] = std::move(tables[name]);
      tables.erase(name);
    } else if (chance(3)) {
      txn.drop_table(name);
      tables.erase(name);
    } else if (chance(3)) {
      EXPECT_EQ(txn.clear_table(txn.open_table(name)), tables[name].size());
      tables[name].clear();
    }
  }

  void change_savepoints(WriteTxn& txn, Tables& tables) {
    if (savepoints_.empty() || chance(2)) {
      savepoints_.emplace_back(txn.set_savepoint(), tables);
      return;
    }
    savepoints_.resize(pick(savepoints_.size()) + 1);
    if (chance(2)) {
      txn.release(savepoints_.back().first);
      savepoints_.pop_back();
      return;
    }
    txn.roll_back_to(savepoints_.back().first);
    tables = savepoints_.back().second;
    EXPECT_EQ(read_tables(*txn.reader()), tables);
  }

  std::mt19937 random_;
  const size_t most_pages_;
  std::vector<std::pair<WriteTxn::Savepoint, Tables>> savepoints_;
};

}  // namespace vorlane
