// Inside `start`. All calls belong to the agent's task, and answer 0 or -1 unless they say
// otherwise.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "m2m/lwm2m/base/config.h"
#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/base/time.h"
#include "m2m/lwm2m/xml/xml.h"
#include "m2m/m2mb/os/os.h"

namespace lwm2m {

inline constexpr std::uint64_t kModemPatienceMs = 120'000;
// Repeats a step that needs the modem, whose services may come late, for so long. False: in vain.
template <typename Step>
bool patiently(std::uint64_t limit_ms, Step step) {
    constexpr std::uint32_t kPauseMs = 5000;
    for (const std::uint64_t end_ms = Lwm2mCore_GetTickCountMs() + limit_ms; !step();) {
        if (Lwm2mCore_GetTickCountMs() >= end_ms) return false;
        m2mb_os_taskSleep(m2mb_os_ms2ticks(kPauseMs));
    }
    return true;
}

// Whether the module may sleep. Asks for a minute; nothing when the modem has not said so by then.
std::optional<bool> is_power_saving_on();

int open_xml_parser();

// The key is hexadecimal text. Either is empty when there is none.
struct PskInfo {
    char identity[256];
    char key[kPskSize];
};

inline constexpr int kCustomFailed = 251;

struct ContextTries {
    int activations = 0;              // since the context was last up
    bool has_failed_to_join = false;  // one that somebody else has up
};

}  // namespace lwm2m

// ---- task.cpp

void brant_lwm2m_main_task(void* ini_path);
int brant_lwm2m_force_exit(lwm2m::Task task);
// Ends the session as if the server had confirmed that.
int brant_lwm2m_force_deregister(lwm2m::Task task);

// ---- context.cpp

// For each turn; what has failed is tried again only in those that are `verbose`. Also -2.
int brant_lwm2m_pdp_manage(lwm2m::Task task, bool is_in_service, bool verbose,
                           lwm2m::ContextTries* tries);

// ---- client.cpp and keys.cpp

int brant_lwm2m_endpoint_name(char* out, std::size_t size);
// `value_files` gets a `ScanEntry` for each file whose object is not defined yet.
int brant_lwm2m_set_working_path(TarnStaticClient** out, const char* endpoint_name,
                                 const char* directory, ListHead* value_files);
void brant_get_psk_info(const char* default_identity, lwm2m::PskInfo* out);

// ---- custom.cpp

// Empties the list. 0 or `kCustomFailed`.
int brant_lwm2m_load_custom_config(int agent, TarnStaticClient* client, ListHead* value_files);
