#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "sql/fts/document.h"
#include "sql/fts/tsquery.h"
#include "sql/planner/key_range.h"
#include "txn/txn.h"

namespace vorlane {

class PostingCursor;

// Goes through the rows whose terms in an inverted index satisfy a query, in the order of their keys or
// against it. The query must need some term, and have no other operators within a phrase.
//
// Each of these rows has a term of every group:
//
//   milk & (bread | butter) & !egg      {milk} {bread, butter}
//
// The groups advance together, each to the row that another one has reached, so the rarest sets the pace and
// nothing is read ahead. What they leave open, as the egg or a phrase, is decided by a small document of the
// query's terms in the row.
class PostedRows {
 public:
  // Documents are there for who says that he wants them: where the query itself does not look at positions,
  // these take memory for each posting of a beginning.
  enum class Documents : uint8_t { NotWanted, Wanted };

  PostedRows(Txn& txn, const TreeInfo& index, TsQuery query, ScanDirection direction,
             Documents documents = Documents::NotWanted);
  ~PostedRows();

  // Moves to the next row, first of all to the first one.
  bool next();

  // Both are good until the next move.
  std::string_view row_key() const noexcept { return row_key_; }
  const TsDocument& document();

 private:
  using Group = std::vector<PostingCursor*>;
  struct Term {
    const TsQuery* lexeme;
    std::unique_ptr<PostingCursor> postings;
    bool is_in_each_row = false;  // it is a group
  };

  void open_terms(Txn& txn, const TreeInfo& index, const TsQuery& query, ScanDirection direction);
  std::vector<Group> find_groups(const TsQuery& query) const;
  std::string_view first_row(const Group& group) const;
  std::string_view next_of_first_group();
  std::string_view find_common_row(std::string_view row);

  const TsQuery query_;
  const bool is_backward_, tests_document_, keeps_positions_;
  std::vector<Term> terms_;  // each once, in byte order
  std::vector<Group> groups_;
  PostingCursor* leader_ = nullptr;  // where the first group is one term
  CancelTicker ticker_;
  bool has_beginnings_ = false, is_at_end_ = false;
  std::string_view row_key_;  // empty before the first row
  std::string last_row_;      // scratch
  TsDocument document_;
};

// About how many postings must be sorted before the first row is found: those of words of which the query has
// the beginning.
uint64_t count_sorted_postings(Txn& txn, const TreeInfo& index, const TsQuery& query);

// About how many rows a query finds.
uint64_t estimate_posted_rows(Txn& txn, const TreeInfo& index, const TsQuery& query);

}  // namespace vorlane
