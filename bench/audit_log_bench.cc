#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "core/audit/log.h"
#include "core/audit/verify.h"

namespace vorlane {
namespace {

// A live segment as full as the default settings let it become.
class FullSegment {
 public:
  FullSegment() {
    std::string folder = std::filesystem::temp_directory_path() / "vorlane-bench-XXXXXX";
    folder_ = mkdtemp(folder.data());
    std::ofstream file(path(), std::ios::binary);
    file << AuditHeader{.binding = 7}.encode();
    Digest32 tip{};
    for (uint64_t i = 1; i * AuditEntry::kOverhead < AuditSettings().max_segment_bytes; ++i)
      file << NewAuditEntry{0, i, AuditEventKind::DatabaseOpened, {}}.encode(key(), tip);
  }
  ~FullSegment() { std::filesystem::remove_all(folder_); }

  std::string path() const { return folder_ / "audit"; }
  static AuditKey key() { return AuditKey(Key32()); }

 private:
  std::filesystem::path folder_;
};

void open_audit_log(benchmark::State& state) {
  const FullSegment segment;
  for (auto _ : state) AuditLog::open({segment.path(), 7, segment.key()}, AuditSettings(), 2);
}
BENCHMARK(open_audit_log)->Unit(benchmark::kMillisecond);

void verify_audit_log(benchmark::State& state) {
  const FullSegment segment;
  for (auto _ : state) benchmark::DoNotOptimize(verify_audit_segment(segment.path(), segment.key()));
}
BENCHMARK(verify_audit_log)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vorlane
