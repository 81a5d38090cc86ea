/*
 * Holds the multiplexer's configuration, client and state, and takes it from idle to configured to
 * running and back. Passive init merges the caller's values into the defaults and creates the
 * physical port; active init then opens that port on a stream, makes the record of DLCI 0 and
 * starts the port assignment. Closing down drops the channels, tells the client and clears what
 * both steps set up. The setters work on the caller's record alone, whose mask tells the merge
 * which values count.
 */
#include "dataservices/tethering/cmux/cmux.h"

#include <algorithm>

#include "dataservices/tethering/cmux/internal.h"
#include "dataservices/tethering/cmux/pools.h"

using namespace ds_mux;

namespace {

State state = DS_MUX_STATE_IDLE;
// Filled from passive init until deinit. ds_mux_get_cmux_params() hands out a pointer into it,
// which must not be kept beyond a close.
std::optional<ds_mux_config> effective;
std::optional<ds_mux_client> client;

template <auto Member, std::uint16_t Bit, std::uint32_t Least, std::uint32_t Most>
struct Field {
    // Null is checked before the range, so a null record gives kDsMuxNoRecord even with a bad
    // value. A refused value leaves both member and mask as they were. The limits also keep the
    // narrowing assignment exact: 32768 still fits the 16 bits of N1.
    static ds_mux_result set(std::uint32_t value, ds_mux_config* config) {
        if (config == nullptr) return kDsMuxNoRecord;
        if (std::clamp(value, Least, Most) != value) return kDsMuxBadParameter;
        config->*Member = value;
        config->mask |= Bit;
        return kDsMuxOk;
    }
    static void take(const ds_mux_config& from, ds_mux_config& to) {
        if ((from.mask & Bit) != 0) to.*Member = from.*Member;
    }
};
using Mode = Field<&ds_mux_config::operating_mode, 0x001, 0, 0>;
using Subset = Field<&ds_mux_config::subset, 0x002, 0, 2>;
using Speed = Field<&ds_mux_config::port_speed, 0x004, 1, 6>;
using N1 = Field<&ds_mux_config::frame_size_N1, 0x008, 1, 32768>;
using T1 = Field<&ds_mux_config::response_timer_T1, 0x010, 1, 255>;
using N2 = Field<&ds_mux_config::re_transmissions_N2, 0x020, 0, 100>;
using T2 = Field<&ds_mux_config::response_timer_T2, 0x040, 2, 255>;
using T3 = Field<&ds_mux_config::wake_up_timer_T3, 0x080, 1, 255>;
using K = Field<&ds_mux_config::window_size_k, 0x100, 1, 7>;

// Starts from the default member values and copies just the fields whose bit is set. A caller who
// writes frame_size_N1 = 5 without ds_mux_set_N1() still gets 31.
template <typename... Fields>
ds_mux_config with_defaults(const ds_mux_config& given) {
    ds_mux_config all{.mask = given.mask};
    (Fields::take(given, all), ...);
    return all;
}

// Each setter has a message of its own.
#define SET_AND_TELL(Field, value, config, format)                                \
    const ds_mux_result result = Field::set(value, config);                       \
    MSG(kMsgMedium, format, value, config != nullptr ? config->mask : 0, result); \
    return result

void tell_client(ds_mux_event event) {
    if (client && client->callback != nullptr) client->callback(event, 0, client->user_data);
}

void disconnect_all() {
    // DLCI 0 goes last, so its record still exists while the channels with ports are torn down.
    // Channels without a record are skipped, which lets close-down and deinit both call this.
    for (const std::uint8_t dlci : {1, 2, 3, 0}) {
        if (Connection* connection = find_connection(dlci)) ds_mux_disconnect_dlci(*connection);
    }
}

// The state turns idle first, so code called during the teardown already sees it. The client is
// forgotten here, so an event for it has to be sent before this call.
void ds_muxi_deinit() {
    ds_mux_set_mux_state(DS_MUX_STATE_IDLE);
    disconnect_all();
    stop_port_assignment();
    destroy_physical_port();
    effective.reset();
    client.reset();
    MSG(kMsgMedium, "ds_muxi_deinit done ");
}

void ds_muxi_passive_init(const ds_mux_config& config) {
    MSG(kMsgMedium, "ds_muxi_passive_init cmux ptr %x ", err_word(&config));
    effective = with_defaults<Mode, Subset, Speed, N1, T1, N2, T2, T3, K>(config);
    create_physical_port();
    ds_mux_set_mux_state(DS_MUX_STATE_CONFIGURED);
    MSG(kMsgMedium, "ds_muxi_passive_init Success  ");
}

ds_mux_result ds_mux_update_phy_port_open_status() {
    // Without a record for DLCI 0 the start is undone down to idle, and the caller has to begin
    // again with passive init.
    if (ds_mux_get_alloc_conn_ptr(0) == nullptr) {
        tell_client(kDsMuxStartFailed);
        ds_muxi_deinit();
        return kDsMuxFailed;
    }
    ds_mux_set_mux_state(DS_MUX_STATE_RUNNING);
    start_port_assignment();
    tell_client(kDsMuxStarted);
    return kDsMuxOk;
}

ds_mux_result ds_muxi_active_init(std::int16_t stream, const ds_mux_client& given) {
    MSG(kMsgMedium, "ds_muxi_active_init is_cmux_supported %d sio port %d event info %x", 1, stream,
        err_word(&given));
    // A stream that cannot be opened leaves the state configured, so active init can be tried
    // again with another stream.
    if (!open_physical_port(stream)) {
        MSG_ERROR("ds_muxi_active_init(): Failed ");
        return kDsMuxFailed;
    }
    // Stored before the next call, which reports the start or its failure to this client.
    client = given;
    return ds_mux_update_phy_port_open_status();
}

}  // namespace

