#pragma once

#include "vector/reports.h"

namespace vorlane {

class DatabaseCore;
struct Region;

// Builds the index of an encrypted region with its graph, while everybody else goes on, and puts it in the
// place of the stored one with one commit. The caller is in no frame.
AnnManifest persist_sealed_segment(DatabaseCore& database, const Region& region);

}  // namespace vorlane
