#include <gtest/gtest.h>

#include "base/bytes.h"
#include "support/failure.h"
#include "support/hex.h"
#include "sync/limits.h"
#include "sync/message.h"
#include "sync/noise.h"
#include "sync/patch.h"
#include "sync/sync_key.h"

namespace vorlane {
namespace {

using namespace message;
using Cases = std::vector<std::pair<std::string, std::string>>;

std::string zeros(size_t count) { return std::string(2 * count, '0'); }

// Patches.

const std::string kPlain = "434e5953 02 00 0000000000000102 ";
const std::string kCrdt = "434e5953 02 01 0000000000000102 ";
const std::string kStamp = "0000000000000005 00000006 0000000000000007 ";

TEST(Patch, HasItsBytes) {
  const CrdtMetadata stamp{5, 6, 7};
  PatchWriter plain(PatchMode::Plain, 258);
  plain.add({"k", "vw"});
  plain.add({"l", "", EntryKind::Tombstone});
  PatchWriter crdt(PatchMode::Crdt, 258);
  crdt.add({"k", CrdtValue{EntryKind::Tombstone, stamp, "lost"}.encode(), EntryKind::Tombstone, stamp});
  EXPECT_EQ(plain.bytes(), from_hex(kPlain + "02000000 0100 02000000 00 6b 7677 0100 00000000 01 6c"));
  EXPECT_EQ(crdt.bytes(), from_hex(kCrdt + "01000000 0100 18000000 01 " + kStamp + "6b 01000000" + kStamp));

  for (const PatchWriter* written : {&plain, &crdt}) {
    const Patch patch = Patch::decode(written->bytes());
    PatchWriter again(patch.mode(), patch.source());
    patch.for_each_entry([&](const PatchEntry& entry) { again.add(entry); });
    EXPECT_EQ(again.bytes(), written->bytes());
  }
}

TEST(Patch, SaysWhatIsWrongFirst) {
  const auto crdt_entry = [](std::string length_and_kind, std::string value) {
    return kCrdt + "01000000 0000 " + length_and_kind + kStamp + value;
  };
  const std::string crdt = "invalid CRDT patch entry 0: ";
  for (const auto& [bytes, text] : Cases{
           {kPlain + "00000000", ""},
           {kPlain + "000000", "patch data truncated: expected at least 18 bytes, got 17"},
           {"01" + zeros(17), "invalid patch magic: expected 0x53594e43, got 0x00000001"},
           {"434e5953 01 02" + zeros(12), "unsupported patch version: 1"},
           {"434e5953 02 02" + zeros(12), "unsupported patch flags: 0x02"},
           {kPlain + "00000000 00", "patch has 19 bytes, but entries end at 18"},
           {kPlain + "02000000" + zeros(7), "invalid patch entry count 2: maximum is 1"},
           {kPlain + "02000000 0100" + zeros(12), "patch data truncated: expected at least 33 bytes, got 32"},
           {kPlain + "01000000 0108 00000000 02", "invalid entry kind: 2"},
           {kPlain + "01000000 0008 00000000 00" + zeros(2048), ""},
           {kPlain + "01000000 0108 ffffffff 00",
            "invalid patch entry 0: key is 2049 bytes, maximum is 2048"},
           {kPlain + "01000000 0000 ffffffff 00",
            "invalid patch entry 0: value is 4294967295 bytes, sync limit is 67106766"},
           {kPlain + "01000000 0100 01000000 00 6b",
            "patch data truncated: expected at least 27 bytes, got 26"},
           {kPlain + "01000000 0000 01000000 01 76",
            "invalid patch entry 0: physical tombstone carries a value"},
           {kPlain + "01000000 0000 01000000 01 76 00", "patch has 27 bytes, but entries end at 26"},
           {crdt_entry("01000000 00", "00"),
            crdt + "CRDT value too short: expected at least 24 bytes, got 1"},
           {crdt_entry("18000000 00", "ff000000" + kStamp), crdt + "invalid CRDT entry kind: 255"},
           {crdt_entry("18000000 01", "00000000" + kStamp),
            crdt + "wire kind Tombstone does not match encoded kind Put"},
           {crdt_entry("18000000 00", zeros(24)), crdt + "wire metadata does not match encoded metadata"},
           {crdt_entry("18000000 00", "00000001" + kStamp), crdt + "encoded padding is not canonical"},
           {crdt_entry("19000000 01", "01000000" + kStamp + "00"),
            crdt + "encoded tombstone carries trailing data"},
       })
    EXPECT_EQ(failure_of([&] { Patch::decode(from_hex(bytes)); }), text) << bytes;
}

TEST(Crdt, TheLaterWriteWins) {
  const auto put = [](CrdtMetadata stamp, std::string_view payload = "v") {
    return CrdtValue{EntryKind::Put, stamp, payload}.encode();
  };
  const std::string tombstone = CrdtValue{EntryKind::Tombstone, {9, 0, 0}}.encode();
  const struct {
    std::string stored, incoming;
    CrdtMerge::Winner winner;
    std::string value;
  } cases[] = {
      {put({5, 0, 2}), put({5, 0, 1}), CrdtMerge::Stored, put({5, 0, 2})},
      {put({5, 0, 9}), put({5, 1, 0}), CrdtMerge::Incoming, put({5, 1, 0})},
      {put({-1, 9, 9}), put({0, 0, 0}), CrdtMerge::Incoming, put({0, 0, 0})},
      {put({}), put({}), CrdtMerge::Identical, put({})},
      {put({}), put({}, "\xff"), CrdtMerge::Incoming, put({}, "\xff")},
      {put({}, "vw"), put({}), CrdtMerge::Stored, put({}, "vw")},
      {put({}).replace(2, 1, "x"), put({}), CrdtMerge::Identical, put({})},
      {tombstone + "rest", put({}), CrdtMerge::Stored, tombstone},
      {"ten bytes.", tombstone, CrdtMerge::Incoming, tombstone},
      {std::string(30, '\2'), put({}), CrdtMerge::Incoming, put({})},
  };
  for (const auto& [stored, incoming, winner, value] : cases) {
    const CrdtMerge merge = merge_crdt(stored, incoming);
    EXPECT_EQ(merge.winner, winner) << to_hex(stored);
    EXPECT_EQ(merge.value, value) << to_hex(stored);
  }
}

// Messages.

TEST(Message, HasItsBytes) {
  const MerkleHash hash = {0xAB};
  const std::string root = "02010000 ab" + zeros(27);
  for (const auto& [message, hex] : std::vector<std::pair<SyncMessage, std::string>>{
           {Hello{258, 258, hash, true}, "10 29000000 0000000000000102" + root + "01"},
           {HelloAck{258, 258, hash, true, false}, "11 2a000000 0000000000000102" + root + "0100"},
           {DigestRequest{{1, 2}}, "02 0c000000 02000000 01000000 02000000"},
           {DigestResponse{{{7, PageType::Branch, hash, {8}}}},
            "03 2e000000 01000000 07000000 0100 ab" + zeros(27) + "01000000 08000000"},
           {EntriesRequest{{1}}, "04 08000000 01000000 01000000"},
           {EntriesResponse{{{"k", "vw", ValueType::Overflow}}},
            "05 0e000000 01000000 0100 02000000 01 6b 7677"},
           {PatchData{"p"}, "06 01000000 70"},
           {PatchAck{{1, 2, 3}}, "07 18000000 01" + zeros(7) + "02" + zeros(7) + "03" + zeros(7)},
           {Done{}, "08 00000000"},
           {message::Error{"no"}, "09 06000000 02000000 6e6f"},
           {PullRequest{}, "0a 00000000"},
           {PullResponse{258, hash}, "0b 20000000" + root},
           {TableListRequest{true}, "12 01000000 01"},
           {TableListResponse{{{"t", 258, hash}}}, "13 27000000 01000000 0100 74" + root},
           {TableSyncBegin{{"t", 258, hash}}, "14 23000000 0100 74" + root},
           {TableSyncEnd{"t"}, "15 03000000 0100 74"},
       }) {
    const std::string bytes = from_hex(hex);
    EXPECT_EQ(to_hex(sync_message_encode(message)), to_hex(bytes));
    EXPECT_EQ(to_hex(sync_message_encode(sync_message_decode(bytes))), to_hex(bytes));
  }
  EXPECT_EQ(std::get<message::Error>(sync_message_decode(from_hex("09 06000000 02000000 61ff"))).message,
            "a\uFFFD");
}

TEST(Message, SaysWhatIsWrongFirst) {
  const auto framed = [](std::string kind, std::string payload) {
    std::string length;
    append_le<uint32_t>(length, static_cast<uint32_t>(from_hex(payload).size()));
    return kind + to_hex(length) + payload;
  };
  const std::string one_digest = "01000000 07000000 0100" + zeros(28);
  for (const auto& [bytes, text] : Cases{
           {"", "message header: expected at least 5 bytes, got 0"},
           {"0c fcffff03", "sync message is 67108865 bytes, maximum is 67108864"},
           {"0c 01000000", "message payload: expected at least 6 bytes, got 5"},
           {"08 00000000 00", "message frame: expected exactly 5 bytes, got 6"},
           {framed("0c", ""), "unknown message type: 12"},
           {framed("08", "00"), "Done: expected exactly 0 bytes, got 1"},
           {framed("10", zeros(40)), "Hello: expected at least 41 bytes, got 40"},
           {framed("11", zeros(40) + "0203"), "HelloAck in_sync: invalid boolean byte 2"},
           {framed("02", "0000"), "DigestRequest: expected at least 4 bytes, got 2"},
           {framed("02", "03000000" + zeros(8)), "DigestRequest: count 3 exceeds the 2 entries present"},
           {framed("04", zeros(5)), "EntriesRequest: expected exactly 4 bytes, got 5"},
           {framed("03", "01000000" + zeros(38)), "invalid page type in page digest: 0"},
           {framed("03", one_digest + "f6030000"),
            "PageDigest children: count 1014 exceeds the 1013 entries present"},
           {framed("03", one_digest + "02000000" + zeros(7)),
            "PageDigest children: count 2 exceeds the 1 entries present"},
           {framed("03", "02" + one_digest.substr(2) + "01000000" + zeros(38)),
            "PageDigest header: expected at least 84 bytes, got 80"},
           {framed("05", "01000000 0108 00000000 03"),
            "DiffEntry key length 2049 is invalid; maximum is 2048"},
           {framed("05", "01000000 0100 00000000 03"), "invalid value type in diff entry: 3"},
           {framed("05", "01000000 0100 ffffffff 00"),
            "DiffEntry data: expected at least 4294967307 bytes, got 11"},
           {framed("05", "02000000 0100" + zeros(12)),
            "DiffEntry header: expected at least 19 bytes, got 18"},
           {framed("13", "01000000" + zeros(34)), "TableInfo name length 0 is invalid; maximum is 2048"},
           {framed("13", "01000000 0100" + zeros(32)), "TableInfo: expected at least 39 bytes, got 38"},
           {framed("13", "02000000 2100" + zeros(66)),
            "TableInfo name_len: expected at least 73 bytes, got 72"},
           {framed("09", "ffffffff"), "Error: expected at least 4294967299 bytes, got 4"},
           {framed("14", "0108"), "TableSyncBegin name length 2049 is invalid; maximum is 2048"},
           {framed("14", "0100 74"), "TableSyncBegin: expected at least 35 bytes, got 3"},
           {framed("15", "0100 7474"), "TableSyncEnd: expected exactly 3 bytes, got 4"},
       })
    EXPECT_EQ(failure_of([&] { sync_message_decode(from_hex(bytes)); }), text) << bytes;
}

TEST(Message, IsNotEncodedBeyondTheLimits) {
  const std::string large(SyncLimits::kPayload + 1, 'x');
  for (const auto& [message, text] : std::vector<std::pair<SyncMessage, std::string>>{
           {PatchData{large}, "sync message is 67108865 bytes, maximum is 67108864"},
           {EntriesResponse{{{"k", std::string_view(large).substr(0, 67'106'767)}}},
            "sync value is 67106767 bytes, maximum is 67106766; streaming sync is required"},
           {DigestRequest{std::vector<PageId>(1'000'001)},
            "page request: count 1000001 exceeds the 1000000 entries present"},
           {TableSyncEnd{""}, "TableSyncEnd name length 0 is invalid; maximum is 2048"},
       })
    EXPECT_EQ(failure_of([&] { sync_message_encode(message); }), text);
}

// Keys and the handshake.

TEST(SyncKey, IsCanonicalBase64) {
  const std::string text = "IXZlcnlzZWNyZXR2ZXJ5c2VjcmV0dmVyeXNlY3JldCE=";
  EXPECT_EQ(view(*decode_sync_key(text)), "!verysecretverysecretverysecret!");
  EXPECT_TRUE(decode_sync_key(view(generate_sync_key())));
  EXPECT_NE(generate_sync_key(), generate_sync_key());
  for (const auto& [wrong, reason] : Cases{
           {text.substr(0, 43), "Invalid padding"},
           {text.substr(0, 41), "Invalid input length: 41"},
           {text.substr(0, 42) + "F=", "Invalid last symbol 70, offset 42."},
           {text + "=", "Invalid symbol 61, offset 43."},
           {"AB-D", "Invalid symbol 45, offset 2."},
           {"A===", "Invalid symbol 61, offset 1."},
           {"AAAAAAAAAAAAAAAAAAAAAA==", "expected 32 bytes, got 16"},
       })
    EXPECT_EQ(decode_sync_key(wrong).failure(), reason);
}

Key32 key_of(std::string_view hex) {
  Key32 key;
  const std::string bytes = from_hex(hex);
  std::copy(bytes.begin(), bytes.end(), key.begin());
  return key;
}

// The first vector of this pattern in vectors.txt of github.com/flynn/noise.
TEST(Noise, GivesThePublishedBytes) {
  const Key32 shared = key_of("2176657279736563726574766572797365637265747665727973656372657421");
  NoiseHandshake initiator(shared,
                           key_of("202122232425262728292a2b2c2d2e2f303132333435363738393a3b3c3d3e3f"));
  NoiseHandshake responder(shared,
                           key_of("4142434445464748494a4b4c4d4e4f505152535455565758595a5b5c5d5e5f60"));

  const std::string first = initiator.write_message().value();
  EXPECT_EQ(
      to_hex(first),
      "358072d6365880d1aeea329adf9121383851ed21a28e3b75e965d0d2cd16625429e02e0aff3585ba34213b02ce0584b1");
  ASSERT_TRUE(responder.read_message(first));
  const std::string second = responder.write_message().value();
  EXPECT_EQ(
      to_hex(second),
      "64b101b1d0be5a8704bd078f9895001fc03e8e9f9522f188dd128d9846d484667e40f02cbf3aba406c8b3556958221ef");
  EXPECT_FALSE(NoiseHandshake(initiator).read_message(std::string(48, '\0')));
  ASSERT_TRUE(initiator.read_message(second));

  std::string sent, answered;
  initiator.split().from_initiator.encrypt("yellowsubmarine", sent);
  responder.split().from_responder.encrypt("submarineyellow", answered);
  EXPECT_EQ(to_hex(sent), "45229f0fb23ccd92b0554c5be976ab8ccecf5f1e7503af4c5a1e4e45d35dd5");
  EXPECT_EQ(to_hex(answered), "fcf39b68313e893f9682801d60aee12337d52a64661af37a0366b7924d1657");
}

}  // namespace
}  // namespace vorlane
