#include "core/audit/format.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "support/failure.h"
#include "support/hex.h"

namespace vorlane {
namespace {

AuditKey counting_key() {
  Key32 key;
  std::iota(key.begin(), key.end(), uint8_t{0});
  return AuditKey(key);
}

TEST(AuditFormat, GoldenBytes) {
  AuditHeader header{.version = 2, .binding = 0x1122334455667788, .created_ns = 1, .entry_count = 2};
  header.predecessor_seed.fill(9);
  EXPECT_EQ(to_hex(header.encode()),
            "5444554102000000887766554433221101000000000000000200000000000000"
            "0909090909090909090909090909090909090909090909090909090909090909");

  Digest32 tip = header.predecessor_seed;
  const std::string detail = encode_path_detail("a.b");
  const std::string entry =
      NewAuditEntry{0x0102030405060708, 3, AuditEventKind::BackupCreated, detail}.encode(counting_key(), tip);
  EXPECT_EQ(to_hex(entry),
            "52544e453d00000008070605040302010300000000000000060005000300612e62"
            "632c2740d68db71dd7c469f345dbb9e58537dc7370d1e5da85d61f0cff59fdd0");

  const RotationRecord record{5, 6, 3, {0, 1}};
  EXPECT_EQ(to_hex(record.encode(RotationRecord::kPrepared, counting_key())),
            "56524e524f543031010000000500000000000000060000000000000003000000020000000000000001000000"
            "ee1f3eb859cf0da256c6d55e1c57416444874d655a3ed8edd9df9584e2f9ccc8");
}

TEST(AuditFormat, DetailTexts) {
  using enum AuditEventKind;
  const struct {
    AuditEventKind kind;
    std::string detail;
    const char* text;
  } cases[] = {
      {DatabaseOpened, "", ""},
      {DatabaseOpened, "x", "1 undecoded bytes"},
      {DatabaseCreated, std::string("\0\0", 2), "AES-256-CTR, Argon2id"},
      {DatabaseCreated, std::string("\1\1", 2),
       "legacy ChaCha20 request recorded; effective AES-256-CTR, PBKDF2-HMAC-SHA256"},
      {DatabaseCreated, std::string("\2\0", 2), "2 undecoded bytes"},
      {BackupCreated, encode_path_detail("/tmp/é"), "/tmp/é"},
      {BackupCreated, encode_path_detail("a") + "b", "4 undecoded bytes"},
      {KeyBackupExported, encode_path_detail("\xFF"), "3 undecoded bytes"},
      {IntegrityCheckPerformed, std::string("\0\0\0\0", 4), "no errors"},
      {IntegrityCheckPerformed, std::string("\1\0\0\0", 4), "1 error"},
      {IntegrityCheckPerformed, std::string("\0\1\0\0", 4), "256 errors"},
  };
  for (const auto& [kind, detail, text] : cases) EXPECT_EQ(audit_entry_detail_text(kind, detail), text);
}

// Each damage is named before the tag is looked at, and nothing passes that has another tag.
TEST(AuditFormat, RefusesDamagedRotationRecords) {
  const AuditKey key = counting_key();
  const auto sealed = [&](uint32_t retention, std::vector<uint32_t> generations) {
    return RotationRecord{1, 2, retention, std::move(generations)}.encode(RotationRecord::kPrepared, key);
  };
  const auto with_byte = [&](size_t place, char byte) {
    std::string bytes = sealed(3, {0, 1});
    bytes[place] = byte;
    return bytes;
  };
  const struct {
    std::string bytes;
    const char* message;
  } cases[] = {
      {std::string(67, 'x'), "audit rotation record is truncated"},
      {with_byte(7, '2'), "audit rotation record has invalid magic"},
      {with_byte(8, 2), "audit rotation record has unknown version"},
      {with_byte(32, 1), "audit rotation record has inconsistent generation count"},
      {with_byte(28, 0), "audit rotation record authentication failed"},
      {sealed(0, {0, 1}), "audit rotation record has zero retention"},
      {sealed(3, {0, 2}), "audit rotation record has an invalid generation list"},
      {sealed(3, {}), "audit rotation record has an invalid generation list"},
  };
  for (const auto& [bytes, message] : cases) {
    EXPECT_EQ(
        failure_of([&, &bytes = bytes] { RotationRecord::decode(bytes, RotationRecord::kPrepared, key); }),
        std::string("I/O error: ") + message);
  }
}

}  // namespace
}  // namespace vorlane
