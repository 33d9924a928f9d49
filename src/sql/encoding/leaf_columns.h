#pragma once

#include <exception>
#include <memory>
#include <span>

#include "page/leaf_node.h"
#include "sql/encoding/decode_plan.h"
#include "sql/value/batch.h"

namespace vorlane {

// Decodes stored rows into the columns of a batch, and owns their arrays, which it uses again for any table.
// Texts stay where they are: whoever has the rows holds their pages. It serves one thread.
class LeafColumns {
 public:
  LeafColumns();
  ~LeafColumns();

  // Gives a batch that is as wide as the table the columns of the plan, at the places that count. There is a
  // cell for each place; where the plan reads rows, it has one as its value. If a row fails, it and those
  // behind it no longer count, and its failure is returned.
  std::exception_ptr decode(const DecodePlan& plan, std::span<const LeafCell> cells, Batch& batch,
                            const StatementContext& context);

  // Until this is called, BLOBs and JSONB documents may have the form Texts: a filter need not copy them.
  void finish(Batch& batch);

  // Lets go of the values, and keeps the arrays.
  void clear() noexcept;

 private:
  class Decoder;
  struct Memory;

  std::exception_ptr decode_one_by_one(const DecodePlan& plan, std::span<const LeafCell> cells, Batch& batch,
                                       const StatementContext& context);

  std::unique_ptr<Memory> memory_;
};

}  // namespace vorlane
