"""Embedders and rerankers that are written in Python: what they may do, and what the engine makes of it."""

import math
import re
import runpy
import signal
import subprocess
import sys
import threading
import time
import traceback
import weakref
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path
from types import SimpleNamespace

import numpy as np
import pytest

from conftest import open_database
from vorlanedb import CancelToken, DataError, MockEmbedder, MockReranker, OperationalError, ProgrammingError

EXAMPLE = runpy.run_path(str(Path(__file__).parents[2] / "examples" / "embedders.py"))
LocalEmbedder, ServiceEmbedder = EXAMPLE["LocalEmbedder"], EXAMPLE["ServiceEmbedder"]
encode = MockEmbedder(16).embed
SERVICE = ServiceEmbedder(EXAMPLE["serve"](encode), "service", 16)


def facts(*texts):
    return [{"kind": "fact", "text": text} for text in texts]


def create(memory, name, embedder):
    (memory.create_encrypted_region if name.startswith("sealed") else memory.create_region)(name, embedder)


def in_another_process(folder, source):
    """Gives the exit status of a program that finds `memory` open."""
    opening = f"memory = vorlanedb.connect('{folder}/ada.db', key='pass', region_keys=True).memory()"
    return subprocess.run([sys.executable, "-c", f"import vorlanedb\n{opening}\n{source}"]).returncode


class Moody:
    """Answers as its mood says, or rightly without one."""

    dim, metric = 16, "COS"

    def __init__(self, model_id, memory, mood=None):
        self.model_id, self.memory, self.mood = model_id, memory, mood

    def embed_with_cancel(self, texts, token):
        return self.mood(texts=texts, token=token, memory=self.memory) if self.mood else encode(texts)


def cancel_and_check(token, **_):
    token.cancel()
    token.check()


def use_the_memory(texts, memory, **_):
    memory.remember("log", *facts("asked"))
    assert memory.recall("log", text="asked") and len(memory.regions()) == 2
    return encode(texts)


BACKEND = "embedding backend error: "
MOODS = {
    "array": (lambda texts, **_: np.array(encode(texts)), None, None),
    "same memory": (use_the_memory, None, None),
    "service": (lambda texts, token, **_: SERVICE.embed_with_cancel(texts, token), None, None),
    "count": (lambda **_: [], OperationalError, BACKEND + r"embed_with_cancel returned 0 vectors for \d texts"),
    "dim": (
        lambda texts, **_: [[1]] * len(texts),
        OperationalError,
        BACKEND + "embed_with_cancel returned dim 1 != declared dim 16",
    ),
    "nan": (
        lambda texts, **_: np.full((len(texts), 16), math.nan),
        DataError,
        r"\S+ embedding for region '\w+' has a non-finite component at index 0",
    ),
    "str": (lambda **_: "ab", OperationalError, BACKEND + "TypeError: Can't extract `str` to `Vec`"),
    "raising": (lambda **_: 1 / 0, OperationalError, BACKEND + "ZeroDivisionError: division by zero"),
    "token": (cancel_and_check, OperationalError, "the operation was cancelled"),
    "ctrl-c": (lambda **_: signal.raise_signal(signal.SIGINT), KeyboardInterrupt, ""),
    "exit": (lambda **_: sys.exit(3), SystemExit, "3"),
}


@pytest.fixture
def ctrl_c():
    """A test run in the background begins with the signal ignored."""
    before = signal.signal(signal.SIGINT, signal.default_int_handler)
    yield
    signal.signal(signal.SIGINT, before)


