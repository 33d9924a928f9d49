#pragma once

#include "base/stop_check.h"

namespace vorlane {

class FrameReader;
class PendingRequests;
class ReplyWriter;

// Reads messages until the input ends or `pending` is closed. It takes notifications itself, and answers
// `initialize` and what must not reach the worker; the rest becomes pending. It never waits for room there.
void stdio_reader_loop(FrameReader& frames, PendingRequests& pending, ReplyWriter& replies,
                       const StopCheck& check);

}  // namespace vorlane
