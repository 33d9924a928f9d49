#include "sync/responder.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <optional>

#include "base/utf8.h"
#include "core/database.h"
#include "sync/apply.h"
#include "sync/limits.h"
#include "sync/table_source.h"

namespace vorlane {
namespace {

Patch decode_plain_patch(SyncTransport& peer, std::string_view bytes) {
  try {
    const Patch patch = Patch::decode(bytes);
    if (patch.mode() == PatchMode::Plain) return patch;
  } catch (const PatchError& error) {
    report_error_to_peer(peer, error.what());
    throw SyncError(SyncError::Patch, {error.what()});
  }
  report_error_to_peer(peer, "patch CRDT mode differs from the negotiated session");
  throw SyncError(SyncError::Handshake, {"patch uses a different CRDT mode"});
}

// Keeps the page cache small while it lives. The peer could fill it, with pages that are wanted once.
class SmallCache {
 public:
  explicit SmallCache(TxnManager& manager) noexcept : manager_(manager) {
    manager_.pages().resize(std::min(manager_.options().cache_size, SyncLimits::kKeptPages));
  }
  SmallCache(const SmallCache&) = delete;
  SmallCache& operator=(const SmallCache&) = delete;
  ~SmallCache() { manager_.pages().resize(manager_.options().cache_size); }

 private:
  TxnManager& manager_;
};

// A request that is out of place is answered with an error, and the session goes on. What leaves the database
// or the stream in doubt ends it.
class Responder {
 public:
  Responder(SyncTransport& peer, DatabaseCore& database)
      : peer_(peer),
        database_(database),
        snapshot_(database.begin_read()),
        generation_(snapshot_->generation()) {}

  std::vector<SyncedTable> run() {
    advertise_tables();
    while (!done_) std::visit([this](const auto& received) { handle(received); }, peer_.receive());
    return std::move(synced_);
  }

 private:
  void advertise_tables() {
    const auto tables = report_failure_to_peer(peer_, [&] { return local_table_list(*snapshot_); });
    check_table_list(peer_, tables);
    for (const TableInfo& table : tables) sources_.try_emplace(table.name, *snapshot_, table.root_page);
    peer_.send(message::TableListResponse{tables});
  }

  void handle(const message::TableSyncBegin& begin) {
    const TableInfo& table = begin.table;
    if (active_) return answer("nested table sync scope");
    if (is_reserved_table(table.name)) return answer("reserved tables cannot be synchronized directly");
    if (table.root_page == kNoPage && !sources_.contains(table.name))
      return answer("table was advertised by neither peer");
    active_ = table.name;
  }

  void handle(const message::TableSyncEnd& end) {
    if (active_ != end.name) return answer("table sync end does not match the active table");
    active_.reset();
  }

  void handle(const message::DigestRequest& request) {
    serve_page("digest", request.page_ids, [this](TableSyncSource& source, PageId id) {
      peer_.send(message::DigestResponse{{source.page_digest_for(id)}});
    });
  }

  void handle(const message::EntriesRequest& request) {
    serve_page("entries", request.page_ids, [this](TableSyncSource& source, PageId id) {
      peer_.send(message::EntriesResponse{source.leaf_diff_entries(id).entries()});
    });
  }

  void handle(const message::PatchData& data) {
    if (!active_) return answer("patch outside a table sync");
    const Patch patch = decode_plain_patch(peer_, data.patch);
    summary_size_ += sizeof(SyncedTable) + active_->size();
    if (summary_size_ > SyncLimits::kSummary) refuse_session(peer_, "too many patches in one session");
    const std::optional<ApplyOutcome> outcome =
        report_failure_to_peer(peer_, [&] { return apply_patch(database_, *active_, patch, generation_); });
    if (!outcome) refuse_session(peer_, "sync target changed after its table list was advertised");
    generation_ = outcome->generation;
    synced_.push_back({*active_, outcome->counts.applied});
    peer_.send(message::PatchAck{outcome->counts});
  }

  void handle(const message::Done&) {
    if (active_) throw SyncError(SyncError::UnexpectedMessage, {"TableSyncEnd", "Done"});
    peer_.shut_down();
    done_ = true;
  }

  void handle(const message::Error& error) { throw SyncError(SyncError::Remote, {error.message}); }

  template <class Other>
  void handle(const Other&) {
    answer("unexpected message in table sync");
  }

  template <class Serve>
  void serve_page(std::string_view wanted, std::span<const PageId> ids, const Serve& serve) {
    if (!active_) return answer(fmt::format("{} request outside a table sync", wanted));
    const auto source = sources_.find(*active_);
    if (source == sources_.end())
      return answer(fmt::format("table '{}' was not advertised", to_utf8_lossy(*active_)));
    if (ids.size() != 1 || ids.front() == kNoPage)
      return answer(fmt::format("{} request must contain exactly one page", wanted));
    try {
      serve(source->second, ids.front());
    } catch (const StorageError& error) {
      if (error.kind() == StorageError::Interrupted) throw;
      answer(error.what());
    }
  }

  void answer(std::string error) { peer_.send(message::Error{std::move(error)}); }

  SyncTransport& peer_;
  DatabaseCore& database_;
  const std::unique_ptr<ReadTxn> snapshot_;  // what the peer compares with, whatever it has pushed since
  std::map<std::string, TableSyncSource> sources_;

  uint64_t generation_;                // that the database has unless somebody else writes
  std::optional<std::string> active_;  // the table between its TableSyncBegin and TableSyncEnd
  std::vector<SyncedTable> synced_;
  size_t summary_size_ = 0;  // the bytes that synced_ takes
  bool done_ = false;
};

}  // namespace

std::vector<SyncedTable> serve_sync_session(SyncTransport& peer, DatabaseCore& database) {
  SyncMessage first = peer.receive();
  if (std::holds_alternative<message::Done>(first)) {
    peer.shut_down();
    return {};
  }
  if (expect_message<message::TableListRequest>(std::move(first)).crdt_aware) {
    report_error_to_peer(peer, "peers use different CRDT modes");
    throw SyncError(SyncError::Handshake, {"peer uses a different CRDT mode"});
  }
  const SmallCache small_cache(database.txn_manager());
  return Responder(peer, database).run();
}

}  // namespace vorlane
