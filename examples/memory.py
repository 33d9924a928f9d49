"""Give a program a memory: it learns, corrects itself, and forgets for good."""

import tempfile
import zlib

import vorlanedb


class Trigrams:
    """Stands in for a real model: texts are near each other when they share pieces of words."""

    model_id, dim, metric = "trigrams", 512, "cosine"

    def embed_with_cancel(self, texts, cancel_token):
        return [self.embed(f" {text.lower()} ") for text in texts]

    def embed(self, text):
        vector = [0.0] * self.dim
        for i in range(len(text) - 2):
            vector[zlib.crc32(text[i : i + 3].encode()) % self.dim] += 1
        return vector


def open_memory(folder):
    with vorlanedb.connect(f"{folder}/ada.db", key="correct horse battery staple", region_keys=True) as db:
        memory = db.memory()  # keeps the database open when the handle is closed
    memory.create_encrypted_region("ada", Trigrams())  # or attaches the one that is there
    return memory


with tempfile.TemporaryDirectory() as folder:
    memory = open_memory(folder)
    learned = ["Ada lives in Paris.", "Ada drinks her coffee without sugar.", "Ada is allergic to penicillin."]
    paris, coffee, allergy = memory.remember_batch("ada", [{"kind": "fact", "text": text} for text in learned])
    print("Learned", len(learned), "things about Ada.")

    lyon = memory.remember("ada", {"kind": "fact", "text": "Ada lives in Lyon now."})
    memory.link("ada", lyon, paris, "supersedes")
    for question in ("Where does Ada live?", "How does she take her coffee?"):
        print(question, "->", memory.recall("ada", text=question, k=1)[0].text)

    receipt = memory.forget("ada", [allergy])
    print("Forgot her allergy; keys destroyed:", receipt.erased_count)

    del memory  # closes the database
    memory = open_memory(folder)
    print("Known after a restart:", [atom.text for atom in memory.fetch("ada", "fact")])
