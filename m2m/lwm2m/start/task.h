// Inside `start`. All calls belong to the agent's task, and answer 0 or -1 unless they say
// otherwise.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "m2m/lwm2m/base/config.h"
#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/base/time.h"
#include "m2m/lwm2m/xml/xml.h"

namespace lwm2m {

// Whether the module may sleep. Asks for a minute; nothing when the modem has not said so by then.
std::optional<bool> is_power_saving_on();

int open_xml_parser();

// The key is hexadecimal text. Either is empty when there is none.
struct PskInfo {
    char identity[256];
    char key[kPskSize];
};

inline constexpr int kCustomFailed = 251;

using OwnAddress = std::array<std::uint8_t, 16>;  // IPv4 takes the first four

struct ContextTries {
    static constexpr int kMost = 20;
    bool are_over() const { return activations > kMost; }

    int activations = 0;              // since the context was last up
    int pause = 0, turns_left = 0;    // until the next one, in turns that may try
    bool has_failed_to_join = false;  // one that somebody else has up
    OwnAddress address{};             // that the servers know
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
