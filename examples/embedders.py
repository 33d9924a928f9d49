"""The two embedders that people bring: a model in the process, and a service. Copy the one that you need."""

import http.server
import json
import threading
import urllib.request

import vorlanedb


class LocalEmbedder:
    """Around any function from texts to vectors, such as `model.encode`. Lists, arrays and tensors will do."""

    def __init__(self, encode, model_id, dim, metric="cosine"):
        self.encode, self.model_id, self.dim, self.metric = encode, model_id, dim, metric

    def embed_with_cancel(self, texts, cancel_token):
        return self.encode(texts)


class ServiceEmbedder:
    """Asks an HTTP service for a hundred texts at a time, and can be cancelled between two requests."""

    def __init__(self, url, model_id, dim, metric="cosine"):
        self.url, self.model_id, self.dim, self.metric = url, model_id, dim, metric

    def embed_with_cancel(self, texts, cancel_token):
        vectors = []
        for first in range(0, len(texts), 100):
            if cancel_token:
                cancel_token.check()
            body = json.dumps({"model": self.model_id, "input": texts[first : first + 100]}).encode()
            request = urllib.request.Request(self.url, body, {"Content-Type": "application/json"})
            with urllib.request.urlopen(request, timeout=30) as response:
                vectors += [item["embedding"] for item in json.load(response)["data"]]
        return vectors


def serve(encode):
    """Stands in for such a service, in a thread of this process. Returns its address."""

    class Handler(http.server.BaseHTTPRequestHandler):
        def do_POST(self):
            texts = json.loads(self.rfile.read(int(self.headers["Content-Length"])))["input"]
            self.send_response(200)
            self.end_headers()
            self.wfile.write(json.dumps({"data": [{"embedding": vector} for vector in encode(texts)]}).encode())

        def log_message(self, *arguments):
            pass

    server = http.server.HTTPServer(("127.0.0.1", 0), Handler)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return f"http://127.0.0.1:{server.server_port}"


if __name__ == "__main__":
    encode = vorlanedb.MockEmbedder(64).embed  # stands in for a model
    memory = vorlanedb.connect(key="correct horse battery staple").memory()
    for embedder in LocalEmbedder(encode, "local", 64), ServiceEmbedder(serve(encode), "remote", 64):
        region = embedder.model_id
        memory.create_region(region, embedder)
        memory.remember_batch(region, [{"kind": "fact", "text": text} for text in ("cats purr", "dogs bark")])
        print(f"The {region} model finds:", memory.recall(region, text="do cats purr", k=1)[0].text)
