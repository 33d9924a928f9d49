"""What stands at the other end of `.listen` in the tests. It shares no code with the library."""

import hashlib
import hmac
import queue
import socket
import struct
import threading
import time
from contextlib import suppress

from cryptography.hazmat.primitives.asymmetric.x25519 import X25519PrivateKey, X25519PublicKey
from cryptography.hazmat.primitives.ciphers.aead import ChaCha20Poly1305
from cryptography.hazmat.primitives.serialization import Encoding, PublicFormat


def connect(port):
    return socket.create_connection(("127.0.0.1", port), timeout=60)


def counted(width, data):
    return struct.pack("<" + width, len(data)) + data


def hkdf(chaining_key, material, count):
    key, outputs = hmac.digest(chaining_key, material, "blake2s"), [b""]
    for number in range(1, count + 1):
        outputs.append(hmac.digest(key, outputs[-1] + bytes([number]), "blake2s"))
    return outputs[1:]


def nonces():
    return (struct.pack("<4xQ", number) for number in range(1 << 32))


def blake2s(data):
    return hashlib.blake2s(data).digest()


class Peer:
    """An initiator that has the key."""

    def __init__(self, port, shared_key):
        self.socket = connect(port)
        self.input = self.socket.makefile("rb")
        private = X25519PrivateKey.generate()
        public = private.public_key().public_bytes(Encoding.Raw, PublicFormat.Raw)

        chain = blake2s(b"Noise_NNpsk0_25519_ChaChaPoly_BLAKE2s")
        h = blake2s(chain)
        chain, for_hash, _ = hkdf(chain, shared_key, 3)
        h = blake2s(blake2s(h + for_hash) + public)
        chain, key = hkdf(chain, public, 2)
        tag = ChaCha20Poly1305(key).encrypt(bytes(12), b"", h)
        self.greeting = counted("H", public + tag)
        self.socket.sendall(self.greeting)

        reply = self.read_chunk()
        h = blake2s(blake2s(h + tag) + reply[:32])
        chain, _ = hkdf(chain, reply[:32], 2)
        chain, key = hkdf(chain, private.exchange(X25519PublicKey.from_public_bytes(reply[:32])), 2)
        ChaCha20Poly1305(key).decrypt(bytes(12), reply[32:], h)
        self.sending, self.receiving = map(ChaCha20Poly1305, hkdf(chain, b"", 2))
        self.sent, self.received = nonces(), nonces()

    def read_chunk(self):
        return self.input.read(*struct.unpack("<H", self.input.read(2)))

    def send(self, kind, payload=b""):
        frame = bytes([kind]) + counted("I", payload)
        self.socket.sendall(struct.pack("<I", len(frame)))
        for at in range(0, len(frame), 65519):
            self.socket.sendall(counted("H", self.sending.encrypt(next(self.sent), frame[at : at + 65519], b"")))

    def receive(self):
        """The kind and the payload of a message that is one chunk."""
        self.input.read(4)
        frame = self.receiving.decrypt(next(self.received), self.read_chunk(), b"")
        return frame[0], frame[5:]


class Line:
    """Carries one connection to a port: each way late by `delay` seconds, and for no more than `limit` bytes."""

    def __init__(self, port, delay=0.0, limit=1 << 40):
        self.delay, self.limit = delay, limit
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.port = self.listener.getsockname()[1]
        threading.Thread(target=self.accept, args=[port], daemon=True).start()

    def accept(self, port):
        with self.listener:
            ends = [self.listener.accept()[0], connect(port)]
        for source, target in (ends, reversed(ends)):
            target.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            under_way = queue.SimpleQueue()
            threading.Thread(target=self.take, args=[source, under_way], daemon=True).start()
            threading.Thread(target=self.give, args=[target, under_way], daemon=True).start()

    def take(self, source, under_way):
        left = self.limit
        with suppress(OSError):
            while left > 0 and (data := source.recv(min(left, 1 << 16))):
                under_way.put((time.monotonic() + self.delay, data))
                left -= len(data)
        under_way.put(None)

    def give(self, target, under_way):
        with suppress(OSError):
            for due, data in iter(under_way.get, None):
                time.sleep(max(0, due - time.monotonic()))
                target.sendall(data)
            target.shutdown(socket.SHUT_RDWR)
