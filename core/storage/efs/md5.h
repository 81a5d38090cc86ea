// MD5 of files and items. It tells whether data changed, not who made it.
#pragma once

#include <mbedtls/md5.h>

#include <cstdint>

struct efs_md5_context {
    mbedtls_md5_context md5;
};

void efs_md5_init(efs_md5_context* context);
void efs_md5_update(efs_md5_context* context, const void* data, std::uint32_t size);
void efs_md5_final(std::uint8_t digest[16], efs_md5_context* context);
