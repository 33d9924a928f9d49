#include "ann/filter.h"

#include <algorithm>
#include <utility>

#include "ann/error.h"
#include "base/ordered_set.h"

namespace vorlane {

void AttrFilter::normalize() {
  std::ranges::sort(terms, {}, &FilterTerm::attribute);
  std::vector<FilterTerm> merged;
  for (FilterTerm& term : terms) {
    make_ordered_set(term.codes);
    if (!merged.empty() && merged.back().attribute == term.attribute)
      merged.back().codes = intersection(merged.back().codes, term.codes);
    else
      merged.push_back(std::move(term));
  }
  terms = std::move(merged);
}

void AttrFilter::check(size_t attribute_count) const {
  for (const FilterTerm& term : terms) {
    if (term.attribute >= attribute_count)
      throw FennoxError(FennoxError::InvalidInput, "attribute index {} is out of range for {} attributes",
                        term.attribute, attribute_count);
  }
}

}  // namespace vorlane
