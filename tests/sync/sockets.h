#pragma once

#include <sys/socket.h>

#include <utility>

#include "sync/socket.h"

namespace vorlane {

// The two ends of a connection.
inline std::pair<Socket, Socket> socket_pair(Socket::Clock::duration patience = Socket::kPatience) {
  int ends[2] = {-1, -1};
  socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends);
  return {Socket(Descriptor(ends[0]), nullptr, patience), Socket(Descriptor(ends[1]), nullptr, patience)};
}

}  // namespace vorlane
