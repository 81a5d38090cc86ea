/*
 * Creates a buffer's region and then reads its attributes back, because the two addresses are
 * known only once the region exists. If that second step fails, the region stays in `buffer` and
 * its destructor deletes it.
 */
#include "core/securemsm/support/scm_buffer.h"

#include "core/services/msg/msg.h"

int create_scm_buffer(scm_buffer& buffer, kron_mem_pool_t pool) {
    kron_mem_region_attr_t attr;
    kron_mem_region_attr_init(&attr);
    attr.cache = kCacheUncached;
    attr.permissions = kPermitAll;
    if (const int failed = kron_mem_region_create(&buffer.region, buffer.size, pool, &attr)) {
        MSG_ERROR("SCM: failed to get memory %d, %u", failed, buffer.size);
        return failed;
    }
    if (const int failed = kron_mem_region_attr_get(buffer.region, &attr)) {
        MSG_ERROR("SCM: failed to get mem region attributes %d, %u", failed, buffer.size);
        return failed;
    }
    buffer.address = reinterpret_cast<std::uint8_t*>(attr.virtual_address);
    buffer.physical = attr.physical;
    return kKronOk;
}