@pytest.mark.parametrize("region", ["plain", "sealed"])
@pytest.mark.parametrize("mood, exception, message", MOODS.values(), ids=MOODS)
def test_embedders(tmp_path, ctrl_c, region, mood, exception, message):
    db = open_database(tmp_path)
    memory = db.memory()
    embedder, successor = Moody(" first ", memory), Moody("second", memory, mood)
    create(memory, region, embedder)
    create(memory, "log", MockEmbedder(4))
    held = ["cats purr", "dogs bark"]
    memory.remember_batch(region, facts(*held))

    for call, added in [
        (lambda: memory.remember(region, *facts("one")), ["one"]),
        (lambda: memory.remember_batch(region, facts("two", "three")), ["two", "three"]),
        (lambda: memory.recall(region, text="cats"), []),
        (lambda: memory.reembed_region(region, successor), []),
    ]:
        db.set_cancel(CancelToken())
        embedder.mood = mood
        if exception:
            with pytest.raises(exception, match=f"^{message}$"):
                call()
        else:
            call()
            held += added
        db.set_cancel(None)
        embedder.mood = None
        assert [atom.text for atom in memory.fetch(region, "fact")] == held
        assert memory.recall(region, text="dogs bark", k=1)[0].text == "dogs bark"

    assert memory.region(region).model_id == ("first" if exception else "second")
    memory.drop_region(region)  # nothing has stayed in use


def test_queries_may_be_embedded_otherwise(db):
    embedder = LocalEmbedder(encode, "two ways", 16)
    embedder.embed_queries_with_cancel = lambda texts, token: encode(["dogs" for text in texts if token is None])
    db.memory().create_region("notes", embedder)
    db.memory().remember_batch("notes", facts("cats", "dogs"))
    assert db.memory().recall("notes", text="what barks")[0].text == "dogs"


@pytest.mark.parametrize(
    "members, exception, text",
    [
        ({"dim": 65536, "metric": "x"}, ValueError, "embedder dim must be a positive integer no greater than 65535"),
        ({"dim": True}, ValueError, "embedder dim must be"),
        ({"metric": "Foo", "model_id": ""}, ValueError, "unknown embedding metric 'foo' (cosine|l2|inner)"),
        ({"model_id": "\u2003Default "}, ValueError, "model_id must be a nonblank string other than 'unknown' or"),
        ({"embed_with_cancel": 1, "embed_queries_with_cancel": 1}, TypeError, "must provide a callable embed_with"),
        ({"embed_queries_with_cancel": None}, TypeError, "embed_queries_with_cancel attribute must be callable"),
    ],
)
def test_refused_embedders(db, members, exception, text):
    sound = {"dim": 4, "metric": "l2", "model_id": "m", "embed_with_cancel": print}
    with pytest.raises(exception, match=re.escape(text)):
        db.memory().create_region("notes", SimpleNamespace(**sound | members))
    assert db.memory().regions() == []


def test_rerankers(db):
    memory = db.memory()
    memory.create_region("notes", MockEmbedder(16))
    memory.remember_batch("notes", facts("cats", "dogs bark loudly"))

    def best_by(score, model_id="m"):
        reranker = SimpleNamespace(model_id=model_id, rerank_with_cancel=score)
        memory.set_reranker(reranker, strategy="replace", rrf_k=0)
        return memory.recall("notes", text="cats")[0].id

    assert best_by(lambda query, passages, token: np.array([passage != query for passage in passages], "f")) == 2
    for arguments, exception, text in [
        ([None, " "], ValueError, "reranker model_id must be a nonblank string"),
        (["rerank"], TypeError, "reranker must provide a callable rerank_with_cancel("),
        ([lambda *_: [1]], OperationalError, BACKEND + "rerank returned 1 scores for 2 passages"),
        ([lambda *_: [1, math.nan]], OperationalError, "rerank returned non-finite score NaN at index 1"),
        ([lambda *_: [-1e39, 1]], OperationalError, "rerank returned non-finite score -inf at index 0"),
        ([lambda *_: cancel_and_check(CancelToken())], OperationalError, "the operation was cancelled"),
        ([lambda *_: sys.exit(3)], SystemExit, "3"),
    ]:
        with pytest.raises(exception, match=re.escape(text)):
            best_by(*arguments)
    memory.clear_reranker()
    assert memory.recall("notes", text="cats")[0].id == 1


