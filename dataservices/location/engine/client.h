// A client of the modem's location service, and its requests that are answered twice: by a response
// at once, and by an indication with the outcome.
#pragma once

#include <cstdint>

#include "core/mproc/pcx/client.h"
#include "dataservices/location/task/memutils.h"

enum class LocClientStatus : std::int32_t {
    kNoFreeSlot = -6,
    kSuccess = 0,
    kUnsupported = 2,
    kInvalidParameter = 3,
    kEngineBusy = 4,
    kNoResponse = 5,
    kTimeout = 6,  // no indication
    kInvalidHandle = 10,
    kInternal = 11,
};

// They run in the thread of the message framework. `payload` is the decoded indication, good for
// the call.
struct LocClientCallbacks {
    using Indication = void (*)(class LocClient& client, std::uint32_t id, const void* payload,
                                void* cookie);

    std::uint32_t size = sizeof(LocClientCallbacks);
    Indication event = nullptr;  // required
    Indication response = nullptr;
    void (*error)(LocClient& client, void* cookie) = nullptr;  // the service has gone
};
static_assert(sizeof(LocClientCallbacks) == 16);

class LocClient {
  public:
    // Waits only a moment for the service. Registers the events of `mask`.
    [[nodiscard]] LocClientStatus open(std::uint64_t mask, std::uint32_t instance,
                                       const LocClientCallbacks& callbacks, void* cookie);
    void close();
    bool isOpen() const { return client_.is_open(); }

    // `payload` has the size that belongs to the request's id.
    [[nodiscard]] LocClientStatus sendRequest(std::uint32_t id, const void* payload);
    [[nodiscard]] LocClientStatus registerEvents(std::uint64_t mask);
    std::uint64_t eventMask() const { return mask_; }

  private:
    static void onIndication(pcx_client_handle handle, std::uint32_t id, void* buffer,
                             std::uint32_t length, void* self);

    void* cookie_ = nullptr;
    pcx::Client client_;
    LocClientCallbacks callbacks_;
    std::uint64_t mask_ = 0;
};

// Sends, and waits for the indication with the request's id, which is copied to `indication`. Eight
// threads can wait at a time.
[[nodiscard]] LocClientStatus loc_sync_send_req(LocClient& client, std::uint32_t id,
                                                const void* payload, std::uint32_t timeout_ms,
                                                void* indication);
// For the response callback of a client that is used so. False: nobody waits for it any more.
bool loc_sync_process_ind(LocClient& client, std::uint32_t id, const void* payload);
