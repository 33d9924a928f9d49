#include "mem/open.h"

#include <mutex>
#include <utility>

#include "mem/error.h"
#include "mem/region/locked_write.h"
#include "mem/repair/repair.h"
#include "mem/tables/schema.h"

namespace vorlane {
namespace {

// The engine keeps its database open, so the database must not keep the engine.
struct EngineOfDatabase {
  std::mutex mutex;  // held while it is opened
  std::weak_ptr<MemoryEngine> engine;
};

void prepare_tables(DatabaseCore& database) {
  Connection connection(database.shared_from_this());
  if (!has_memory_schema(connection)) {
    LockedWrite write(database, connection, LockedWrite::Graph);
    create_memory_schema(connection);
    write.commit();
  }
  check_memory_schema(connection);
  repair_memories(database, connection);
}

}  // namespace

std::shared_ptr<MemoryEngine> open_memory_engine(std::shared_ptr<DatabaseCore> database) {
  return with_mem_errors([&] {
    EngineOfDatabase& known = database->attachments().get<EngineOfDatabase>();
    const std::lock_guard lock(known.mutex);
    if (auto engine = known.engine.lock()) return engine;
    prepare_tables(*database);
    auto engine = std::make_shared<MemoryEngine>(database);
    known.engine = engine;
    return engine;
  });
}

}  // namespace vorlane