def test_the_exception_of_a_model_is_the_cause(db):
    memory = db.memory()
    memory.create_region("notes", LocalEmbedder(encode, "m", 16))
    memory.remember("notes", *facts("cats"))

    def fail(*_):
        return 1 / 0

    memory.create_region("failing", LocalEmbedder(fail, "m", 16))
    memory.set_reranker(SimpleNamespace(model_id="m", rerank_with_cancel=fail))
    for call in lambda: memory.remember("failing", *facts("cats")), lambda: memory.recall("notes", text="cats"):
        with pytest.raises(OperationalError) as failure:
            call()
        assert isinstance(failure.value.__cause__, ZeroDivisionError)
        assert traceback.extract_tb(failure.value.__cause__.__traceback__)[-1].name == "fail"


def test_mocks():
    embedder, reranker, token = MockEmbedder(3, "Inner_Product"), MockReranker(), CancelToken()
    assert (embedder.dim, embedder.metric, reranker.model_id) == (3, "inner", "mock-reranker")
    assert embedder.embed_queries(["a b", ""]) == embedder.embed_with_cancel(("a b", ""), token)
    assert reranker.rerank("a b", ["b a c", "c"]) == [2, 0]
    token.cancel()
    for call in embedder.embed_queries_with_cancel, lambda *rest: reranker.rerank_with_cancel("", *rest):
        with pytest.raises(OperationalError, match="^embedding operation interrupted$"):
            call([], token)


STOPS_IN_SECOND_PAGE = """
import signal
signal.signal(signal.SIGINT, signal.default_int_handler)
class Stopping:
    model_id, dim, metric, calls = "second", 16, "cosine", 0
    def embed_with_cancel(self, texts, token):
        self.calls += 1
        if self.calls == 2:
            signal.raise_signal({stop})
        return vorlanedb.MockEmbedder(16).embed(texts)
memory.reembed_region("{region}", Stopping())
"""


@pytest.mark.parametrize("region", ["plain", "sealed"])
@pytest.mark.parametrize("stop", [signal.SIGINT, signal.SIGKILL])
def test_reembedding_goes_on_in_the_next_process(tmp_path, region, stop):
    with open_database(tmp_path) as db:
        create(db.memory(), region, MockEmbedder(8))
        db.memory().remember_batch(region, facts(*(f"note {i}" for i in range(600))))
    assert in_another_process(tmp_path, STOPS_IN_SECOND_PAGE.format(region=region, stop=int(stop))) == -stop

    with open_database(tmp_path) as db:
        memory = db.memory()
        assert "stopped during re-embedding to 'second'" in db.memory_maintenance().inventory()[0].unavailable
    report = memory.reembed_region(region, LocalEmbedder(encode, "second", 16))
    assert repr(report) == (
        f'ReembedReport(atoms_migrated=344, model_id="second", ann_rebuilt={str(region == "plain").lower()}, '
        "similarity_edges_rewoven=0, similarity_edges_cleared=0)"
    )
    assert memory.count(region, "fact") == 600
    assert [memory.recall(region, text=f"note {i}", k=1)[0].id for i in (0, 599)] == [1, 600]


class Slow:
    """An embedder and a reranker that lets other threads run."""

    model_id, dim, metric = "slow", 16, "cosine"
    living = weakref.WeakSet()

    def __init__(self):
        self.living.add(self)

    def embed_with_cancel(self, texts, token):
        time.sleep(0.001)
        return encode(texts)

    def rerank_with_cancel(self, query, passages, token):
        time.sleep(0.001)
        return [len(passage) for passage in passages]


