#include "m2m/m2mb/info/sw_hash.h"

#include <mbedtls/sha1.h>
#include <mbedtls/sha256.h>

#include "m2m/m2mb/os/owned.h"

struct sw_hash_context {
    bool is_sha1;
    union {
        mbedtls_sha1_context sha1;
        mbedtls_sha256_context sha256;
    };
};

namespace {

constexpr std::uint32_t kSha1Size = 20, kSha256Size = 32;

bool is_sound(const sw_hash_descriptor* list, std::uint32_t count) {
    return list != nullptr && count == 1 && list->data != nullptr;
}

int result_of(int error) { return error == 0 ? SW_HASH_OK : SW_HASH_BAD_ARGUMENT; }

int finish(sw_hash_context& context, sw_hash_descriptor& output) {
    auto* digest = static_cast<unsigned char*>(output.data);
    output.length = context.is_sha1 ? kSha1Size : kSha256Size;
    return result_of(context.is_sha1 ? mbedtls_sha1_finish_ret(&context.sha1, digest)
                                     : mbedtls_sha256_finish_ret(&context.sha256, digest));
}

}  // namespace

int sw_hash_init(sw_hash_context** out, std::uint32_t algorithm) {
    if (algorithm != SW_HASH_SHA1 && algorithm != SW_HASH_SHA256) return SW_HASH_BAD_ARGUMENT;
    auto context = m2mb::make<sw_hash_context>();
    if (out == nullptr || context == nullptr) return SW_HASH_NO_MEMORY;
    context->is_sha1 = algorithm == SW_HASH_SHA1;
    if (context->is_sha1) {
        mbedtls_sha1_init(&context->sha1);
        mbedtls_sha1_starts_ret(&context->sha1);
    } else {
        mbedtls_sha256_init(&context->sha256);
        mbedtls_sha256_starts_ret(&context->sha256, 0);
    }
    *out = context.release();
    return SW_HASH_OK;
}

int sw_hash_update(sw_hash_context* context, const sw_hash_descriptor* input, std::uint32_t count) {
    if (context == nullptr || !is_sound(input, count)) return SW_HASH_BAD_ARGUMENT;
    const auto* data = static_cast<const unsigned char*>(input->data);
    return result_of(context->is_sha1
                         ? mbedtls_sha1_update_ret(&context->sha1, data, input->length)
                         : mbedtls_sha256_update_ret(&context->sha256, data, input->length));
}

int sw_hash_final(sw_hash_context* context, sw_hash_descriptor* output, std::uint32_t count) {
    if (context == nullptr) return SW_HASH_BAD_ARGUMENT;
    const int result = is_sound(output, count) ? finish(*context, *output) : SW_HASH_BAD_ARGUMENT;
    m2mb_os_free(context);
    return result;
}