State ds_mux::mux_state() { return state; }

void ds_mux::ds_mux_set_mux_state(State next) {
    MSG(kMsgMedium, " ds_mux_set_mux_state old state %d new state %d", state, next);
    state = next;
}

void ds_mux::ds_muxi_init() {
    ds_mux_set_mux_state(DS_MUX_STATE_IDLE);
    ds_mux_logical_init();
    data_init();
    MSG(kMsgMedium, "ds_muxi_init done ");
}

ds_mux_result ds_mux_set_oprt_mode(std::uint32_t mode, ds_mux_config* config) {
    SET_AND_TELL(Mode, mode, config, "ds_mux_set_oprt_mode(): mode %d mask %d status %d");
}
ds_mux_result ds_mux_set_subset(std::uint32_t subset, ds_mux_config* config) {
    SET_AND_TELL(Subset, subset, config, "ds_mux_set_subset(): subset %d mask %d status %d");
}
ds_mux_result ds_mux_set_port_speed(std::uint32_t speed, ds_mux_config* config) {
    SET_AND_TELL(Speed, speed, config, "ds_mux_set_port_speed(): speed %d mask %d status %d");
}
ds_mux_result ds_mux_set_N1(std::uint32_t size, ds_mux_config* config) {
    SET_AND_TELL(N1, size, config, "ds_mux_set_N1(): size %d mask %d status %d");
}
ds_mux_result ds_mux_set_T1(std::uint32_t time, ds_mux_config* config) {
    SET_AND_TELL(T1, time, config, "ds_mux_set_T1(): ack timer %d mask %d status %d");
}
ds_mux_result ds_mux_set_N2(std::uint32_t count, ds_mux_config* config) {
    SET_AND_TELL(N2, count, config, "ds_mux_set_N2(): retransmissions %d mask %d status %d");
}
ds_mux_result ds_mux_set_T2(std::uint32_t time, ds_mux_config* config) {
    SET_AND_TELL(T2, time, config, "ds_mux_set_T2(): resp timer %d mask %d status %d");
}
ds_mux_result ds_mux_set_T3(std::uint32_t time, ds_mux_config* config) {
    SET_AND_TELL(T3, time, config, "ds_mux_set_T3(): wake up timer %d mask %d status %d");
}
ds_mux_result ds_mux_set_K(std::uint32_t size, ds_mux_config* config) {
    SET_AND_TELL(K, size, config, "ds_mux_set_K(): window size %d mask %d status %d");
}

const ds_mux_config* ds_mux_get_cmux_params() { return effective ? &*effective : nullptr; }

ds_mux_result ds_mux_passive_init(const ds_mux_config* config) {
    if (config == nullptr) return kDsMuxNoRecord;
    if (state != DS_MUX_STATE_IDLE) return kDsMuxWrongState;
    // The values are copied, so the caller's record need not outlive the call.
    ds_muxi_passive_init(*config);
    return kDsMuxOk;
}

ds_mux_result ds_mux_active_init(std::int16_t stream, const ds_mux_client& given) {
    const ds_mux_result result =
        state == DS_MUX_STATE_CONFIGURED ? ds_muxi_active_init(stream, given) : kDsMuxWrongState;
    MSG(kMsgMedium, "ds_mux_active_init(): streamId %d result %d", stream, result);
    return result;
}

void ds_mux_close_down_mux() {
    if (state == DS_MUX_STATE_IDLE) return;
    MSG(kMsgHigh, " ds_mux_close_down_mux Closing down MUX functionality");
    // The channels are gone before the client hears of the end; deinit comes after the event
    // because it resets the client.
    disconnect_all();
    tell_client(kDsMuxClosed);
    ds_muxi_deinit();
    MSG(kMsgHigh, " ds_mux_close_down_mux MUX Closed down ");
}

void ds_mux_set_aside(dsm_item_type** packet) { move_into(waiting_pool(), packet); }
