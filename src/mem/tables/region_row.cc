#include "mem/tables/region_row.h"

#include <utility>

#include "mem/error.h"
#include "mem/tables/schema.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

enum Column { kName, kId, kDim, kMetric, kModelId, kEncrypted, kKeySlot, kKeyGeneration, kMetadata };

EmbeddingModel decode_model(const Row& row) {
  const int64_t dim = expect_integer_value(row[kDim]);
  if (!std::in_range<uint16_t>(dim)) throw invalid("stored embedding_dim out of range");
  const std::string_view stored_metric = expect_text_value(row[kMetric]).view();
  const std::optional<EmbeddingMetric> metric = find_embedding_metric(stored_metric);
  if (!metric) throw invalid("unknown stored metric '{}'", stored_metric);
  return {std::string(expect_text_value(row[kModelId]).view()), static_cast<uint16_t>(dim), *metric};
}

template <class Number>
std::optional<Number> decode_key_part(const Value& value, std::string_view label) {
  if (value.is_null()) return std::nullopt;
  if (value.tag() != ValueTag::Integer)
    throw invalid("expected integer {}, got {}", label, value.debug_text());
  if (!std::in_range<Number>(value.as_integer())) throw invalid("{} out of range", label);
  return static_cast<Number>(value.as_integer());
}

std::optional<RegionRow> region_row_where(Connection& connection, std::string_view column,
                                          const Value& value) {
  const std::vector<Row> found =
      connection.query_rows(fmt::format("{} WHERE {} = $1", kSelectRegionRows, column), {&value, 1});
  if (found.empty()) return std::nullopt;
  return decode_region_row(found.front());
}

}  // namespace

std::optional<KeyRef> RegionRow::key() const {
  if (!key_slot || !key_generation) return std::nullopt;
  return KeyRef{id, *key_slot, *key_generation};
}

std::string RegionRow::atom_table() const { return atom_table_name(model, encrypted); }

RegionRow decode_region_row_without_key(const Row& row) {
  RegionRow region;
  region.name = expect_text_value(row[kName]).view();
  region.id = expect_integer_value(row[kId]);
  if (region.id < 0) throw invalid("stored region id {} is out of range", region.id);
  region.model = decode_model(row);
  region.encrypted = decode_stored_bool(row[kEncrypted], "encrypted");
  region.metadata = row[kMetadata];
  return region;
}

RegionRow decode_region_row(const Row& row) {
  RegionRow region = decode_region_row_without_key(row);
  region.key_slot = decode_key_part<uint32_t>(row[kKeySlot], "rsk_slot");
  region.key_generation = decode_key_part<uint64_t>(row[kKeyGeneration], "key generation");
  return region;
}

std::optional<RegionRow> region_row_by_name(Connection& connection, std::string_view folded_name) {
  return region_row_where(connection, "name", Value::text(folded_name));
}

RegionRow existing_region_row(Connection& connection, std::string_view folded_name) {
  std::optional<RegionRow> row = region_row_by_name(connection, folded_name);
  if (!row) throw MemError(MemError::RegionNotFound, folded_name);
  return *std::move(row);
}

std::optional<RegionRow> region_row_by_id(Connection& connection, int64_t id) {
  return region_row_where(connection, "id", Value::integer(id));
}

std::vector<RegionRow> all_region_rows(Connection& connection) {
  std::vector<RegionRow> regions;
  for (const Row& row : connection.query_rows(kSelectRegionRows)) regions.push_back(decode_region_row(row));
  return regions;
}

void insert_region_row(Connection& connection, const RegionRow& row) {
  const auto number_or_null = [](const auto& number) {
    return number ? Value::integer(static_cast<int64_t>(*number)) : Value();
  };
  connection.execute(
      "INSERT INTO memory_regions (id, name, embedding_dim, embedding_metric, model_id, encrypted, rsk_slot, "
      "rsk_gen, created_at) VALUES ($1, $2, $3, $4, $5, $6, $7, $8, CURRENT_TIMESTAMP)",
      Row{Value::integer(row.id), Value::text(row.name), Value::integer(row.model.dim),
          Value::text(metric_name(row.model.metric)), Value::text(row.model.id),
          Value::integer(row.encrypted), number_or_null(row.key_slot), number_or_null(row.key_generation)});
}

}  // namespace vorlane
