#pragma once

#include "cli/shell.h"

namespace vorlane {

// The commands of synchronisation: .sync, .listen, .keygen and .nodeid.
DotOutcome sync_command(Shell& shell, CommandWords words);
DotOutcome listen_command(Shell& shell, CommandWords words);
DotOutcome show_new_sync_key(Shell& shell, CommandWords words);
DotOutcome show_node_id(Shell& shell, CommandWords words);

}  // namespace vorlane
