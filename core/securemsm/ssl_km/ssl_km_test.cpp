/*
 * Drives the key calls against a keymaster image that each test's environment provides. `generate`
 * and `cipher` pass what a call hands out through `take`, which checks it, copies it and frees it,
 * so the tests compare plain optionals. Blobs are then used at several text lengths, after a
 * restart, in another flash folder, and beside a module that talks to the keymaster itself. That
 * module reports through a request hook and `g_hand_over`, which has to be set before the module
 * starts.
 */
#include "core/securemsm/ssl_km/ssl_km.h"

#include <gtest/gtest.h>

#include <fstream>
#include <optional>
#include <sstream>
#include <vector>

#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "core/memory/heap.h"
#include "core/securemsm/listeners/testing.h"
#include "core/securemsm/ssl_km/testing/key_owner.h"
#include "core/securemsm/trix/requests.h"
#include "core/storage/efs/efs.h"
#include "platform/secure/ikeyrix/ikeyrix.h"

namespace {

using Data = std::vector<std::uint8_t>;
using ssl_km::kDecrypt;
using ssl_km::kEncrypt;

const std::uint8_t kNonce[ssl_km::kNonceBytes] = {1, 2, 3};

// Owns `bytes` from the first line, so they are freed on each way out. A success of length 0 gives
// an empty `Data`, not `nullopt`: that is how decrypting an empty text differs from a refusal.
std::optional<Data> take(int result, std::uint8_t* bytes, std::uint32_t length) {
    const heap::Ptr<std::uint8_t> owner(bytes);
    EXPECT_EQ(result, bytes != nullptr ? 0 : -1);
    return bytes != nullptr ? std::optional(Data(bytes, bytes + length)) : std::nullopt;
}

std::optional<Data> generate() {
    std::uint8_t* blob = nullptr;
    std::uint32_t length = 0;
    const int result = ssl_km_ta_generate_key(&blob, &length);
    return take(result, blob, length);
}

std::optional<Data> cipher(const Data& blob, const Data& input, std::uint32_t operation) {
    std::uint8_t* output = nullptr;
    std::uint32_t length = 99;
    // `data()` of an empty vector may be null, and the call needs an input pointer even for length
    // 0, so the nonce stands in for it.
    const int result = ssl_km_ta_encrypt_decrypt(blob.data(), blob.size(), kNonce,
                                                 input.empty() ? kNonce : input.data(),
                                                 input.size(), &output, &length, operation);
    return take(result, output, length);
}

Data read(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST(SslKm, EncryptsAndDecryptsTextsOfAnyLength) {
    testing_secure::run({"keyrix32.mbn"}, [] {
        const Data blob = generate().value();
        ASSERT_EQ(blob.size(), 427u);
        EXPECT_EQ(Data(blob.begin(), blob.begin() + 4), (Data{0x44, 0x4B, 0x4D, 0x4B}));

        // Taken after the first key is made, so that what opening the service keeps is not
        // counted. The comparison below covers the failed calls too.
        const std::uint32_t heap_before = heap::record().used;
        for (const std::size_t length : {0, 1, 504, 505, 512, 1000, 5000}) {
            Data text(length);
            // 251 is prime, so the pattern does not line up with blocks of 256 or 512 bytes: byte
            // 512 is 10, not 0, and a block repeated or swapped would show.
            for (std::size_t i = 0; i < length; ++i) text[i] = i % 251;
            Data sealed = cipher(blob, text, kEncrypt).value();
            ASSERT_EQ(sealed.size(), length + 8);
            EXPECT_EQ(cipher(blob, sealed, kDecrypt), text) << length;
            // For length 0 this is byte 0 of the 8 that encrypting added, so the change is to be
            // noticed there as well.
            sealed[length / 2] ^= 1;
            EXPECT_FALSE(cipher(blob, sealed, kDecrypt)) << length;
        }
        // 7 bytes cannot even hold the tag of 8. The 9 below could, so there only the unknown
        // operation 2 is left to refuse.
        EXPECT_FALSE(cipher(blob, Data(7), kDecrypt));
        EXPECT_FALSE(cipher(blob, Data(9), 2));
        EXPECT_EQ(heap::record().used, heap_before);

        std::uint8_t* out = nullptr;
        std::uint32_t length = 0;
        EXPECT_EQ(ssl_km_ta_generate_key(&out, nullptr), -1);
        EXPECT_EQ(ssl_km_ta_encrypt_decrypt(blob.data(), 427, nullptr, kNonce, 1, &out, &length, 0),
                  -1);
        // As an unsigned length -8 is 4294967288, and adding the tag's 8 bytes wraps to 0.
        EXPECT_EQ(ssl_km_ta_encrypt_decrypt(blob.data(), 427, kNonce, kNonce, -8, &out, &length, 0),
                  -1);
    });
}

TEST(SslKm, ABlobOutlivesARestartButNotAMoveToAnotherDevice) {
    const auto life = [](const testing_flash::Folder& folder, const std::function<void()>& body) {
        return folder.start([&] {
            testing_clock_vote::run([&] {
                testing_secure::start({"keyrix32.mbn"});
                body();
            });
        });
    };
    const testing_flash::Folder device;
    const std::string blob = device.path() + "/blob", sealed = device.path() + "/sealed";
    const Data text(40, 'x');
    EXPECT_EQ(life(device,
                   [&] {
                       const auto write = [](const std::string& path, const Data& data) {
                           // The temporary stream is closed at the end of the statement, so the
                           // file is complete when the next line reads it.
                           std::ofstream(path) << std::string(data.begin(), data.end());
                       };
                       write(blob, generate().value());
                       write(sealed, cipher(read(blob), text, kEncrypt).value());
                   }),
              0);
    EXPECT_EQ(life(device, [&] { EXPECT_EQ(cipher(read(blob), read(sealed), kDecrypt), text); }),
              0);
    const testing_flash::Folder another;
    // `blob` is still the path in the first folder: the same bytes are tried, and only the
    // device's own folder differs.
    EXPECT_EQ(life(another, [&] { EXPECT_FALSE(cipher(read(blob), text, kEncrypt)); }), 0);
}

TEST(SslKm, LoadsTheKeymasterWhenTheStartCouldNot) {
    testing_secure::run({}, [] {
        // The failure must not be remembered: once the image is there, the next call has to open
        // the service without a restart.
        EXPECT_FALSE(generate());
        secure::renew_image("keyrix32.mbn");
        EXPECT_TRUE(generate());
    });
}

std::function<void(key_owner::Memory&)> g_hand_over;

std::int32_t take_over(const dxi::Request& request) {
    g_hand_over(*reinterpret_cast<key_owner::Memory*>(request.words[0]));
    return 0;
}

TEST(SslKm, AModuleHasKeysOfItsOwnAndItsOperationsEndWithIt) {
    testing_secure::run({"keyrix32.mbn"}, [] {
        const kron_dxi_block blocks[] = {
            {dxi::kSecureObjectIds, dxi_trix_request}, {dxi::kPwmIds, dxi::handler<take_over>}, {}};
        // The table and the hook come before the module is started, because its hand-over arrives
        // through them.
        kron_dxi_init(blocks);
        modules::set_request_hook(kron_dxi_dispatch);
        kron_txm_module_manager();
        const Data image = read(KEY_OWNER_IMAGE);
        efs_put("/owner", image.data(), image.size(), kEfsCreate, 0644);

        const trix::Ref opener(client_env_get());
        const trix::Ref service(client_env_open_keymaster(opener.get()));
        Data tls_blob;
        key_owner::Memory seen{};
        g_hand_over = [&](key_owner::Memory& memory) {
            // Copied before `foreign_length` is filled in, so after the first hand-over `seen`
            // still has 0 there. Only the second copy has the length, and that ends the wait
            // below, which gives up after 1000 sleeps of 10 ms.
            seen = memory;
            if (!tls_blob.empty()) return;
            tls_blob = generate().value();  // the first call, and in a module's thread
            std::ranges::copy(tls_blob, memory.foreign_blob);
            memory.foreign_length = tls_blob.size();
        };
        modules::Instance module{};
        ASSERT_EQ(modules::load(module, "owner", "/owner"), kernel::kSuccess);
        ASSERT_EQ(modules::start(module), kernel::kSuccess);
        for (int i = 0; i < 1000 && seen.foreign_length == 0; ++i) testing_kernel::sleep_ms(10);

        EXPECT_EQ(seen.verified, 1u);
        // The module is refused the firmware's key, and the firmware gets the same answer for the
        // module's key below.
        EXPECT_EQ(seen.foreign_result, -30);
        EXPECT_EQ(seen.open_operations, 11);
        trix::Ref operation;
        EXPECT_EQ(IKeyrix_begin(service.get(), km::kSign, {seen.blob, seen.blob_length},
                                key_owner::kSha256, &operation),
                  -30);

        // Must succeed while the module, not yet stopped, has left its operations open.
        EXPECT_TRUE(cipher(tls_blob, Data(9), kEncrypt));
        ASSERT_EQ(modules::stop(module), kernel::kSuccess);
    });
}

}  // namespace
