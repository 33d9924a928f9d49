#pragma once

#include <cstddef>
#include <string>

#include "base/secret.h"
#include "sync/noise.h"
#include "sync/socket.h"
#include "sync/transport.h"

namespace vorlane {

// Messages over a socket, encrypted for a peer that has the same key.
class NoiseTransport final : public SyncTransport {
 public:
  NoiseTransport(Socket socket, const NoiseCipher& sending, const NoiseCipher& receiving);

  void send(const SyncMessage& message) override;
  SyncMessage receive() override;
  void shut_down() noexcept override;

 private:
  void check_open() const;
  void send_frame(std::string_view frame);
  void receive_frame();
  void receive_chunk(size_t total);

  Socket socket_;
  NoiseCipher sending_;
  NoiseCipher receiving_;
  std::string frame_;  // the last one that was received
  bool closed_ = false;
};

// The two sides of the handshake. Its first message can be a recording, so the peer has shown that it has the
// key only when something behind it decrypts: all up to there may take as long as one read.
NoiseTransport noise_connect(Socket socket, const Key32& key);
NoiseTransport noise_accept(Socket socket, const Key32& key);

}  // namespace vorlane
