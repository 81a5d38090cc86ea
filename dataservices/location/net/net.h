// A data call of one's own, with names and sockets on it, for the clients that download what the
// location engine asks for. Its settings are read from /location/dss.conf whenever they are needed.
// What else those clients share:
//
//     items.h    their values in flash      timer.h    timers that expire in an adapter's task
//     trust.h    whom they trust with TLS   product.h  default hosts and the product's names
#pragma once

#include <cstdint>

#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/location/task/os.h"
#include "dataservices/location/task/timer.h"
#include "dataservices/netservice/client/client.h"

// The calls answer 0 or -1. One thread starts calls; any may stop them.
class LocNetIface {
  public:
    // In the data-call manager's thread, with a lock held: it only posts a message. It has returned
    // before a blocking call does.
    using StatusCallback = void (*)(bool connected, void* argument);

    LocNetIface(StatusCallback callback, void* argument);
    ~LocNetIface();  // ends the call; no callback follows

    int startDataCall();  // 0 also when it is up or on its way; -1 while it is being stopped
    // With `releaseNow` no callback follows. Without it, a call that is on its way is refused.
    int stopDataCall(bool releaseNow);
    // A call that has not come up, or gone down, in time is released, and no callback follows.
    int startDataCallBlocking(std::uint32_t timeoutSeconds);
    int stopDataCallBlocking(std::uint32_t timeoutSeconds);

    bool isConnected() const { return state_ == State::kUp; }

    // An address of the call's family, from the call's own name servers. It may take many seconds.
    int LocNetIface_gethostbyname(const char* host, sock::Address* address);
    // A socket that is bound to the call's address. The caller closes the stream in any case.
    [[nodiscard]] bool open(client::Stream& stream, sock::Type type) const;

  private:
    enum class State { kDown, kStarting, kUp, kStopping };

    static void onEvent(dss_handle handle, void*, dss_event event, dss_payload*);
    void setParameters(dss_handle handle);
    void release();
    void waitWhile(State state, LocUtilTimer& timer, std::uint32_t seconds);
    bool getAddresses(netmgr_addr_info* addresses) const;
    int resolve(const char* host, const netmgr_addr_info& call, const char* device,
                sock::Address* address) const;

    const StatusCallback callback_;
    void* const argument_;
    LocNetIface* next_ = nullptr;

    bool isLibraryReady_ = false;
    dss_handle handle_ = 0;
    sock::Family family_ = sock::kInet;
    State state_ = State::kDown;

    LocCondition changed_;
    bool timedOut_ = false;
    LocUtilTimer startTimer_{"locnetiface_start_timer"};
    LocUtilTimer stopTimer_{"locnetiface_stop_timer"};
};

namespace loc {

struct AddressText {
    explicit AddressText(const sock::Address& address);
    char text[40] = "";
};

}  // namespace loc
