#include "core/audit/verify.h"

#include <functional>

#include "core/audit/audit_log_test.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;

using AuditVerificationTest = AuditLogTest;

constexpr size_t at_entry(size_t number) { return AuditHeader::kSize + (number - 1) * AuditEntry::kOverhead; }

TEST_F(AuditVerificationTest, FindsDamageInASegment) {
  settings_.max_segment_bytes = 1 << 20;
  append(9);
  const std::string intact = read_file(path_);
  const struct {
    const char* damage;
    std::function<void(std::string&)> apply;
    const char* found;
  } cases[] = {
      {"none", [](std::string&) {}, "0[1..9]"},
      {"changed entry", [](std::string& bytes) { bytes[at_entry(5) + 8] ^= 1; }, "0[1..4]!5"},
      {"changed first entry", [](std::string& bytes) { bytes[at_entry(1) + 8] ^= 1; }, "0[]!1"},
      {"changed tag", [](std::string& bytes) { bytes[at_entry(6) - 1] ^= 1; }, "0[1..4]!5"},
      {"removed entry", [](std::string& bytes) { bytes.erase(at_entry(5), AuditEntry::kOverhead); },
       "0[1..4]!6"},
      {"repeated entry",
       [](std::string& bytes) {
         bytes.insert(at_entry(5), std::string(bytes, at_entry(4), AuditEntry::kOverhead));
       },
       "0[1..4]!4"},
      {"lost magic", [](std::string& bytes) { bytes[at_entry(5)] = 0; }, "0[1..4]!5"},
      {"lost magic of the last", [](std::string& bytes) { bytes[at_entry(9)] = 0; }, "0[1..8]"},
      {"garbage at the end", [](std::string& bytes) { bytes += "garbage"; }, "0[1..9]"},
      {"garbage before an entry", [](std::string& bytes) { bytes.insert(at_entry(9), "garbage"); },
       "0[1..8]!9"},
      {"other creation time", [](std::string& bytes) { bytes[16] ^= 1; }, "0[1..9]"},
      {"other seed", [](std::string& bytes) { bytes[32] ^= 1; }, "0[]!1"},
      {"another database", [](std::string& bytes) { bytes[8] ^= 1; }, "0[1..9]!1"},
  };
  for (const auto& [damage, apply, found] : cases) {
    std::string bytes = intact;
    apply(bytes);
    write_file(path_, bytes);
    EXPECT_EQ(history(), found) << damage;
  }
}

TEST_F(AuditVerificationTest, FindsDamageBetweenSegments) {
  append(10);
  ASSERT_EQ(history(), "0[10..10] 1[7..9] 2[4..6] 3[1..3]");
  const std::string intact = keep_files("intact");
  const auto older = [&](uint32_t number) { return audit_generation_path(path_, number); };
  const struct {
    const char* damage;
    std::function<void()> apply;
    const char* found;
  } cases[] = {
      {"the oldest went", [&] { fs::remove(older(3)); }, "0[10..10] 1[7..9] 2[4..6]"},
      {"one between went", [&] { fs::remove(older(2)); }, "0[10..10] 1[7..9]!7 3[1..3]"},
      {"the live one went", [&] { fs::remove(path_); }, "1[7..9]!7 2[4..6] 3[1..3]"},
      {"one lost its last entry", [&] { fs::resize_file(older(2), at_entry(3)); },
       "0[10..10] 1[7..9]!7 2[4..5] 3[1..3]"},
      {"one is there twice", [&] { fs::copy_file(older(3), older(2), fs::copy_options::overwrite_existing); },
       "0[10..10] 1[7..9]!7 2[1..3]!1 3[1..3]"},
      {"a name that no segment has", [&] { write_file(path_ + ".04", ""); },
       "0[10..10]!10 1[7..9] 2[4..6] 3[1..3]"},
      {"a link", [&] { fs::create_symlink(older(3), older(4)); }, "0[10..10]!10 1[7..9] 2[4..6] 3[1..3]"},
      {"names of other files", [&] { write_file(path_ + ".1a", ""); }, "0[10..10] 1[7..9] 2[4..6] 3[1..3]"},
  };
  for (const auto& [damage, apply, found] : cases) {
    set_files(intact);
    apply();
    EXPECT_EQ(history(), found) << damage;
  }
}

}  // namespace
}  // namespace vorlane
