#pragma once

#include "sql/parser/parser.h"
#include "sql/tree/statement.h"

namespace vorlane {

// Views and what renews them. CREATE and the kind of object were read.
CreateViewStmt parse_create_view(Parser& parser, bool or_replace);
CreateMatviewStmt parse_create_matview(Parser& parser);

RefreshMatviewStmt parse_refresh(Parser& parser);
ReindexStmt parse_reindex(Parser& parser);

}  // namespace vorlane
