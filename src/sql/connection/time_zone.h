#pragma once

#include "sql/connection/session.h"

namespace vorlane {

// SET TIME ZONE. Fails with `Unsupported` while some stored value depends on the zone in force.
void set_time_zone(Session& session, const SetTimezoneStmt& set);

}  // namespace vorlane
