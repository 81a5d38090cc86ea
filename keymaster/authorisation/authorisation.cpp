/*
 * Decides whether an operation may use a key's secret. A begin is checked for the user, the auth
 * token, the spacing and number of uses, and the dates, in that order; update and finish ask only
 * for the token. `context.authorised` carries a passed token check from one call to the next, and
 * use records, found by key id, carry counts and times from one operation to another.
 */
#include "keymaster/authorisation/authorisation.h"

#include "keymaster/blob/blob.h"
#include "keymaster/handles/handles.h"
#include "keymaster/services/services.h"
#include "platform/bytes/bytes.h"

using namespace km;

namespace {

constexpr std::size_t kSignedTokenBytes = 37;
constexpr std::size_t kTokenMacBytes = 32;

enum class Stage { kBegin, kUnderWay };

// A token is 1 + 8 + 8 + 8 + 4 + 8 = 37 signed bytes, then 32 of MAC. Members are initialised in
// the order of their declaration, so the fields below must stand in the order of the bytes.
struct Token {
    explicit Token(ByteReader in)
        : version(in.u8()),
          challenge(in.be64()),
          user_id(in.be64()),
          authenticator_id(in.be64()),
          authenticator_type(in.be32()),
          timestamp_ms(in.be64()) {}

    std::uint8_t version;
    std::uint64_t challenge, user_id, authenticator_id;
    std::uint32_t authenticator_type;
    std::uint64_t timestamp_ms;  // of uptime
};

bool is_genuine(Bytes token) {
    Secret<kDerivedKeyBytes> key;
    Secret<kTokenMacBytes> mac;
    // The key lasts for one boot, so a token from an earlier boot fails here and its uptime is not
    // held against the present clock. An error in deriving or computing counts as a failed check.
    if (getDerivedKey(kAuthTokenKey, key) == kOk &&
        km_hmac(kSha256, token.first(kSignedTokenBytes), key, mac) == kOk &&
        km_memcmp_ct(mac.data(), token.last(kTokenMacBytes).data(), kTokenMacBytes) == 0) {
        return true;
    }
    KM_LOG("Auth token verification failed");
    return false;
}

bool is_recent(const Token& token, std::uint32_t timeout_ms) {
    const std::uint64_t now = vault_get_uptime();
    // With a timeout of 1000 and an uptime of 3000, stamps from 2000 to 3000 pass. A stamp in the
    // future is refused before the subtraction, which would wrap.
    if (token.timestamp_ms <= now && now - token.timestamp_ms <= timeout_ms) return true;
    KM_LOG("Current uptime: %llu", now);
    KM_LOG("auth_token->timestamp: %llu", token.timestamp_ms);
    KM_LOG("genkey_key_header->header.auth_timeout: %u", timeout_ms);
    return false;
}

bool is_for_operation(const Token& token, std::uint64_t handle) {
    if (token.challenge == handle) return true;
    KM_LOG("Challenge did not match for Per-Use authentication");
    return false;
}

bool is_of_owner(const Token& token, const Characteristics& key) {
    const auto& owners = key.user_secure_ids;
    // Either id may match. The types are bit masks: a key with 3 takes a token of type 2 and
    // refuses one of type 4.
    if ((owners.holds(token.user_id) || owners.holds(token.authenticator_id)) &&
        (*key.user_auth_type & token.authenticator_type) != 0) {
        return true;
    }
    KM_LOG("auth_token->user_id: %llu", token.user_id);
    KM_LOG("auth_token->authenticator_id: %llu", token.authenticator_id);
    KM_LOG("auth_token->authenticator_type: %u", token.authenticator_type);
    KM_LOG("operation->keyblob.teeParams.userAuthType: %u", *key.user_auth_type);
    return false;
}

int validateAuthToken(KeyContext& context, Stage stage) {
    const Characteristics& key = context.key;
    if (key.no_auth_required) return kOk;
    if (!key.user_auth_type || key.user_secure_ids.count == 0) return kNotAuthenticated;
    // A key without a timeout wants a token that names the handle, which comes after the begin.
    if (stage == Stage::kBegin ? !key.auth_timeout_ms : context.authorised) return kOk;

    const Token token{ByteReader(context.auth_token)};
    // The MAC is checked first, so times and ids count only in a genuine token. A key without a
    // timeout has returned above at begin, so the timeout is present there. Once set, the flag
    // lets later updates and the finish pass without another look at the token.
    context.authorised = is_genuine(context.auth_token) &&
                         (stage == Stage::kBegin ? is_recent(token, *key.auth_timeout_ms)
                                                 : is_for_operation(token, context.handle)) &&
                         is_of_owner(token, key);
    return context.authorised ? kOk : kNotAuthenticated;
}

int verifyVelocity(const KeyContext& context) {
    const Word min_seconds = context.key.min_seconds_between_ops;
    const Word max_uses = context.key.max_uses_per_boot;
    if (!min_seconds && !max_uses) return kOk;

    const std::uint64_t now = vault_get_uptime();
    UseRecord* record = find_use_record(context.key_id);
    if (record == nullptr) {
        // The first use counts as 1 only if the key has a limit. The product is taken in 64 bits,
        // as more than 4294967 seconds would overflow 32 in milliseconds.
        return add_use_record({.key_id = context.key_id,
                               .last_use_ms = now,
                               .interval_ms = std::uint64_t{1000} * min_seconds.value_or(0),
                               .uses = max_uses.has_value()},
                              now);
    }
    // Stops at the top, as a wrap to 0 would grant the uses anew. With a limit of 2, the third use
    // makes this 3 and is refused below.
    if (max_uses && record->uses != UINT32_MAX) ++record->uses;
    // A refusal leaves `last_use_ms` alone, so trying too early does not lengthen the wait: after
    // a use at 0 with 5 seconds, 4999 is refused and 5000 passes.
    if (min_seconds && now < record->last_use_ms + record->interval_ms) {
        KM_LOG("Time between operations failed");
        KM_LOG("Current uptime:%u", static_cast<unsigned>(now));
        KM_LOG("checks->time_last_op:%u", static_cast<unsigned>(record->last_use_ms));
        KM_LOG("operation->keyblob.teeParams.minSecondsBetweenOps:%u", *min_seconds);
        return kRateLimitExceeded;
    }
    if (max_uses && record->uses > *max_uses) {
        KM_LOG("Uses per boot check failed");
        KM_LOG("checks->num_uses:%u", record->uses);
        KM_LOG("operation->keyblob.teeParams.maxUsesPerBoot:%u", *max_uses);
        return kMaxUsesExceeded;
    }
    record->last_use_ms = now;
    return kOk;
}

int check_dates(const Characteristics& key, Word purpose) {
    if (!key.active_ms && !key.origination_expire_ms && !key.usage_expire_ms) return kOk;
    const std::uint64_t today = km_current_time_date();
    if (key.active_ms && *key.active_ms > today) {
        KM_LOG("Current date/ time less than active date");
        KM_LOG("curr_time_date: %llu", today);
        KM_LOG("genkey_key_header->header.active_date: %llu", *key.active_ms);
        return kKeyNotYetValid;
    }
    // Encrypting and signing end at one date, other purposes at another. Both ends are inclusive:
    // a key active from 1500 until 2000 works at 1500 and at 2000.
    const bool originates = purpose == kEncrypt || purpose == kSign;
    const LongWord expiry = originates ? key.origination_expire_ms : key.usage_expire_ms;
    if (!expiry || *expiry >= today) return kOk;
    KM_LOG("Key creation date expired");
    KM_LOG(originates ? "genkey_key_header->header.origination_expire: %llu"
                      : "genkey_key_header->header.usage_expire: %llu",
           *expiry);
    return kKeyExpired;
}

}  // namespace

int user_auth_begin(KeyContext& context) {
    const Characteristics& key = context.key;
    // A user id of 0 still binds the key, as the test is whether one is set.
    if (key.user_id && !key.all_users && context.begin.user_id != key.user_id) {
        return kNotAuthenticated;
    }
    // The token comes before the count, so a begin refused here leaves the use record untouched.
    if (const int error = validateAuthToken(context, Stage::kBegin)) return error;
    if (const int error = verifyVelocity(context)) return error;
    return check_dates(key, context.begin.purpose);
}

int user_auth_update(KeyContext& context) {
    const int result = validateAuthToken(context, Stage::kUnderWay);
    return result == kOk ? kOk : KM_FAILURE(result);
}

int user_auth_finish(KeyContext& context) {
    const int result = validateAuthToken(context, Stage::kUnderWay);
    return result == kOk ? kOk : KM_FAILURE(result);
}
