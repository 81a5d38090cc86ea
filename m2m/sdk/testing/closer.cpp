// Closes handles while their events are on the way, from outside and in their callback, and files
// twice.
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/gnss/gnss.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/sdk/library/module.h"

TRACE_SOURCE("closer", TC_M2M_USER);

namespace {

void take_slowly(M2MB_GNSS_T*, std::uint32_t event, std::uint32_t, const void*, void* user_data) {
    TRACE(LOG, "%s: %u", static_cast<const char*>(user_data), unsigned(event));
    m2mb_os_taskSleep(10);
    TRACE(LOG, "%s: over", static_cast<const char*>(user_data));
}

void close_itself(M2MB_GNSS_T* own, std::uint32_t event, std::uint32_t, const void*, void*) {
    TRACE(LOG, "itself: %u, closed %d", unsigned(event), m2mb_gnss_deinit(own));
}

// What is closed once more may be somebody else's memory by now.
template <typename File>
void close_twice(File* file, int (*close)(File* file), std::uint32_t size) {
    const int first = close(file);
    void* const taken = m2mb_os_malloc(size);
    const int second = close(file);
    void* const next = m2mb_os_malloc(size);
    TRACE(LOG, "closed %d, then %d%s", first, second, next == taken ? ", and given twice" : "");
}

void fail(M2MB_GNSS_T*, std::uint32_t, std::uint32_t, const void*, void*) { __builtin_trap(); }

}  // namespace

void module_main() {
    for (const char* name : {"first", "second"}) {
        M2MB_GNSS_T* gnss = nullptr;
        m2mb_gnss_init(&gnss, take_slowly, const_cast<char*>(name));
        m2mb_gnss_start(gnss);
        m2mb_os_taskSleep(2);
        const int result = m2mb_gnss_deinit(gnss);
        TRACE(LOG, "%s: closed %d, then %d", name, result, m2mb_gnss_start(gnss));
    }
    M2MB_GNSS_T* gnss = nullptr;
    m2mb_gnss_init(&gnss, close_itself, nullptr);
    m2mb_gnss_start(gnss);
    m2mb_os_taskSleep(2);
    m2mb_gnss_init(&gnss, fail, nullptr);
    m2mb_gnss_start(gnss);
    m2mb_os_taskSleep(2);
    TRACE(LOG, "failed: closed %d", m2mb_gnss_deinit(gnss));
    close_twice(m2mb_fs_fopen("/a", "w"), m2mb_fs_fclose, 4);
    close_twice(m2mb_fs_opendir("/"), m2mb_fs_closedir, sizeof(M2MB_FS_DIRENT_T));
}
