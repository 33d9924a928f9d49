#include "sql/value/take_bytes.h"

#include "sql/value/sql_error.h"

namespace vorlane {

void refuse_bytes(const char* why) { throw invalid_value(why); }

}  // namespace vorlane
