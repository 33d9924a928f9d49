#include "sync/noise_transport.h"

#include <fmt/format.h>

#include <utility>

#include "base/byte_order.h"
#include "base/huge_pages.h"
#include "base/random.h"
#include "sync/error.h"
#include "sync/limits.h"

namespace vorlane {
namespace {

// So much is encrypted before it is written: a short message is one packet, and a long one is not held twice.
constexpr size_t kWriteSize = size_t{1} << 20;

[[noreturn]] void fail_handshake(const char* reason) { throw SyncError(SyncError::Handshake, {reason}); }
[[noreturn]] void fail_framing(std::string reason) { throw SyncError(IoError{0, std::move(reason)}); }

template <class Width>
size_t read_length(Socket& socket) {
  char bytes[sizeof(Width)];
  socket.read(bytes);
  return load_le<Width>(bytes);
}

std::string read_noise_message(Socket& socket) {
  std::string message(read_length<uint16_t>(socket), '\0');
  socket.read(message);
  return message;
}

NoiseHandshake start_handshake(Socket& socket, const Key32& key) {
  socket.start_deadline();
  Key32 private_key;
  fill_random(private_key);
  return NoiseHandshake(key, private_key);
}

void write_handshake(Socket& socket, NoiseHandshake& handshake) {
  const std::optional<std::string> message = handshake.write_message();
  if (!message) fail_handshake("the peer's public key is invalid");
  std::string bytes;
  append_le<uint16_t>(bytes, static_cast<uint16_t>(message->size()));
  socket.write(bytes + *message);
}

void read_handshake(Socket& socket, NoiseHandshake& handshake) {
  std::string message;
  try {
    message = read_noise_message(socket);
  } catch (const SyncError&) {
    fail_handshake("connection lost (wrong sync key?)");
  }
  if (!handshake.read_message(message)) fail_handshake("decryption failed (wrong sync key?)");
}

}  // namespace

NoiseTransport noise_connect(Socket socket, const Key32& key) {
  NoiseHandshake handshake = start_handshake(socket, key);
  write_handshake(socket, handshake);
  read_handshake(socket, handshake);
  const NoiseCiphers ciphers = handshake.split();
  return NoiseTransport(std::move(socket), ciphers.from_initiator, ciphers.from_responder);
}

NoiseTransport noise_accept(Socket socket, const Key32& key) {
  NoiseHandshake handshake = start_handshake(socket, key);
  read_handshake(socket, handshake);
  write_handshake(socket, handshake);
  const NoiseCiphers ciphers = handshake.split();
  return NoiseTransport(std::move(socket), ciphers.from_responder, ciphers.from_initiator);
}

NoiseTransport::NoiseTransport(Socket socket, const NoiseCipher& sending, const NoiseCipher& receiving)
    : socket_(std::move(socket)), sending_(sending), receiving_(receiving) {}

void NoiseTransport::send(const SyncMessage& message) try {
  check_open();
  send_frame(sync_message_encode(message));
} catch (const ProtocolError& error) {
  throw SyncError(SyncError::Protocol, {error.what()});
}

SyncMessage NoiseTransport::receive() try {
  check_open();
  receive_frame();
  return sync_message_decode(frame_);
} catch (const ProtocolError& error) {
  throw SyncError(SyncError::Protocol, {error.what()});
}

void NoiseTransport::shut_down() noexcept {
  closed_ = true;
  socket_.shut_down();
}

void NoiseTransport::check_open() const {
  if (closed_) throw SyncError(SyncError::TransportClosed, {});
}

void NoiseTransport::send_frame(std::string_view frame) {
  std::string bytes;
  append_le<uint32_t>(bytes, static_cast<uint32_t>(frame.size()));
  while (!frame.empty()) {
    const std::string_view chunk = frame.substr(0, NoiseCipher::kLongestPlaintext);
    frame.remove_prefix(chunk.size());
    append_le<uint16_t>(bytes, static_cast<uint16_t>(chunk.size() + NoiseCipher::kTagSize));
    sending_.encrypt(chunk, bytes);
    if (frame.empty() || bytes.size() >= kWriteSize) {
      socket_.write(bytes);
      bytes.clear();
    }
  }
}

void NoiseTransport::receive_frame() {
  const size_t total = read_length<uint32_t>(socket_);
  if (total > SyncLimits::kMessage) fail_framing(fmt::format("message too large: {} bytes", total));
  frame_.clear();
  if (frame_.capacity() > kWriteSize) frame_.shrink_to_fit();  // the answer to this one may be as large
  while (frame_.size() < total) {
    receive_chunk(total);
    // Anybody can announce a length. Only now is it known that the peer has the key.
    socket_.lift_deadline();
    if (frame_.capacity() < total) reserve_huge_pages(frame_, total);
  }
}

void NoiseTransport::receive_chunk(size_t total) {
  const size_t before = frame_.size();
  if (!receiving_.decrypt(read_noise_message(socket_), frame_)) fail_handshake("decrypt error");
  if (frame_.size() == before) fail_framing("Noise frame made no progress");
  if (frame_.size() > total) fail_framing("Noise chunk exceeds the declared message length");
}

}  // namespace vorlane
