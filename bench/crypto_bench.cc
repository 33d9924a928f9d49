#include <benchmark/benchmark.h>

#include "crypto/content_cipher.h"
#include "crypto/page_cipher.h"

namespace vorlane {
namespace {

const PageCipher& cipher() {
  static const PageCipher cipher(Key32(), Key32(), 1);
  return cipher;
}

void seal_page(benchmark::State& state) {
  const PageCipher::Body body = {};
  std::array<char, kSealedPageSize> sealed;
  for (auto _ : state) cipher().encrypt_page(7, body, sealed);
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(seal_page);

void seal_page_with_drawn_nonce(benchmark::State& state) {
  const PageCipher::Body body = {};
  std::array<char, kSealedPageSize> sealed;
  for (auto _ : state) cipher().encrypt_page(7, body, Nonce16(), sealed);
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(seal_page_with_drawn_nonce);

void open_page(benchmark::State& state) {
  PageCipher::Body body = {};
  std::array<char, kSealedPageSize> sealed;
  cipher().encrypt_page(7, body, sealed);
  for (auto _ : state) cipher().decrypt_page(7, sealed, body);
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(open_page)->ThreadRange(1, 8)->UseRealTime();

// One sealed item of a region: its key is unwrapped elsewhere, then both subkeys are derived.
void open_content(benchmark::State& state) {
  const std::string sealed =
      content_cipher::seal(derive_content_keys(Key32()), 1, std::string(state.range(0), 'x'));
  for (auto _ : state)
    benchmark::DoNotOptimize(content_cipher::open(derive_content_keys(Key32()), 1, sealed));
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(open_content)->Arg(100)->Arg(4000);

}  // namespace
}  // namespace vorlane
