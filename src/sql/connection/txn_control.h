#pragma once

#include "sql/connection/session.h"

namespace vorlane {

// Runs a statement that is_session_control(): BEGIN, COMMIT, ROLLBACK, those of savepoints, SET TIME ZONE.
void control_session(Session& session, const Statement& statement);

}  // namespace vorlane
