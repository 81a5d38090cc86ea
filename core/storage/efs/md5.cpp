/*
 * Wraps the MD5 of Mbed TLS: init, then updates, then final, which also frees the context, so the
 * next digest needs init again.
 */
#include "core/storage/efs/md5.h"

void efs_md5_init(efs_md5_context* context) {
    mbedtls_md5_init(&context->md5);
    mbedtls_md5_starts_ret(&context->md5);
}

void efs_md5_update(efs_md5_context* context, const void* data, std::uint32_t size) {
    mbedtls_md5_update_ret(&context->md5, static_cast<const unsigned char*>(data), size);
}

void efs_md5_final(std::uint8_t digest[16], efs_md5_context* context) {
    mbedtls_md5_finish_ret(&context->md5, digest);
    mbedtls_md5_free(&context->md5);
}
