#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "support/failure.h"
#include "support/hex.h"
#include "sync/noise_transport.h"
#include "sync/sockets.h"

namespace vorlane {
namespace {

using namespace std::chrono_literals;

// As the first chunk of a channel whose keys are zero.
std::string chunk_of(std::string_view plaintext) {
  std::string bytes;
  append_le<uint16_t>(bytes, static_cast<uint16_t>(plaintext.size() + NoiseCipher::kTagSize));
  NoiseCipher().encrypt(plaintext, bytes);
  return bytes;
}

TEST(Transport, RefusesWrongFrames) {
  const std::string io = "transport I/O error: ";
  for (const auto& [bytes, text] : std::vector<std::pair<std::string, std::string>>{
           {from_hex("05000000") + chunk_of(from_hex("08 00000000")), ""},
           {from_hex("01000004"), io + "message too large: 67108865 bytes"},
           {from_hex("00000000"), "protocol error: message header: expected at least 5 bytes, got 0"},
           {from_hex("05000000") + chunk_of(""), io + "Noise frame made no progress"},
           {from_hex("05000000") + chunk_of("123456"),
            io + "Noise chunk exceeds the declared message length"},
           {from_hex("05000000") + chunk_of("1234"), io + "failed to fill whole buffer"},
           {from_hex("05000000") + chunk_of("12") + chunk_of("12"), "handshake failed: decrypt error"},
           {from_hex("05000000 0100 00"), "handshake failed: decrypt error"},
       }) {
    auto [near, far] = socket_pair();
    far.write(bytes);
    far.shut_down();
    NoiseTransport transport(std::move(near), {}, {});
    EXPECT_EQ(failure_of([&] { transport.receive(); }), text);
    transport.shut_down();
    EXPECT_EQ(failure_of([&] { transport.send(message::Done{}); }), "transport closed");
  }
}

// No single wait is too long, only all of them together.
TEST(Transport, HasOneDeadlineForWhoeverHasNotShownTheKey) {
  const std::string recorded = from_hex("3000") + NoiseHandshake(Key32(), Key32()).write_message().value();
  for (const auto& [opening, text] : std::vector<std::pair<std::string, std::string>>{
           {from_hex("ffff"), "handshake failed: connection lost (wrong sync key?)"},
           {recorded + from_hex("ffff0000 ffff"), "transport I/O error: Connection timed out (os error 110)"},
       }) {
    auto [near, far] = socket_pair(300ms);
    far.write(opening);
    auto listener = std::async(std::launch::async, [&] {
      return failure_of([&] { noise_accept(std::move(near), Key32()).receive(); });
    });
    int drops = 0;
    for (; drops < 200 && listener.wait_for(50ms) != std::future_status::ready; ++drops)
      failure_of([&] { far.write("x"); });
    EXPECT_LT(drops, 200);
    EXPECT_EQ(listener.get(), text);
  }
}

TEST(Transport, GivesAPeerWithTheKeyAllTheTimeItNeeds) {
  auto [near, far] = socket_pair(1s);
  auto initiator = std::async(std::launch::async, [&] {
    NoiseTransport transport = noise_connect(std::move(far), Key32());
    for (int i = 0; i < 12; ++i, std::this_thread::sleep_for(100ms)) transport.send(message::Done{});
  });
  NoiseTransport transport = noise_accept(std::move(near), Key32());
  for (int i = 0; i < 12; ++i) EXPECT_NO_THROW(transport.receive());
}

TEST(Socket, TakesLiteralsOnlyAndStopsAtTheFlag) {
  for (const char* address :
       {"localhost:1", "127.0.0.1", "127.0.0.1:+1", "127.0.0.1:65536", "::1:1", "[x]:1"})
    EXPECT_EQ(failure_of([&] { Socket::connect(address, nullptr); }),
              "transport I/O error: invalid socket address syntax");

  const auto flag = std::make_shared<CancelFlag>();
  Listener listener("127.0.0.1:0", flag);
  Socket silent = Socket::connect(listener.address(), flag);
  const std::jthread user([&] {
    std::this_thread::sleep_for(20ms);
    flag->trip();
  });
  char byte[1];
  EXPECT_EQ(failure_of([&] { silent.read(byte); }), "the operation was cancelled");
  EXPECT_EQ(failure_of([&] { listener.accept(); }), "the operation was cancelled");
}

}  // namespace
}  // namespace vorlane
