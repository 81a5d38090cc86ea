#include "m2m/m2mb/rm/family.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "core/kernel/testing.h"
#include "m2m/m2mb/rm/clients.h"
#include "m2m/m2mb/rm/testing.h"

namespace {

constexpr M2MB_FAMILY kFamily = M2MB_FAMILY_PDP;
enum : std::uint16_t {
    kOpenLamp,
    kOpenSwitch,
    kFindLamp,
    kCloseLamp,
    kFill,
    kRefuse,
    kOld,
    kWhere
};

std::vector<std::string> released;
void release_lamp(int lamp) { released.push_back("lamp " + std::to_string(lamp)); }
void release_switch(int one) { released.push_back("switch " + std::to_string(one)); }
using Lamps = rm::Handles<kFamily, int, release_lamp>;
using Switches = rm::Handles<kFamily, int, release_switch>;

struct Numbered {
    std::uint16_t size;
    std::int16_t number;
    std::uint32_t handle;
};

#pragma pack(push, 1)
struct Fill {
    M2MB_REQUEST_T head;
    std::uint8_t length;
    const char* name;
    void* buffer;
    std::uint64_t* sum;
};
#pragma pack(pop)

template <typename Kind>
bool open(rm::Call& call, const Numbered& request) {
    return Kind::adopt(call, request.handle, request.number);
}

int find_lamp(rm::Call& call, const Numbered& request) { return Lamps::find(call, request.handle); }

// The service takes a while, and answers the request's number.
int close_lamp(rm::Call& call, const Numbered& request) {
    const auto end = [&](int lamp) {
        testing_kernel::sleep_ms(100);
        return lamp != 0 ? request.number : -1;
    };
    return Lamps::close(call, request.handle, end, 0);
}

const char* latest_name;
int fill(rm::Call&, const Fill& request) {
    latest_name = request.name;
    return -2;
}

[[gnu::no_sanitize_address]] char peek(const char* freed) { return *freed; }

int refuse(rm::Call& call, const M2MB_REQUEST_T&) { return call.refuse(M2MB_REQIND_NO_RESPONSE); }

std::string task;
void where(rm::Call&, M2MB_REQUEST_T& request) {
    kernel::ThreadInfo info;
    kernel::thread_info(kernel::current(), &info);
    task = info.name;
    request.handle = 7;
}

constexpr rm::Operation kOperations[] = {
    rm::operation<open<Lamps>>(kOpenLamp),
    rm::operation<open<Switches>>(kOpenSwitch),
    rm::operation<find_lamp>(kFindLamp),
    rm::operation<close_lamp>(kCloseLamp),
    rm::operation<fill>(kFill, rm::text(&Fill::name), rm::writes(&Fill::buffer, &Fill::length),
                        rm::reads(&Fill::sum))
        .answering(rm::Result::kByteAt2)
        .responding(8),
    rm::operation<refuse>(kRefuse),
    rm::unserved(kOld, 8),
    rm::operation<where>(kWhere),
};
constexpr rm::Family kLamps = {kFamily, kOperations};
constexpr rm::Family kSlowLamps = {
    .id = kFamily, .operations = kOperations, .runs = rm::Runs::kOnWorker};

testing_rm::Client client;

void run(const std::function<void()>& body) {
    testing_kernel::run([&] {
        m2mb_os_init();
        rm::serve<kLamps>();
        m2mb_rm_start();
        client = testing_rm::new_client();
        body();
    });
}

int ask(std::uint32_t subfunction, std::uint32_t handle, std::int16_t number = 0) {
    Numbered request{sizeof request, number, handle};
    return client.ask(kFamily, subfunction, request).result;
}

TEST(Family, RowsFollowFromTheirRequests) {
    constexpr auto kAddresses = rm::addresses_of<kLamps>();
    std::string found;
    for (const M2MB_RM_POINTER_T& one : kAddresses) {
        for (const int number :
             {int(one.subfunction), int(one.offset), int(one.use), int(one.length.bytes),
              int(one.length.field), int(one.length.width)}) {
            found += std::to_string(number) + ' ';
        }
        found += "| ";
    }
    EXPECT_EQ(found, "4 9 2 0 0 4 | 4 13 1 0 8 1 | 4 17 0 8 0 4 | ");
    EXPECT_EQ(kLamps.sizes(kFill).request, 21);
    EXPECT_EQ(kLamps.sizes(kFill).response, 8);
    EXPECT_EQ(kLamps.sizes(kOld).response, 16);
}

TEST(Family, StoresOnlyTheResultThatThereIs) {
    run([] {
        const struct {
            std::uint16_t subfunction, size;
            std::int32_t outcome;
            std::uint32_t first_word;
        } cases[] = {{kFill, 21, 0, 0xAAFE0008},
                     {kRefuse, 8, 5, 0xAAAA0008},
                     {kWhere, 8, 0, 0xAAAA0008},
                     {kOld, 8, 2, 0xAAAA0008},
                     {kWhere + 1, 8, 2, 0xAAAA0008}};
        for (const auto& c : cases) {
            Fill request{};
            request.head.size = c.size;
            std::uint32_t response[2] = {0xAAAA0008, 0xBBBBBBBB};
            EXPECT_EQ(client.send(kFamily, c.subfunction, &request, response), c.outcome);
            EXPECT_EQ(response[0], c.first_word) << c.subfunction;
            EXPECT_EQ(response[1], 0xBBBBBBBB) << c.subfunction;
        }
        EXPECT_EQ(client.send(kFamily, kFill, nullptr, nullptr), 11);
    });
}

TEST(Family, LeavesNoTextInTheHeap) {
    run([] {
        const std::string password(64, 'p');
        Fill request{{sizeof request, 0, 0}, 0, password.c_str(), nullptr, nullptr};
        std::uint32_t response[2] = {8};
        ASSERT_EQ(client.send(kFamily, kFill, &request, response), 0);
        ASSERT_NE(latest_name, password.c_str());
        EXPECT_EQ(peek(latest_name + password.size() / 2), '\0');
    });
}

TEST(Family, RunsOnTheWorker) {
    run([] {
        rm::serve<kSlowLamps>();
        M2MB_REQUEST_T request{sizeof request, 0, 0};
        client.ask(kFamily, kWhere, request);
        EXPECT_EQ(task, "TaskSuppReqInd");
        EXPECT_EQ(request.handle, 7u);
    });
}

TEST(Family, KeepsKindsOfHandlesApartAndReleasesTheNewestFirst) {
    run([] {
        EXPECT_EQ(ask(kOpenLamp, 1, 5), 1);
        EXPECT_EQ(ask(kOpenSwitch, 2, 5), 1);
        EXPECT_EQ(ask(kOpenLamp, 3, 6), 1);
        EXPECT_EQ(ask(kOpenLamp, 2, 7), 0) << "the handle is in use";
        EXPECT_EQ(ask(kFindLamp, 1), 5);
        EXPECT_EQ(ask(kFindLamp, 2), 0);
        EXPECT_EQ(ask(kCloseLamp, 2), -1);
        m2mb_rm_handle_destroyAll(*reinterpret_cast<M2MB_RM_CLIENT_T*>(client.context));
        EXPECT_EQ(released, (std::vector<std::string>{"lamp 7", "lamp 6", "switch 5", "lamp 5"}));
    });
}

TEST(Family, GivesTheLastPlacesOfAKindToNewcomers) {
    run([] {
        constexpr static rm::HandleKind kFew{
            kFamily, [](std::uint32_t) {}, {.most = 4, .of_all = 8, .for_newcomers = 2}};
        std::uint32_t next = 0;
        const auto take_all = [&](std::uint32_t module) {
            auto* own = reinterpret_cast<M2MB_RM_CLIENT_T*>(testing_rm::new_client().context);
            own->module = module;
            int count = 0;
            while (++next, rm::adopt_handle(own, kFew, next, next)) ++count;
            EXPECT_FALSE(rm::has_room(own, kFew));
            return count;
        };
        EXPECT_EQ(take_all(1), 4);
        EXPECT_EQ(take_all(1), 0) << "with another client";
        EXPECT_EQ(take_all(2), 2);
        EXPECT_EQ(take_all(3), 1);
        EXPECT_EQ(take_all(4), 1);
        EXPECT_EQ(take_all(5), 0);
    });
}

TEST(Family, HidesAnObjectWhileItIsClosed) {
    run([] {
        ask(kOpenLamp, 1, 5);
        testing_kernel::spawn("closer", 100, [] { EXPECT_EQ(ask(kCloseLamp, 1, 3), 3); });
        testing_kernel::sleep_ms(50);
        EXPECT_EQ(ask(kFindLamp, 1), 0);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(ask(kFindLamp, 1), 5) << "the service has refused";

        // The service hands the same address out again before the closer has returned.
        testing_kernel::spawn("closer", 100, [] { EXPECT_EQ(ask(kCloseLamp, 1), 0); });
        testing_kernel::sleep_ms(50);
        EXPECT_EQ(ask(kOpenLamp, 2, 5), 1);
        testing_kernel::sleep_ms(100);
        EXPECT_EQ(ask(kFindLamp, 1), 0);
        EXPECT_EQ(ask(kFindLamp, 2), 5);
    });
}

}  // namespace
