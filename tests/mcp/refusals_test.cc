// What the server refuses before it needs a database: command lines, metadata, the arguments of tools.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "json/read.h"
#include "mcp/command_line.h"
#include "mcp/generation.h"
#include "mcp/tools/registry.h"
#include "support/failure.h"

namespace vorlane {
namespace {

constexpr char kAccepted[] = "";

// The members of a JSON object, with ' for ", and why they are refused.
struct Case {
  std::string members;
  std::string refusal;
};

JsonValue object_of(std::string members) {
  std::ranges::replace(members, '\'', '"');
  return *read_json("{" + members + "}");
}

// A JSON array of that many elements, in which {0} counts from 1.
std::string many(int count, std::string_view pattern = "{0}") {
  std::string elements;
  for (int i = 1; i <= count; ++i) elements += (i > 1 ? "," : "") + fmt::format(fmt::runtime(pattern), i);
  return "[" + elements + "]";
}

// A call that is accepted fails when it asks for the engine.
void expect_refusals(const McpTool& tool, std::initializer_list<Case> cases,
                     const McpToolContext& context = {nullptr, "Notes", false}) {
  for (const Case& each : cases) {
    SCOPED_TRACE(fmt::format("{} {:.200}", tool.name, each.members));
    try {
      tool.call(context, object_of(each.members).object());
      ADD_FAILURE() << "it did without the engine";
    } catch (const McpToolError& error) {
      EXPECT_EQ(error.kind(), McpToolError::InvalidArguments);
      EXPECT_EQ(error.message().view(), each.refusal);
    } catch (const InternalError&) {
      EXPECT_EQ(each.refusal, kAccepted);
    }
  }
}

TEST(McpArguments, Recall) {
  expect_refusals(
      kMcpRecallTool,
      {
          {"", "missing field `query`"},
          {"'k':null", "invalid type: null, expected a JSON number"},
          {"'query':1.50", "invalid type: floating point `1.5`, expected a string"},
          {"'query':-7,'k':'a\\n'", R"(invalid type: string "a\n", expected a JSON number)"},
          {"'query':'x','attest':{}", "invalid type: map, expected a boolean"},
          {"'query':'x','kinds':true", "invalid type: boolean `true`, expected a sequence"},
          {"'query':'x','payload_filter':[]", "invalid type: sequence, expected a map"},
          {"'as_of':1",
           "unknown field `as_of`, expected one of `query`, `k`, `kinds`, `payload_filter`, `graph_depth`, "
           "`graph_edge_kinds`, `weights`, `include_superseded`, `provenance`, `attest`"},
          {"'query':' \u2003','k':0", "query must not be empty"},
          {"'query':'x','k':101", "k must be between 1 and 100"},
          {"'query':'x','k':4294967296", "integer is out of u32 range"},
          {"'query':'x','k':5.5", "expected an integer"},
          {"'query':'x','graph_depth':9", "graph_depth must be at most 8"},
          {"'query':'x','kinds':" + many(101, "''"), "kinds must contain at most 100 entries"},
          {"'query':'x','kinds':['fact',' ']", "kinds must not contain empty strings"},
          {"'query':'x','graph_edge_kinds':['a','causes','a']",
           "graph_edge_kinds must not contain duplicates"},
          {"'query':'x','graph_edge_kinds':['Causes']", "unknown edge kind 'Causes'"},
          {"'query':'x','weights':{'semantic':1}", "missing field `keyword`"},
          {"'query':'x','weights':7", "invalid type: integer `7`, expected struct FusionWeightsArgs"},
          {"'query':'x','weights':[1,0,1e39,-1e39]", "weights.recency must be finite"},
          {"'query':'x','weights':[3e38,0,0,3e38]", "weights are too large to be added up"},
          {"'query':'x','k':1e2,'graph_depth':8,'weights':null,'payload_filter':null", kAccepted},
      });
  expect_refusals(kMcpProfileTool, {
                                       {"'query':''", "query must not be empty"},
                                       {"'query':'x','k':0,'depth':9", "k must be between 1 and 100"},
                                       {"'query':'x','depth':9", "depth must be at most 8"},
                                       {"'query':'x','kinds':[]",
                                        "unknown field `kinds`, expected one of `query`, `k`, `depth`"},
                                       {"'query':'x','k':100,'depth':0", kAccepted},
                                   });
}

TEST(McpArguments, Reading) {
  expect_refusals(
      kMcpFetchTool,
      {
          {"'limit':501,'kind':''", "limit must be between 1 and 500"},
          {"'kind':' '", "kind must not be empty"},
          {"'after_id':0", "after_id must be a positive integer"},
          {"'created_from':-9007199254740992", "expected an integer or null"},
          {"'created_from':100,'created_before':100", "created_from must be less than created_before"},
          {"'newest':true,'after_id':3", "newest cannot be combined with after_id"},
          {"'newest':true,'after_id':null,'limit':500,'created_from':-9007199254740991", kAccepted},
      });
  expect_refusals(kMcpGetTool, {
                                   {"'ids':[]", "ids must not be empty"},
                                   {"'ids':" + many(101, "0"), "ids must contain at most 100 entries"},
                                   {"'ids':[0,0]", "atom ids must be positive integers"},
                                   {"'ids':[2,1,2.0]", "ids must not contain duplicates"},
                                   {"'ids':[9007199254740992]", "expected an integer"},
                                   {"'ids':" + many(100), kAccepted},
                               });
  expect_refusals(kMcpVerifyTool, {
                                      {"'ids':[1],'deep':true", "unknown field `deep`, expected `ids`"},
                                      {"'ids':" + many(1001), "ids must contain at most 1000 entries"},
                                      {"'ids':[3,3]", "atom ids must not contain duplicates"},
                                      {"'ids':" + many(1000), kAccepted},
                                  });
  expect_refusals(kMcpSummarizeTool, {
                                         {"'limit':4097", "limit must be between 1 and 4096"},
                                         {"'limit':-1", "integer is out of u32 range"},
                                         {"'after_kind':5", "invalid type: integer `5`, expected a string"},
                                         {"'after_kind':'','since_micros':-1,'limit':4096", kAccepted},
                                     });
}

TEST(McpArguments, Edges) {
  expect_refusals(kMcpEdgesTool,
                  {
                      {"'dst':0,'limit':0", "edge endpoint ids must be positive integers"},
                      {"'limit':501,'kind':'x'", "limit must be between 1 and 500"},
                      {"'kind':'x','after':[0,0,'y']", "unknown edge kind 'x'"},
                      {"'after':[0,1,'y']", "edge cursor endpoint ids must be positive integers"},
                      {"'after':[1,1,'y']", "unknown edge kind 'y'"},
                      {"'after':{'dst':9}", "missing field `src`"},
                      {"'after':[3,9]", "invalid length 2, expected struct EdgeCursorArgs with 3 elements"},
                      {"'after':[3,9,'causes',1]", "invalid length 4, expected fewer elements in array"},
                      {"'src':null,'after':[3,9,'precedes']", kAccepted},
                  });
  expect_refusals(kMcpLinkTool,
                  {
                      {"'src':0,'dst':1,'kind':'x','weight':1e39", "src and dst must be positive integers"},
                      {"'src':1,'dst':2,'kind':'x','weight':1e39", "weight must be finite"},
                      {"'src':1,'dst':2,'kind':'x','weight':null", "invalid type: null, expected f32"},
                      {"'src':1,'dst':2,'kind':'x'", "unknown edge kind 'x'"},
                      {"'src':1,'dst':2,'kind':'causes','weight':-2,'evidence':null", kAccepted},
                  });
  expect_refusals(kMcpUnlinkTool,
                  {
                      {"'src':1,'dst':2", "missing field `kind`"},
                      {"'weight':1", "unknown field `weight`, expected one of `src`, `dst`, `kind`"},
                      {"'src':1,'dst':-1,'kind':'x'", "src and dst must be positive integers"},
                      {"'src':1,'dst':2,'kind':'x'", "unknown edge kind 'x'"},
                      {"'src':1,'dst':2,'kind':'similar_to'", kAccepted},
                  });
}

TEST(McpArguments, Writing) {
  std::string longest_key;
  for (int i = 0; i < 256; ++i) longest_key += "€";
  expect_refusals(kMcpRememberTool,
                  {
                      {"", "missing field `text`"},
                      {"'text':'x','embedding':[]", "unknown field `embedding`"},
                      {"'text':'x','sources':null", "invalid type: null, expected a sequence"},
                      {"'text':'','sources':[3,3]", "atom ids must not contain duplicates"},
                      {"'text':'','sources':[],'evidence':0", "evidence requires at least one source atom"},
                      {"'text':'','idempotency_key':' '", "idempotency_key must not be empty"},
                      {"'text':'','idempotency_key':' " + longest_key + "'",
                       "idempotency_key must be at most 256 characters"},
                      {"'text':'  ','kind':''", "text must not be empty"},
                      {"'text':'x','kind':''", "kind must not be empty"},
                      {"'text':'x','importance':1e39", "importance must be finite"},
                      {"'text':'x','confidence':-0.1", "confidence must be finite and between 0 and 1"},
                      {"'text':'x','expires_at':-1", "expires_at must be non-negative"},
                      {"'text':'x','idempotency_key':'" + longest_key +
                           "','evidence':null,'importance':-3,'created_at':-1",
                       kAccepted},
                  });
  const std::string entry = "{{'text':'x','idempotency_key':'{0}'}}";
  expect_refusals(kMcpRememberBatchTool,
                  {
                      {"'atoms':[]", "atoms must contain between 1 and 1000 entries"},
                      {"'atoms':" + many(1001, entry), "atoms must contain between 1 and 1000 entries"},
                      {"'atoms':[['x']]", "invalid type: sequence, expected struct KeyedAtomArgs"},
                      {"'atoms':[{'text':'x'}]", "missing field `idempotency_key`"},
                      {"'atoms':[{'sources':[1]}]", "unknown field `sources`"},
                      {"'atoms':[{'text':'x','idempotency_key':''}]", "idempotency_key must not be empty"},
                      {"'atoms':" + many(2, "{{'text':'x','idempotency_key':'a'}}"),
                       "idempotency_key values must be distinct within a batch"},
                      {"'atoms':" + many(2, "{{'text':'','idempotency_key':'a'}}"), "text must not be empty"},
                      {"'atoms':" + many(1000, entry), kAccepted},
                  });
  expect_refusals(kMcpUpdateTool, {
                                      {"'id':1", "missing field `payload`"},
                                      {"'text':'x'", "unknown field `text`, expected `id` or `payload`"},
                                      {"'id':0,'payload':1", "id must be a positive integer"},
                                      {"'id':3.0,'payload':null", kAccepted},
                                  });
  expect_refusals(kMcpEvolveTool,
                  {
                      {"'atom_id':0,'neighbors':101,'max_distance':-1", "atom_id must be a positive integer"},
                      {"'atom_id':7,'neighbors':101,'max_distance':-1", "neighbors must be at most 100"},
                      {"'atom_id':7,'max_distance':-0.5", "max_distance must be finite and non-negative"},
                      {"'atom_id':7,'max_distance':1e999", "max_distance must be finite and non-negative"},
                      {"'atom_id':7,'neighbors':0,'max_distance':-0.0", kAccepted},
                  });
}

TEST(McpArguments, Erasing) {
  const std::string thresholds = "thresholds must be finite and confidence_threshold must be between 0 and 1";
  expect_refusals(
      kMcpEvictTool,
      {
          {"'x':1", "missing field `policy`"},
          {"'policy':1", "invalid type: number, expected variant identifier"},
          {"'policy':null", "invalid type: null, expected variant identifier"},
          {"'policy':'LRU'",
           "unknown variant `LRU`, expected one of `stale`, `lru`, `expired`, `low_importance`, "
           "`purge_region`, `predicate_match`"},
          {"'policy':'expired','x':1", "unknown field `x`, there are no fields"},
          {"'policy':'stale','keep_fraction':0.5",
           "unknown field `keep_fraction`, expected `older_than_micros`"},
          {"'policy':'stale','older_than_micros':0", "older_than_micros must be positive"},
          {"'policy':'lru','keep_fraction':1e-50",
           "keep_fraction must be finite and greater than 0 through 1"},
          {"'policy':'low_importance'", "missing field `importance_threshold`"},
          {"'policy':'low_importance','importance_threshold':1e39,'confidence_threshold':0", thresholds},
          {"'policy':'low_importance','importance_threshold':-5,'confidence_threshold':1.01", thresholds},
          {"'policy':'predicate_match','predicate':{}", "predicate must contain at least one property"},
          {"'policy':'purge_region'", "missing field `confirm_region`"},
          {"'policy':'purge_region','confirm_region':'Notes'",
           "purge_region is disabled; restart with --allow-protected-memory-erasure"},
          {"'policy':'lru','keep_fraction':1", kAccepted},
      });
  expect_refusals(kMcpForgetTool, {
                                      {"'ids':[-4],'force':true", "atom ids must be positive integers"},
                                      {"'ids':[1],'force':null", "invalid type: null, expected a boolean"},
                                      {"'ids':[1],'force':true,'confirm_region':'Notes'",
                                       "force is disabled; restart with --allow-protected-memory-erasure"},
                                      {"'ids':[1],'confirm_region':'anything'", kAccepted},
                                  });

  const McpToolContext allowed = {nullptr, "Notes", true};
  const std::string unconfirmed = "confirm_region must exactly equal 'Notes'";
  expect_refusals(kMcpEvictTool,
                  {
                      {"'policy':'purge_region','confirm_region':'Notes '", unconfirmed},
                      {"'policy':'purge_region','confirm_region':'Notes'", kAccepted},
                  },
                  allowed);
  expect_refusals(kMcpForgetTool,
                  {
                      {"'ids':[1],'force':true", unconfirmed},
                      {"'ids':[1],'force':true,'confirm_region':'notes'", unconfirmed},
                      {"'ids':[1],'force':true,'confirm_region':'Notes'", kAccepted},
                  },
                  allowed);
}

// A ~ stands for the protocol's prefix.
void expect_metadata(std::string members, std::string_view refusal) {
  for (size_t at; (at = members.find('~')) != members.npos;)
    members.replace(at, 1, "io.modelcontextprotocol/");
  const JsonValue params = object_of("'_meta':{" + members + "}");
  EXPECT_EQ(failure_of([&] { parse_request_meta("tools/list", params); }), refusal) << members;
}

TEST(McpMetadata, IsTestedThoughNotUsed) {
  const std::string version = "'~protocolVersion':'2026-07-28',";
  const std::string sound = version + "'~clientCapabilities':{},";
  expect_metadata("'progressToken':[]", kAccepted);  // a legacy request
  expect_metadata("'~clientInfo':1", "request metadata requires a protocol version");
  expect_metadata(version + "'~clientCapabilities':1", "request metadata requires client capabilities");
  expect_metadata(sound + "'progressToken':[]", "request metadata contains an invalid progress token");
  expect_metadata(sound + "'~logLevel':'warn'", "request metadata contains an invalid log level");
  expect_metadata(sound + "'~logLevel':'warning','progressToken':1.5", kAccepted);

  const auto expect_capabilities = [&](const std::string& members, std::string_view refusal) {
    expect_metadata(version + "'~clientCapabilities':{" + members + "}", refusal);
  };
  const char* malformed = "request metadata contains malformed client capabilities";
  expect_capabilities("'other':1,'sampling':{'tools':{}},'extensions':{'a/b':{},'a-1.b/0._-c':{}}",
                      kAccepted);
  for (const char* members : {"'roots':1", "'sampling':{'context':1}", "'elicitation':{'url':[]}",
                              "'experimental':{'a':1}", "'extensions':{'a/b':1}"})
    expect_capabilities(members, malformed);
  for (const std::string id : {"a", "/b", "a/", "a/b/c", "1a/b", "a-/b", "a..b/c", "a./b", "a/-b", "a/b_"})
    expect_capabilities("'extensions':{'" + id + "':{}}", malformed);

  const std::string info = sound + "'~clientInfo':{'name':'n','version':'v',";
  expect_metadata(info + "'title':'t','icons':[{'src':'s','sizes':['any'],'theme':'dark'}]}", kAccepted);
  for (const char* members : {"'version':1", "'websiteUrl':1", "'icons':{}", "'icons':[{}]",
                              "'icons':[{'src':'s','sizes':[1]}]", "'icons':[{'src':'s','theme':'Dark'}]"})
    expect_metadata(info + members + "}", "client info requires string name and version fields");
}

TEST(McpCommandLine, TheFirstFailureWins) {
  const char* bad_rate = "--tool-rate-limit must be a positive integer";
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{}, "--db <path> is required"},
      {{"--db"}, "--db needs a path"},
      {{"--db", "--embedder"},
       "--embedder <name> is required; choose a semantic model or pass --embedder mock explicitly for "
       "keyword-only recall"},
      {{"--db", " ", "--embedder", " "}, "--embedder needs a non-empty name"},
      {{"--db", " ", "--embedder", "x"}, "--db needs a non-empty path"},
      {{"--db", "a", "--embedder", "x", "--region", ""}, "--region needs a non-empty name"},
      {{"--db", "a", "--embedder", "Mock"},
       "embedder 'Mock' is not available: this build has only the mock embedder"},
      {{"--region-mode"}, "--region-mode must be encrypted|plaintext, got (nothing)"},
      {{"--region-mode", "Encrypted", "--db"}, "--region-mode must be encrypted|plaintext, got Encrypted"},
      {{"--tool-rate-limit", "0"}, bad_rate},
      {{"--tool-rate-limit", "4294967296"}, bad_rate},
      {{"pull", "e5-large"}, "pull is not available: this build has no model-download support"},
      {{"--db", "a", "pull"}, "unknown argument: pull"},
      {{"--reranker"},
       "--reranker is not available: this build has no semantic-embedding or reranking support"},
      {{"--embedder", "x", "--db", "a", "--embedder", " mock ", "--tool-rate-limit", "+0120"}, kAccepted},
  };
  for (const auto& each : cases)
    EXPECT_EQ(failure_of([&] { parse_mcp_command_line(each.first); }), each.second);
}

}  // namespace
}  // namespace vorlane
