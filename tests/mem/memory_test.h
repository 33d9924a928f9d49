#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>

#include "core/database_test.h"
#include "mem/error.h"
#include "mem/mocks.h"
#include "mem/open.h"
#include "mem/region/create.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"
#include "support/failure.h"

namespace vorlane {

// An open memory engine over a database with region keys, which is quick to open again.
class MemoryTest : public DatabaseTest {
 protected:
  MemoryTest() {
    builder_.region_keys = true;
    builder_.sync_mode = SyncMode::Off;
    create_quick();
    open();
  }

  void open() {
    database_ = builder_.open();
    engine_ = open_memory_engine(database_);
  }
  void close() {
    engine_.reset();
    database_.reset();
  }
  // Regions must be attached again afterwards, which create() does.
  void reopen() {
    close();
    open();
  }

  MemoryEngine& engine() const { return *engine_; }

  RegionHandle create(std::string_view name, bool encrypted) {
    (encrypted ? create_encrypted_region : create_region)(engine(), name, embedder_);
    return resolve_region(engine(), name);
  }

  // Runs a statement and gives its rows as "1|a, 2|b".
  std::string sql(std::string_view statement) const {
    std::string rows;
    for (const Row& row : Connection(database_).query_rows(statement))
      for (const Value& value : row)
        rows += (&value != &row.front() ? "|" : rows.empty() ? "" : ", ") + value_to_display(value);
    return rows;
  }

  std::shared_ptr<Embedder> embedder_ = std::make_shared<MockEmbedder>(8);
  std::shared_ptr<DatabaseCore> database_;
  std::shared_ptr<MemoryEngine> engine_;
};

// For what holds in both kinds of region. The parameter says whether it is encrypted:
//
//   using RememberTest = BothKindsTest;
//   INSTANTIATE_TEST_SUITE_P(, RememberTest, testing::Bool(), kind_of_region);
class BothKindsTest : public MemoryTest, public testing::WithParamInterface<bool> {
 protected:
  static bool encrypted() { return GetParam(); }
};

inline std::string kind_of_region(const testing::TestParamInfo<bool>& info) {
  return info.param ? "Encrypted" : "Plaintext";
}

}  // namespace vorlane
