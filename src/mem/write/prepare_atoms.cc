#include "mem/write/prepare_atoms.h"

#include <cmath>

#include "ann/points.h"
#include "core/database.h"
#include "mem/error.h"
#include "mem/region/region.h"

namespace vorlane {
namespace {

using Cancel = std::shared_ptr<CancelFlag>;

void validate_atom_scores(const NewAtom& atom) {
  if (!std::isfinite(atom.importance)) throw invalid("atom importance must be finite");
  if (!std::isfinite(atom.confidence)) throw invalid("atom confidence must be finite");
  if (atom.confidence < 0 || atom.confidence > 1) throw invalid("atom confidence must be between 0 and 1");
}

void validate_passage(const Region& region, std::span<const float> vector) {
  validate_new_embedding(region.name, region.model.dim, vector, "passage");
}

Embedding embed_one(const Region& region, std::string_view text, const Cancel& cancel) {
  std::vector<Embedding> vectors = embed_passages(*region.embedder, {&text, 1}, cancel);
  if (vectors.empty()) throw invalid("embedder returned no vector");
  return std::move(vectors.front());
}

std::vector<Embedding> embed_missing(const Region& region, std::span<const NewAtom* const> atoms,
                                     const Cancel& cancel) {
  std::vector<std::string_view> texts;
  for (const NewAtom* atom : atoms)
    if (!atom->embedding) texts.push_back(atom->text);
  if (texts.empty()) return {};

  std::vector<Embedding> vectors = embed_passages(*region.embedder, texts, cancel);
  if (vectors.size() != texts.size())
    throw invalid("embedder returned {} vectors for {} texts", vectors.size(), texts.size());
  return vectors;
}

}  // namespace

std::vector<Embedding> embed_passages(Embedder& embedder, std::span<const std::string_view> texts,
                                      const Cancel& cancel) {
  poll_cancel(cancel.get());
  try {
    std::vector<Embedding> vectors = embedder.embed(texts, cancel);
    poll_cancel(cancel.get());
    return vectors;
  } catch (const EmbedError&) {
    poll_cancel(cancel.get());
    throw;
  }
}

void validate_new_embedding(std::string_view region, uint16_t dim, std::span<const float> vector,
                            std::string_view label) {
  validate_embedding(region, dim, vector, label);
  if (const auto unfit = find_unfit_value(vector, dim))
    throw invalid("{} embedding for region '{}' has a component that is too large to be compared at index {}",
                  label, region, *unfit);
}

void validate_atom(const Region& region, const NewAtom& atom) {
  validate_atom_scores(atom);
  if (atom.embedding) validate_passage(region, *atom.embedding);
}

PreparedAtom prepare_atom(const DatabaseCore& database, const Region& region, const NewAtom& atom) {
  validate_atom_scores(atom);
  PreparedAtom prepared{&atom};
  if (!atom.embedding) prepared.embedded = embed_one(region, atom.text, database.effective_cancel_token());
  validate_passage(region, prepared.vector());
  return prepared;
}

std::vector<PreparedAtom> prepare_atoms(const DatabaseCore& database, const Region& region,
                                        std::span<const NewAtom* const> atoms) {
  const Cancel cancel = database.effective_cancel_token();
  for (const NewAtom* atom : atoms) validate_atom_scores(*atom);
  std::vector<Embedding> embedded = embed_missing(region, atoms, cancel);

  std::vector<PreparedAtom> prepared;
  prepared.reserve(atoms.size());
  auto next_embedded = embedded.begin();
  for (const NewAtom* atom : atoms) {
    poll_cancel(cancel.get());
    prepared.push_back({atom, atom->embedding ? Embedding() : std::move(*next_embedded++)});
    validate_passage(region, prepared.back().vector());
  }
  return prepared;
}

}  // namespace vorlane
