#include "mem/write/update_payload.h"

#include "base/clock.h"
#include "mem/atoms/atom_keys.h"
#include "mem/atoms/sealed_atom.h"
#include "mem/atoms/stored_json.h"
#include "mem/engine.h"
#include "mem/read_limits.h"
#include "mem/region/region_write.h"
#include "mem/tables/stored_row.h"
#include "sql/json/convert.h"

namespace vorlane {
namespace {

MemError not_live_mutable(const Region& region, int64_t atom_id) {
  return MemError(MemError::AtomNotLiveMutable, atom_id, region.name);
}

Row read_mutable_row(RegionWrite& write, int64_t atom_id, std::string_view columns) {
  const Region& region = write.region();
  const Value parameters[] = {Value::integer(atom_id), Value::integer(region.id),
                              Value::timestamp(wall_clock_micros())};
  std::vector<Row> found = write.connection().query_rows(
      fmt::format("SELECT {} FROM {} WHERE id = $1 AND region_id = $2 AND immutable = 0 "
                  "AND (expires_at IS NULL OR expires_at > $3)",
                  columns, region.atom_table),
      parameters);
  if (found.empty()) throw not_live_mutable(region, atom_id);
  return std::move(found.front());
}

// `assignment` takes the value as $1.
void update_row(RegionWrite& write, int64_t atom_id, std::string_view assignment, Value value) {
  const Value parameters[] = {std::move(value), Value::integer(atom_id)};
  write.connection().execute(
      fmt::format("UPDATE {} SET {} WHERE id = $2", write.region().atom_table, assignment), parameters);
  write.note_changed({&atom_id, 1});
}

JsonValue parse_payload(int64_t atom_id, std::string_view text) {
  auto payload = read_secret_json(text);
  if (!payload) throw invalid("atom {} payload is invalid JSON: {}", atom_id, payload.failure().message());
  return *std::move(payload);
}

bool update_plaintext(RegionWrite& write, int64_t atom_id, const JsonValue& payload) {
  const SecretBytes payload_text = render_payload(payload);
  const Row row = read_mutable_row(write, atom_id, "CAST(payload AS TEXT), text_content");
  if (parse_payload(atom_id, expect_text_value(row[0])) == payload) return false;
  check_readable({expect_text_value(row[1])}, payload);
  update_row(write, atom_id, "payload = $1", parse_jsonb_literal(view(payload_text), write.cancel()));
  return true;
}

bool update_sealed(RegionWrite& write, int64_t atom_id, const JsonValue& payload) {
  const SecretBytes payload_text = render_payload(payload);
  const Row row = read_mutable_row(write, atom_id, "sealed, key_slot, key_gen");
  const KeyRef key = decode_atom_key_ref(atom_id, row[1], row[2]);
  const std::optional<WrappedKey> wrapped_key = read_atom_key_records(write.database(), {&key, 1}).front();
  if (!wrapped_key) throw not_live_mutable(write.region(), atom_id);

  const Key32& wrap_key = write.region().keys->atom_wrap_key;
  const OpenedAtom atom = open_sealed_atom(wrap_key, *wrapped_key, atom_id, expect_blob_value(row[0]));
  const std::string_view text = atom.text();
  if (parse_payload(atom_id, atom.payload_text()) == payload) return false;
  check_readable({text}, payload);

  const std::string sealed =
      reseal_atom(wrap_key, *wrapped_key, atom_id, {atom.vector(), text, view(payload_text)});
  write.end_sealed_segment();
  update_row(write, atom_id, "sealed = $1", Value::blob(sealed));
  return true;
}

}  // namespace

bool update_atom_payload(MemoryEngine& engine, std::string_view region, int64_t atom_id,
                         const JsonValue& payload) {
  return with_mem_errors([&] {
    return write_region(engine.database(), *resolve_region(engine, region),
                        [&](RegionWrite& write) { return update_payload(write, atom_id, payload); });
  });
}

bool update_payload(RegionWrite& write, int64_t atom_id, const JsonValue& payload) {
  return (write.region().encrypted() ? update_sealed : update_plaintext)(write, atom_id, payload);
}

}  // namespace vorlane
