// Takes everything until it is refused, gives nothing back, and says so.
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

// Opens streams, files, folders and timers, each kind until a call fails, and traces how many it
// got. Nothing counted is closed, so each kind is taken while the earlier ones are still held.
TRACE_SOURCE("greedy", TC_M2M_USER);

namespace {

bool take_timer() {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    m2mb_hwTmr_setAttrItem(&attr, 2, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_PERIOD,
                           nullptr, 1'000'000);
    M2MB_HWTMR_T* timer = nullptr;
    return m2mb_hwTmr_init(&timer, &attr) == M2MB_HWTMR_SUCCESS;
}

template <typename Take>
int count(Take take) {
    // The refused attempt is not counted. The bound of 10,000 ends the loop if no refusal comes.
    int taken = 0;
    while (taken < 10'000 && take()) ++taken;
    return taken;
}

}  // namespace

void module_main() {
    // The file must exist for the read-only opens below, and is closed at once to keep this
    // descriptor out of the counts.
    m2mb_fs_close(m2mb_fs_open("/left", M2MB_O_CREAT | M2MB_O_RDWR, 0660));
    const int streams = count([] { return m2mb_fs_fopen("/left", "r") != nullptr; });
    const int files = count([] { return m2mb_fs_open("/left", M2MB_O_RDONLY) >= 0; });
    const int folders = count([] { return m2mb_fs_opendir("/") != nullptr; });
    const int timers = count(take_timer);
    TRACE(LOG, "%d streams, %d files, %d folders, %d timers", streams, files, folders, timers);
}
