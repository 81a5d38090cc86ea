#include "m2m/m2mb/backup/family/family.h"

#include "m2m/m2mb/backup/backup.h"
#include "m2m/m2mb/backup/family/records.h"
#include "m2m/m2mb/rm/family.h"

namespace {

using Handles = rm::Handles<M2MB_FAMILY_BACKUP, M2MB_BACKUP_T*, m2mb_backup_deinit>;
using Switch = M2MB_BACKUP_SWITCH_T;

int init(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_BACKUP_T* backup = nullptr;
    if (m2mb_backup_init(&backup, Handles::forward, call.client) != m2mb::kDone) {
        return m2mb::kFailed;
    }
    return m2mb::done_if(Handles::adopt(call, request.handle, backup));
}

int deinit(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Handles::close(call, request.handle, m2mb_backup_deinit, m2mb::kDone);
}

int get(rm::Call& call, const Switch& request) {
    return m2mb_backup_get(Handles::find(call, request.handle), request.value);
}

int set(rm::Call& call, const Switch& request) {
    if (request.value == nullptr) return m2mb::kInvalid;
    return m2mb_backup_set(Handles::find(call, request.handle), *request.value);
}

constexpr rm::Operation kOperations[] = {
    rm::operation<init>(M2MB_BACKUP_INIT),
    rm::operation<deinit>(M2MB_BACKUP_DEINIT),
    rm::operation<get>(M2MB_BACKUP_GET, rm::writes(&Switch::value)),
    rm::operation<set>(M2MB_BACKUP_SET, rm::reads(&Switch::value)),
};
constexpr rm::Family m2mb_backup_dispatcher_req_priv = {M2MB_FAMILY_BACKUP, kOperations};

}  // namespace

void m2mb_backup_register() { rm::serve<m2mb_backup_dispatcher_req_priv>(); }
