#include "sync/socket.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <optional>
#include <utility>

#include "base/parse_unsigned.h"
#include "base/stop_check.h"
#include "sync/error.h"

namespace vorlane {
namespace {

using Clock = Socket::Clock;

constexpr int kFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;
constexpr int kBacklog = 128;

[[noreturn]] void fail(int code) { throw SyncError(IoError::from_errno(code)); }

int checked(int result) {
  if (result < 0) fail(errno);
  return result;
}

// After a call that has failed: returns when it only has to be made again later.
void expect_busy() {
  if (errno != EAGAIN && errno != EINTR) fail(errno);
}

union Address {
  sockaddr_in6 v6;
  sockaddr_in v4;
  sockaddr any;
};

std::optional<Address> try_parse_address(std::string_view text) {
  const size_t colon = text.rfind(':');
  if (colon == std::string_view::npos || text.find('+') != std::string_view::npos ||
      text.find('\0') != std::string_view::npos)
    return std::nullopt;
  const std::optional<uint16_t> port = parse_unsigned<uint16_t>(text.substr(colon + 1));
  if (!port) return std::nullopt;

  const std::string host(text.substr(0, colon));
  Address address = {};
  if (host.starts_with('[') && host.ends_with(']')) {
    address.v6 = {.sin6_family = AF_INET6, .sin6_port = htons(*port)};
    if (inet_pton(AF_INET6, host.substr(1, host.size() - 2).c_str(), &address.v6.sin6_addr) == 1)
      return address;
  } else {
    address.v4 = {.sin_family = AF_INET, .sin_port = htons(*port)};
    if (inet_pton(AF_INET, host.c_str(), &address.v4.sin_addr) == 1) return address;
  }
  return std::nullopt;
}

Address parse_address(std::string_view text) {
  const std::optional<Address> address = try_parse_address(text);
  if (!address) throw SyncError(IoError{0, "invalid socket address syntax"});
  return *address;
}

std::string to_string(const Address& address) {
  char host[INET6_ADDRSTRLEN];
  if (address.any.sa_family == AF_INET6)
    return fmt::format("[{}]:{}", inet_ntop(AF_INET6, &address.v6.sin6_addr, host, sizeof host),
                       ntohs(address.v6.sin6_port));
  return fmt::format("{}:{}", inet_ntop(AF_INET, &address.v4.sin_addr, host, sizeof host),
                     ntohs(address.v4.sin_port));
}

Descriptor open_socket(const Address& address) {
  Descriptor descriptor(socket(address.any.sa_family, SOCK_STREAM | kFlags, 0));
  if (!descriptor.is_open()) fail(errno);
  return descriptor;
}

void switch_on(const Descriptor& descriptor, int level, int option) {
  const int on = 1;
  checked(setsockopt(descriptor.number(), level, option, &on, sizeof on));
}

// A flag wakes nobody, so this sleeps in short steps.
void wait_until(pollfd event, Clock::time_point deadline, const CancelFlag* cancel) {
  for (;;) {
    poll_cancel(cancel);
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
    if (left.count() <= 0) fail(ETIMEDOUT);
    const int ready = poll(&event, 1, static_cast<int>(std::min(left, StopTimer::kInterval).count()));
    if (ready > 0) return;
    if (ready < 0) expect_busy();
  }
}

}  // namespace

Socket Socket::connect(std::string_view address, std::shared_ptr<CancelFlag> cancel) {
  const Address peer = parse_address(address);
  Descriptor descriptor = open_socket(peer);
  if (::connect(descriptor.number(), &peer.any, sizeof peer) < 0 && errno != EINPROGRESS) fail(errno);
  wait_until(descriptor.writable(), Clock::now() + kPatience, cancel.get());

  int outcome = 0;
  socklen_t size = sizeof outcome;
  checked(getsockopt(descriptor.number(), SOL_SOCKET, SO_ERROR, &outcome, &size));
  if (outcome != 0) fail(outcome);
  switch_on(descriptor, IPPROTO_TCP, TCP_NODELAY);
  return Socket(std::move(descriptor), std::move(cancel));
}

Socket::Socket(Descriptor descriptor, std::shared_ptr<CancelFlag> cancel, Clock::duration patience)
    : descriptor_(std::move(descriptor)), cancel_(std::move(cancel)), patience_(patience) {}

void Socket::read(std::span<char> buffer) {
  poll_cancel(cancel_.get());
  while (!buffer.empty()) {
    const ssize_t count = recv(descriptor_.number(), buffer.data(), buffer.size(), 0);
    if (count == 0) throw SyncError(IoError{0, "failed to fill whole buffer"});
    if (count > 0) {
      buffer = buffer.subspan(static_cast<size_t>(count));
    } else {
      expect_busy();
      wait_for(descriptor_.readable());
    }
  }
}

void Socket::write(std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t count = send(descriptor_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (count == 0) throw SyncError(IoError{0, "failed to write whole buffer"});
    if (count > 0) {
      bytes.remove_prefix(static_cast<size_t>(count));
    } else {
      expect_busy();
      wait_for(descriptor_.writable());
    }
  }
}

void Socket::shut_down() noexcept { shutdown(descriptor_.number(), SHUT_RDWR); }

void Socket::wait_for(pollfd event) const {
  wait_until(event, std::min(deadline_, Clock::now() + patience_), cancel_.get());
}

Listener::Listener(std::string_view address, std::shared_ptr<CancelFlag> cancel)
    : cancel_(std::move(cancel)) {
  const Address own = parse_address(address);
  descriptor_ = open_socket(own);
  switch_on(descriptor_, SOL_SOCKET, SO_REUSEADDR);
  checked(bind(descriptor_.number(), &own.any, sizeof own));
  checked(listen(descriptor_.number(), kBacklog));
}

std::string Listener::address() const {
  Address own = {};
  socklen_t size = sizeof own;
  checked(getsockname(descriptor_.number(), &own.any, &size));
  return to_string(own);
}

Listener::Accepted Listener::accept() {
  for (;;) {
    wait_until(descriptor_.readable(), Clock::time_point::max(), cancel_.get());
    Address peer = {};
    socklen_t size = sizeof peer;
    Descriptor accepted(accept4(descriptor_.number(), &peer.any, &size, kFlags));
    if (accepted.is_open()) {
      switch_on(accepted, IPPROTO_TCP, TCP_NODELAY);
      return {Socket(std::move(accepted), cancel_), to_string(peer)};
    }
    expect_busy();
  }
}

}  // namespace vorlane
