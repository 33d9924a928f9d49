#include "sql/tree/statement.h"

#include "sql/tree/box_operations.h"

namespace vorlane {

template struct BoxOperations<CompoundSelect>;
template struct BoxOperations<InsertStmt>;
template struct BoxOperations<UpdateStmt>;
template struct BoxOperations<DeleteStmt>;
template struct BoxOperations<DerivedTable>;
template struct BoxOperations<Statement>;

}  // namespace vorlane
