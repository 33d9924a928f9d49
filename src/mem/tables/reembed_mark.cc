#include "mem/tables/reembed_mark.h"

#include <algorithm>
#include <utility>

#include "json/read.h"
#include "json/write.h"
#include "mem/error.h"
#include "mem/tables/schema.h"

namespace vorlane {
namespace {

ReembedMark decode_mark(const JsonObject& metadata, int64_t region_id) {
  const auto require = [&](bool is_valid, const char* member) {
    if (!is_valid)
      throw invalid("memory region {} has an incomplete or invalid re-embed mark ({})", region_id, member);
  };
  const auto text = [&](const char* member) {
    const JsonValue* value = metadata.find(member);
    require(value != nullptr && value->kind() == JsonValue::String && !value->string().empty(), member);
    return value->string().view();
  };
  const auto number = [&](const char* member, int64_t least, int64_t most) {
    const JsonValue* value = metadata.find(member);
    const std::optional<int64_t> found = value != nullptr ? value->integer<int64_t>() : std::nullopt;
    require(found && *found >= least && *found <= most, member);
    return *found;
  };

  ReembedMark mark;
  mark.target.id = text(ReembedMark::kModel);
  mark.target.dim = static_cast<uint16_t>(number(ReembedMark::kDim, 1, UINT16_MAX));
  const std::optional<EmbeddingMetric> metric = find_embedding_metric(text(ReembedMark::kMetric));
  require(metric.has_value(), ReembedMark::kMetric);
  mark.target.metric = *metric;
  mark.done_through = number(ReembedMark::kDoneThrough, 0, INT64_MAX);
  const std::string_view phase = text(ReembedMark::kPhase);
  require(phase == "vectors" || phase == "repair", ReembedMark::kPhase);
  mark.phase = phase == "repair" ? ReembedMark::Repair : ReembedMark::Vectors;
  return mark;
}

void store_metadata(Connection& connection, int64_t region_id, const JsonObject& metadata) {
  const Value values[] = {metadata.empty() ? Value() : Value::text(render_json_text(metadata)),
                          Value::integer(region_id)};
  connection.execute("UPDATE memory_regions SET metadata = CAST($1 AS JSONB) WHERE id = $2", values);
}

}  // namespace

JsonObject parse_region_metadata(const RegionRow& row) {
  if (row.metadata.is_null()) return {};
  auto metadata = read_json(row.metadata.as_text().view());
  if (!metadata) throw invalid("memory region metadata is malformed JSON: {}", metadata.failure().message());
  if (metadata->kind() != JsonValue::Object) throw invalid("memory region metadata must be a JSON object");
  return std::move(metadata->object());
}

std::optional<ReembedMark> read_reembed_mark(const RegionRow& row) {
  const JsonObject metadata = parse_region_metadata(row);
  if (std::ranges::none_of(ReembedMark::kMembers, [&](const char* member) { return metadata.find(member); }))
    return std::nullopt;
  return decode_mark(metadata, row.id);
}

void write_reembed_mark(Connection& connection, const RegionRow& row, const ReembedMark& mark) {
  JsonObject metadata = parse_region_metadata(row);
  metadata.set(ReembedMark::kModel, mark.target.id);
  metadata.set(ReembedMark::kDim, mark.target.dim);
  metadata.set(ReembedMark::kMetric, metric_name(mark.target.metric));
  metadata.set(ReembedMark::kDoneThrough, mark.done_through);
  metadata.set(ReembedMark::kPhase, mark.phase == ReembedMark::Repair ? "repair" : "vectors");
  store_metadata(connection, row.id, metadata);
}

void clear_reembed_mark(Connection& connection, const RegionRow& row) {
  JsonObject metadata = parse_region_metadata(row);
  for (const char* member : ReembedMark::kMembers) metadata.erase(member);
  store_metadata(connection, row.id, metadata);
}

void check_repair_mark(const RegionRow& row) {
  const std::optional<ReembedMark> mark = read_reembed_mark(row);
  if (mark && mark->phase == ReembedMark::Repair && mark->target != row.model)
    throw invalid("memory region {} has a repair mark that disagrees with its stored provenance", row.id);
}

void check_reembed_mark(const RegionRow& row, AcceptedMark accepted) {
  const std::optional<ReembedMark> mark = read_reembed_mark(row);
  if (!mark) return;
  if (accepted != AcceptedMark::None) check_repair_mark(row);
  if (accepted == AcceptedMark::Any ||
      (accepted == AcceptedMark::Repair && mark->phase == ReembedMark::Repair))
    return;
  throw invalid("region '{}' stopped during re-embedding to '{}'; resume reembed_region before using it",
                row.name, mark->target.id);
}

std::vector<std::string> region_atom_tables(const Connection& connection, const RegionRow& row) {
  std::vector<std::string> tables = {row.atom_table()};
  if (const std::optional<ReembedMark> mark = read_reembed_mark(row))
    if (std::string target = atom_table_name(mark->target, row.encrypted); target != tables.front())
      tables.push_back(std::move(target));
  std::erase_if(tables, [&](const std::string& table) { return !connection.table_schema(table); });
  return tables;
}

}  // namespace vorlane
