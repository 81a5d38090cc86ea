#include "core/kernel/dxi/block.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "core/kernel/dxi/testing.h"

namespace {

using namespace dxi::arguments;
using dxi::Refusal;

// The calling module may use all of this but `foreign`.
struct {
    std::uint16_t handle;
    std::uint16_t length;
    char bytes[4000];
    char foreign[8];
} g_memory;
bool g_has_memory = true;
std::uint32_t g_caller = 1;
void (*g_end)(std::uint32_t module);

std::vector<std::uint32_t> g_released;
std::function<std::int32_t()> g_during = [] { return 0; };
std::uint16_t g_next = 10;

constexpr dxi::Owned kThings{[](std::uint32_t handle) { g_released.push_back(handle); },
                             {.most = 2}};
constexpr dxi::Owned kParts{[](std::uint32_t handle) { g_released.push_back(handle + 1000); }};

int open_thing(std::uint16_t* thing) {
    *thing = g_next++;
    return g_during();
}
int use_thing(std::uint16_t) { return g_during(); }
int make_part(int result) { return result; }
int sum(std::uint8_t low, std::int64_t wide, const std::uint16_t* more) {
    return low + static_cast<int>(wide >> 32) + (more != nullptr ? *more : 0);
}
int measure(const char* name) { return static_cast<int>(std::strlen(name)); }
int receive(char* bytes, std::uint32_t size) {
    std::memset(bytes, 'r', size);
    return g_during();
}
void name(void* to, std::uint16_t* length) {
    std::memset(to, 'n', *length);
    *length = 77;
}
void add_up(const std::uint32_t*, std::uint32_t) {}
std::uint32_t listen(void (*function)()) { return dxi::to_word(function); }

enum : std::uint32_t { kOpen, kUse, kClose, kPart, kSum, kText, kReceive, kName, kArray, kListen };

constexpr dxi::Row kRows[] = {
    dxi::row<open_thing>(kOpen, opens(kThings)),
    dxi::row<use_thing>(kUse, own(kThings)),
    dxi::row<use_thing>(kClose, closes(kThings)),
    dxi::row<make_part>(kPart, value).returns(kParts, 0),
    dxi::row<sum>(kSum, value, value, in.or_null().or_else(-50)),
    dxi::row<measure>(kText, text(3000)),
    dxi::row<receive>(kReceive, writes(1).received(), value),
    dxi::row<name>(kName, writes(1).copied(), out),
    dxi::row<add_up>(kArray, reads(1).each(4), value),
    dxi::row<listen>(kListen, callback_as(73)),
};

constexpr std::int32_t answer(Refusal why) { return -100 - static_cast<int>(why); }
constexpr dxi::Block kBlock{.rows = kRows, .answer = answer, .unknown = -8};

template <typename... Arguments>
std::int32_t request(std::uint32_t id, Arguments... arguments) {
    return testing_dxi::request(dxi::handler<kBlock>, id, arguments...);
}

struct DxiBlock : testing::Test {
    DxiBlock() {
        dxi_set_module_access({
            .caller = [] { return g_caller; },
            .may_use =
                [](std::uint32_t address, std::uint32_t size, bool) {
                    const std::uint32_t end = dxi::to_word(g_memory.foreign);
                    return g_has_memory && address >= dxi::to_word(&g_memory) && address <= end &&
                           size <= end - address;
                },
            .on_end = [](void (*ended)(std::uint32_t)) { g_end = ended; },
            .dispatched = [](std::uint32_t function, std::uint32_t id,
                             std::uint32_t dispatcher) { return function + id + dispatcher; },
        });
    }
};

TEST_F(DxiBlock, PassesOnlyWhatIsTheModules) {
    g_memory.length = 300;
    EXPECT_EQ(request(kSum, 0x101, std::int64_t{20} << 32, &g_memory.length), 321);
    EXPECT_EQ(request(kSum, 1, std::int64_t{0}, nullptr), 1);
    EXPECT_EQ(request(kSum, 1, std::int64_t{0}, g_memory.foreign - 1), -50);
    EXPECT_EQ(request(kArray, g_memory.bytes, 1000), 0);
    EXPECT_EQ(request(kArray, g_memory.bytes, 1001), answer(Refusal::kPointer));
    EXPECT_EQ(request(kArray, g_memory.bytes, 0x40000001), answer(Refusal::kPointer));
    EXPECT_EQ(request(kListen, 1000, 200), 1273);
    EXPECT_EQ(request(kListen, 0, 200), answer(Refusal::kCallback));
    EXPECT_EQ(request(99), -8);

    std::memset(g_memory.bytes, 't', sizeof g_memory.bytes);
    EXPECT_EQ(request(kText, g_memory.foreign - 10), answer(Refusal::kPointer));
    g_memory.bytes[3001] = '\0';
    EXPECT_EQ(request(kText, g_memory.bytes), answer(Refusal::kTooLong));
    EXPECT_EQ(request(kText, g_memory.bytes + 1), 3000);
}

TEST_F(DxiBlock, CopiesBackWhatWasWritten) {
    g_memory.length = 3;
    EXPECT_EQ(request(kName, g_memory.foreign - 2, &g_memory.length), answer(Refusal::kPointer));
    EXPECT_EQ(request(kName, g_memory.bytes, &g_memory.length), 0);
    EXPECT_STREQ(g_memory.bytes, "nnn");
    EXPECT_EQ(g_memory.length, 77);

    g_during = [] { return 2; };
    EXPECT_EQ(request(kReceive, g_memory.bytes, 4000), 2);
    EXPECT_STREQ(g_memory.bytes, "rrn");

    g_during = [] { return g_has_memory = false, 3; };
    EXPECT_EQ(request(kReceive, g_memory.bytes, 10), answer(Refusal::kPointer));
    EXPECT_STREQ(g_memory.bytes, "rrn");
}

TEST_F(DxiBlock, KeepsHandlesToTheirModule) {
    EXPECT_EQ(request(kOpen, &g_memory.handle), 0);
    EXPECT_EQ(g_memory.handle, 10);
    EXPECT_EQ(request(kPart, 5), 5);
    EXPECT_EQ(request(kPart, 0), 0);
    EXPECT_EQ(request(kOpen, &g_memory.handle), 0);
    EXPECT_EQ(request(kOpen, &g_memory.handle), answer(Refusal::kTooMany));
    EXPECT_EQ(request(kUse, 5), answer(Refusal::kHandle)) << "of another kind";

    g_caller = 2;
    EXPECT_EQ(request(kUse, 10), answer(Refusal::kHandle));
    EXPECT_EQ(request(kClose, 10), answer(Refusal::kHandle));
    EXPECT_EQ(request(kOpen, &g_memory.handle), 0);
    EXPECT_EQ(kThings.owner(12), 2u);

    g_end(1);
    g_end(1);
    EXPECT_EQ(g_released, (std::vector<std::uint32_t>{11, 1005, 10}));
    EXPECT_EQ(request(kUse, 12), 0);
}

TEST_F(DxiBlock, AHandleEndsOnlyWithACallThatSucceeds) {
    EXPECT_EQ(request(kOpen, &g_memory.handle), 0);
    g_during = [] { return -1; };
    EXPECT_EQ(request(kOpen, &g_memory.handle), -1);
    EXPECT_FALSE(kThings.is_own(11));
    EXPECT_EQ(request(kClose, 10), -1);

    g_during = [] {
        EXPECT_EQ(request(kUse, 10), answer(Refusal::kHandle)) << "while it is being closed";
        return 0;
    };
    EXPECT_EQ(request(kClose, 10), 0);
    g_end(1);
    EXPECT_TRUE(g_released.empty());
}

TEST_F(DxiBlock, TheLastPlacesAreForModulesThatHaveNone) {
    static constexpr dxi::Owned kFew{[](std::uint32_t) {},
                                     {.most = 4, .of_all = 5, .for_newcomers = 2}};
    const auto takes = [](std::uint32_t module) {
        g_caller = module;
        int count = 0;
        while (kFew.adopt(module * 10 + count)) ++count;
        return count;
    };
    EXPECT_EQ(takes(1), 3);
    EXPECT_EQ(takes(2), 1);
    EXPECT_EQ(takes(3), 1);
    EXPECT_EQ(takes(4), 0);
    g_end(1);
    EXPECT_EQ(takes(2), 1);
    EXPECT_EQ(takes(4), 1);
}

}  // namespace
