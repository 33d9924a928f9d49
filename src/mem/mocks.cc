#include "mem/mocks.h"

#include <unordered_set>

#include "base/utf8.h"
#include "mem/error.h"

namespace vorlane {
namespace {

template <class Visit>
void for_each_word(std::string_view text, Visit visit) {
  size_t start = 0;
  for (size_t at = 0; at < text.size();) {
    const Scalar scalar = decode_scalar(text.substr(at));
    if (is_white_space(scalar.value)) {
      if (at > start) visit(text.substr(start, at - start));
      start = at + scalar.length;
    }
    at += scalar.length;
  }
  if (start < text.size()) visit(text.substr(start));
}

uint64_t fnv1a(std::string_view bytes) {
  uint64_t hash = 0xCBF29CE484222325;
  for (const char byte : bytes) hash = (hash ^ static_cast<uint8_t>(byte)) * 0x100000001B3;
  return hash;
}

// One answer for each text. The flag is looked at before each and at the end.
template <class Answer>
auto answer_each(std::span<const std::string_view> texts, const CancelFlag* cancel, Answer answer) {
  std::vector<decltype(answer(std::string_view()))> answers;
  while (true) {
    if (cancel != nullptr && cancel->tripped()) throw EmbedError::interrupted();
    if (answers.size() == texts.size()) return answers;
    answers.push_back(answer(texts[answers.size()]));
  }
}

}  // namespace

std::vector<Embedding> MockEmbedder::embed(std::span<const std::string_view> texts,
                                           const std::shared_ptr<CancelFlag>& cancel) {
  return answer_each(texts, cancel.get(), [&](std::string_view text) {
    Embedding counts(dim_);
    for_each_word(text, [&](std::string_view word) { counts[fnv1a(word) % dim_] += 1; });
    return counts;
  });
}

std::vector<float> MockReranker::rerank(std::string_view query, std::span<const std::string_view> passages,
                                        const std::shared_ptr<CancelFlag>& cancel) {
  std::unordered_set<std::string_view> wanted;
  for_each_word(query, [&](std::string_view word) { wanted.insert(word); });
  return answer_each(passages, cancel.get(), [&](std::string_view passage) {
    size_t hits = 0;
    for_each_word(passage, [&](std::string_view word) { hits += wanted.count(word); });
    return static_cast<float>(hits);
  });
}

}  // namespace vorlane
