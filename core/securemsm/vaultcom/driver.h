// Between the sources of the driver. One lock guards all of it; a thread lets go of it while it
// waits for a listener, and then looks up again what it knew.
#pragma once

#include <initializer_list>

#include "core/kernel/atomics.h"
#include "core/securemsm/scm/scm.h"
#include "core/securemsm/support/guard.h"
#include "core/securemsm/support/scm_buffer.h"
#include "core/securemsm/vaultcom/ioctl.h"
#include "platform/secure/objects/objects.h"

namespace vaultcom {

struct Driver {
    securemsm::Guard guard;
    std::uint32_t version = 0x400000;
    bool ready = false;
    bool whitelist_support = false;
    bool newer_listeners = false;  // the secure world took the newer registration
    bool library_loaded = false;
};
extern constinit Driver driver;

struct Client {
    enum Kind { kApplication = 1, kListener = 2, kFresh = 4 };

    kron_atomic_t references = 0;
    Kind kind = kFresh;
    std::uint32_t id = 0;  // of its application or listener
    char name[kVaultcomNameSize] = {};
    std::uint32_t loads = 0;  // its share of the application's count
    bool aborted = false;
    std::uint32_t calls = 0;  // in progress
};

// ---- Memory objects

// A reference to the caller's memory object; null when the id is anything else.
trix::Ref find_memory(std::int32_t id);
const scm_buffer& buffer_of(const trix::Ref& memory);

// Reads until `buffer` is full or the file ends: the count, or -1.
int read_file(int file, std::span<std::uint8_t> buffer);

int copy_from_caller(void* to, std::uint32_t to_size, const void* from, std::uint32_t from_size);
int copy_to_caller(void* to, std::uint32_t to_size, const void* from, std::uint32_t from_size);

template <typename Record>
int copy_record(Record& to, const void* from) {
    return copy_from_caller(&to, sizeof to, from, sizeof to);
}

// ---- Commands

inline constexpr std::uint32_t kInfoService = 6;
inline constexpr std::uint32_t kFeatureCommand = 3;
inline constexpr std::uint32_t kVaultService = 252;
inline constexpr std::uint32_t kVaultCommand = 1;

// The first word of a record of `kVaultService`.
enum Command : std::uint32_t {
    kLoadApp = 1,
    kUnloadApp = 2,
    kLookUpApp = 3,
    kRegisterListener = 4,
    kDeregisterListener = 5,
    kListenerResponse = 7,
    kLoadServices = 11,
    kUnloadServices = 12,
    kAppRegion = 13,
    kRegisterLog = 14,
    kContinueBlocked = 26,
    kListenerResponseListed = 31,
};

// The second word may be the result of an invocation, so it keeps all of its bits.
struct scm_resp {
    std::uint32_t result = 0;  // a `secure::Outcome`
    std::uint32_t resp_type = 0;
    std::uint32_t data = 0;
};

int vaultcom_scm_send(std::uint32_t service, std::uint32_t command,
                      std::initializer_list<std::uint32_t> record, scm_resp* response);

inline int send(std::initializer_list<std::uint32_t> record, scm_resp* response) {
    return vaultcom_scm_send(kVaultService, kVaultCommand, record, response);
}

// ---- With the lock held

// Lets listeners serve a command until `response` is its last one. Invocations have no client.
int process_incomplete_cmd(const Client* client, scm_resp* response);

int vaultcom_register_listener(Client& client, void* record);
int vaultcom_unregister_listener(Client& client, void* record);
int vaultcom_receive_req(Client& client, void* record);
int vaultcom_reentrancy_send_resp(Client& client, void* record);

int load_library();  // unless it is loaded
int vaultcom_load_app(Client& client, void* record);
int vaultcom_query_app(Client& client, void* record);
int vaultcom_unload_app(Client& client, void* record);

}  // namespace vaultcom
