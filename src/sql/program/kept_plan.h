#pragma once

#include <memory>
#include <mutex>

namespace vorlane {

class Catalog;
class Program;
struct Statement;

// The program of one parsed statement, kept from run to run. It is good while the catalog has the same
// objects, and so for all sessions, but for those with TEMP tables: names may mean something else there. It
// hangs on the statement, and any thread may call it.
class KeptPlan {
 public:
  // For the statement on which it hangs; the program refers to it. Null unless that is a query or changes
  // rows.
  std::shared_ptr<Program> find(const Statement& statement, const Catalog& catalog);

 private:
  struct Entry;

  std::mutex mutex_;  // held to copy a pointer
  std::shared_ptr<Entry> shared_;
  std::shared_ptr<Entry> private_;  // of the last session with TEMP tables that asked
};

}  // namespace vorlane
