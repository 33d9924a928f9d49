#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/tree/functions.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The names stand in one table, the code in those of the rooms that run it. What one of them lacks would be
// an internal error for the first who calls it.
TEST(Functions, HaveCodeForEachName) {
  Connection connection(DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
                            .create_in_memory());
  for (const FunctionTraits& function : all_functions()) {
    std::string call = std::string(function.name) + "(";
    const size_t arguments = std::max(function.arity.least, std::min<size_t>(function.arity.most, 1));
    for (size_t i = 0; i < arguments; ++i) call += i == 0 ? "NULL" : ", NULL";
    call += ")";
    if (function.kind == FunctionKind::Window) call += " OVER ()";
    const bool is_table = function.kind == FunctionKind::Table;
    const bool is_foreign =
        function.kind == FunctionKind::ForeignScalar || function.kind == FunctionKind::ForeignAggregate;
    try {
      connection.execute("SELECT " + (is_table ? "* FROM " + call : call));
      EXPECT_FALSE(is_foreign) << call;
    } catch (const SqlError& error) {  // most refuse NULL or want more arguments
      EXPECT_EQ(error.kind() == SqlError::Unsupported, is_foreign) << call << ": " << error.what();
    }
  }
}

}  // namespace
}  // namespace vorlane
