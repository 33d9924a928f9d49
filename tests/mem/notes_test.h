#pragma once

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "json/read.h"
#include "json/write.h"
#include "mem/atoms/atom_keys.h"
#include "mem/atoms/sealed_atom.h"
#include "mem/edges/fetch_edges.h"
#include "mem/memory_test.h"
#include "mem/region/region_write.h"
#include "mem/write/remember.h"

namespace vorlane {

inline NewAtom note(std::string_view text, std::string_view payload = "null") {
  return {.kind = "note", .text = text, .payload = *read_json(payload)};
}

// "1>2 causes 0.5 {...}, ..."; a weight of 1 is left out.
inline std::string text_of(const std::vector<EdgeRecord>& edges) {
  std::vector<std::string> texts;
  for (const EdgeRecord& edge : edges)
    texts.push_back(fmt::format("{}>{} {}{}{}", edge.src, edge.dst, edge_kind_name(edge.kind),
                                edge.weight == 1 ? "" : fmt::format(" {}", edge.weight),
                                edge.evidence ? " " + render_json_text(*edge.evidence) : ""));
  return fmt::format("{}", fmt::join(texts, ", "));
}

// What a row holds, sealed or not.
struct AtomInRow {
  int64_t id;
  std::string text, payload;
  Embedding vector;
};

// All rows of a region. A sealed one must have its key.
inline std::vector<AtomInRow> atoms_in_rows(DatabaseCore& database, const Region& region) {
  const std::vector<Row> result =
      Connection(database.shared_from_this())
          .query_rows(fmt::format("SELECT id, {} FROM {} WHERE region_id = {} ORDER BY id",
                                  region.encrypted() ? "key_slot, key_gen, sealed"
                                                     : "text_content, CAST(payload AS TEXT), embedding",
                                  region.atom_table, region.id));
  std::vector<AtomInRow> atoms;
  for (const Row& row : result) {
    const int64_t id = row[0].as_integer();
    if (!region.encrypted()) {
      const auto vector = row[3].as_vector();
      atoms.push_back({id, row[1].as_text().str(), row[2].as_text().str(), {vector.begin(), vector.end()}});
      continue;
    }
    const auto key = read_atom_key_records(database, decode_atom_key_rows({&row, 1}, 1)).front();
    const OpenedAtom atom = open_sealed_atom(region.keys->atom_wrap_key, key.value(), id, row[3].as_bytes());
    atoms.push_back({id, std::string(atom.text()), std::string(atom.payload_text()), atom.vector()});
  }
  return atoms;
}

// "1 text {...}, ..."; a payload of null is left out.
inline std::string text_of(const std::vector<AtomInRow>& atoms) {
  std::vector<std::string> texts;
  for (const AtomInRow& atom : atoms)
    texts.push_back(
        fmt::format("{} {}{}", atom.id, atom.text,
                    atom.payload == "null" ? "" : " " + render_json_text(*read_json(atom.payload))));
  return fmt::format("{}", fmt::join(texts, ", "));
}

// The atoms that have a key in the store, in ascending order.
inline std::vector<int64_t> key_owners(DatabaseCore& database) {
  if (!database.keys().has_atom_store()) return {};
  std::vector<int64_t> owners = owners_of(database.keys().scan_atom_slots());
  std::ranges::sort(owners);
  return owners;
}

// The mock embedder, with somebody who sees each call and may change its result.
class WatchedEmbedder final : public Embedder {
 public:
  size_t dim() const override { return mock_.dim(); }
  EmbeddingMetric metric() const override { return mock_.metric(); }
  std::string model_id() const override { return mock_.model_id(); }

  std::vector<Embedding> embed(std::span<const std::string_view> texts,
                               const std::shared_ptr<CancelFlag>& cancel) override {
    calls += fmt::format("({})", fmt::join(texts, " "));
    std::vector<Embedding> vectors = mock_.embed(texts, cancel);
    if (const auto once = std::exchange(next_call, nullptr)) once(vectors);
    return vectors;
  }

  std::string calls;  // "(a b)(c)"
  std::function<void(std::vector<Embedding>&)> next_call;

 private:
  MockEmbedder mock_{8};
};

// The regions "notes" and "other", which share a table, in both kinds.
class NotesTest : public BothKindsTest {
 protected:
  NotesTest() {
    embedder_ = watched_;
    attach();
  }

  void attach() {
    create("notes", encrypted());
    create("other", encrypted());
  }

  RegionHandle notes() const { return resolve_region(engine(), "notes"); }
  std::string atoms() const { return text_of(atoms_in_rows(*database_, *notes())); }
  std::string edges(const EdgeQuery& query = {}) const {
    return text_of(fetch_edges(engine(), "notes", query));
  }

  void remember_notes(size_t count) const {
    remember_batch(engine(), "notes", std::vector(count, note("n")));
  }

  void expire(int64_t id) const {
    sql(fmt::format("UPDATE {} SET expires_at = created_at WHERE id = {}", notes()->atom_table, id));
  }

  // Takes away what the atom cannot live without and nothing else: its key, or in a plaintext region its row.
  void cripple(int64_t id) const {
    if (!encrypted()) return void(sql(fmt::format("DELETE FROM {} WHERE id = {}", notes()->atom_table, id)));
    write_region(*database_, *notes(), [&](RegionWrite& write) {
      write.erase_after_commit(atom_key_refs_by_ids(write.connection(), write.region().atoms(), {&id, 1}));
    });
  }

  const std::shared_ptr<WatchedEmbedder> watched_ = std::make_shared<WatchedEmbedder>();
};

}  // namespace vorlane
