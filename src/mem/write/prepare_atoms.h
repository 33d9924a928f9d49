#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "mem/atoms/new_atom.h"

namespace vorlane {

class DatabaseCore;
struct Region;

// An atom that was checked, with the vector that it will be stored with. The atom must outlive this; its
// payload may change until it is inserted.
struct PreparedAtom {
  const NewAtom* atom;
  Embedding embedded;  // unless the atom brings its own

  const Embedding& vector() const noexcept { return atom->embedding ? *atom->embedding : embedded; }
};

// As validate_embedding, for a vector that is to be stored: one that no index could hold is `Invalid`, too.
void validate_new_embedding(std::string_view region, uint16_t dim, std::span<const float> vector,
                            std::string_view label);

// Refuses what can be refused without an embedder: the scores, then the atom's own vector.
void validate_atom(const Region& region, const NewAtom& atom);

// A cancellation is reported as such, however the embedder takes it. The vectors are not checked.
std::vector<Embedding> embed_passages(Embedder& embedder, std::span<const std::string_view> texts,
                                      const std::shared_ptr<CancelFlag>& cancel);

// Both ask the embedder at most once, for the atoms that bring no vector. So they are called outside any
// frame, with the region pinned.
PreparedAtom prepare_atom(const DatabaseCore& database, const Region& region, const NewAtom& atom);
std::vector<PreparedAtom> prepare_atoms(const DatabaseCore& database, const Region& region,
                                        std::span<const NewAtom* const> atoms);

}  // namespace vorlane
