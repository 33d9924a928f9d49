#pragma once

#include <memory>
#include <optional>
#include <span>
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
// against it, as far as these lie in some ranges, which ascend and do not overlap. The query must need some
// term, and have no other operators within a phrase.
//
// Each of these rows has a term of every group:
//
//   milk & (bread | butter) & !egg      {milk} {bread, butter}
//
// The groups advance together, each to the row that another one has reached, so the rarest sets the pace and
// nothing is read ahead. Where a range ends, they go on at the next one. What they leave open, as the egg or
// a phrase, is decided by a small document of the query's terms in the row.
class PostedRows {
 public:
  // Documents are there for who says that he wants them: where the query itself does not look at positions,
  // these take memory for each posting of a beginning.
  enum class Documents : uint8_t { NotWanted, Wanted };

  PostedRows(Txn& txn, const TreeInfo& index, TsQuery query, std::vector<KeyRange> ranges,
             ScanDirection direction, Documents documents = Documents::NotWanted);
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
  std::string_view nearest_row(const Group& group) const;
  std::string_view first_row(const Group& group);
  bool is_in_range(std::string_view row) noexcept;
  void enter_range(const Group& group);
  std::string_view next_of_first_group();
  std::string_view find_common_row(std::string_view row);

  const TsQuery query_;
  const bool is_backward_, tests_document_, keeps_positions_;
  std::vector<KeyRange> ranges_;  // in the order in which they are read
  size_t range_ = 0;              // those before it are done
  std::vector<Term> terms_;       // each once, in byte order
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

// About how many rows a query finds in the ranges.
uint64_t estimate_posted_rows(Txn& txn, const TreeInfo& index, const TsQuery& query,
                              std::span<const KeyRange> ranges);

// Whether the terms of a row satisfy a query, for one row after the other in any order. The index knows the
// words of a text, so nobody has to find them again. The query has no beginnings of words.
class PostedTerms {
 public:
  PostedTerms(Txn& txn, const TreeInfo& index, TsQuery query);

  bool satisfy(std::string_view row_key);

 private:
  bool satisfy(const TsQuery& query, std::string_view row_key);
  bool document_satisfies(std::string_view row_key);
  std::optional<LeafCell> find_posting(const TsQuery& lexeme, std::string_view row_key);

  Txn& txn_;
  const PageId root_;
  const TsQuery query_;
  std::vector<const TsQuery*> lexemes_;  // in byte order; none where no document has to be made
  CancelTicker ticker_;
  std::string key_;  // scratch
};

}  // namespace vorlane
