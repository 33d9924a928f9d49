#include "mem/tables/similarity_rows.h"

#include <string>

#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

std::vector<SimilarityPair> read_pairs(Connection& connection, const std::string& where) {
  std::vector<SimilarityPair> pairs;
  for (const Row& row : connection.query_rows("SELECT src_id, dst_id FROM memory_similarity_edges" + where))
    pairs.push_back({expect_integer_value(row[0]), expect_integer_value(row[1])});
  return pairs;
}

}  // namespace

std::vector<SimilarityPair> all_similarity_pairs(Connection& connection) {
  return read_pairs(connection, "");
}

std::vector<SimilarityPair> similarity_pairs_from(Connection& connection, int64_t src_id) {
  return read_pairs(connection, " WHERE src_id = " + std::to_string(src_id));
}

void delete_similarity_pairs(Connection& connection, std::span<const SimilarityPair> pairs) {
  for (const SimilarityPair& pair : pairs) {
    const Value ends[] = {Value::integer(pair.src_id), Value::integer(pair.dst_id)};
    connection.execute("DELETE FROM memory_edges WHERE src_id = $1 AND dst_id = $2 AND kind = 'similar_to'",
                       ends);
    connection.execute("DELETE FROM memory_similarity_edges WHERE src_id = $1 AND dst_id = $2", ends);
  }
}

void delete_similarity_policies(Connection& connection, std::span<const int64_t> src_ids) {
  if (src_ids.empty()) return;
  const std::string where = " WHERE src_id IN (" + id_list(src_ids) + ")";
  delete_similarity_pairs(connection, read_pairs(connection, where));
  connection.execute("DELETE FROM memory_similarity_policies" + where);
}

}  // namespace vorlane
