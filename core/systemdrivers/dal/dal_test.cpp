#include <gtest/gtest.h>

#include <array>
#include <string>

#include "core/kernel/testing.h"
#include "core/systemdrivers/dal/driver.h"
#include "core/systemdrivers/dal/testing.h"

namespace {

struct LampInterface {
    DalDeviceInterface common;
    int (*light)(DalDeviceHandle*, std::uint32_t level);
};

std::string events;  // what the framework called
int init_result;

int init(DalDeviceHandle*) {
    events += "init ";
    return init_result;
}
int deinit(DalDeviceHandle*) {
    events += "deinit ";
    return kDalOk;
}
int light(DalDeviceHandle*, std::uint32_t level) { return static_cast<int>(level); }

DalDriverContext<2> lamps;
extern const LampInterface kLamp;
constexpr LampInterface kLamp = {.common = {.attach = dal_attach<lamps, kLamp>,
                                            .init = init,
                                            .deinit = deinit,
                                            .info = dal_info<0x10007>},
                                 .light = light};
constexpr std::uint32_t kIds[] = {0x2000001, 0x2000002, 0x2000003};
constexpr DalDriverInfo kDriver = {kLamp.common.attach, std::size(kIds), kIds};

int attach_nothing(const char*, std::uint32_t, DalDeviceHandle**) { return 42; }

void run(std::function<void()> body) {
    testing_kernel::run([&] {
        ASSERT_EQ(testing_dal::start({{"lamp", &kDriver}}), 0);
        body();
    });
}

TEST(Dal, FirstAttachInitialisesAndLastDetachEnds) {
    run([] {
        DalDeviceHandle *first, *second;
        ASSERT_EQ(DalSys_DeviceAttach(0x2000001, &first), 0);
        ASSERT_EQ(DalSys_DeviceAttach(0x2000001, &second), 0);
        EXPECT_NE(first, second);
        EXPECT_EQ(first->tag, 0xDA1FDA1F);
        EXPECT_EQ(dal_call(second, &LampInterface::light, 5), 5);
        EXPECT_EQ(DalSys_DeviceDetach(first), 0);
        EXPECT_EQ(events, "init ");
        EXPECT_EQ(DalSys_DeviceDetach(second), 0);
        EXPECT_EQ(events, "init deinit ");
        EXPECT_EQ(lamps.references, 0u);
        EXPECT_EQ(DalSys_DeviceDetach(nullptr), -1);
    });
}

TEST(Dal, FailedAttachLeavesNoHandle) {
    run([] {
        DalDeviceHandle* handle = reinterpret_cast<DalDeviceHandle*>(1);
        EXPECT_EQ(DalSys_DeviceAttach(0x2000009, &handle), -82);
        EXPECT_EQ(handle, nullptr);
        EXPECT_EQ(DalSys_DeviceAttachByName("lamb", &handle), -82);

        init_result = -7;
        EXPECT_EQ(DalSys_DeviceAttach(0x2000001, &handle), -7);
        EXPECT_EQ(handle, nullptr);
        EXPECT_EQ(lamps.references, 0u);

        // Two devices at most, one of them attached by its name.
        init_result = 0;
        EXPECT_EQ(DalSys_DeviceAttach(0x2000001, &handle), 0);
        EXPECT_EQ(DalSys_DeviceAttachByName("lamp", &handle), 0);
        EXPECT_EQ(DalSys_DeviceAttach(0x2000003, &handle), -1);
        EXPECT_EQ(handle, nullptr);
    });
}

TEST(Dal, VersionsFitWithinTheSameMajorOne) {
    run([] {
        constexpr struct {
            std::uint32_t wanted;
            int result;
        } kCases[] = {{0x10005, 0}, {0x10007, 0}, {0x10008, -83}, {0x20001, -83}, {0x00001, -83}};
        for (const auto& test : kCases) {
            DalDeviceHandle *by_id, *by_name;
            EXPECT_EQ(DalSys_DeviceAttachEx(nullptr, 0x2000002, test.wanted, &by_id), test.result);
            EXPECT_EQ(DalSys_DeviceAttachByNameEx(0, "lamp", test.wanted, &by_name), test.result);
            EXPECT_EQ(by_id != nullptr, test.result == 0) << std::hex << test.wanted;
            EXPECT_EQ(by_name != nullptr, test.result == 0);
            DalSys_DeviceDetach(by_id);
            DalSys_DeviceDetach(by_name);
        }
        EXPECT_EQ(lamps.references, 0u);
    });
}

TEST(Dal, LowerRegistryPlaceWins) {
    run([] {
        constexpr DalDriverInfo other = {attach_nothing, std::size(kIds), kIds};
        constexpr DalDriverInfo without_attach = {nullptr, 1, &kIds[0]};
        static const DalDriverInfo* const drivers[] = {&other};
        static const DalDriverInfo* const dead[] = {&without_attach, &other};
        const DalDriverList list = {1, drivers};
        std::array<DalDriverList, 31> lists;
        lists.fill(list);
        for (const DalDriverList& each : lists) ASSERT_EQ(DalSys_RegisterDriverList(&each), 0);
        EXPECT_EQ(DalSys_RegisterDriverList(&list), -1);

        DalDeviceHandle* handle;
        EXPECT_EQ(DalSys_DeviceAttach(0x2000001, &handle), 0);
        DalSys_DeviceDetach(handle);

        ASSERT_EQ(DalSys_Deinit(), 0);  // frees the first place
        EXPECT_EQ(DalSys_DeviceAttach(0x2000001, &handle), 42);
        const DalDriverList first = {2, dead};
        ASSERT_EQ(DalSys_RegisterDriverList(&first), 0);
        EXPECT_EQ(DalSys_DeviceAttach(0x2000001, &handle), -82);
        EXPECT_EQ(DalSys_DeregisterDriverList(&list), -1);
    });
}

TEST(Dal, RemoteHandlesGoThroughSlot11) {
    struct Local {
        DalDeviceInterface common;
        int (*others[5])(DalDeviceHandle*, std::uint32_t);
        int (*family)(DalDeviceHandle*, std::uint32_t);  // slot 14
    };
    struct Remote {
        DalDeviceInterface common;
        int (*others[2])(DalDeviceHandle*, std::uint32_t);
        int (*call)(std::uint32_t slot, DalDeviceHandle*, std::uint32_t);  // slot 11
    };
    static std::array<std::uint32_t, 3> got;
    Remote table{};
    table.call = [](std::uint32_t slot, DalDeviceHandle* handle, std::uint32_t value) {
        got = {slot, reinterpret_cast<std::uintptr_t>(handle), value};
        return 3;
    };
    DalDeviceHandle handle = {kDalHandleTag, &table.common, nullptr};
    const auto plain = reinterpret_cast<std::uintptr_t>(&handle);

    EXPECT_EQ(dal_call(reinterpret_cast<DalDeviceHandle*>(plain | 1), &Local::family, 7), 3);
    EXPECT_EQ(got, (std::array<std::uint32_t, 3>{14, plain, 7}));
}

TEST(Dal, NamesWithOneHashAreToldApart) {
    // "Ez" and "FY" have the same hash, and so has "EzX" and "FYX".
    constexpr std::uint32_t same[] = {0, 2};
    DalStringDevice devices[] = {dal_named_device("Ez", &kDriver), dal_named_device("b", &kDriver),
                                 dal_named_device("FY", &kDriver),
                                 dal_named_device("EzX", &kDriver)};
    for (const std::uint32_t index : same) {
        devices[index].same_hash_count = 2;
        devices[index].same_hash = same;
    }
    EXPECT_EQ(dal_name_hash(""), 5381u);
    EXPECT_EQ(dal_find_name(devices, 4, "Ez"), &devices[0]);
    EXPECT_EQ(dal_find_name(devices, 4, "FY"), &devices[2]);
    EXPECT_EQ(dal_find_name(devices, 4, "b"), &devices[1]);
    EXPECT_EQ(dal_find_name(devices, 4, "FYX"), nullptr);  // the hash of "EzX"
    EXPECT_EQ(dal_find_name(devices, 4, nullptr), nullptr);
    EXPECT_EQ(dal_find_name(nullptr, 4, "b"), nullptr);
}

}  // namespace
