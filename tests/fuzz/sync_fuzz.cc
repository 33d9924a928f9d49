#include <cstdlib>

#include "sync/error.h"
#include "sync/message.h"
#include "sync/patch.h"

using namespace vorlane;

// What is accepted must be written as the same bytes again.

static void check_message(std::string_view bytes) try {
  const SyncMessage decoded = sync_message_decode(bytes);
  if (std::holds_alternative<message::Error>(decoded)) return;  // its text is made valid
  if (sync_message_encode(decoded) != bytes) std::abort();
} catch (const ProtocolError&) {
}

static void check_patch(std::string_view bytes) try {
  const Patch patch = Patch::decode(bytes);
  PatchWriter writer(patch.mode(), patch.source());
  patch.for_each_entry([&](const PatchEntry& entry) { writer.add(entry); });
  if (writer.bytes() != bytes) std::abort();
} catch (const PatchError&) {
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  check_message(bytes);
  check_patch(bytes);
  return 0;
}
