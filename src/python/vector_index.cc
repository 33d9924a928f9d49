#include "python/vector_index.h"

#include <chrono>

#include "ann/build_graph.h"
#include "ann/error.h"
#include "ann/index.h"
#include "python/errors.h"
#include "python/vector_arrays.h"

namespace vorlane {
namespace {

using Vectors = NumpyArray<float, 2>;
using Ids = NumpyArray<int64_t, 1>;
using Attributes = std::optional<NumpyArray<uint32_t, 2>>;

[[noreturn]] void refuse(const std::string& message) { raise(PyExc_ValueError, message); }

AnnRows read_rows(const Vectors& vectors, const Ids& ids) {
  const size_t count = vectors->rows(), dim = vectors->columns();
  if (count == 0) refuse("vectors must have at least one row");
  if (dim == 0 || dim > UINT16_MAX) refuse(fmt::format("dim {} out of range (1..=65535)", dim));
  if (ids->columns() != count) refuse(fmt::format("ids length {} != {} vector rows", ids->columns(), count));

  AnnRows rows(static_cast<uint16_t>(dim), 0);
  rows.reserve(count);
  rows.ids.resize(count);
  ids->copy_row(0, rows.ids);
  for (size_t row = 0; row < count; ++row) {
    rows.vectors.resize((row + 1) * dim);
    const auto vector = std::span(rows.vectors).last(dim);
    vectors->copy_row(row, vector);
    check_finite(vector, "vectors");
  }
  return rows;
}

std::vector<std::vector<uint32_t>> read_columns(const Buffer& attrs, size_t count) {
  if (attrs.rows() != count) refuse("attrs rows must match vectors rows");
  std::vector<uint32_t> codes(attrs.columns());
  std::vector<std::vector<uint32_t>> columns(codes.size(), std::vector<uint32_t>(count));
  for (size_t row = 0; row < count; ++row) {
    attrs.copy_row(row, codes);
    for (size_t i = 0; i < codes.size(); ++i) columns[i][row] = codes[i];
  }
  return columns;
}

// It may take minutes, so Ctrl-C is heard in between.
std::shared_ptr<AnnIndex> build_graph(const AnnIndex& index) {
  using Clock = std::chrono::steady_clock;
  GraphBuild build(index);
  while (!build.is_done()) {
    without_lock([&] {
      const auto until = Clock::now() + std::chrono::milliseconds(200);
      while (!build.is_done() && Clock::now() < until) build.step(nullptr);
    });
    check_status(PyErr_CheckSignals());
  }
  return build.result();
}

VectorIndex make_index(Vectors vectors, Ids ids, std::string_view metric_name, Attributes attrs) {
  const Metric metric = parse_metric(metric_name);
  AnnRows rows = read_rows(vectors, ids);
  if (attrs) rows.attributes = read_columns(*attrs->buffer, rows.ids.size());
  const size_t attribute_count = rows.attributes.size();
  try {
    const auto exact = without_lock([&] { return AnnIndex::make(std::move(rows), metric, nullptr); });
    return {build_graph(*exact), attribute_count};
  } catch (const AnnBuildError& error) {
    throw ModuleError(ErrorKind::Data, error.what());
  }
}

PyRef search(const VectorIndex& self, VectorArray query, uint64_t k, std::optional<uint64_t> ef,
             std::optional<AttrFilter> filter) {
  const SecretVector<float> vector = read_vector(*query, "query");
  if (vector.size() != self.index->dim())
    refuse(fmt::format("query dim {} != index dim {}", vector.size(), self.index->dim()));
  const AnnSearch how{.k = k, .ef = ef, .filter = std::move(filter).value_or(AttrFilter())};

  std::vector<uint64_t> ids;
  std::vector<float> distances;
  try {
    how.filter.check(self.attribute_count);
    for (const Neighbour& found : without_lock([&] { return self.index->search(vector, how); })) {
      ids.push_back(static_cast<uint64_t>(found.row));
      distances.push_back(found.distance);
    }
  } catch (const FennoxError& error) {
    refuse(error.what());
  }
  return checked(PyTuple_Pack(2, make_array(ids).get(), make_array(distances).get()));
}

size_t length(const VectorIndex& self) { return self.index->size(); }
uint16_t dim(const VectorIndex& self) { return self.index->dim(); }

std::string_view metric(const VectorIndex& self) {
  constexpr std::string_view kNames[] = {"l2", "inner", "cosine"};
  return kNames[static_cast<size_t>(self.index->metric())];
}

std::string repr(const VectorIndex& self) {
  return fmt::format("VectorIndex(len={}, dim={}, metric={})", length(self), dim(self), metric(self));
}

AttrFilter make_filter(std::optional<std::vector<std::tuple<uint64_t, std::vector<uint32_t>>>> constraints) {
  AttrFilter filter;
  if (!constraints) return filter;
  for (auto& [attribute, codes] : *constraints) filter.terms.push_back({attribute, std::move(codes)});
  filter.normalize();
  return filter;
}

AttrFilter filter_eq(uint64_t attribute, uint32_t code) { return {{{attribute, {code}}}}; }
size_t strength(const AttrFilter& self) { return self.terms.size(); }

}  // namespace

ClassDefinition describe_vector_index() {
  return {
      .name = "VectorIndex",
      .doc =
          "In-memory filtered ANN index over a fixed `(id, vector)` snapshot. Immutable:\n"
          "rebuild to change its contents.",
      .methods = {define_method<search>(
          "search($self, query, k=10, *, ef=None, filter=None)",
          "Top-k search. Returns `(ids, distances)` as numpy arrays (uint64, float32),\n"
          "ascending by distance. `filter` restricts by the build-time attributes. With\n"
          "`l2`, distances are not squared.")},
      .properties = {define_property<dim>("dim"), define_property<metric>("metric")},
      .repr = BoundMethod<repr>::repr,
      .length = BoundMethod<length>::length,
      .constructor = define_constructor<make_index>("VectorIndex(vectors, ids, metric='l2', *, attrs=None)"),
  };
}

ClassDefinition describe_filter() {
  return {
      .name = "Filter",
      .doc =
          "A conjunctive attribute filter for `VectorIndex.search`: `Filter([(0, [1, 2])])` lets\n"
          "those pass whose attribute 0 is 1 or 2.",
      .methods = {define_function<filter_eq>(
                      "eq(attr, val)", "A filter requiring attribute `attr` to equal `val`.", METH_STATIC),
                  define_method<strength>("strength($self)",
                                          "The number of attributes that the filter restricts.")},
      .constructor = define_constructor<make_filter>("Filter(constraints=None)"),
  };
}

}  // namespace vorlane
