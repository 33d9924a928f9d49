#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sql/fts/document.h"
#include "sql/planner/access_path.h"
#include "txn/txn.h"

namespace vorlane {

class PostingCursor;

// Goes through the rows of an InvertedScan in the order of their keys, or against it. The cursors of all
// terms advance together, each to the row that another has reached, so the rarest term sets the pace and
// nothing is read ahead. The index must not change meanwhile.
class CommonPostings {
 public:
  CommonPostings(Txn& txn, PageId index_root, const AccessPath& path, ScanDirection direction);
  ~CommonPostings();

  // Moves to the next row, first of all to the first one.
  bool next();

  // Both are good until the next move. The document has of the row's TSVECTOR the terms and their positions.
  std::string_view row_key() const noexcept { return row_key_; }
  const TsDocument& document();

 private:
  bool next_with_all_terms();

  std::vector<std::unique_ptr<PostingCursor>> cursors_;  // in the order of their terms
  std::optional<TsQuery> positional_query_;
  CancelTicker ticker_;
  bool is_at_end_ = false;
  std::string_view row_key_;
  TsDocument document_;
};

}  // namespace vorlane
