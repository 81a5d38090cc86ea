/*
 * Runs a data call through the states down, starting, up and stopping, and resolves names and
 * binds sockets on it. A start takes a handle from the data-call service, and the service's events
 * come back to onEvent, which finds the instance by that handle in a list shared by all instances.
 * The blocking calls start or stop in the same way and then sleep on a condition until an event or
 * a timer wakes them. Whoever sets the handle to 0 under the shared lock gives it back to the
 * service, so it is given back once.
 */
#include "dataservices/location/net/net.h"

#include "core/kernel/static_mutex.h"
#include "dataservices/location/store/loc_misc_utils.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"
#include "dataservices/netservice/dns/servers.h"
#include "dataservices/netservice/iface/address.h"

IOTAPP_LOG_SOURCE("LocNetIface");

namespace {

constexpr std::int32_t kDefaultDnsAttempts = 30;
constexpr std::uint32_t kDnsPauseMs = 1000;

struct {
    // For the list and for every change of an instance's state. It is never held while the
    // data-call service or a timer is called: their callbacks take it.
    StaticMutex mutex;
    LocNetIface* instances = nullptr;
} g;

// The result of the read is not looked at: callers take an empty list as a setting that nobody
// made.
loc::List<char> setting(std::string_view key) {
    loc::List<char> value;
    LocDBIface::read("/location/dss.conf", key, &value);
    return value;
}

int text_family(sock::Family family) { return family == sock::kInet ? net::kIpv4 : net::kIpv6; }

}  // namespace

LocNetIface::LocNetIface(StatusCallback callback, void* argument)
    : callback_(callback), argument_(argument) {
    const Lock lock(g.mutex);
    next_ = std::exchange(g.instances, this);
}

LocNetIface::~LocNetIface() {
    // The call ends before the instance leaves the list. From then on its handle is 0, so a late
    // event finds no instance and the callback is not run on a dying object.
    stopDataCall(true);
    const Lock lock(g.mutex);
    LocNetIface** link = &g.instances;
    while (*link != this) link = &(*link)->next_;
    *link = next_;
}

int LocNetIface::startDataCall() {
    // While a stop is on its way the old handle still waits for its event, so a new start has to
    // wait for kDown.
    if (state_ != State::kDown) return state_ == State::kStopping ? -1 : 0;
    if (!std::exchange(isLibraryReady_, true)) dxi_DSS_Init(0);
    const dss_handle handle = dss_wrap_get_data_srvc_hndl(onEvent, nullptr);
    if (handle == 0) return -1;
    // This also settles family_, which the sockets and name lookups of this call use later.
    setParameters(handle);
    {
        // The event may come before the start returns.
        const Lock lock(g.mutex);
        // onEvent looks for this handle. Stored after the start, an early event would find no
        // instance and the state would stay at kStarting.
        handle_ = handle;
        state_ = State::kStarting;
    }
    if (dxi_DSS_Start_Data_Call(handle) == kDssOk) return 0;
    release();
    return -1;
}

int LocNetIface::stopDataCall(bool releaseNow) {
    dss_handle handle;
    {
        const Lock lock(g.mutex);
        if (state_ == State::kDown) return -1;
        // A polite stop goes on from kUp alone: during kStopping it answers 0 and leaves the first
        // stop to finish, during kStarting it answers -1.
        if (!releaseNow && state_ != State::kUp) return state_ == State::kStopping ? 0 : -1;
        // Set before the service is called, so that a connect event that crosses the stop is
        // dropped by onEvent.
        state_ = State::kStopping;
        handle = handle_;
    }
    const bool is_stopped = dxi_DSS_Stop_Data_Call(handle) == kDssOk;
    // After a refused stop there may be no event to wait for, so the handle is given back at once
    // and the state does not stay at kStopping.
    if (releaseNow || !is_stopped) release();
    return is_stopped ? 0 : -1;
}

int LocNetIface::startDataCallBlocking(std::uint32_t timeoutSeconds) {
    if (startDataCall() != 0) return -1;
    // The event may have come during the start, and then there is nothing to wait for. After a
    // wait the state decides: a refused call and a timeout both end in kDown and give -1.
    if (state_ == State::kStarting) {
        LOC_LOG(MEDIUM, "Blocking for NET_IS_CONN event or %d sec timeout..", int(timeoutSeconds));
        waitWhile(State::kStarting, startTimer_, timeoutSeconds);
    }
    return isConnected() ? 0 : -1;
}

int LocNetIface::stopDataCallBlocking(std::uint32_t timeoutSeconds) {
    const int result = stopDataCall(false);
    if (result == 0 && state_ == State::kStopping) {
        LOC_LOG(MEDIUM, "Blocking for NO_NET event or %d sec timeout..", int(timeoutSeconds));
        waitWhile(State::kStopping, stopTimer_, timeoutSeconds);
    }
    return result;
}

int LocNetIface::LocNetIface_gethostbyname(const char* host, sock::Address* address) {
    netmgr_addr_info call{};
    char device[20] = "";
    // One valid name server of the two is enough.
    if (!getAddresses(&call) || (!call.primary_dns.valid && !call.secondary_dns.valid) ||
        dxi_DSS_Get_Device_Name(handle_, device, sizeof device) != kDssOk) {
        return -1;
    }
    return resolve(host, call, device, address);
}

bool LocNetIface::open(client::Stream& stream, sock::Type type) const {
    netmgr_addr_info call{};
    // The socket is in the stream before the bind is tried, so after a failed bind it is still
    // there for the caller to close.
    if (!getAddresses(&call) || (stream.socket = dxi_socket(family_, type, 0)) == -1) return false;
    sock::Endpoint own{{family_}};
    std::copy_n(call.interface.bytes, own.address.used().size(), own.address.bytes.begin());
    std::uint8_t address[sizeof(dxi_sockaddr_in6)];
    return dxi_bind(stream.socket, address, sock::write_sockaddr(own, address)) == 0;
}

