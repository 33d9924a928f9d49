#include "mem/write/insert_atoms.h"

#include <array>
#include <numeric>

#include "base/clock.h"
#include "mem/atoms/live_atoms.h"
#include "mem/atoms/sealed_atom.h"
#include "mem/atoms/stored_json.h"
#include "mem/edges/link.h"
#include "mem/read_limits.h"
#include "mem/region/region_write.h"
#include "mem/tables/schema.h"
#include "sql/json/convert.h"

namespace vorlane {
namespace {

// Writes rows into the table of a region. Plaintext and sealed ones differ in three columns, their content.
class AtomRowWriter {
 public:
  using Content = std::array<Value, 3>;

  AtomRowWriter(RegionWrite& write, std::string_view content_columns)
      : write_(write),
        sql_(fmt::format(
            "INSERT INTO {} (id, region_id, kind, {}, score, confidence, access_count, immutable, "
            "created_at, accessed_at, expires_at) "
            "VALUES ($1, $2, $3, $4, $5, $6, $7, $8, 0, $9, $10, CURRENT_TIMESTAMP, $11)",
            write.region().atom_table, content_columns)) {}

  void insert(int64_t id, const NewAtom& atom, Content content) {
    write_.check_cancelled();
    const Value parameters[] = {
        Value::integer(id),
        Value::integer(write_.region().id),
        Value::text(atom.kind),
        std::move(content[0]),
        std::move(content[1]),
        std::move(content[2]),
        Value::real(atom.importance),
        Value::real(atom.confidence),
        Value::integer(atom.immutable),
        Value::timestamp(atom.created_at ? *atom.created_at : wall_clock_micros()),
        atom.expires_at ? Value::timestamp(*atom.expires_at) : Value(),
    };
    write_.connection().execute(sql_, parameters);
  }

 private:
  RegionWrite& write_;
  const std::string sql_;
};

void insert_plaintext(RegionWrite& write, std::span<const int64_t> ids, std::span<const PreparedAtom> atoms) {
  AtomRowWriter rows(write, "embedding, payload, text_content");
  for (size_t i = 0; i < atoms.size(); ++i) {
    const NewAtom& atom = *atoms[i].atom;
    const SecretBytes payload = render_payload(atom.payload);
    rows.insert(ids[i], atom,
                {Value::vector(atoms[i].vector()), parse_jsonb_literal(view(payload), write.cancel()),
                 Value::text(atom.text)});
  }
}

void insert_sealed(RegionWrite& write, std::span<const int64_t> ids, std::span<const PreparedAtom> atoms) {
  std::vector<Value> blobs;
  std::vector<NewKey> new_keys;
  for (size_t i = 0; i < atoms.size(); ++i) {
    write.check_cancelled();
    const NewAtom& atom = *atoms[i].atom;
    const SealedAtom sealed = seal_atom(write.region().keys->atom_wrap_key, ids[i],
                                        {atoms[i].vector(), atom.text, view(render_payload(atom.payload))});
    blobs.push_back(Value::blob(sealed.sealed));
    new_keys.push_back({ids[i], sealed.wrapped_key});
  }

  const std::vector<KeyRef> keys = write.reserve_keys(new_keys);
  AtomRowWriter rows(write, "sealed, key_slot, key_gen");
  for (size_t i = 0; i < atoms.size(); ++i) {
    const auto generation = static_cast<int64_t>(keys[i].generation);  // the store hands out no larger one
    rows.insert(ids[i], *atoms[i].atom,
                {std::move(blobs[i]), Value::integer(keys[i].slot), Value::integer(generation)});
  }
}

}  // namespace

std::vector<int64_t> insert_atoms(RegionWrite& write, std::span<const PreparedAtom> atoms) {
  if (atoms.empty()) return {};
  for (const PreparedAtom& each : atoms)
    check_readable({each.atom->kind, each.atom->text}, each.atom->payload);
  std::vector<int64_t> ids(atoms.size());
  std::iota(ids.begin(), ids.end(), allocate_ids(write.connection(), kNextAtomId, std::ssize(atoms)));
  (write.region().encrypted() ? insert_sealed : insert_plaintext)(write, ids, atoms);
  write.note_changed(ids);
  return ids;
}

int64_t insert_atom(RegionWrite& write, const PreparedAtom& atom, const Provenance& provenance) {
  const std::vector<int64_t> sources = sorted_unique_ids(provenance.sources);
  check_atoms_live(write, sources);
  const int64_t id = insert_atoms(write, {&atom, 1}).front();
  for (const int64_t source : sources)
    link_upsert_edge(
        write, {.src = id, .dst = source, .kind = EdgeKind::DerivedFrom, .evidence = provenance.evidence});
  return id;
}

}  // namespace vorlane
