#include "cli/sync_commands.h"

#include <fmt/format.h>

#include "base/parse_unsigned.h"
#include "base/utf8.h"
#include "core/database.h"
#include "sync/initiator.h"
#include "sync/node_id.h"
#include "sync/noise_transport.h"
#include "sync/responder.h"
#include "sync/sync_key.h"

namespace vorlane {
namespace {

constexpr uint16_t kDefaultPort = 4248;

// A key that stands in the place of the port or the address must not be shown, nor one with a letter too many
// or too few. A long address soon has a dot or a colon, which no key has.
std::string_view hide_key(std::string_view word) {
  constexpr size_t kHalfOfKey = 22;
  return word.substr(0, word.find_first_of(".:")).size() > kHalfOfKey ? "KEY" : word;
}

// Each of these gives nothing when it has said why.

std::optional<Key32> read_key(Shell& shell, std::string_view text) {
  const Result<Key32, std::string> key = decode_sync_key(text);
  if (key) return *key;
  shell.messages->say("Error: invalid sync key: {}\n", key.failure());
  return std::nullopt;
}

std::optional<Listener::Accepted> accept_peer(Shell& shell, Listener& listener) try {
  shell.messages->say("Listening on {}...\n", listener.address());
  return listener.accept();
} catch (const SyncError& error) {
  shell.messages->say("Error accepting connection: {}\n", error.io_error().message());
  return std::nullopt;
}

std::optional<Listener::Accepted> wait_for_peer(Shell& shell, uint16_t port) try {
  Listener listener(fmt::format("0.0.0.0:{}", port), shell.database->effective_cancel_token());
  return accept_peer(shell, listener);
} catch (const SyncError& error) {
  shell.messages->say("Error binding port {}: {}\n", port, error.io_error().message());
  return std::nullopt;
}

// The two ends of a session. The connection is closed when they return.

std::vector<SyncedTable> push_tables(DatabaseCore& database, std::string_view address, const Key32& key) try {
  const uint64_t node_id = sync_node_id(database);
  NoiseTransport peer = noise_connect(Socket::connect(address, database.effective_cancel_token()), key);
  return run_initiator_session(peer, database, node_id);
} catch (const SyncError& error) {
  throw error.into_database_error();
}

std::vector<SyncedTable> take_tables(DatabaseCore& database, Socket socket, const Key32& key) try {
  sync_node_id(database);  // whoever has taken part in a session has one
  NoiseTransport peer = noise_accept(std::move(socket), key);
  return serve_sync_session(peer, database);
} catch (const SyncError& error) {
  throw error.into_database_error();
}

void print_sync_summary(Output& messages, std::span<const SyncedTable> tables) {
  if (tables.empty()) return messages.say("No tables synced.\n");
  uint64_t total = 0;
  for (const auto& [name, entries] : tables) {
    messages.print("  {}: {} entries\n", to_utf8_lossy(name), entries);
    total += entries;
  }
  messages.say("Synced {} table(s), {} total entries.\n", tables.size(), total);
}

DotOutcome finish_session(Shell& shell, std::span<const SyncedTable> tables) {
  print_sync_summary(*shell.messages, tables);
  try {
    shell.connection->refresh_catalog();
  } catch (const SqlError& error) {
    return fail(shell, "Warning: failed to refresh schema: {}\n", error.what());
  }
  return DotOutcome::Done;
}

}  // namespace

DotOutcome sync_command(Shell& shell, CommandWords words) {
  if (words.size() < 2) return fail(shell, "Usage: .sync HOST:PORT KEY\n");
  const std::optional<Key32> key = read_key(shell, words[1]);
  if (!key) return DotOutcome::Failed;
  shell.messages->say("Syncing to {}...\n", hide_key(words[0]));
  return finish_session(shell, push_tables(*shell.database, words[0], *key));
}

DotOutcome listen_command(Shell& shell, CommandWords words) {
  if (words.empty()) return fail(shell, "Usage: .listen [PORT] KEY\n");
  const bool has_port = words.size() > 1;
  const std::optional<uint16_t> port = has_port ? parse_unsigned<uint16_t>(words[0]) : kDefaultPort;
  if (!port) return fail(shell, "Error: invalid port '{}'\n", hide_key(words[0]));
  const std::optional<Key32> key = read_key(shell, words[has_port ? 1 : 0]);
  if (!key) return DotOutcome::Failed;

  std::optional<Listener::Accepted> accepted = wait_for_peer(shell, *port);
  if (!accepted) return DotOutcome::Failed;
  shell.messages->say("Connection from {}\n", accepted->peer);
  return finish_session(shell, take_tables(*shell.database, std::move(accepted->socket), *key));
}

DotOutcome show_new_sync_key(Shell& shell, CommandWords) {
  return succeed(shell, "{}\n", view(generate_sync_key()));
}

DotOutcome show_node_id(Shell& shell, CommandWords) {
  return succeed(shell, "{:016x}\n", sync_node_id(*shell.database));
}

}  // namespace vorlane
