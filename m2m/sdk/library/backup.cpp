/*
 * Wraps the firmware's backup requests in an object that also listens for events. Init makes the
 * object and sends its address as the handle; `on_event` turns that handle back into the object
 * and calls the application. Deinit tells the firmware first and then closes the listener with the
 * answer.
 */
#include "m2m/m2mb/backup/backup.h"

#include "m2m/m2mb/backup/family/records.h"
#include "m2m/sdk/library/listening.h"

using module::about;

struct M2MB_BACKUP_T : module::Listening<M2MB_BACKUP_CALLBACK> {};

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
    M2MB_BACKUP_T* made;
    // `made` has a value to rely on only after success, so it is copied to `*out` only then.
    const int result = module::open_listening(
        &made, callback, user_data, on_event,
        [](M2MB_REQUEST_T request) { return ask(M2MB_BACKUP_INIT, request); });
    if (result == m2mb::kDone) *out = made;
    return result;
}
int m2mb_backup_deinit(M2MB_BACKUP_T* handle) {
    if (handle == nullptr) return m2mb::kDone;
    return module::close_listening(handle, ask(M2MB_BACKUP_DEINIT, about(handle)));
}

int m2mb_backup_get(M2MB_BACKUP_T* handle, std::uint8_t* out) {
    return ask(M2MB_BACKUP_GET, M2MB_BACKUP_SWITCH_T{0, 0, about(handle).handle, out});
}

int m2mb_backup_set(M2MB_BACKUP_T* handle, std::uint8_t value) {
    // The parameter's own address goes out, which is enough because the answer is there before
    // this returns.
    return ask(M2MB_BACKUP_SET, M2MB_BACKUP_SWITCH_T{0, 0, about(handle).handle, &value});
}
