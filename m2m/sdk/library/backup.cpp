#include "m2m/m2mb/backup/backup.h"

#include "m2m/m2mb/backup/family/records.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/sdk/library/client.h"

struct M2MB_BACKUP_T {
    module::Listener listener;
    M2MB_BACKUP_CALLBACK callback;
    void* user_data;
};

namespace {

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_BACKUP, subfunction, request, 0).result;
}

void on_event(std::uint32_t handle, const M2MB_RM_IND_T& event) {
    auto* backup = reinterpret_cast<M2MB_BACKUP_T*>(handle);
    if (backup->callback == nullptr) return;
    backup->callback(backup, event.event, event.data_size, event.data, backup->user_data);
}

}  // namespace

int m2mb_backup_init(M2MB_BACKUP_T** out, M2MB_BACKUP_CALLBACK callback, void* user_data) {
    if (out == nullptr) return m2mb::kInvalid;
    auto* backup = static_cast<M2MB_BACKUP_T*>(m2mb_os_calloc(sizeof(M2MB_BACKUP_T)));
    if (backup == nullptr) return m2mb::kFailed;
    *backup = {{on_event, reinterpret_cast<std::uint32_t>(backup), nullptr}, callback, user_data};
    const int result = ask(M2MB_BACKUP_INIT, module::about(backup));
    if (result != m2mb::kDone) {
        m2mb_os_free(backup);
        return result;
    }
    module::listen(backup->listener);
    *out = backup;
    return m2mb::kDone;
}

int m2mb_backup_deinit(M2MB_BACKUP_T* handle) {
    if (handle == nullptr) return m2mb::kDone;
    const int result = ask(M2MB_BACKUP_DEINIT, module::about(handle));
    if (result != m2mb::kDone) return result;
    module::ignore(handle->listener);
    m2mb_os_free(handle);
    return m2mb::kDone;
}

int m2mb_backup_get(M2MB_BACKUP_T* handle, std::uint8_t* out) {
    return ask(M2MB_BACKUP_GET, M2MB_BACKUP_SWITCH_T{0, 0, module::about(handle).handle, out});
}

int m2mb_backup_set(M2MB_BACKUP_T* handle, std::uint8_t value) {
    return ask(M2MB_BACKUP_SET, M2MB_BACKUP_SWITCH_T{0, 0, module::about(handle).handle, &value});
}
