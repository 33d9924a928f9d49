#include "mem/tables/stored_row.h"

#include <gtest/gtest.h>

#include <cmath>

#include "json/read.h"
#include "mem/mocks.h"
#include "mem/read_limits.h"
#include "mem/tables/schema.h"
#include "support/failure.h"

namespace vorlane {
namespace {

TEST(StoredRowTest, RefusesWhatDoesNotFit) {
  const Value one = Value::integer(1), negative = Value::integer(-1);
  const std::pair<std::function<void()>, std::string> cases[] = {
      {[] { decode_stored_f32(Value::real(3.4028234e38)); }, ""},
      {[] { decode_stored_f32(Value::real(-1.5e39)); },
       "stored number is outside the finite f32 range: -15" + std::string(38, '0')},
      {[] { decode_stored_f32(Value::real(NAN)); }, "stored number is outside the finite f32 range: NaN"},
      {[] { decode_stored_bool({}, "boolean"); }, "stored boolean must be INTEGER 0 or 1, got Null"},
      {[] { decode_stored_payload(Value::text("{} x")); },
       "stored payload is invalid JSON: trailing characters at line 1 column 4"},
      {[&] { decode_atom_key_ref(-5, negative, one); }, "atom -5 key_slot is out of range"},
      {[&] { decode_atom_key_ref(-5, one, one); }, "atom id -5 is out of range"},
      {[&] { decode_atom_key_ref(5, one, negative); }, "atom 5 key generation is out of range"},
  };
  for (const auto& [decode, failure] : cases) EXPECT_EQ(failure_of(decode), failure);
}

TEST(StoredRowTest, AnAtomTableHasOneSpelling) {
  EXPECT_TRUE(is_encrypted_atom_table("memory_atoms_d65535_inner_enc"));
  for (const char* rest : {"65536_inner_enc", "0384_l2_enc", "+384_l2_enc", "384_l2", "384_L2_enc", "_enc"})
    EXPECT_FALSE(is_encrypted_atom_table(std::string("memory_atoms_d") + rest)) << rest;
}

TEST(ReadLimitsTest, ChargesForGoodAndMeasuresNoMoreThanItMust) {
  const std::pair<const char*, uint64_t> sizes[] = {
      {"true", 21}, {"42", 18}, {"[null]", 37}, {R"({"a":null})", 38}};
  for (const auto& [json, size] : sizes) EXPECT_EQ(json_value_size_capped(*read_json(json), 100), size);
  EXPECT_EQ(json_value_size_capped(*read_json("[1,2,3]"), 20), 36);

  const ReadLimitScope limits(100);
  charge_read_budget(ReadLimit::Output, 30, JsonValue());
  EXPECT_NE(failure_of([] { charge_read_budget(ReadLimit::Output, 1); }), "");
  EXPECT_NE(failure_of([] { charge_read_budget(ReadLimit::Materialize, 51); }), "");
  EXPECT_EQ(ReadLimitScope::current(ReadLimit::Materialize)->remaining(), 1600);
}

// With this frame an atom may take 400 bytes, which are 800 in a reply.
TEST(ReadLimitsTest, WhatNoReplyCouldHoldIsNotStored) {
  const ReadLimitScope limits(1000);
  const auto refusal = [](const std::string& text, const char* payload) {
    return failure_of([&] { check_readable({text}, *read_json(payload)); });
  };
  EXPECT_EQ(refusal(std::string(380, 'x'), "null"), "");
  EXPECT_EQ(refusal(std::string(390, 'x'), "null"),
            "memory read limit exceeded: item is 410 bytes, per-item limit is 400 bytes, 400 bytes remain");
  EXPECT_NE(refusal(std::string(150, '"'), "null"), "");  // which becomes 300 and 600
  EXPECT_NE(refusal("", "[1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1]"), "");  // as it is charged
}

TEST(MocksTest, CountWords) {
  const std::string_view texts[] = {" a\ta\u3000b", ""};
  EXPECT_EQ(MockEmbedder(8).embed(texts, nullptr),
            (std::vector<Embedding>{{0, 0, 0, 0, 2, 1, 0, 0}, Embedding(8)}));
  EXPECT_EQ(MockReranker().rerank("a a B", texts, nullptr), (std::vector<float>{2, 0}));

  const auto flag = std::make_shared<CancelFlag>();
  flag->trip();
  EXPECT_EQ(failure_of([&] { MockEmbedder(8).embed({}, flag); }), "embedding operation interrupted");
}

}  // namespace
}  // namespace vorlane
