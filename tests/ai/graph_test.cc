// What the tests from Python cannot reach: damaged rows, and writers that meet at a chosen moment.

#include "ai/graph/chain.h"
#include "ai/graph/goals.h"
#include "ai/graph/self_model.h"
#include "ai/graph/tasks.h"
#include "base/bytes.h"
#include "crypto/blake3.h"
#include "mem/erase/forget.h"
#include "mem/notes_test.h"
#include "mem/read/count.h"
#include "mem/write/update_payload.h"
#include "support/hex.h"

namespace vorlane {
namespace {

// The goal is atom 1, the self-model atom 2.
class GraphTest : public NotesTest {
 protected:
  GraphTest() { set_self_model(graph_, {"first", add_goal(graph_, {"goal"})}); }

  static AtomId append(const BeliefGraph& graph, AtomId action = 1) {
    return record_check(graph, {"act", 1, 2, true, true, 0, 5}, action);
  }

  void erase(AtomId id) const { forget(engine(), "notes", {&id, 1}, Force::Yes); }
  void make_mutable(AtomId id) const {
    sql(fmt::format("UPDATE {} SET immutable = 0 WHERE id = {}", notes()->atom_table, id));
  }

  std::string breaches() const {
    std::string text;
    for (const auto& [atom, reason] : verify_chain(graph_).breaches)
      text += fmt::format("{}: {}\n", atom, reason);
    return text;
  }

  // The other writer gets in after all that is tested before the embedder is asked.
  void while_embedding(std::function<void()> other_writer) const {
    watched_->next_call = [other_writer](auto&) { other_writer(); };
  }

  const BeliefGraph graph_{engine_, "notes"};
  const BeliefGraph second_{engine_, "NOTES"};
};
INSTANTIATE_TEST_SUITE_P(, GraphTest, testing::Bool(), kind_of_region);

TEST(Chain, TheDigestNeverChanges) {
  CoInstantiationCheck check{"a", 1, 2, true, true, 4, 3};
  check.timestamp_micros = 5;
  check.prev_hash = "p";
  const std::string input = from_hex(
      "01000000"
      "0100000000000000"
      "61"
      "0100000000000000"
      "0200000000000000"
      "010102"
      "04000000"
      "03000000"
      "0500000000000000"
      "0100000000000000"
      "70");
  EXPECT_EQ(record_digest(check), to_hex(view(Blake3().add(input).finish<32>())));
}

TEST_P(GraphTest, AnAppendLinksToWhatIsNewestInTheRegion) {
  append(graph_);
  append(second_);
  while_embedding([&] { append(second_); });
  append(graph_);
  EXPECT_EQ(failure_of([&] { append(graph_, 99); }), "atom 99 is not live in region 'notes'");
  append(graph_);
  EXPECT_EQ(verify_chain(graph_).total_checks, 6U);

  for (const AtomId newest : {8, 7, 6}) erase(newest);
  append(graph_);
  EXPECT_EQ(verify_chain(graph_).total_checks, 4U);
  EXPECT_EQ(breaches(), "");
}

TEST_P(GraphTest, EveryChangeToTheChainIsABreach) {
  for (int i = 0; i < 6; ++i) append(graph_);
  std::vector<CoInstantiationCheck> checks = export_audit_trail(graph_);
  checks[0].drift_count = 1;
  checks[1].this_hash = "forged";
  for (const AtomId id : {3, 4}) {
    make_mutable(id);
    update_atom_payload(engine(), "notes", id, checks[id - 3].to_payload());
  }
  erase(7);
  EXPECT_EQ(breaches(),
            "3: audit atom is not immutable\n4: audit atom is not immutable\n"
            "3: this_hash does not match recomputed hash\n4: this_hash does not match recomputed hash\n"
            "5: prev_hash does not link to predecessor\n8: prev_hash does not link to predecessor\n");

  update_atom_payload(engine(), "notes", 3, JsonObject{{"action_id", "a"}, {"goal_ref", "1"}});
  EXPECT_EQ(failure_of([&] { breaches(); }), "malformed audit payload: missing integer 'goal_ref'");
}

TEST_P(GraphTest, AnchorsMustBeThereAndImmutable) {
  append(graph_);
  make_mutable(2);
  watched_->calls.clear();
  EXPECT_EQ(failure_of([&] { append(graph_); }),
            "self-model 2 is mutable; co-instantiation anchors must be immutable");
  erase(1);
  EXPECT_EQ(failure_of([&] { append(graph_); }), "goal 1 not found");
  EXPECT_EQ(watched_->calls, "");
  EXPECT_EQ(breaches(), "3: goal anchor 1 is missing\n3: self-model anchor 2 is mutable\n");
}

TEST_P(GraphTest, TheSelfModelNeverGetsASecondHead) {
  while_embedding([&] { supersede_self_model(second_, {"faster"}); });
  EXPECT_EQ(failure_of([&] { supersede_self_model(graph_, {"slower"}); }),
            "self-model 2 is already superseded; cannot branch");
  EXPECT_EQ(current_self_model(graph_)->identity, "first");
  EXPECT_EQ(verify_self_model_chain(graph_), 3);

  erase(3);
  EXPECT_EQ(failure_of([&] { supersede_self_model(second_, {"orphan"}); }),
            "atom 3 is not live in region 'notes'");
  EXPECT_EQ(verify_self_model_chain(graph_), 2);

  const BeliefGraph empty(engine_, "other");
  while_embedding([&] { set_self_model(empty, {"faster"}); });
  EXPECT_EQ(failure_of([&] { set_self_model(empty, {"slower"}); }),
            "a self-model already exists; it is write-once (use supersede_self_model)");
}

TEST_P(GraphTest, AGoalHasOneStatusWhoeverComesFirst) {
  while_embedding([&] { set_goal_status(second_, 1, GoalStatus::Active); });
  set_goal_status(graph_, 1, GoalStatus::Achieved);
  EXPECT_EQ(get_goal_status(graph_, 1), GoalStatus::Achieved);
  watched_->calls.clear();
  set_goal_status(graph_, 1, GoalStatus::Abandoned);
  EXPECT_EQ(get_goal_status(graph_, 1), GoalStatus::Abandoned);
  EXPECT_EQ(watched_->calls, "");
  EXPECT_EQ(count(engine(), "notes", "goal_status"), 1U);
}

TEST_P(GraphTest, ARecordStaysWithTheEdgesBeforeTheRefusedOne) {
  const AtomId first = add_task(graph_, {"first"}, {}, 1);
  EXPECT_EQ(failure_of([&] { add_task(graph_, {"second"}, {{first, 99, 2}}, 1); }),
            "atom 99 is not live in region 'notes'");
  EXPECT_EQ(edges(), "3>1 refines, 4>3 depends_on");
}

}  // namespace
}  // namespace vorlane
