#include "python/memory/models.h"

#include <cmath>

#include "base/ascii.h"
#include "base/utf8.h"
#include "mem/error.h"
#include "mem/mocks.h"
#include "python/binding/call_python.h"
#include "python/binding/floats.h"
#include "python/options.h"
#include "python/vector_arrays.h"

namespace vorlane {
namespace {

using Texts = std::span<const std::string_view>;
using Flag = std::shared_ptr<CancelFlag>;

constexpr const char* kEmbed = "embed_with_cancel";
constexpr const char* kEmbedQueries = "embed_queries_with_cancel";
constexpr const char* kRerank = "rerank_with_cancel";

// Calls a method of a model, with a token for the flag behind the other arguments.
template <class Result, class... Values>
Result ask_model(const KeptRef& model, const char* method, const Flag& cancel, Values... arguments) {
  try {
    return call_python<Result>(model, method, arguments...,
                               cancel ? std::optional(CancelToken{cancel}) : std::nullopt);
  } catch (const CallbackError& error) {
    throw error.kind() == CallbackError::Interrupted ? EmbedError::interrupted()
                                                     : EmbedError::backend(error.what(), error.exception());
  }
}

class PyEmbedderAdapter final : public Embedder {
 public:
  PyEmbedderAdapter(PyObject* target, EmbeddingModel model, const char* query_method)
      : target_(share(target)), model_(std::move(model)), query_method_(query_method) {}

  size_t dim() const override { return model_.dim; }
  EmbeddingMetric metric() const override { return model_.metric; }
  std::string model_id() const override { return model_.id; }

  std::vector<Embedding> embed(Texts texts, const Flag& cancel) override {
    return ask(kEmbed, texts, cancel);
  }
  std::vector<Embedding> embed_queries(Texts texts, const Flag& cancel) override {
    return ask(query_method_, texts, cancel);
  }

 private:
  std::vector<Embedding> ask(const char* method, Texts texts, const Flag& cancel) const {
    auto vectors = ask_model<std::vector<Embedding>>(target_, method, cancel, texts);
    if (vectors.size() != texts.size())
      throw EmbedError::backend(
          fmt::format("{} returned {} vectors for {} texts", method, vectors.size(), texts.size()));
    for (const Embedding& vector : vectors)
      if (vector.size() != dim())
        throw EmbedError::backend(
            fmt::format("{} returned dim {} != declared dim {}", method, vector.size(), dim()));
    return vectors;
  }

  const KeptRef target_;
  const EmbeddingModel model_;
  const char* const query_method_;
};

class PyRerankerAdapter final : public Reranker {
 public:
  PyRerankerAdapter(PyObject* target, std::string_view model_id)
      : target_(share(target)), model_id_(model_id) {}

  std::string model_id() const override { return model_id_; }

  std::vector<float> rerank(std::string_view query, Texts passages, const Flag& cancel) override {
    const auto scores = ask_model<SecretVector<float>>(target_, kRerank, cancel, query, passages);
    if (scores.size() != passages.size())
      throw EmbedError::backend(
          fmt::format("rerank returned {} scores for {} passages", scores.size(), passages.size()));
    for (size_t i = 0; i < scores.size(); ++i)
      if (!std::isfinite(scores[i]))
        throw EmbedError::backend(fmt::format("rerank returned non-finite score {} at index {}",
                                              std::isnan(scores[i]) ? "NaN" : fmt::to_string(scores[i]), i));
    return {scores.begin(), scores.end()};
  }

