#include "mem/atoms/stored_atom.h"

#include <algorithm>
#include <utility>

#include "mem/atoms/atom_keys.h"
#include "mem/atoms/live_atoms.h"
#include "mem/error.h"
#include "mem/region/region_view.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

// The columns of select_atoms(): those of every row, then those of its kind of region.
constexpr std::string_view kFactColumns =
    "id, kind, score, confidence, created_at, expires_at, immutable, access_count, accessed_at";
enum : size_t {
  kId,
  kKind,
  kScore,
  kConfidence,
  kCreated,
  kExpires,
  kImmutable,
  kAccesses,
  kAccessed,
  kRest
};
enum : size_t { kText = kRest, kPayload, kEmbedding };
enum : size_t { kKeySlot = kRest, kKeyGeneration, kSealed };

std::string_view plaintext_columns(AtomDetail detail) {
  if (detail == AtomDetail::Facts) return "";
  return detail == AtomDetail::Content ? ", text_content, CAST(payload AS TEXT)"
                                       : ", text_content, CAST(payload AS TEXT), embedding";
}

std::string_view encrypted_columns(AtomDetail detail) {
  return detail == AtomDetail::Facts ? ", key_slot, key_gen" : ", key_slot, key_gen, sealed";
}

}  // namespace

StoredAtom::StoredAtom(const Region& region, Row row, const std::optional<WrappedKey>& wrapped_key)
    : region_(&region),
      row_(std::move(row)),
      id_(expect_integer_value(row_[kId])),
      wrapped_key_(wrapped_key) {}

const Value& StoredAtom::column(size_t position) const {
  VORLANE_CHECK(position < row_.size(), "an atom was read with too little detail");
  return row_[position];
}

bool StoredAtom::is_erased() const noexcept { return region_->encrypted() && !wrapped_key_; }

AtomFacts StoredAtom::facts() const {
  return {.id = id_,
          .kind = kind(),
          .importance = decode_stored_f32(row_[kScore]),
          .confidence = decode_stored_f32(row_[kConfidence]),
          .created_at = created_at(),
          .expires_at = expires_at(),
          .immutable = decode_stored_bool(row_[kImmutable], "boolean")};
}

const Text& StoredAtom::kind() const { return expect_text_value(row_[kKind]); }

int64_t StoredAtom::created_at() const { return decode_stored_timestamp(row_[kCreated]); }

std::optional<int64_t> StoredAtom::expires_at() const { return decode_stored_opt_timestamp(row_[kExpires]); }

int64_t StoredAtom::access_count() const {
  return std::max<int64_t>(expect_integer_value(row_[kAccesses]), 0);
}

int64_t StoredAtom::accessed_at() const { return decode_stored_timestamp(row_[kAccessed]); }

Text StoredAtom::text() {
  return region_->encrypted() ? Text::secret(opened().text()) : decode_stored_text(column(kText));
}

Text StoredAtom::payload_text() {
  if (region_->encrypted()) return Text::secret(opened().payload_text());
  return column(kPayload).is_null() ? "null" : expect_text_value(column(kPayload));
}

JsonValue StoredAtom::payload() {
  return region_->encrypted() ? opened().payload() : decode_stored_payload(column(kPayload));
}

AtomHit StoredAtom::hit() {
  AtomHit hit{facts(), text(), payload()};
  charge_read_budget(ReadLimit::Materialize, hit);
  return hit;
}

// An atom that a re-embedding had to pass over, since its key was away, may have one of another length. It is
// near nothing then.
SecretVector<float> StoredAtom::vector() {
  if (region_->encrypted()) {
    SecretVector<float> vector = opened().vector();
    if (vector.size() != region_->model.dim) vector.assign(region_->model.dim, 0);
    return vector;
  }
  const Value& embedding = column(kEmbedding);
  if (embedding.tag() != ValueTag::Vector)
    throw invalid("atom embedding not a vector: {}", embedding.debug_text());
  return {embedding.as_vector().begin(), embedding.as_vector().end()};
}

KeyRef StoredAtom::key() const { return decode_atom_key_ref(id_, column(kKeySlot), column(kKeyGeneration)); }

std::string_view StoredAtom::sealed() const { return expect_blob_value(column(kSealed)); }

const OpenedAtom& StoredAtom::opened() {
  VORLANE_CHECK(wrapped_key_.has_value(), "an atom without a key cannot be opened");
  if (!opened_) opened_ = open_sealed_atom(region_->keys->atom_wrap_key, *wrapped_key_, id_, sealed());
  return *opened_;
}

std::string select_atoms(const Region& region, AtomDetail detail) {
  return fmt::format("SELECT {} FROM {}", atom_columns(region, detail), region.atom_table);
}

std::string atom_columns(const Region& region, AtomDetail detail) {
  return fmt::format("{}{}", kFactColumns,
                     region.encrypted() ? encrypted_columns(detail) : plaintext_columns(detail));
}

std::vector<StoredAtom> stored_atoms(const RegionView& view, std::vector<Row> rows) {
  const auto wrapped_keys = view.region().encrypted()
                                ? read_atom_key_records(view.database(), decode_atom_key_rows(rows, kKeySlot))
                                : std::vector<std::optional<WrappedKey>>(rows.size());
  std::vector<StoredAtom> atoms;
  atoms.reserve(rows.size());
  for (size_t i = 0; i < rows.size(); ++i)
    atoms.emplace_back(view.region(), std::move(rows[i]), wrapped_keys[i]);
  return atoms;
}

std::vector<StoredAtom> read_atoms(const RegionView& view, std::span<const int64_t> ids, AtomDetail detail,
                                   int64_t now) {
  const Region& region = view.region();
  std::vector<StoredAtom> atoms;
  for_each_id_chunk(sorted_unique_ids(ids), [&](std::span<const int64_t> chunk) {
    view.check_cancelled();
    std::vector<Value> parameters{Value::integer(region.id), Value::timestamp(now)};
    const std::string sql =
        fmt::format("{} WHERE {} AND (expires_at IS NULL OR expires_at > $2)", select_atoms(region, detail),
                    atoms_of_region("$1", bind_id_list(chunk, parameters)));
    std::vector<Row> rows = view.connection().query_rows(sql, parameters);
    for (StoredAtom& atom : stored_atoms(view, std::move(rows)))
      if (!atom.is_erased()) atoms.push_back(std::move(atom));
  });
  return atoms;
}

}  // namespace vorlane
