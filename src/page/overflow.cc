#include "page/overflow.h"

namespace vorlane::overflow {
namespace {

constexpr size_t kPayload = PageHeader::kSize + 4;

}  // namespace

std::string_view payload(const Page& page) {
  const size_t length = payload_length(page);
  VORLANE_CHECK(length <= kCapacity, "overflow payload out of bounds");
  return {reinterpret_cast<const char*>(page.body().data()) + kPayload, length};
}

void set_payload(Page& page, std::string_view payload) {
  VORLANE_CHECK(payload.size() <= kCapacity, "overflow payload out of bounds");
  store_le<uint32_t>(page.body().data() + PageHeader::kSize, payload.size());
  payload.copy(reinterpret_cast<char*>(page.body().data()) + kPayload, payload.size());
}

}  // namespace vorlane::overflow
