#include "ann/binary_codes.h"

#include <bit>

#include "ann/error.h"
#include "ann/random.h"
#include "crypto/labels.h"

namespace vorlane {

BinaryCodes BinaryCodes::empty(size_t dim) {
  BinaryCodes codes{
      .signs = SecretVector<float>(dim), .block_size = dim & -dim, .code_words = (dim + 63) / 64};
  SeededRandom random(label::kBinarySigns);
  for (float& sign : codes.signs) sign = random.next64() >> 63 == 0 ? 1 : -1;
  return codes;
}

void BinaryCodes::validate() const {
  const size_t dim = signs.size();
  require_format(dim != 0, "binary-code dimension must be greater than zero");
  require_format(code_words == (dim + 63) / 64, "binary code_words {} must equal ceil({}/64) = {}",
                 code_words, dim, (dim + 63) / 64);
  require_format(words.size() % code_words == 0, "binary code length {} must be divisible by code_words {}",
                 words.size(), code_words);
  require_identifiers(point_count(), "binary-code point count");
  require_format(std::has_single_bit(block_size) && dim % block_size == 0,
                 "binary block size {} must be a nonzero power of two dividing dimension {}", block_size,
                 dim);
  for (size_t i = 0; i < dim; ++i)
    require_format(std::abs(signs[i]) == 1, "binary sign for dimension {} must be -1 or 1, got {}", i,
                   float_in_message(signs[i]));
  if (dim % 64 == 0) return;
  for (size_t last = code_words - 1; last < words.size(); last += code_words)
    require_format(words[last] >> dim % 64 == 0, "binary code sets bits beyond the vector dimension");
}

}  // namespace vorlane
