#include "mem/write/idempotency.h"

#include <algorithm>
#include <bit>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/hex.h"
#include "crypto/blake3.h"
#include "crypto/labels.h"
#include "mem/atoms/live_atoms.h"
#include "mem/atoms/stored_json.h"
#include "mem/region/region_write.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

// A MAC over fields, each of which tells where it ends: no two lists of them give the same bytes.
class FieldMac {
 public:
  FieldMac(const Key32* key, std::string_view label) : hash_(key) { add(label); }

  template <class... Fields>
  Text finish(const Fields&... fields) {
    (add(fields), ...);
    return to_hex(view(hash_.finish<32>()));
  }

 private:
  template <std::integral Integer>
  void add(Integer value) {
    std::array<uint8_t, sizeof value> bytes;
    store_le<Integer>(bytes.data(), value);
    hash_.add(view(bytes));
  }

  void add(float value) { add(std::bit_cast<uint32_t>(value)); }

  void add(std::string_view text) {
    add(uint64_t{text.size()});
    hash_.add(text);
  }

  template <class Element, class Allocator>
  void add(const std::vector<Element, Allocator>& list) {
    add(uint64_t{list.size()});
    for (const Element element : list) add(element);
  }

  template <class Field>
  void add(const std::optional<Field>& field) {
    add(field.has_value());
    if (field) add(*field);
  }

  SecretBlake3 hash_;
};

Text idempotency_request_mac(const Key32* mac_key, const Text& key_mac, const NewAtom& atom,
                             const Provenance& provenance) {
  const SecretBytes payload = render_payload(atom.payload);
  const SecretBytes evidence = provenance.evidence ? render_evidence(*provenance.evidence) : SecretBytes();
  return FieldMac(mac_key, label::kIdempotencyRequestMac)
      .finish(key_mac, atom.kind, atom.text, view(payload), atom.importance, atom.confidence, atom.created_at,
              atom.expires_at, atom.immutable, atom.embedding, sorted_unique_ids(provenance.sources),
              view(evidence));
}

// The row of a key, whose atom may be long gone.
struct StoredBinding {
  Value request_mac;
  int64_t atom_id;
};

std::optional<StoredBinding> read_binding(const RegionView& view, const KeyedRequest& request) {
  const Value key[] = {Value::integer(view.region().id), Value::text(request.atom->kind),
                       Value::text(request.key_mac)};
  const std::vector<Row> found = view.connection().query_rows(
      "SELECT request_mac, atom_id FROM memory_idempotency WHERE region_id = $1 AND kind = $2 AND key_mac = "
      "$3",
      key);
  if (found.empty()) return std::nullopt;
  return StoredBinding{found[0][0], expect_integer_value(found[0][1])};
}

}  // namespace

KeyedRequest make_keyed_request(const Key32* mac_key, std::string_view key, const NewAtom& atom,
                                const Provenance& provenance) {
  const Text key_mac = FieldMac(mac_key, label::kIdempotencyKeyMac).finish(atom.kind, key);
  return {&atom, key_mac, idempotency_request_mac(mac_key, key_mac, atom, provenance)};
}

IdempotencyBindings lookup_idempotency_bindings(const RegionView& view,
                                                std::span<const KeyedRequest> requests) {
  std::vector<std::optional<StoredBinding>> stored;
  std::vector<int64_t> bound_ids;
  for (const KeyedRequest& request : requests) {
    view.check_cancelled();
    stored.push_back(read_binding(view, request));
    if (stored.back()) bound_ids.push_back(stored.back()->atom_id);
  }

  const std::vector<int64_t> live = live_atoms_among(view, bound_ids, wall_clock_micros());
  IdempotencyBindings bindings(requests.size());
  for (size_t i = 0; i < requests.size(); ++i)
    if (stored[i] && std::ranges::binary_search(live, stored[i]->atom_id))
      bindings[i] = {stored[i]->atom_id,
                     expect_text_value(stored[i]->request_mac) == requests[i].request_mac};
  return bindings;
}

std::vector<std::optional<int64_t>> bound_atoms(const RegionView& view,
                                                std::span<const KeyedRequest> requests) {
  std::vector<std::optional<int64_t>> atoms;
  for (const KeyedRequest& request : requests) {
    const std::optional<StoredBinding> binding = read_binding(view, request);
    atoms.push_back(binding ? std::optional(binding->atom_id) : std::nullopt);
  }
  return atoms;
}

void bind_idempotency_key(RegionWrite& write, const KeyedRequest& request, int64_t atom_id) {
  write.check_cancelled();
  const Value row[] = {Value::integer(write.region().id), Value::text(request.atom->kind),
                       Value::text(request.key_mac), Value::text(request.request_mac),
                       Value::integer(atom_id)};
  write.connection().execute(
      "INSERT INTO memory_idempotency (region_id, kind, key_mac, request_mac, atom_id) VALUES ($1, $2, $3, "
      "$4, $5) "
      "ON CONFLICT (region_id, kind, key_mac) "
      "DO UPDATE SET request_mac = excluded.request_mac, atom_id = excluded.atom_id",
      row);
}

}  // namespace vorlane
