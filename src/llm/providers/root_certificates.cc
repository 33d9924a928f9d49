#include "llm/providers/root_certificates.h"

asm(".pushsection .rodata\n"
    "vorlane_root_certificates:\n"
    ".incbin \"" VORLANE_ROOT_CERTIFICATES
    "\"\n"
    ".byte 0\n"
    ".popsection");

extern "C" __attribute__((visibility("hidden"))) const char vorlane_root_certificates[];

namespace vorlane {

std::string_view root_certificates() noexcept { return vorlane_root_certificates; }

}  // namespace vorlane
