"""A server on raw sockets that answers as it is told to, however wrongly, and keeps what it was sent.

As a program it prints its port and answers one request as Anthropic would, with the request as its text.
"""

import argparse
import json
import socket
import ssl
import struct
import threading

RESET = object()


def answer(body, status=200, headers=()):
    """The bytes of a whole answer. A body that is no bytes is sent as JSON."""
    if not isinstance(body, bytes):
        body = json.dumps(body).encode()
    lines = [f"HTTP/1.1 {status} Status", f"Content-Length: {len(body)}", *headers, "", ""]
    return "\r\n".join(lines).encode() + body


class Server:
    """Gives each connection the steps of `script`: bytes, seconds to wait, RESET, or a function of the request."""

    def __init__(self, *script, tls=None):
        self.script = script
        self.requests = []  # the head as text and the body, of each connection
        self.served = threading.Event()
        self._tls = tls
        self._ending = threading.Event()
        self._listener = socket.create_server(("127.0.0.1", 0))
        self.port = self._listener.getsockname()[1]
        self.url = f"http://127.0.0.1:{self.port}"
        self._thread = threading.Thread(target=self._accept, daemon=True)
        self._thread.start()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self._ending.set()
        self._listener.shutdown(socket.SHUT_RDWR)
        self._thread.join()
        self._listener.close()

    def _accept(self):
        while not self._ending.is_set():
            try:
                with self._listener.accept()[0] as plain:
                    with self._tls.wrap_socket(plain, server_side=True) if self._tls else plain as connection:
                        self._serve(connection)
            except OSError:  # the client has had enough, or the server is ending
                pass
            self.served.set()

    def _serve(self, connection):
        with connection.makefile("rb") as stream:
            lines = list(iter(lambda: stream.readline().rstrip(b"\r\n").decode(), ""))
            lengths = [line.split(":")[1] for line in lines if line.lower().startswith("content-length:")]
            request = "\n".join(lines), stream.read(int(lengths[0]) if lengths else 0)
        self.requests.append(request)
        for step in self.script:
            if step is RESET:
                connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
            elif isinstance(step, (int, float)):
                self._ending.wait(step)
            else:
                connection.sendall(step(*request) if callable(step) else step)


def echo(head, body):
    return answer({"content": [{"type": "text", "text": f"{head}\n\n{body.decode()}"}], "stop_reason": "end_turn"})


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("--certificate", help="speak TLS with the certificate and the key in this file")
    parser.add_argument("--retry-after", nargs="+", default=[], help="refuse with 429 and these hints")
    options = parser.parse_args()
    tls = options.certificate and ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    if tls:
        tls.load_cert_chain(options.certificate)
    hints = [f"Retry-After:{hint}" for hint in options.retry_after]
    with Server(answer(b"", 429, hints) if hints else echo, tls=tls) as server:
        print(server.port, flush=True)
        server.served.wait(30)


if __name__ == "__main__":
    main()
