#pragma once

#include <memory>

#include "python/binding/definition.h"
#include "python/binding/engine_ref.h"
#include "python/sessions.h"

namespace vorlane {

class MemoryEngine;

// Python's handle on an open database. Only the thread that opened it may work with it, but any may close it
// or let go of it.
struct DatabaseHandle {
  explicit DatabaseHandle(std::shared_ptr<SqlSession> open_session)
      : thread(open_session->thread), session(std::make_shared<SessionShare>(std::move(open_session))) {}

  const uint64_t thread;
  EngineRef<SessionShare> session;  // null once closed

  // From the first memory() on, so that regions stay attached between two of them.
  mutable EngineRef<MemoryEngine> memory;
};

// The session of a handle; throws when the calling thread may not use it, or nobody any more.
SqlSession& check_owner_thread(const DatabaseHandle& handle);

template <>
inline constexpr bool kIsPythonClass<DatabaseHandle> = true;
ClassDefinition describe_database();

// The methods that check, copy and protect the database as a whole.
std::vector<FunctionDefinition> describe_database_admin();

}  // namespace vorlane
