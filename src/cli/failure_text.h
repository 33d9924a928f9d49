#pragma once

#include <exception>
#include <string>

#include "base/storage_error.h"

namespace vorlane {

// The message of a failure, and on a line of its own what helps against it, if the message does not say so.
std::string failure_text(const std::exception& error);

// The same for a database that cannot be opened. Other shells make one when its file is missing.
std::string opening_failure_text(const std::string& path, const StorageError& error);

}  // namespace vorlane
