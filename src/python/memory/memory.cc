#include "python/memory/memory.h"

#include "mem/read/list_regions.h"
#include "mem/reembed/reembed.h"
#include "mem/region/attach.h"
#include "mem/region/create.h"
#include "mem/region/drop.h"
#include "mem/region/reclassify.h"
#include "python/memory/models.h"
#include "python/memory/records.h"

namespace vorlane {
namespace {

// Runs an operation that gives a region its embedder.
template <auto operation>
auto with_embedder(const Memory& memory, std::string_view name, PyObject* object) {
  const std::shared_ptr<Embedder> embedder = embedder_from_py(object);
  return memory.run([&](MemoryEngine& engine) { return operation(engine, name, embedder); });
}

int64_t attach(MemoryEngine& engine, std::string_view name, std::shared_ptr<Embedder> embedder) {
  return attach_existing_region(engine, name, std::move(embedder));
}

std::vector<RegionIdentity> list_regions(const Memory& memory) {
  return memory.run([](MemoryEngine& engine) { return operational_regions(engine.database()); });
}

std::optional<RegionIdentity> find_region(const Memory& memory, std::string_view name) {
  return memory.run([&](MemoryEngine& engine) { return region_identity(engine.database(), name); });
}

void drop(const Memory& memory, std::string_view name) {
  memory.run([&](MemoryEngine& engine) { drop_region(engine, name); });
}

void reclassify(const Memory& memory, std::string_view name, std::string_view model_id) {
  memory.run([&](MemoryEngine& engine) { reclassify_region(engine, name, model_id); });
}

std::vector<FunctionDefinition> describe_region_methods() {
  return {
      define_method<with_embedder<create_region>>(
          "create_region($self, name, embedder)",
          "Create a plaintext region bound to `embedder`, or attach the one that is there."),
      define_method<with_embedder<create_encrypted_region>>(
          "create_encrypted_region($self, name, embedder)",
          "Create an encrypted region (per-atom sealing + crypto-erasure), or attach the one\n"
          "that is there. Requires the database to have been opened with `region_keys=True`."),
      define_method<list_regions>(
          "regions($self)",
          "Identities for operational regions whose persisted key state is live. No\n"
          "embedder or attachment is needed, but encrypted rows still authenticate their\n"
          "region-key binding. Use `Database.memory_maintenance().regions()` to inventory\n"
          "rows whose content key may already be unavailable."),
      define_method<find_region>("region($self, name)",
                                 "One operational region identity, including its live key-state check."),
      define_method<with_embedder<attach>>("attach_existing_region($self, name, embedder)",
                                           "Attach an existing region bound to `embedder`."),
      define_method<drop>("drop_region($self, name)",
                          "Delete a region with its atoms, and destroy the keys of an encrypted one.\n"
                          "A name that no region has is no error."),
      define_method<reclassify>("reclassify_region($self, name, model_id)",
                                "Correct persisted model provenance without changing vectors. Use only when\n"
                                "the vectors are already correct and `model_id` is wrong."),
      define_method<with_embedder<reembed_region>>(
          "reembed_region($self, name, embedder)",
          "Recompute a region's vectors with a different model, from the stored text.\n"
          "For a store whose vectors are wrong, which is the opposite fault to\n"
          "`reclassify_region`. Atom ids are preserved, so edges, idempotency records,\n"
          "TTLs, confidence, scores and access counts all survive; only the vectors\n"
          "change, and the `SimilarTo` web is rebuilt over them. Refuses rather than\n"
          "converting a region holding atoms that carry a vector but no text, since no\n"
          "new vector can be computed for those."),
  };
}

}  // namespace

ClassDefinition describe_memory() {
  return {.name = "Memory",
          .doc =
              "The memory engine over a `Database`. Obtain via `db.memory()`.\n"
              "\n"
              "Shares the engine's database reference and remains usable after the\n"
              "originating Python `Database` handle closes.",
          .methods =
              join_methods({describe_region_methods(), describe_remember_methods(), describe_recall_methods(),
                            describe_atom_methods(), describe_recall_settings()})};
}

}  // namespace vorlane
