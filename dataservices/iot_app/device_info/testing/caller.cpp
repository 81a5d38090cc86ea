// A module that brings a call up and reads device information. It reports each check that fails by
// its line, and ends with its call up and five handles open.
#include <cstring>
#include <initializer_list>

#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/device_info/testing/caller.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/region.h"

namespace {

using namespace caller;

// Answered by serve_module in device_info_test.cpp, which gets the wish as the first word and the
// argument as the second.
std::int32_t ask_test(Wish wish, std::uint32_t word = 0) {
    return module::request(dxi::kReservedIds.first, wish, word);
}

template <class T>
T* foreign() {
    // A real address, but in the firmware's memory. Calls that are given it must refuse it.
    return reinterpret_cast<T*>(ask_test(kForeignMemory));
}

// Reports and goes on, so one run shows every failing line. Later checks may then fail only as a
// consequence.
#define CHECK(condition) \
    if (!(condition)) ask_test(kFailedLine, __LINE__)

// Serves three purposes: its address is the user data of the calls, and it is offered as the pool
// first for datagrams, then for device information.
module::Region<2048> region;
// Written by callbacks while the main code polls or compares them, hence volatile.
volatile std::uint32_t last_event, bytes_received, roaming_notices;
volatile bool had_payload;

void on_event(dss_handle, void* user_data, dss_event event, dss_payload* payload) {
    CHECK(user_data == &region);
    had_payload = payload != nullptr;
    // Byte 999 carries the mark that non_ip_call sets. It lies near the end of the 1100 bytes, so
    // a datagram cut short is not counted.
    if (had_payload && payload->data != nullptr && payload->data[999] == 7) {
        bytes_received = bytes_received + payload->length;
    }
    // Written last: next_event waits for it, and by then had_payload and bytes_received belong to
    // this event.
    last_event = event;
}

// Waits at most 500 ticks and gives 0 if nothing came. Clearing the variable makes room for the
// next event; only one is held, so each step must fetch its event before the next begins.
std::uint32_t next_event() {
    for (int ticks = 0; ticks < 500 && last_event == 0; ++ticks) kernel::thread_sleep(1);
    const std::uint32_t event = last_event;
    last_event = 0;
    return event;
}

int set(dss_handle call, std::uint8_t parameter, int number, const char* text = nullptr) {
    // For a text the number is its length, as 8 for "internet"; otherwise it is the value itself
    // and the text stays null.
    const dss_value value{text, number};
    return dxi_DSS_Set_Data_Call_Param(call, parameter, &value);
}

void ip_call() {
    dss_handle call = 0;
    CHECK(dxi_DSS_Get_Data_Srvc_Hndl(on_event, &region, &call) == 0);
    CHECK(set(call, kDssApn, 8, "internet") == 0 && set(call, kDssIpVersion, 4) == 0);
    // No region has been offered for this call, so its events come without a payload.
    CHECK(dxi_DSS_Start_Data_Call(call) == 0 && next_event() == 1 && !had_payload);

    char name[16];
    std::uint32_t count = 0;
    netmgr_addr_info record;
    CHECK(dxi_DSS_Get_Device_Name(call, name, sizeof name) == 0 &&
          !std::strcmp(name, "rmnet_data0"));
    CHECK(dxi_DSS_Get_IP_Addr_Count(call, &count) == 0 && count == 1);
    CHECK(dxi_DSS_Get_IP_Addr(call, &record, 1) == 0);
    // Compares three bytes of the address, 10.0.2, and leaves the last one open.
    CHECK(std::memcmp(reinterpret_cast<char*>(&record) + 8, "\x0A\x00\x02", 3) == 0);
    CHECK(dxi_DSS_Get_IP_Addr(call, &record, 0) == -2);
    CHECK(dxi_DSS_Set_Data_Transfer_Status(call, 3) == -2 && module::request(66160) == 0);

    CHECK(dxi_DSS_Get_IP_Addr(call, &record, 0x10000001) == -2);  // 112 bytes in 32 bits
    // The same foreign address is tried as a place to write, as a text, as a structure to read and
    // as a callback. The firmware's own call is tried as a handle too.
    CHECK(dxi_DSS_Get_IP_Addr(call, foreign<netmgr_addr_info>(), 1) == -2);
    CHECK(set(call, kDssApn, 8, foreign<char>()) == -2);
    CHECK(dxi_DSS_Remove_MO_Exception_IPdata_Filters(call, foreign<dss_remove_filters>()) == -2);
    CHECK(dxi_DSS_Stop_Data_Call(ask_test(kForeignCall)) == -1);
    CHECK(dxi_DSS_Get_Data_Srvc_Hndl(foreign<std::remove_pointer_t<dss_callback>>(), 0, &count) ==
          -1);

    dss_statistics counts;
    // Counting starts anew, so the one ping must show as exactly one packet.
    CHECK(dxi_DSS_Reset_Pkt_Stats(call) == 0);
    dxi_Net_Ping(net::ipv4(10, 0, 2, 2), 100);
    CHECK(dxi_DSS_Get_Pkt_Stats(call, &counts) == 0 && counts.packets_sent == 1);
    CHECK(dxi_DSS_Stop_Data_Call(call) == 0 && next_event() == 2);
    // Started again and left up, because the test looks for its address and then expects unloading
    // to end it.
    CHECK(dxi_DSS_Start_Data_Call(call) == 0 && next_event() == 1);
}

// The region holds one datagram, so each must have been given back.
void non_ip_call() {
    static std::uint8_t data[1100];
    data[999] = 7;
    dss_handle call = 0;
    CHECK(dxi_DSS_Get_Data_Srvc_Hndl(on_event, &region, &call) == 0);
    // Offered before the start, so that this time even the first event brings a payload.
    CHECK(region.offer(call, net::kRegionDataCall) == 0);
    CHECK(set(call, kDssApn, 5, "nidd") == 0 && set(call, kDssExtendedTechnology, 1) == 0);
    CHECK(dxi_DSS_Start_Data_Call(call) == 0 && next_event() == 1 && had_payload);
    // Two datagrams of 1100 bytes need 2200, more than the region's 2048. A second one arrives
    // only if the first one's memory was returned.
    for (int i = 0; i < 3; ++i) {
        CHECK(dxi_DSS_Nipd_Send(call, data, sizeof data, 0) == 0 && next_event() == 6);
    }
    CHECK(bytes_received == 3 * sizeof data);
    // The second release must fail, as the first has already given the handle up.
    CHECK(dxi_DSS_Rel_Data_Srvc_Hndl(call) == 0 && dxi_DSS_Rel_Data_Srvc_Hndl(call) == -1);

    kernel::thread_sleep(100);  // it has its place until its call has ended
    unsigned more = 0;
    while (dxi_DSS_Get_Data_Srvc_Hndl(on_event, &region, &call) == 0) ++more;
    // With the call that ip_call left up, the module holds 12.
    CHECK(more == 11);  // the others are for other modules and the firmware
}

void on_change(device_info_handle, const device_info_record* record) {
    if (record->id != kInfoRoaming) return;
    // Odd rounds switch roaming on, and the counter is still even when their notice arrives: at 0
    // the value must be true, at 1 false.
    CHECK(record->type == kInfoBoolean && record->boolean == (roaming_notices % 2 == 0));
    roaming_notices = roaming_notices + 1;
}

void information() {
    device_info_handle handles[6] = {};
    device_info_record record{};
    // Must come before the first handle is opened; afterwards the same wrong handle gives -7, as
    // checked further down.
    CHECK(dxi_Device_Info_Get2(1, kInfoImei, &record) == -13);
    // A module may hold five, so the sixth attempt is answered with -4.
    for (int i = 0; i < 6; ++i) CHECK(dxi_Device_Info_Init2(&handles[i]) == (i < 5 ? 0 : -4));
    // All reads share one record, so what one leaves in it is there for the next.
    const auto get = [&](std::uint8_t id) { return dxi_Device_Info_Get2(handles[0], id, &record); };
    CHECK(get(1) == 0 && record.type == kInfoText && record.length == 15);
    CHECK(get(12) == 0 && !std::strcmp(record.text, "001"));
    CHECK(get(13) == 0 && !std::strcmp(record.text, "01"));
    // Id 33 takes its question from the record: the name in text, with the type still kInfoText
    // from the read just above. The nine bytes include the zero.
    std::memcpy(record.text, "internet", 9);
    CHECK(get(33) == 0 && record.integer == 1);
    CHECK(get(49) == 0 && record.type == kInfoInteger && record.integer == 2);
    // With any type but text there is no question to answer, so the same read fails.
    record.type = kInfoBoolean;
    CHECK(get(33) == -1);

    const std::uint32_t seconds = 600;
    CHECK(dxi_Device_Info_Set(handles[0], 48, 1, &seconds) == 0 && get(48) == 0 &&
          record.integer == 600);
    CHECK(dxi_Device_Info_Set(handles[0], 45, 0, nullptr) == -1);
    // 0x40000001 values of four bytes are 0x100000004 bytes, which would shrink to 4 in 32 bits.
    // The request must be refused, not read as one value.
    CHECK(dxi_Device_Info_Set(handles[0], 44, 0x40000001, &seconds) == -2);
    CHECK(dxi_Device_Info_Get2(handles[0], 1, foreign<device_info_record>()) == -2);
    CHECK(dxi_Device_Info_Get2(1, 1, &record) == -7 && dxi_Device_Info_Reset(1) == -7);

    // The first has no region, and must not silence the second.
    CHECK(region.offer(handles[1], net::kRegionDeviceInfo) == 0);
    for (int i : {0, 1}) CHECK(dxi_Device_Info_Set_Callback2(handles[i], 30, on_change) == 0);
    // Both handles have the callback but only the second has a pool, so each round adds one
    // notice, not two.
    for (std::uint32_t round = 1; round <= 5; ++round) {
        ask_test(kRoam, round % 2);
        kernel::thread_sleep(50);
        CHECK(roaming_notices == round);
    }
}

}  // namespace

// The order matters: non_ip_call counts on the call that ip_call leaves up. kThrough is sent last,
// so it stands for a complete run.
void module_main() {
    ip_call();
    non_ip_call();
    information();
    ask_test(kThrough);
}
