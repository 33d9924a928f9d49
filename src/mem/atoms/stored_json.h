#pragma once

#include <string_view>

#include "base/cancel.h"
#include "base/secret.h"
#include "json/read.h"
#include "json/write.h"
#include "mem/error.h"
#include "sql/json/convert.h"

namespace vorlane {

// The text in which a document is stored. One that could not be read again, since it nests too deeply, is
// `Invalid`; `column` names it there.
inline SecretBytes render_stored_json(const JsonValue& document, std::string_view column) {
  SecretBytes text = render_secret_json(document);
  if (const auto error = find_json_error(view(text)))
    throw invalid("{} not serializable: {}", column, error->message());
  return text;
}

inline SecretBytes render_payload(const JsonValue& payload) { return render_stored_json(payload, "payload"); }
inline SecretBytes render_evidence(const JsonValue& evidence) {
  return render_stored_json(evidence, "evidence_ref");
}

// What the payloads of a plaintext region are compared with. They are JSONB, too, which has one form for each
// number.
inline Value payload_filter_as_jsonb(const JsonValue& filter, const CancelFlag* cancel) {
  return parse_jsonb_literal(view(render_stored_json(filter, "payload_filter")), cancel);
}

}  // namespace vorlane