def work_in_threads(db):
    """Gives the number of atoms that were remembered in the regions that stay, and of those that are there."""
    memory, stop = db.memory(), threading.Event()
    staying = "plain", "sealed"
    for region in staying:
        create(memory, region, Slow())

    def work(region):
        remembered = 0
        while not stop.is_set():
            memory.remember(region, *facts("a note"))
            remembered += 1
            assert memory.recall(region, text="note")
            try:
                memory.remember(f"{region} for a while", *facts("a note"))
            except ProgrammingError as error:
                assert re.search("not found|not attached", str(error))
        return remembered

    with ThreadPoolExecutor(8) as pool:
        workers = [pool.submit(work, region) for region in staying * 4]
        try:
            for turn in range(40):
                region = staying[turn % 2]
                memory.set_reranker(Slow())
                memory.attach_existing_region(region, Slow())
                create(memory, f"{region} for a while", Slow())
                time.sleep(0.005)
                try:
                    memory.drop_region(f"{region} for a while")
                except OperationalError as error:
                    assert "is in use" in str(error)
                if turn == 20:
                    db.close()
        finally:
            stop.set()
    return sum(worker.result() for worker in workers), sum(memory.count(region, "fact") for region in staying)


def test_threads(tmp_path):
    remembered, found = work_in_threads(open_database(tmp_path))
    assert remembered == found >= 8
    assert len(Slow.living) == 0
    assert in_another_process(tmp_path, "assert memory.region('sealed')") == 0


def test_a_daemon_thread_may_ask_a_model_when_the_interpreter_is_gone(tmp_path):
    program = """
import ctypes, signal, threading
class Model:
    model_id, dim, metric = "late", 2, "l2"
    def embed_with_cancel(self, texts, cancel_token):
        if texts == ["ask"]:
            inside.release()
        return [[1, 2]] * len(texts)
    def rerank_with_cancel(self, query, passages, cancel_token):
        return [1]
inside = threading.Semaphore(0)
memory.create_region("notes", Model())
memory.set_reranker(Model())
memory.remember("notes", {"kind": "", "text": "long " * 1_000_000})
threading.Thread(target=memory.recall, args=("notes",), kwargs={"text": "ask"}, daemon=True).start()
inside.acquire()
libc = ctypes.CDLL(None)
ctypes.pythonapi.Py_AtExit(libc.pause)  # until the alarm, like a host that goes on without its interpreter
libc.signal(signal.SIGALRM, libc.abs)
signal.setitimer(signal.ITIMER_REAL, 2, 2)
"""
    assert in_another_process(tmp_path, program) == 0


def test_the_process_may_end_while_a_daemon_thread_writes(tmp_path):
    program = f"""
import ctypes, sys, threading
libc = ctypes.CDLL(None)
libc.on_exit(libc.usleep, None)  # after whatever vorlanedb and its libraries do at the end
import vorlanedb
memory = vorlanedb.connect('{tmp_path}/ada.db', key='pass', region_keys=True).memory()
class Model:
    model_id, dim, metric = "model", 2, "l2"
    def embed_with_cancel(self, texts, cancel_token):
        inside.release()
        return [[1, 2]] * len(texts)
inside = threading.Semaphore(0)
memory.create_encrypted_region("notes", Model())
atoms = [{{"kind": "", "text": ""}}] * 100_000
threading.Thread(target=memory.remember_batch, args=("notes", atoms), daemon=True).start()
inside.acquire()
sys.exit(2000 << 8)
"""
    assert subprocess.run([sys.executable, "-c", program]).returncode == 0


def test_the_interpreter_may_end_while_daemon_threads_are_in_a_model(tmp_path):
    program = """
import threading, time
class Busy:
    model_id, dim, metric = "busy", 2, "l2"
    def embed_with_cancel(self, texts, cancel_token):
        inside.release()
        while True:
            time.sleep(0.0001)
inside = threading.Semaphore(0)
memory.create_region("notes", Busy())
for _ in range(8):
    threading.Thread(target=memory.remember, args=("notes", {"kind": "", "text": ""}), daemon=True).start()
    inside.acquire()
"""
    assert in_another_process(tmp_path, program) == 0
