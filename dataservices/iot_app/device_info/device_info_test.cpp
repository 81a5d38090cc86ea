/*
 * Runs the device-information calls against a scripted modem, whose script lines change the card
 * and the network. Most checks go through read, which turns a record into text so that one table
 * can compare values of different types. The listener tests record who heard what, and in which
 * order, in one shared string. The last test loads the module image built from caller.cpp, answers
 * its requests in serve_module, and checks that nothing the module held survives its unloading.
 */
#include "dataservices/iot_app/device_info/device_info.h"

#include <gtest/gtest.h>

#include <fstream>

#include "core/kernel/module/module.h"
#include "core/services/time/time.h"
#include "dataservices/iot_app/device_info/testing/caller.h"
#include "dataservices/iot_app/dss/testing.h"
#include "platform/flash/files.h"

namespace {

using namespace testing_dss;
using testing_kernel::sleep_ms;

// The value as a text, or the error.
std::string read(std::uint8_t id) {
    device_info_record record{};
    if (const int error = dxi_Device_Info_Get(id, &record)) return "error " + std::to_string(error);
    // Reading clears the record, so the id must have been put back.
    EXPECT_EQ(record.id, id);
    // The quotes keep texts and integers apart in the expectations: a text 01 reads as "01" with
    // quotes, an integer 1 as plain 1. The length is used, not a terminator, so a counted zero
    // stays visible.
    if (record.type == kInfoText) return '"' + std::string(record.text, record.length) + '"';
    if (record.type == kInfoInteger) return std::to_string(record.integer);
    // Any other type is taken for a list. Each value is followed by a semicolon, so 8 and 4 give
    // 8;4; and an empty list gives an empty string.
    std::string list;
    for (unsigned i = 0; i < record.list.count; ++i)
        list += std::to_string(record.list.values[i]) + ";";
    return list;
}

TEST(DeviceInfo, ReadsWhatTheModemKnows) {
    run([] {
        EXPECT_EQ(read(1), "error -1") << "the clients are not open";
        device_info_clients_init();
        // Two errors appear here: -1 is an id that has a source but no value at present, -2 an id
        // that cannot be read.
        const std::pair<int, const char*> kValues[] = {
            {1, R"("490154203237518")"},
            {2, R"("001010123456789")"},
            {4, R"("Brant")"},
            {5, R"("NX510")"},
            {6, "error -1"},
            {8, "0"},
            {9, R"("89882110000001234567")"},
            {10, "-65"},
            {11, "27447297"},
            {13, R"("01")"},
            {14, "1"},
            {15, R"("15550001111")"},
            {16, "1"},
            {20, "error -2"},
            {21, "101"},
            {22, "-9"},
            {23, "6300"},
            {29, "1"},
            {30, "0"},
            {34, "7"},
            {35, "6"},
            {36, "error -2"},
            {45, "error -2"},
            {49, "2"},
            {50, "error -1"},
        };
        for (const auto& [id, value] : kValues) EXPECT_EQ(read(id), value) << id;
        // The values of these are not fixed here; they only have to be answered without an error.
        for (const int id : {0, 3, 18, 19, 40, 41, 42, 43, 44, 47, 48}) {
            EXPECT_FALSE(read(id).starts_with("error")) << id;
        }
        // The number changes as the card goes out. Reading must then fail and not repeat the
        // former number, and the new one shows once the card is back.
        script("set imsi 26201123456789\nsim out");
        EXPECT_EQ(read(2), "error -1");
        script("sim in");
        EXPECT_EQ(read(2), R"("26201123456789")");
    });
}

TEST(DeviceInfo, WorksTheLastStartOutOverMidnight) {
    run([] {
        time_init();
        time_init_conf();
        device_info_clients_init();
        // An unset clock gives the year 1980, which last_power_on takes as no answer.
        EXPECT_EQ(read(31), "error -1") << "the clock is not set";
        std::uint64_t uptime_ms;
        time_get_uptime_ms(&uptime_ms);
        // Brings the uptime to 3,699,500 ms, that is 1 h 1 min 39.5 s. Taken from 00:00:10 on 1
        // March 2024, this leads back over midnight and the leap day to 22:58:30.5 on 29 February.
        sleep_ms(3'700'000 - 500 - uptime_ms);
        const time_julian_type now{2024, 3, 1, 0, 0, 10, 0};
        ASSERT_TRUE(time_set_julian(&now));
        // 21 characters: 18 of text, the zero that this id counts in its length, and two quotes.
        // The explicit size is needed because of the zero inside.
        EXPECT_EQ(read(31), std::string("\"2-29-2024 22:58:30\0\"", 21));
    });
}

TEST(DeviceInfo, ChangesPreferences) {
    run([] {
        device_info_clients_init();
        // The larger value stands first, so a source that sorted the list would be noticed.
        const std::uint32_t order[] = {8, 4}, seconds = 7200;
        EXPECT_EQ(device_info_write(44, 2, order), 0);
        EXPECT_EQ(read(44), "8;4;");
        EXPECT_EQ(device_info_write(47, 1, &seconds), 0);
        EXPECT_EQ(read(47), "7200");
        // Neither id can be written, although id 1 can be read.
        EXPECT_EQ(device_info_write(46, 1, order), -2);
        EXPECT_EQ(device_info_write(1, 1, order), -2);
        // From here the modem refuses, so the write that succeeded above now gives -8.
        script("fail nas 51 25");
        EXPECT_EQ(device_info_write(44, 2, order), -8);
    });
}

// Shared by all listeners and not cleared anywhere, so a second test that uses it must empty it
// first.
std::string heard;

template <char Name>
void listen(const device_info_record* record) {
    // Other changes can reach the same listener, so only the network's are written down: the
    // listener's letter, then + for service or - for none.
    if (record->id == kInfoNetwork) (heard += Name) += record->boolean ? '+' : '-';
}

TEST(DeviceInfo, TellsEachListenerOnce) {
    run([] {
        device_info_handle deaf, once;
        dxi_Device_Info_Init2(&deaf);
        dxi_Device_Info_Init2(&once);
        // Releases its own handle from within the call, which delivery has to survive.
        const device_info_callback2 leave = [](device_info_handle own,
                                               const device_info_record* record) {
            listen<'h'>(record);
            if (record->id == kInfoNetwork) dxi_Device_Info_Release2(own);
        };
        // Id 11 is never told, so this handle gets no callback, yet the call answers 0. The handle
        // stays silent throughout.
        EXPECT_EQ(dxi_Device_Info_Set_Callback2(deaf, 11, leave), 0);
        EXPECT_EQ(dxi_Device_Info_Set_Callback2(once, 10, leave), 0);
        // Six registrations for five places: the repeated a takes no second one. That leaves none
        // for f below.
        for (const auto each :
             {listen<'a'>, listen<'a'>, listen<'b'>, listen<'c'>, listen<'d'>, listen<'e'>}) {
            EXPECT_EQ(dxi_Device_Info_Set_Callback(17, each), 0);
        }
        EXPECT_EQ(dxi_Device_Info_Set_Callback(17, listen<'f'>), -1);
        script("net none");
        script("net home");
        // Functions come before handles, in the order of registration. The single h belongs to the
        // handle that released itself at the first change.
        EXPECT_EQ(heard, "a-b-c-d-e-h-a+b+c+d+e+");
    });
}

TEST(DeviceInfo, OpensAndReleasesWhileTheNetworkComesAndGoes) {
    run([] {
        // Measured before the first handle, so a record or client left behind in any of the rounds
        // shows at the end.
        const std::uint32_t before = heap_used();
        for (int i = 0; i < 100; ++i) {
            device_info_handle handle;
            ASSERT_EQ(dxi_Device_Info_Init2(&handle), 0);
            dxi_Device_Info_Set_Callback2(handle, 29,
                                          [](auto, const device_info_record*) { sleep_ms(20); });
            testing_modem::run(i % 2 == 0 ? "net none" : "net home");
            // Waits 0, 10 or 20 ms in turn, so that the release falls at different points of a
            // callback that itself takes 20 ms.
            sleep_ms(i % 3 * 10);
            ASSERT_EQ(dxi_Device_Info_Release2(handle), 0);
        }
        settle();
        EXPECT_EQ(heap_used(), before);
    });
}

// A call that belongs to the firmware. The module is given its handle to see that it cannot stop
// it.
dss_handle firmwares_call;
bool is_through;

std::int32_t serve_module(const dxi::Request& request) {
    // Static, so that the address handed to the module stays valid after the request.
    static char of_the_firmware[2048];
    const std::uint32_t wish = request.words[0];
    if (wish == caller::kFailedLine)
        ADD_FAILURE_AT("caller.cpp", static_cast<int>(request.words[1]));
    if (wish == caller::kRoam) testing_modem::run(request.words[1] ? "net roaming" : "net home");
    // Only ever set here; the test clears it after each life of the module.
    is_through |= wish == caller::kThrough;
    // Every wish but kForeignCall is answered with the address of firmware memory. Only
    // kForeignMemory makes use of it.
    return wish == caller::kForeignCall ? firmwares_call : dxi::to_word(of_the_firmware);
}

TEST(DeviceInfo, AModuleCallsAndReadsAndLeavesAllToTheNext) {
    modules::set_request_hook(kron_dxi_dispatch);
    run([] {
        kron_txm_module_manager();
        register_dxi_device_info_txm2();
        // Must be in place before the module starts, as all its reports come through these ids.
        kron_dxi_register(dxi::kReservedIds, dxi::handler<serve_module>);
        const Call of_the_firmware("app");
        firmwares_call = of_the_firmware;
        std::ifstream file(CALLER_IMAGE, std::ios::binary);
        const std::vector<char> image(std::istreambuf_iterator<char>(file), {});
        ASSERT_EQ(flash::replace(flash::Path("/caller.bin"), image.data(), image.size(),
                                 {.missing = true}),
                  fs_error::kNone);
        // The second life repeats the first one's checks, including its counts of free handles, so
        // it fails if unloading kept anything.
        for (int life = 0; life < 2; ++life) {
            static modules::Instance instance;
            ASSERT_EQ(modules::load(instance, "caller", "/caller.bin"), kernel::kSuccess);
            ASSERT_EQ(modules::start(instance), kernel::kSuccess);
            sleep_ms(40'000);
            // Shows that the module got to its end and did not merely stop reporting. The exchange
            // clears the mark for the next life.
            ASSERT_TRUE(std::exchange(is_through, false));
            // The module leaves its call up on purpose. Unloading has to end it, and the address
            // is gone below.
            EXPECT_NE(net_if_get_by_index(0)->address, 0u);
            EXPECT_EQ(modules::unload(instance), kernel::kSuccess);
            // The module's last wish left the network roaming; at home again, the next life's
            // first wish is a change once more.
            script("net home");
            EXPECT_EQ(net_if_get_by_index(0)->address, 0u);

            Call next("internet");
            EXPECT_EQ(next.start(), Events{1});
            next.stop();
        }
    });
}

}  // namespace
