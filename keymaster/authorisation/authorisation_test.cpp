/*
 * Tests the limits on a key's use: number and spacing of uses, dates, users and auth tokens.
 * `key_with` builds a blob with a limit written straight into its characteristics, `use` tries a
 * begin with it, and tests move `uptime_ms` or restart between tries. Where a token is needed,
 * `give` writes and signs one in a context. Some cases skip the blob and call the checks directly.
 */
#include "keymaster/authorisation/authorisation.h"

#include "keymaster/blob/blob.h"
#include "keymaster/entry/testing.h"
#include "keymaster/handles/handles.h"
#include "keymaster/requests/requests.h"
#include "platform/bytes/bytes.h"

namespace {

using namespace testing_keyrix;

constexpr std::uint64_t kFirstDate = 1522188337000;
constexpr std::uint64_t kOwner = 77;

// Passes the owner check as it stands: the user is in the key's list, and type 2 shares a bit with
// the key's 3.
struct Token {
    std::uint64_t challenge = 0, user = kOwner, authenticator = 0;
    std::uint32_t type = 2;
    std::uint64_t timestamp_ms = 0;
};

// Writes the 37 bytes in the order in which the checks read them and puts their HMAC in the last
// 32 of the field.
void give(KeyContext& context, const Token& token) {
    ByteWriter out(context.auth_token);
    out.u8(0);
    out.be64(token.challenge);
    out.be64(token.user);
    out.be64(token.authenticator);
    out.be32(token.type);
    out.be64(token.timestamp_ms);
    Data key(32);
    EXPECT_EQ(getDerivedKey(kAuthTokenKey, key), kOk);
    EXPECT_EQ(km_hmac(kSha256, out.written(), key, MutableBytes(context.auth_token).last(32)), kOk);
}

void ask_for_tokens(Characteristics& key) {
    key.no_auth_required = false;
    key.user_auth_type = 3;
    EXPECT_TRUE(key.user_secure_ids.add(kOwner));
}

// No parameter list sets a limit, so the blobs are made here.
struct Authorisation : Keyrix {
    ~Authorisation() override {
        operation = {};
        restart();  // drops the records of uses
    }

