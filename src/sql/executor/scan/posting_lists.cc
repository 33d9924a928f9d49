#include "sql/executor/scan/posting_lists.h"

#include <algorithm>
#include <iterator>

#include "sql/encoding/postings.h"
#include "sql/executor/scan/range_cursor.h"

namespace vorlane {
namespace {

// Words behind the last position that a document can have are in the index, with the position 0, but no
// search finds them.
constexpr std::string_view kOnlyBehindDocument("\0\0", 2);

std::vector<std::string> read_rows_of_term(Txn& txn, const TreeInfo& index, std::string_view term) {
  KeyRange postings{make_posting_key(term, {}), std::string(term) + static_cast<char>(kPostingSeparator + 1)};
  const size_t row_key = postings.begin.size();
  std::vector<std::string> rows;
  RangeCursor cursor(txn, index.root, {std::move(postings)});
  while (cursor.next())
    if (cursor.value() != kOnlyBehindDocument) rows.emplace_back(cursor.key().substr(row_key));
  return rows;
}

}  // namespace

std::vector<std::string> find_common_rows(Txn& txn, const TreeInfo& index,
                                          const std::vector<std::string>& terms) {
  std::vector<std::vector<std::string>> lists;
  for (const std::string& term : terms) {
    lists.push_back(read_rows_of_term(txn, index, term));
    if (lists.back().empty()) return {};
  }
  std::ranges::sort(lists, {}, &std::vector<std::string>::size);

  std::vector<std::string> common = std::move(lists.front());
  for (size_t i = 1; i < lists.size(); ++i) {
    txn.check();
    std::vector<std::string> both;
    std::ranges::set_intersection(common, lists[i], std::back_inserter(both));
    common = std::move(both);
  }
  return common;
}

}  // namespace vorlane
