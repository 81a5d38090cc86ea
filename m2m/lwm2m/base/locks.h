// The mutexes that all agents share, and event groups.
#pragma once

#include <cstdint>
#include <source_location>

#include "m2m/m2mb/os/os.h"

// Makes all six, also when one fails. `brant_lwm2m_task_mutexes_init` calls it.
int brant_lwm2m_mutexes_init();

// Null before they are made. The holder of one may take it again.
M2MB_OS_MTX_T* brant_lwm2m_dtls_mutex();        // myMtxDtls
M2MB_OS_MTX_T* brant_lwm2m_common_mutex();      // myMtxAgentObjInit
M2MB_OS_MTX_T* brant_lwm2m_coap_mutex();        // myMtxCoapInit
M2MB_OS_MTX_T* brant_lwm2m_task_table_mutex();  // myMtxAppConfig
M2MB_OS_MTX_T* brant_lwm2m_conn_config_mutex();
M2MB_OS_MTX_T* brant_lwm2m_conn_stat_mutex();

// The lock waits without limit. A failure is traced under the caller's source and line.
int brant_lwm2m_mtx_lock(const char* source, std::uint32_t line, M2MB_OS_MTX_T* mutex);
int brant_lwm2m_mtx_unlock(const char* source, std::uint32_t line, M2MB_OS_MTX_T* mutex);

namespace lwm2m {

// The two above for a scope:
//
//     const lwm2m::Guard guard(brant_lwm2m_common_mutex());
//     if (!guard) return lwm2m::kFailed;
class Guard {
  public:
    explicit Guard(M2MB_OS_MTX_T* mutex, std::source_location at = std::source_location::current())
        : mutex_(mutex),
          at_(at),
          is_held_(brant_lwm2m_mtx_lock(at.file_name(), at.line(), mutex) == 0) {}
    ~Guard() { release(); }
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;

    explicit operator bool() const { return is_held_; }
    // Before the scope ends. False: it was not held, or could not be given back.
    bool release() {
        if (!is_held_) return false;
        is_held_ = false;
        return brant_lwm2m_mtx_unlock(at_.file_name(), at_.line(), mutex_) == 0;
    }

  private:
    M2MB_OS_MTX_T* mutex_;
    std::source_location at_;
    bool is_held_;
};

}  // namespace lwm2m

int brant_lwm2m_utils_os_ev_init(M2MB_OS_EV_T** out);
int brant_lwm2m_utils_os_ev_deinit(M2MB_OS_EV_T* group);
// Waits for any of the bits, and clears them. `out` gets all that were set.
int brant_lwm2m_ev_wait(M2MB_OS_EV_T* group, std::uint32_t bits, std::uint32_t* out,
                        std::uint32_t limit_ms = 0);  // 0: without limit
int brant_lwm2m_ev_set(M2MB_OS_EV_T* group, std::uint32_t bits);
int brant_lwm2m_ev_clear(M2MB_OS_EV_T* group, std::uint32_t bits);
