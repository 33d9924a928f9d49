#include "mem/write/remember.h"

#include "mem/write/remember_keyed.h"
#include "python/binding/dict.h"
#include "python/binding/floats.h"
#include "python/json.h"
#include "python/memory/memory.h"
#include "python/memory/records.h"

namespace vorlane {
namespace {

// All of a batch have the right shape before the first is read.
using Entries = std::vector<std::tuple<Dict, std::string>>;

// The order in which the keys are read decides which error a caller sees.
NewAtom new_atom_from_py(const Dict& dict) {
  NewAtom atom{.kind = dict.require<std::string>("kind", "atom dict"),
               .text = dict.require<Text>("text", "atom dict"),
               .payload = dict.get<JsonValue>("payload").value_or(JsonValue())};
  atom.importance = dict.get<float>("importance").value_or(atom.importance);
  atom.confidence = dict.get<float>("confidence").value_or(atom.confidence);
  atom.created_at = dict.get<int64_t>("created_at");
  atom.expires_at = dict.get<int64_t>("expires_at");
  atom.immutable = dict.get<bool>("immutable").value_or(atom.immutable);
  atom.embedding = dict.get<Embedding>("embedding");
  return atom;
}

std::vector<KeyedAtom> keyed_atoms_from_py(const Entries& entries) {
  std::vector<KeyedAtom> atoms;
  atoms.reserve(entries.size());
  for (const auto& [dict, key] : entries) atoms.push_back({new_atom_from_py(dict), key});
  return atoms;
}

int64_t remember_one(const Memory& memory, std::string_view region, Dict dict) {
  const NewAtom atom = new_atom_from_py(dict);
  return memory.run([&](MemoryEngine& engine) { return remember(engine, region, atom); });
}

std::vector<int64_t> remember_many(const Memory& memory, std::string_view region, std::vector<Dict> dicts) {
  std::vector<NewAtom> atoms;
  atoms.reserve(dicts.size());
  for (const Dict& dict : dicts) atoms.push_back(new_atom_from_py(dict));
  return memory.run([&](MemoryEngine& engine) { return remember_batch(engine, region, atoms); });
}

RememberOutcome add_one(const Memory& memory, std::string_view region, Dict dict, std::string_view key) {
  const NewAtom atom = new_atom_from_py(dict);
  return memory.run(
      [&](MemoryEngine& engine) { return remember_if_absent_keyed(engine, region, atom, key); });
}

std::vector<RememberOutcome> add_many(const Memory& memory, std::string_view region, Entries entries) {
  const std::vector<KeyedAtom> atoms = keyed_atoms_from_py(entries);
  return memory.run(
      [&](MemoryEngine& engine) { return remember_if_absent_keyed_batch(engine, region, atoms); });
}

int64_t replace_one(const Memory& memory, std::string_view region, Dict dict, std::string_view key) {
  const NewAtom atom = new_atom_from_py(dict);
  return memory.run(
      [&](MemoryEngine& engine) { return remember_replacing_keyed(engine, region, atom, key).id; });
}

PyRef replace_many(const Memory& memory, std::string_view region, Entries entries) {
  const std::vector<KeyedAtom> atoms = keyed_atoms_from_py(entries);
  const std::vector<RememberOutcome> outcomes =
      memory.run([&](MemoryEngine& engine) { return remember_replacing_keyed_batch(engine, region, atoms); });
  return make_list(outcomes, [](const RememberOutcome& outcome) { return to_python(outcome.id); });
}

}  // namespace

std::vector<FunctionDefinition> describe_remember_methods() {
  return {
      define_method<remember_one>(
          "remember($self, region, atom)",
          "Remember one atom (a dict with `kind` + `text`, and optionally `payload`,\n"
          "`importance`, `confidence`, `created_at`, `expires_at`, `immutable`,\n"
          "`embedding`). A supplied embedding skips passage embedding but is still\n"
          "validated against the region's dimension and finite-value rules. Times are\n"
          "microseconds since 1970. Returns the atom id."),
      define_method<add_one>("remember_if_absent_keyed($self, region, atom, key)",
                             "Remember one atom under a non-replacing idempotency key. An identical retry\n"
                             "returns the original id with `inserted = false`; changed reuse of a live key\n"
                             "fails without modifying the stored atom."),
      define_method<add_many>(
          "remember_if_absent_keyed_batch($self, region, entries)",
          "Store `(atom, key)` pairs atomically without replacing any live key. Outcomes\n"
          "preserve input order and distinguish inserts from exact replays."),
      define_method<replace_one>(
          "remember_replacing_keyed($self, region, atom, key)",
          "Remember one atom as the sole occupant of `key`, superseding whatever atom\n"
          "that key named before, even an immutable one. Insert, rebind and the old\n"
          "row's delete commit together, so concurrent writers to one key serialize\n"
          "instead of each inserting. Returns the atom's id; an identical retry returns\n"
          "the stored one untouched. Keys are scoped to `(region, kind)`."),
      define_method<replace_many>(
          "remember_replacing_keyed_batch($self, region, entries)",
          "`remember_replacing_keyed` over `(atom, key)` pairs in one transaction, which\n"
          "keeps bulk ingest at one fsync for the batch rather than one per atom. Returns\n"
          "their ids, in order. Keys must be distinct within a batch."),
      define_method<remember_many>("remember_batch($self, region, atoms)",
                                   "Remember a list of atom dicts in one transaction. Returns their ids."),
  };
}

}  // namespace vorlane