    Data key_with(auto limit) {
        KeyContext context;
        context.key.algorithm = kEc;
        context.key.curve = kP224;
        context.key.no_auth_required = true;
        const AlgorithmRow& row = *km_algo_lookup(kEc);
        EXPECT_TRUE(context.key.purposes.add(kSign) && context.key.digests.add(kSha1));
        EXPECT_EQ(add_kmta_origin_tags(context, kGenerated), kOk);
        EXPECT_EQ(context.application_id.allocate(4), kOk);
        EXPECT_EQ(row.generate(context), kOk);
        // Set after generation and before serialising, so the limit is in the header that the
        // blob's HMAC covers.
        limit(context.key);
        return *with_room(kRoom, [&](MutableBytes* room) {
            Output blob{*room};
            const int result = serializeKeyBlob(blob, context, row);
            *room = room->first(blob.written);
            return result;
        });
    }
    int use(const Data& blob, Purpose purpose = kSign) {
        return begin(purpose, blob, {{kLabelDigest, kSha1}}).result;
    }
};

TEST_F(Authorisation, UsesAreCountedForEachKeyUntilTheNextBoot) {
    const auto twice = [](Characteristics& key) { key.max_uses_per_boot = 2; };
    const Data blob = key_with(twice);
    EXPECT_EQ(use(blob), kOk);
    EXPECT_EQ(use(blob), kOk);
    uptime_ms += 1000;
    // A second key with the same limit has a count of its own. The third signature with the first
    // key is refused, while verifying, which needs only the public key, is not counted.
    EXPECT_EQ(use(key_with(twice)), kOk);
    EXPECT_EQ(use(blob), -56);
    EXPECT_EQ(use(blob, kVerify), kOk);
    operation = {};
    restart();
    EXPECT_EQ(use(blob), kOk);
}

TEST_F(Authorisation, ARecordStaysUntilItsIntervalHasPassed) {
    std::vector<Data> blobs;
    for (int i = 0; i < 17; ++i) {
        blobs.push_back(key_with([](Characteristics& key) { key.min_seconds_between_ops = 5; }));
    }
    EXPECT_EQ(use(blobs[0]), kOk);
    uptime_ms = 4999;
    // With the first key's record these make 16, all within their 5 seconds at 4999, so the 17th
    // key finds no place. At 5000 the first record has run out and its place is free.
    for (int i = 1; i < 16; ++i) EXPECT_EQ(use(blobs[i]), kOk);
    EXPECT_EQ(use(blobs[0]), -54);
    EXPECT_EQ(use(blobs[16]), -31);
    uptime_ms = 5000;
    EXPECT_EQ(use(blobs[16]), kOk);
    uptime_ms = 10000;
    EXPECT_EQ(use(blobs[16]), kOk);
    EXPECT_EQ(use(blobs[16]), -54);
}

TEST_F(Authorisation, DatesCountFromTheFirstQuery) {
    uptime_ms = 700;
    // Making the key asks for the date for the first time, at uptime 700, and that moment becomes
    // `kFirstDate`; the cases count from there.
    const Data blob = key_with([](Characteristics& key) {
        key.active_ms = kFirstDate + 1500;
        key.origination_expire_ms = kFirstDate + 2000;
        // Long past, yet signing looks only at the origination date.
        key.usage_expire_ms = 1;
    });
    const std::pair<int, int> cases[] = {{1499, -24}, {1500, kOk}, {2000, kOk}, {2001, -25}};
    for (const auto& [later_ms, result] : cases) {
        uptime_ms = 700 + later_ms;
        EXPECT_EQ(use(blob), result) << later_ms;
    }

    KeyContext decrypting;
    decrypting.key.no_auth_required = true;
    decrypting.key.origination_expire_ms = 1;
    decrypting.begin.purpose = kDecrypt;
    EXPECT_EQ(user_auth_begin(decrypting), kOk);
    decrypting.key.usage_expire_ms = 1;
    EXPECT_EQ(user_auth_begin(decrypting), -25);
}

TEST_F(Authorisation, AKeyOfOneUserWantsThatUser) {
    EXPECT_EQ(use(key_with([](Characteristics& key) { key.user_id = 0; })), -26);
    EXPECT_EQ(use(key_with([](Characteristics& key) { key.user_id = 5, key.all_users = true; })),
              kOk);
    // Wants a token but has no owner or type, so no token could satisfy it.
    EXPECT_EQ(use(key_with([](Characteristics& key) { key.no_auth_required = false; })), -26);
}

TEST_F(Authorisation, ATokenForOneUseMustNameTheOperation) {
    Data blob = key_with(ask_for_tokens);
    for (const std::uint64_t difference : {0, 1}) {
        std::uint64_t handle = 0;
        ASSERT_EQ(operation_begin_handler(caller.object(), kSign, blob,
                                          cbor({{kLabelDigest, kSha1}}), nullptr, &handle),
                  kOk);
        // The token can be made only now, as it has to name the handle that begin gave out. The
        // second round flips the lowest bit; the refused update ends the operation, so the abort
        // finds none.
        give(*km_handle_find(handle), {.challenge = handle ^ difference});
        std::uint32_t consumed = 0;
        EXPECT_EQ(operation_update_handler(handle, text("a"), {}, nullptr, &consumed),
                  difference ? -26 : kOk);
        EXPECT_EQ(operation_abort_handler(handle), difference ? -28 : kOk);
    }
    // Begin passes, as this key has no timeout; finish is the first to ask for the token.
    EXPECT_EQ(use(blob), kOk);
    EXPECT_EQ(finish(text("without a token")), -26);
}

TEST_F(Authorisation, ATokenWithATimeoutMustBeGenuineRecentAndTheOwners) {
    uptime_ms = 3000;
    // At 3000 with a timeout of 1000, a stamp of 2000 is just recent enough, 1999 is too old and
    // 3001 lies ahead.
    const std::pair<Token, int> cases[] = {
        {{.timestamp_ms = 2000}, kOk},
        {{.timestamp_ms = 1999}, -26},
        {{.timestamp_ms = 3001}, -26},
        {{.user = 1, .timestamp_ms = 3000}, -26},
        {{.user = 1, .authenticator = kOwner, .timestamp_ms = 3000}, kOk},
        {{.type = 4, .timestamp_ms = 3000}, -26},
    };
    for (const auto& [token, result] : cases) {
        KeyContext context;
        ask_for_tokens(context.key);
        context.key.auth_timeout_ms = 1000;
        // Differs from the tokens' challenge of 0. Were they equal, a token too old at begin would
        // pass at finish as one made for this operation.
        context.handle = 9;
        give(context, token);
        EXPECT_EQ(user_auth_begin(context), result) << token.timestamp_ms;
        EXPECT_EQ(user_auth_finish(context), result);
        // Breaks the MAC. Begin checks the token anew even where `authorised` is still set.
        context.auth_token.back() ^= 1;
        EXPECT_EQ(user_auth_begin(context), -26);
    }
}

}  // namespace