 private:
  const KeptRef target_;
  const std::string model_id_;
};

PyRef attribute(PyObject* object, const char* name) { return checked(PyObject_GetAttrString(object, name)); }

std::string text_attribute(PyObject* object, const char* name) {
  return from_python<std::string>(attribute(object, name).get());
}

bool is_callable(const PyRef& found) { return found && PyCallable_Check(found.get()); }

uint16_t parse_dim(PyObject* object) {
  const int64_t dim = from_python<int64_t>(object);
  if (dim < 1 || dim > UINT16_MAX || PyBool_Check(object))
    raise(PyExc_ValueError, "embedder dim must be a positive integer no greater than 65535");
  return static_cast<uint16_t>(dim);
}

EmbeddingMetric parse_embedding_metric(std::string_view text) {
  const std::string name = ascii_lower(text);
  for (const auto metric : {EmbeddingMetric::Cosine, EmbeddingMetric::L2, EmbeddingMetric::Inner})
    if (find_metric(name) == to_ann_metric(metric)) return metric;
  raise(PyExc_ValueError, fmt::format("unknown embedding metric '{}' (cosine|l2|inner)", name));
}

std::string parse_model_id(std::string_view text) {
  try {
    return validate_model_id(text);
  } catch (const MemError&) {
    raise(PyExc_ValueError, "embedder model_id must be a nonblank string other than 'unknown' or 'default'");
  }
}

std::vector<std::string_view> views_of(const std::vector<std::string>& texts) {
  return {texts.begin(), texts.end()};
}

Flag flag_of(const std::optional<CancelToken>& token) { return token ? token->flag : nullptr; }

SharedMockEmbedder make_mock_embedder(PyObject* dim, std::string_view metric) {
  const uint16_t checked_dim = parse_dim(dim);
  return {std::make_shared<MockEmbedder>(checked_dim, parse_embedding_metric(metric))};
}

std::vector<Embedding> embed_with_cancel(const SharedMockEmbedder& mock, std::vector<std::string> texts,
                                         std::optional<CancelToken> token) {
  return mock.embedder->embed(views_of(texts), flag_of(token));
}

std::vector<Embedding> embed(const SharedMockEmbedder& mock, std::vector<std::string> texts) {
  return embed_with_cancel(mock, std::move(texts), std::nullopt);
}

std::vector<Embedding> embed_queries_with_cancel(const SharedMockEmbedder& mock,
                                                 std::vector<std::string> texts,
                                                 std::optional<CancelToken> token) {
  return mock.embedder->embed_queries(views_of(texts), flag_of(token));
}

std::vector<Embedding> embed_queries(const SharedMockEmbedder& mock, std::vector<std::string> texts) {
  return embed_queries_with_cancel(mock, std::move(texts), std::nullopt);
}

size_t dim_of(const SharedMockEmbedder& mock) { return mock.embedder->dim(); }
std::string_view metric_of(const SharedMockEmbedder& mock) { return metric_name(mock.embedder->metric()); }
std::string embedder_id(const SharedMockEmbedder& mock) { return mock.embedder->model_id(); }

SharedMockReranker make_mock_reranker() { return {std::make_shared<MockReranker>()}; }

std::vector<float> rerank_with_cancel(const SharedMockReranker& mock, std::string_view query,
                                      std::vector<std::string> passages, std::optional<CancelToken> token) {
  return mock.reranker->rerank(query, views_of(passages), flag_of(token));
}

std::vector<float> rerank(const SharedMockReranker& mock, std::string_view query,
                          std::vector<std::string> passages) {
  return rerank_with_cancel(mock, query, std::move(passages), std::nullopt);
}

std::string reranker_id(const SharedMockReranker& mock) { return mock.reranker->model_id(); }

}  // namespace

std::shared_ptr<Embedder> embedder_from_py(PyObject* object) {
  if (Instance<SharedMockEmbedder>::is(object)) return from_python<SharedMockEmbedder>(object).embedder;

  EmbeddingModel model;
  model.dim = parse_dim(attribute(object, "dim").get());
  model.metric = parse_embedding_metric(text_attribute(object, "metric"));
  model.id = parse_model_id(text_attribute(object, "model_id"));
  const PyRef for_queries = find_attribute(object, kEmbedQueries);
  if (!is_callable(find_attribute(object, kEmbed)))
    raise(PyExc_TypeError, "embedder must provide a callable embed_with_cancel(texts, cancel_token) method");
  if (for_queries && !is_callable(for_queries))
    raise(PyExc_TypeError, "embedder embed_queries_with_cancel attribute must be callable");
  return std::make_shared<PyEmbedderAdapter>(object, std::move(model), for_queries ? kEmbedQueries : kEmbed);
}

std::shared_ptr<Reranker> reranker_from_py(PyObject* object) {
  if (Instance<SharedMockReranker>::is(object)) return from_python<SharedMockReranker>(object).reranker;

  const std::string given_id = text_attribute(object, "model_id");
  const std::string_view model_id = trim_white_space(given_id);
  if (model_id.empty()) raise(PyExc_ValueError, "reranker model_id must be a nonblank string");
  if (!is_callable(find_attribute(object, kRerank)))
    raise(PyExc_TypeError,
          "reranker must provide a callable rerank_with_cancel(query, passages, cancel_token) method");
  return std::make_shared<PyRerankerAdapter>(object, model_id);
}

ClassDefinition describe_mock_embedder() {
  return {
      .name = "MockEmbedder",
      .doc =
          "Deterministic hashed bag-of-words embedder (no models, no network); satisfies\n"
          "the embedder protocol for tests and quickstarts.",
      .methods =
          {
              define_method<embed>("embed($self, texts)", "One vector for each text."),
              define_method<embed_queries>("embed_queries($self, texts)",
                                           "Query-side embedding (symmetric for the mock: equals `embed`)."),
              define_method<embed_with_cancel>("embed_with_cancel($self, texts, cancel_token=None)",
                                               "As `embed`, unless the token is cancelled."),
              define_method<embed_queries_with_cancel>(
                  "embed_queries_with_cancel($self, texts, cancel_token=None)",
                  "As `embed_queries`, unless the token is cancelled."),
          },
      .properties = {define_property<dim_of>("dim"), define_property<metric_of>("metric"),
                     define_property<embedder_id>("model_id")},
      .constructor = define_constructor<make_mock_embedder>("MockEmbedder(dim, metric='cosine')")};
}

ClassDefinition describe_mock_reranker() {
  return {.name = "MockReranker",
          .doc =
              "Deterministic hashed cross-encoder (no models, no network); for tests and\n"
              "quickstarts. Plugs into `Memory.set_reranker`.",
          .methods = {define_method<rerank>("rerank($self, query, passages)", "One score for each passage."),
                      define_method<rerank_with_cancel>(
                          "rerank_with_cancel($self, query, passages, cancel_token=None)",
                          "As `rerank`, unless the token is cancelled.")},
          .properties = {define_property<reranker_id>("model_id")},
          .constructor = define_constructor<make_mock_reranker>("MockReranker()")};
}

}  // namespace vorlane
