#include "python/options.h"

#include <fmt/format.h>

#include "python/binding/choice.h"

namespace vorlane {
namespace {

constexpr Choice<SyncMode> kSyncModes[] = {
    {"full", SyncMode::Full}, {"normal", SyncMode::Normal}, {"off", SyncMode::Off}};
constexpr Choice<Kdf::Id> kKdfs[] = {
    {"argon2id", Kdf::Argon2id}, {"pbkdf2", Kdf::Pbkdf2}, {"pbkdf2hmacsha256", Kdf::Pbkdf2}};
constexpr Choice<Argon2Profile> kArgon2Profiles[] = {
    {"iot", Argon2Profile::Iot}, {"desktop", Argon2Profile::Desktop}, {"server", Argon2Profile::Server}};

template <class T, size_t count>
std::optional<T> choose_if_given(std::optional<std::string_view> name, const Choice<T> (&choices)[count],
                                 const char* option, const char* known) {
  if (!name) return std::nullopt;
  return choose(*name, choices, option, known);
}

DatabaseOptions make_options(bool secure_delete, std::optional<uint64_t> cache_size,
                             std::optional<std::string_view> sync_mode, std::optional<std::string_view> kdf,
                             std::optional<uint32_t> pbkdf2_iterations,
                             std::optional<std::string_view> argon2_profile) {
  return {.secure_delete = secure_delete,
          .cache_size = cache_size,
          .sync_mode = choose_if_given(sync_mode, kSyncModes, "sync_mode", "full|normal|off"),
          .kdf = choose_if_given(kdf, kKdfs, "kdf", "argon2id|pbkdf2"),
          .pbkdf2_iterations = pbkdf2_iterations,
          .argon2_profile =
              choose_if_given(argon2_profile, kArgon2Profiles, "argon2_profile", "iot|desktop|server")};
}

CancelToken make_token() { return {std::make_shared<CancelFlag>()}; }

void cancel(const CancelToken& token) { token.flag->trip(); }
void check(const CancelToken& token) {
  if (token.flag->tripped()) raise(PyExc_InterruptedError, "operation interrupted");
}
bool is_cancelled(const CancelToken& token) { return token.flag->tripped(); }
std::string show(const CancelToken& token) {
  return fmt::format("CancelToken(cancelled={})", token.flag->tripped());
}

}  // namespace

void DatabaseOptions::apply_to(DatabaseBuilder& builder) const {
  builder.secure_delete = secure_delete;
  builder.cache_size = cache_size.value_or(builder.cache_size);
  builder.sync_mode = sync_mode.value_or(builder.sync_mode);
  builder.kdf = kdf.value_or(builder.kdf);
  builder.pbkdf2_iterations = pbkdf2_iterations.value_or(builder.pbkdf2_iterations);
  builder.argon2_profile = argon2_profile.value_or(builder.argon2_profile);
}

ClassDefinition describe_database_options() {
  return {.name = "DatabaseOptions",
          .doc =
              "What `connect` may be told of security and durability. The file remembers how\n"
              "its passphrase is stretched: give the rest at each opening. `cache_size` counts\n"
              "pages of 8 KB.",
          .constructor = define_constructor<make_options>(
              "DatabaseOptions(*, secure_delete=False, cache_size=None, sync_mode=None, kdf=None, "
              "pbkdf2_iterations=None, argon2_profile=None)")};
}

ClassDefinition describe_cancel_token() {
  return {
      .name = "CancelToken",
      .doc = "A one-shot cancellation flag that can be tripped from another Python\nthread.",
      .methods = {define_method<cancel>("cancel($self)", "Trip the flag. It stays tripped."),
                  define_method<check>("check($self)", "Raise `InterruptedError` once the flag is tripped.")},
      .properties = {define_property<is_cancelled>("is_cancelled")},
      .repr = BoundMethod<show>::repr,
      .constructor = define_constructor<make_token>("CancelToken()")};
}

}  // namespace vorlane
