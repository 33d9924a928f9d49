#include "mcp/launch.h"

#include <unistd.h>

#include "base/environment.h"
#include "core/builder.h"
#include "core/lost_commit.h"
#include "core/work_scope.h"
#include "mcp/command_line.h"
#include "mcp/dispatch.h"
#include "mcp/rpc.h"
#include "mcp/stdio/serve.h"
#include "mcp/tools/registry.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/mocks.h"
#include "mem/open.h"
#include "mem/read_limits.h"
#include "mem/region/create.h"
#include "mem/region/stored_region.h"
#include "page/page_memory.h"

namespace vorlane {
namespace {

constexpr uint64_t kFrameLimit = 10 << 20;

// The protocol's own clients hang up when they hold more than a frame unread, and one read of theirs may
// bring the beginning of the next reply along.
constexpr uint64_t kReplyLimit = kFrameLimit - (64 << 10);

constexpr size_t kNewRegionDim = 256;

// The opening reads every page of the atoms once, and a recall searches them in memory of its own. A larger
// cache would only hold them a second time.
constexpr uint64_t kCachedPages = 256;

// Puts the name of a step before the text of its failure.
template <class Work>
auto step(const std::string& name, Work work) {
  try {
    return work();
  } catch (const StorageError& error) {
    throw Error(name + ": " + error.full_text());
  } catch (const MemError& error) {
    const std::string_view remedy = error.remedy();
    throw Error(fmt::format("{}: {}{}{}", name, error.what(), remedy.empty() ? "" : "\n", remedy));
  } catch (const std::exception& error) {
    throw Error(name + ": " + error.what());
  }
}

SecretBytes read_passphrase() {
  const std::optional<std::string_view> passphrase = find_variable("VORLANE_KEY");
  if (!passphrase) throw Error("set VORLANE_KEY to the database passphrase");
  if (passphrase->empty()) throw Error("VORLANE_KEY must not be empty");
  return to_secret(*passphrase);
}

std::shared_ptr<MemoryEngine> open_engine(const McpLaunchOptions& options) {
  DatabaseBuilder builder = {.path = options.db,
                             .passphrase = read_passphrase(),
                             .region_keys = options.region_mode == RegionMode::Encrypted,
                             .cache_size = kCachedPages,
                             .argon2_profile = Argon2Profile::Iot};
  const std::shared_ptr<DatabaseCore> database =
      step("open database " + options.db, [&] { return builder.open_or_create(); });
  builder.passphrase.reset();
  if (const auto warning = lost_commit_warning(*database)) tell_operator("WARNING " + *warning);
  return step("open memory engine", [&] { return open_memory_engine(database); });
}

// The mode for plaintext opens the database without region keys.
std::optional<RegionIdentity> inspect_region(DatabaseCore& database, const std::string& region) {
  try {
    return region_identity(database, region);
  } catch (const MemError& error) {
    if (error.storage() == nullptr || error.storage()->kind() != StorageError::RegionKeysDisabled) throw;
    throw Error("it is encrypted; start the server without --region-mode plaintext");
  }
}

std::shared_ptr<Embedder> choose_embedder(const std::optional<RegionIdentity>& found) {
  if (!found) return std::make_shared<MockEmbedder>(kNewRegionDim);
  return std::make_shared<MockEmbedder>(found->model.dim, found->model.metric);
}

void warn_of_mock(const Embedder& embedder) {
  constexpr std::string_view kMetrics[] = {"Cosine", "L2", "InnerProduct"};  // as EmbeddingMetric has them
  tell_operator(
      fmt::format("WARNING mock embedder (dim={}, metric={}) - keyword-only recall, not semantic. This build "
                  "has no other embedder.",
                  embedder.dim(), kMetrics[static_cast<size_t>(embedder.metric())]));
}

void attach_encrypted_region(MemoryEngine& engine, const std::string& region,
                             const std::shared_ptr<Embedder>& embedder,
                             const std::optional<RegionIdentity>& found) {
  try {
    create_encrypted_region(engine, region, embedder);
  } catch (const MemError& error) {
    if (!found || found->encrypted) throw;
    throw Error(std::string(error.what()) + "\nstart the server with --region-mode plaintext");
  }
}

void attach_region(MemoryEngine& engine, const McpLaunchOptions& options) {
  const std::string& region = options.region;
  const std::optional<RegionIdentity> found = step(fmt::format("inspect region '{}'", region),
                                                   [&] { return inspect_region(engine.database(), region); });
  const std::shared_ptr<Embedder> embedder = choose_embedder(found);
  warn_of_mock(*embedder);
  if (options.region_mode == RegionMode::Encrypted)
    step(fmt::format("attach encrypted region '{}'", region),
         [&] { attach_encrypted_region(engine, region, embedder, found); });
  else
    step(fmt::format("attach region '{}'", region), [&] { create_region(engine, region, embedder); });
}

void serve(MemoryEngine& engine, const McpLaunchOptions& options, const StopCheck& check) {
  const McpServer server = {McpToolSet(memory_tool_registry()),
                            {&engine, options.region, options.allow_protected_memory_erasure}};
  const auto answer = [&](const JsonValue& request, std::shared_ptr<CancelFlag> cancel) {
    const WorkScope work(engine.database(), {.cancel = std::move(cancel)});
    const ReadLimitScope reads(kFrameLimit);
    return dispatch_request(server, request);
  };
  run_stdio_server(STDIN_FILENO, STDOUT_FILENO, {kFrameLimit, kReplyLimit, options.tool_rate_limit}, answer,
                   check);
}

void mcp_launch(const McpLaunchOptions& options, const StopCheck& check) {
  const std::shared_ptr<MemoryEngine> engine = open_engine(options);
  attach_region(*engine, options);
  return_free_memory();  // what the opening has freed lies in heaps that the serving thread does not use
  tell_operator(fmt::format("serving region '{}' ({}, embedder={}) from {} (MCP stdio)", options.region,
                            options.region_mode == RegionMode::Encrypted ? "encrypted" : "plaintext",
                            options.embedder, options.db));
  step("serve", [&] { serve(*engine, options, check); });
}

}  // namespace

int mcp_main(std::span<const std::string> words, const StopCheck& check) {
  try {
    mcp_launch(parse_mcp_command_line(words), check);
    return 0;
  } catch (const std::exception& error) {
    tell_operator(error.what());
    return 1;
  }
}

}  // namespace vorlane
