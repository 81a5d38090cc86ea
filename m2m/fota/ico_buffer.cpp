#include "m2m/fota/ico_buffer.h"

int ico_buf_alloc(kron_mem_region_t* region, std::uint8_t** buffer, std::uint32_t size) {
    *buffer = nullptr;
    kron_mem_pool_t pool;
    if (const int failed = kron_mem_pool_attach("STATIC_POOL", &pool)) return failed;
    kron_mem_region_attr_t attr;
    kron_mem_region_attr_init(&attr);
    if (const int failed = kron_mem_region_create(region, size, pool, &attr)) return failed;
    kron_mem_region_attr_get(*region, &attr);
    *buffer = reinterpret_cast<std::uint8_t*>(attr.virtual_address);
    return kKronOk;
}

void ico_buf_free(kron_mem_region_t region, std::uint8_t* buffer) {
    if (buffer != nullptr) kron_mem_region_delete(region);
}
