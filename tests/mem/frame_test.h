#pragma once

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/byte_order.h"
#include "mem/memory_test.h"
#include "mem/region/region_write.h"
#include "mem/tables/schema.h"
#include "mem/tables/sealed_segment.h"
#include "txn/read_txn.h"
#include "txn/write_txn.h"
#include "vector/chunked_tree.h"

namespace vorlane {

// Atoms and segments as far as the frames and the repairs look into them: rows, trees and keys.
class FrameTest : public MemoryTest {
 protected:
  static KeyRef reserve_key(RegionWrite& write) {
    return write.reserve_keys({{{allocate_ids(write.connection(), kNextAtomId, 1), {}}}}).front();
  }

  static KeyRef add_atom(RegionWrite& write) {
    const Region& region = write.region();
    const KeyRef key = region.encrypted() ? reserve_key(write)
                                          : KeyRef{allocate_ids(write.connection(), kNextAtomId, 1), 0, 0};
    write.connection().execute(
        fmt::format("INSERT INTO {} (id, region_id, kind, created_at, accessed_at, {}) "
                    "VALUES ({}, {}, 'fact', CURRENT_TIMESTAMP, CURRENT_TIMESTAMP, $1, {})",
                    region.atom_table,
                    region.encrypted() ? "sealed, key_slot, key_gen" : "embedding, payload", key.owner_id,
                    region.id, region.encrypted() ? fmt::format("{}, {}", key.slot, key.generation) : "'{}'"),
        Row{region.encrypted() ? Value::blob("sealed")
                               : Value::vector(std::vector<float>(region.model.dim))});
    write.note_changed({&key.owner_id, 1});
    return key;
  }

  static KeyRef add_segment(RegionWrite& write) {
    const KeyRef key = reserve_key(write);
    write.connection().execute(
        fmt::format("INSERT INTO memory_meta VALUES ('annseg_slot:{0}', {1}), ('annseg_gen:{0}', {2}), "
                    "('annseg_id:{0}', {3})",
                    write.region().id, key.slot, key.generation, key.owner_id));
    std::string count;
    append_le<uint32_t>(count, 1);
    ChunkedTreeWriter chunks(*write.connection().txn().writer(), segment_tree_name(write.region().atoms()),
                             count);
    chunks.append("body");
    chunks.finish();
    return key;
  }

  // Two atoms, the first with all that can hang on one, and in an encrypted region a segment.
  RegionHandle create_filled(std::string_view name, bool encrypted) {
    const RegionHandle region = create(name, encrypted);
    write_region(*database_, *region, [&](RegionWrite& write) {
      const int64_t first = add_atom(write).owner_id, second = add_atom(write).owner_id;
      for (const char* insert :
           {"memory_edges VALUES ({1}, {2}, 'similar_to', 1, NULL), ({1}, {2}, 'causes', 1, NULL)",
            "memory_similarity_policies VALUES ({0}, {1}, 1, 1, '[]')",
            "memory_similarity_edges VALUES ({1}, {2})",
            "memory_idempotency VALUES ({0}, 'fact', 'key', 'request', {1})"})
        write.connection().execute("INSERT INTO " +
                                   fmt::format(fmt::runtime(insert), region->id, first, second));
      if (encrypted) add_segment(write);
    });
    return region;
  }

  // What the database and its key stores hold. What there is none of is left out.
  std::string contents() const {
    std::string text;
    const auto add = [&](std::string_view label, const std::string& items) {
      if (!items.empty()) text += fmt::format("{}{} {}", text.empty() ? "" : "; ", label, items);
    };
    const auto owners = [](const std::vector<KeyRef>& keys) {
      return fmt::to_string(fmt::join(owners_of(keys), ", "));
    };
    KeyRegistry& keys = database_->keys();
    add("regions", sql("SELECT id FROM memory_regions"));
    if (keys.has_region_store()) add("region keys", owners(keys.scan_region_slots()));
    for (const std::string& table : Connection(database_).tables())
      if (table.starts_with("memory_atoms")) add("atoms", sql("SELECT id FROM " + table));
    if (keys.has_atom_store()) add("keys", owners(keys.scan_atom_slots()));
    add("edges", sql("SELECT src_id, kind FROM memory_edges"));
    add("policies", sql("SELECT src_id FROM memory_similarity_policies"));
    add("pairs", sql("SELECT src_id FROM memory_similarity_edges"));
    add("keyed", sql("SELECT atom_id FROM memory_idempotency"));
    add("bindings", sql("SELECT key FROM memory_meta WHERE key LIKE 'annseg_id%'"));
    for (const std::string& tree : database_->begin_read()->table_names())
      if (const auto region = region_of_segment_tree(tree)) add("tree", std::to_string(*region));
    return text;
  }

  // The contents after create_filled() in a new database.
  static constexpr const char* kFilledPlaintext =
      "regions 1; atoms 1, 2; edges 1|causes, 1|similar_to; policies 1; pairs 1; keyed 1";
  static constexpr const char* kFilledEncrypted =
      "regions 1; region keys 1; atoms 1, 2; keys 1, 2, 3; edges 1|causes, 1|similar_to; policies 1; pairs "
      "1; "
      "keyed 1; bindings annseg_id:1; tree 1";
};

}  // namespace vorlane
