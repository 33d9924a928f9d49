#include "mem/read/list_regions.h"

#include "mem/notes_test.h"
#include "mem/region/reclassify.h"
#include "mem/region/region_read.h"

namespace vorlane {
namespace {

class RegionListTest : public MemoryTest {
 protected:
  void mark_for_reembedding(std::string_view name) const {
    Connection connection(database_);
    write_reembed_mark(connection, *region_row_by_name(connection, name), {{"next", 4}});
  }

  void erase_key_of(std::string_view name) const {
    Connection connection(database_);
    KeyLifecycleGuard lifecycle(database_->keys(), database_->lock_memory_graph());
    database_->keys().erase_region_key(lifecycle, *region_row_by_name(connection, name)->key());
  }

  std::vector<std::string> inventory() const {
    std::vector<std::string> lines;
    for (const auto& [region, live_atoms, unavailable] : region_inventory(*database_))
      lines.push_back(region.name + ": " + (live_atoms ? std::to_string(*live_atoms) : unavailable.value()));
    return lines;
  }

  std::string reclassify_failure(std::string_view name) const {
    return failure_of([&] { reclassify_region(engine(), name, "right"); });
  }
};

TEST_F(RegionListTest, OnlyTheInventoryGoesOnAfterEveryBadRegion) {
  for (const char* name : {"b", "ab", "marked", "forgotten", "damaged"}) create(name, true);
  create("a", false);
  for (const char* name : {"a", "b"})
    remember_batch(engine(), name, {{note("live"), {.kind = "note", .text = "expired", .expires_at = 1}}});
  mark_for_reembedding("marked");
  EXPECT_EQ(operational_regions(*database_).size(), 6);

  erase_key_of("forgotten");
  const std::string forgotten =
      "region 'forgotten' has been forgotten: its content key was cryptographically erased";
  EXPECT_EQ(failure_of([&] { operational_regions(*database_); }), forgotten);
  EXPECT_EQ(stored_regions(*database_).size(), 6);

  sql("UPDATE memory_regions SET rsk_gen = -1 WHERE name = 'damaged'");
  EXPECT_EQ(failure_of([&] { stored_regions(*database_); }), "key generation out of range");
  EXPECT_EQ(inventory(),
            (std::vector<std::string>{"a: 1", "ab: 0", "b: 1", "damaged: key generation out of range",
                                      "forgotten: " + forgotten,
                                      "marked: region 'marked' stopped during re-embedding to 'next'; resume "
                                      "reembed_region before using it"}));

  sql("ALTER TABLE memory_regions DROP COLUMN rsk_gen");
  EXPECT_EQ(failure_of([&] { check_region_table(*database_); }),
            "incompatible memory schema: memory_regions lacks 'rsk_gen'");
}

TEST_F(RegionListTest, AnotherLabelDetachesARegionThatIsAtRest) {
  const RegionHandle region = create("notes", true);
  reclassify_region(engine(), "Notes", embedder_->model_id());
  EXPECT_EQ(resolve_region(engine(), "notes"), region);

  create("marked", false);
  mark_for_reembedding("marked");
  EXPECT_EQ(reclassify_failure("marked"),
            "region 'marked' is part-way through a re-embed to 'next'; finish or resume that with "
            "reembed_region before relabelling it");
  EXPECT_EQ(reclassify_failure("Other"), "region 'other' not found (call create_region first)");
  {
    const RegionInUseGuard in_use = pin_region(*database_, *region);
    EXPECT_EQ(reclassify_failure("notes"), "memory region 1 is in use by another operation");
  }

  reclassify_region(engine(), "notes", " right ");
  EXPECT_EQ(region_identity(*database_, "notes")->model, (EmbeddingModel{"right", 8}));
  EXPECT_EQ(engine().regions().find("notes"), nullptr);
}

}  // namespace
}  // namespace vorlane
