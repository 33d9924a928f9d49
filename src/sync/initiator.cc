#include "sync/initiator.h"

#include <algorithm>
#include <set>

#include "core/database.h"
#include "sql/schema/tree_names.h"
#include "sync/diff.h"
#include "sync/table_source.h"

namespace vorlane {
namespace {

// In the order of their names.
std::vector<TableInfo> ask_for_tables(SyncTransport& peer) {
  peer.send(message::TableListRequest{.crdt_aware = false});
  std::vector<TableInfo> tables = expect_message<message::TableListResponse>(peer.receive()).tables;
  check_table_list(peer, tables);
  std::ranges::sort(tables, {}, &TableInfo::name);
  return tables;
}

// The names of both sides, each once and in order. But the definitions go first, beginning with those of
// tables: rows must not arrive in a table that the peer then finds to be another one, or a view.
std::vector<std::string_view> sync_table_names(std::span<const TableInfo> local,
                                               std::span<const TableInfo> remote) {
  std::set<std::string_view> sorted;
  for (const auto tables : {local, remote})
    for (const TableInfo& table : tables) sorted.insert(table.name);
  std::vector<std::string_view> names;
  for (const std::string_view tree : {kSchemaTree, kMatviewTree, kTriggerTree, kViewTree})
    if (sorted.erase(tree) != 0) names.push_back(tree);
  names.insert(names.end(), sorted.begin(), sorted.end());
  return names;
}

PatchCounts push_patch(SyncTransport& peer, const PatchWriter& patch) {
  peer.send(message::PatchData{patch.bytes()});
  return expect_message<message::PatchAck>(peer.receive()).counts;
}

class Initiator {
 public:
  Initiator(SyncTransport& peer, ReadTxn& snapshot, uint64_t node_id)
      : peer_(peer), snapshot_(snapshot), node_id_(node_id) {}

  std::vector<SyncedTable> run(std::span<const TableInfo> remote) {
    const auto local = report_failure_to_peer(peer_, [&] { return local_table_list(snapshot_); });
    check_table_list(peer_, local);
    for (const std::string_view name : sync_table_names(local, remote))
      sync_table(std::string(name), find_table_info(local, name), find_table_info(remote, name));
    peer_.send(message::Done{});
    peer_.shut_down();
    std::ranges::sort(synced_, {}, &SyncedTable::name);
    return std::move(synced_);
  }

 private:
  // One of the two may be null.
  void sync_table(const std::string& name, const TableInfo* local, const TableInfo* remote) {
    if (local != nullptr && remote != nullptr && same_subtree(local->root_hash, remote->root_hash)) return;
    peer_.send(message::TableSyncBegin{local != nullptr ? *local : TableInfo{name, kNoPage, {}}});
    if (local != nullptr) push_table(*local, remote);
    peer_.send(message::TableSyncEnd{name});
  }

  // A table that the peer lacks is sent even when it is empty, so that the peer creates it.
  void push_table(const TableInfo& local, const TableInfo* remote) {
    const PatchWriter patch = report_failure_to_peer(peer_, [&] {
      if (remote == nullptr) return collect_tree_entries(snapshot_, local.root_page, node_id_);
      return compute_diff(snapshot_, {local.root_page, remote->root_page}, node_id_, peer_);
    });
    if (remote == nullptr || patch.size() > 0)
      synced_.push_back({local.name, push_patch(peer_, patch).applied});
  }

  SyncTransport& peer_;
  ReadTxn& snapshot_;
  const uint64_t node_id_;
  std::vector<SyncedTable> synced_;
};

}  // namespace

std::vector<SyncedTable> run_initiator_session(SyncTransport& peer, DatabaseCore& database,
                                               uint64_t node_id) {
  const std::vector<TableInfo> remote = ask_for_tables(peer);
  return Initiator(peer, *database.begin_read(), node_id).run(remote);
}

}  // namespace vorlane