// The instance is found by its handle, so an event that was on its way at a release does nothing.
void LocNetIface::onEvent(dss_handle handle, void*, dss_event event, dss_payload*) {
    const bool is_up = event == DSS_EVT_NET_IS_CONN;
    if (!is_up && event != DSS_EVT_NET_NO_NET) return;
    {
        const Lock lock(g.mutex);
        LocNetIface* self = g.instances;
        while (self != nullptr && self->handle_ != handle) self = self->next_;
        // A connect event during a stop is ignored, and the instance goes on waiting for the event
        // that the network is gone.
        if (self == nullptr || (is_up && self->state_ == State::kStopping)) return;
        self->state_ = is_up ? State::kUp : State::kDown;
        // Cleared under the lock, so that a release() in another thread finds 0 and does not give
        // the handle back a second time.
        if (!is_up) self->handle_ = 0;
        // Called before the broadcast and under the lock: a blocked caller can go on only after
        // the callback has returned.
        self->callback_(is_up, self->argument_);
        self->changed_.broadcast();
    }
    if (!is_up) dxi_DSS_Rel_Data_Srvc_Hndl(handle);
}

void LocNetIface::setParameters(dss_handle handle) {
    const auto set = [=](dss_parameter parameter, const dss_value& value) {
        if (dxi_DSS_Set_Data_Call_Param(handle, parameter, &value) != kDssOk) {
            LOC_LOG(ERROR, "parameter %d of the data call is refused", parameter);
        }
    };
    set(kDssTechnology, {nullptr, kDssAnyTechnology});
    // The NUL is for the log and is not counted in the length: "ims" has four characters after the
    // add and is passed with length 3.
    if (loc::List<char> apn = setting("APN"); !apn.empty() && apn.add('\0')) {
        LOC_LOG(MEDIUM, "DSS_CALL_INFO_APN_NAME = %s", apn.begin());
        set(kDssApn, {apn.begin(), static_cast<std::int32_t>(apn.size() - 1)});
    }
    // Anything but exactly "6", a missing setting included, means IPv4. The view points into a
    // temporary list, so the comparison must stay in this statement.
    family_ = loc::view(setting("IP_VERSION")) == "6" ? sock::kInet6 : sock::kInet;
    set(kDssIpVersion, {nullptr, family_ == sock::kInet6 ? kDssIpv6 : kDssIpv4});
}

void LocNetIface::release() {
    dss_handle handle;
    {
        const Lock lock(g.mutex);
        handle = std::exchange(handle_, 0);
        state_ = State::kDown;
        // Wakes a thread in waitWhile when another thread releases the call under it.
        changed_.broadcast();
    }
    if (handle != 0) dxi_DSS_Rel_Data_Srvc_Hndl(handle);
}

void LocNetIface::waitWhile(State state, LocUtilTimer& timer, std::uint32_t seconds) {
    const auto expired = [](void* data) {
        const Lock lock(g.mutex);
        static_cast<LocNetIface*>(data)->timedOut_ = true;
        static_cast<LocNetIface*>(data)->changed_.broadcast();
    };
    timedOut_ = false;
    timer.set(seconds, expired, this);
    // If the timer does not start there is no wait at all, and the unchanged state leads straight
    // to the release below. The loop looks at both conditions again after each wake-up.
    if (timer.start()) {
        const Lock lock(g.mutex);
        while (state_ == state && !timedOut_) changed_.wait(g.mutex);
    }
    if (timer.isRunning()) timer.stop();
    // Still in the awaited state means that time ran out. After the release a late event no longer
    // finds this instance.
    if (state_ == state) release();
}

bool LocNetIface::getAddresses(netmgr_addr_info* addresses) const {
    return dxi_DSS_Get_IP_Addr(handle_, addresses, 1) == kDssOk && addresses->interface.valid;
}

int LocNetIface::resolve(const char* host, const netmgr_addr_info& call, const char* device,
                         sock::Address* address) const {
    *address = {family_};
    // A host that is already an address is converted here, without a query. This inet_pton answers
    // 0 for success.
    if (net::inet_pton(text_family(family_), host, address->bytes.data()) == 0) return 0;
    const loc::List<char> count = setting("DNS_RETRY_COUNT");
    const std::int32_t attempts =
        count.empty() ? kDefaultDnsAttempts : loc_util_string_to_int(loc::view(count));
    const dns::Servers servers(family_, call.primary_dns, call.secondary_dns);
    // With DNS_RETRY_COUNT=3 there are at most three queries, with pauses before the second and
    // third, so about two seconds of pauses. A count of 0 makes no query and fails. A call that
    // goes down ends the attempts early.
    for (std::int32_t attempt = 0; attempt < attempts && isConnected(); ++attempt) {
        if (attempt != 0) loc_sleep_ms(kDnsPauseMs);
        dxi_ip_address found{family_, 0, {}};
        if (dns_resolve(host, &found, device, servers) != 0) continue;
        *address = {family_};
        std::copy_n(found.address, address->used().size(), address->bytes.begin());
        LOC_LOG(MEDIUM, "DNS done, %s = %s", host, loc::AddressText(*address).text);
        return 0;
    }
    LOC_LOG(ERROR, "%s has no address", host);
    return -1;
}

loc::AddressText::AddressText(const sock::Address& address) {
    net::inet_ntop(text_family(address.family), address.bytes.data(), text, sizeof text);
}
