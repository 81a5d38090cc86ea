#include "m2m/m2mb/backup/family/family.h"

#include "m2m/m2mb/backup/backup.h"
#include "m2m/m2mb/backup/family/records.h"
#include "m2m/m2mb/rm/rm.h"

namespace {

M2MB_BACKUP_T* to_backup(std::uint32_t internal) {
    return reinterpret_cast<M2MB_BACKUP_T*>(internal);
}

int init(std::uint32_t handle, M2MB_RM_CLIENT_T* client) {
    M2MB_BACKUP_T* backup = nullptr;
    if (m2mb_backup_init(&backup, nullptr, client) != 1) return 0;
    const auto internal = reinterpret_cast<std::uint32_t>(backup);
    // Another task of the module may have closed one at this address and not yet forgotten it.
    m2mb_rm_handle_remove(client, M2MB_FAMILY_BACKUP, M2MB_RM_BY_INTERNAL, internal);
    if (m2mb_rm_handle_add(client, M2MB_FAMILY_BACKUP, internal, handle) == 1) return 1;
    m2mb_backup_deinit(backup);
    return 0;
}

int deinit(std::uint32_t handle, M2MB_BACKUP_T* backup, M2MB_RM_CLIENT_T* client) {
    const int result = m2mb_backup_deinit(backup);
    if (result == 1) m2mb_rm_handle_remove(client, M2MB_FAMILY_BACKUP, M2MB_RM_BY_USER, handle);
    return result;
}

std::int32_t m2mb_backup_dispatcher_req_priv(std::uint32_t subfunction, void* request,
                                             void* response, M2MB_RM_CLIENT_T* client) {
    if (subfunction > M2MB_BACKUP_SET) return M2MB_REQIND_NOT_SERVED;
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    const std::uint32_t handle = static_cast<const M2MB_REQUEST_T*>(request)->handle;
    std::int32_t& result = static_cast<M2MB_RESPONSE_T*>(response)->result;
    if (subfunction == M2MB_BACKUP_INIT) {
        result = init(handle, client);
        return M2MB_RESULT_SUCCESS;
    }
    M2MB_BACKUP_T* backup =
        to_backup(m2mb_rm_handle_get(client, M2MB_FAMILY_BACKUP, M2MB_RM_TO_INTERNAL, handle));
    if (subfunction == M2MB_BACKUP_DEINIT) {
        result = deinit(handle, backup, client);
        return M2MB_RESULT_SUCCESS;
    }
    std::uint8_t* value = static_cast<const M2MB_BACKUP_SWITCH_T*>(request)->value;
    if (subfunction == M2MB_BACKUP_GET) {
        result = m2mb_backup_get(backup, value);
    } else {
        result = value != nullptr ? m2mb_backup_set(backup, *value) : -1;
    }
    return M2MB_RESULT_SUCCESS;
}

constexpr std::uint16_t kSizes[] = {sizeof(M2MB_REQUEST_T), sizeof(M2MB_REQUEST_T),
                                    sizeof(M2MB_BACKUP_SWITCH_T), sizeof(M2MB_BACKUP_SWITCH_T)};
constexpr M2MB_RM_POINTER_T kPointers[] = {
    {M2MB_BACKUP_GET, offsetof(M2MB_BACKUP_SWITCH_T, value), M2MB_RM_WRITE, m2mb_rm_bytes(1)},
    {M2MB_BACKUP_SET, offsetof(M2MB_BACKUP_SWITCH_T, value), M2MB_RM_READ, m2mb_rm_bytes(1)},
};
constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = m2mb_rm_sizes<kSizes, 16>,
    .pointers = kPointers,
    .dispatch = m2mb_backup_dispatcher_req_priv,
    .release = [](std::uint32_t backup) { m2mb_backup_deinit(to_backup(backup)); },
};

}  // namespace

void m2mb_backup_register() { m2mb_rm_register_family(M2MB_FAMILY_BACKUP, kFamily); }
