#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "base/fork_guard.h"
#include "core/database.h"
#include "sql/schema/catalog.h"

namespace vorlane {

// The TEMP tables of sessions that have ended. Dropping them takes the write transaction, which somebody else
// may have just then, so they wait here until some connection finds it free. There is one for each open
// database, and any thread may call it.
class DeferredTempDrops {
 public:
  // The first session of an opened database makes it: TEMP tables that it finds were left by a crash.
  explicit DeferredTempDrops(const SchemaObjects& found);

  // Neither of these fails, nor does anything in a forked child.

  // Takes over what a session has created.
  void add(const NameMap<std::string>& temp_names) noexcept;

  // Drops all that wait, or nothing when somebody is writing.
  void drain(DatabaseCore& database) noexcept {
    if (is_waiting_.load(std::memory_order_relaxed)) [[unlikely]]
      try_drop(database);
  }

 private:
  void try_drop(DatabaseCore& database) noexcept;
  void drop(DatabaseCore& database);

  const ForkGuard fork_guard_;
  std::mutex mutex_;
  std::vector<std::string> tables_;      // by their stored names, which never come again
  std::atomic<bool> is_waiting_{false};  // whether there are any
};

}  // namespace vorlane
