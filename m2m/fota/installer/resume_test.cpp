// Power cuts on a device in memory, where a life costs little. agent/ has those on the module's
// flash. With EVERY_CUT in the environment there are far more.
#include <cstdlib>

#include "m2m/fota/installer/testing.h"

namespace {

using namespace testing_delta;

const bool kIsThorough = std::getenv("EVERY_CUT") != nullptr;

// No backup block more than the delta needs, so that few cuts go into blanking them.
MemoryDevice device_for(const Update& update, const Case& of) {
    MemoryDevice device = update.device();
    device.backup_count = of.buffers * of.sector_size / device.block_size;
    return device;
}

void expect_end(MemoryDevice device, const Update& update) {
    ASSERT_FALSE(device.run_until(0, false));
    ASSERT_TRUE(device.holds(update.after));
}

void cut_everywhere(const MemoryDevice& prepared, const Update& update, unsigned stride = 1) {
    for (unsigned at = 1; !testing::Test::HasFailure(); at += stride) {
        for (const bool tears_unreadably : {false, true}) {
            SCOPED_TRACE(at);
            MemoryDevice device = prepared;
            if (!device.run_until(at, tears_unreadably)) return;
            expect_end(device, update);
        }
    }
}

class DeltaResume : public testing::TestWithParam<Case> {};

TEST_P(DeltaResume, AfterOneCutAndAfterChainsOfThem) {
    const Update update(GetParam());
    const MemoryDevice prepared = device_for(update, GetParam());
    cut_everywhere(prepared, update, kIsThorough ? 1 : 3);
    for (unsigned chain = 0; chain < (kIsThorough ? 200 : 6) && !HasFailure(); ++chain) {
        SCOPED_TRACE(chain);
        std::mt19937 random(chain);
        MemoryDevice device = prepared;
        for (int cuts = 0; cuts < 30; ++cuts) {
            const unsigned at = 1 + random() % (prepared.backup_count * 5 + 25);
            if (!device.run_until(at, random() % 2)) break;
        }
        expect_end(device, update);
    }
}
INSTANTIATE_TEST_SUITE_P(Each, DeltaResume, testing::ValuesIn(cases()));

TEST(DeltaCuts, AfterPairsOfCuts) {
    const Case small{"small", 2, 200, {}, 3};
    const Update update(small);
    for (unsigned at = 1; !HasFailure(); at += kIsThorough ? 1 : 7) {
        SCOPED_TRACE(at);
        MemoryDevice device = device_for(update, small);
        if (!device.run_until(at, at % 2)) return;
        cut_everywhere(device, update);
    }
}

// The last old sector only grows, by bytes that the flash has there already. It looks done before
// its buffer has been saved, and the next sector copies from that buffer.
TEST(DeltaCuts, ASectorThatIsOldAndNewAtOnceStillFillsItsBuffer) {
    const std::string first = random_bytes(4096, 1), second = random_bytes(2000, 2);
    Update update({"plain"});
    update.before = first + second;
    // The first sector's wishes make the writer go front to back.
    update.after = second + first.substr(0, 2096) + second + std::string(2096, '\xFF') + second;
    update.delta = fota::write_delta(update.before, update.after, 4096, 1,
                                     {.coding = fota::DeltaOptions::kStored});
    MemoryDevice device = update.device();
    cut_everywhere(device, update);
    EXPECT_TRUE(device.run_until(50 + 8, false) && device.image.bytes[0] == second[0]);
}

// The first section is whole before and after; to do it again would spoil the second one's buffer.
TEST(DeltaCuts, ASectionThatOnlyGrowsIsNotDoneTwice) {
    Update update({"plain"});
    update.before = random_bytes(1000, 1);
    update.after = update.before + update.before;
    const std::string growing = fota::write_delta(update.before, update.after, 4096, 1);

    const std::string other = random_bytes(4096, 2), changed = "x" + other.substr(1);
    std::string both =
        fota::write_delta(std::string(4096, 0) + other, std::string(4096, 0) + changed, 4096, 1,
                          {.section_starts = {1}});
    const auto padded = [](std::uint32_t size) { return (size + 3) / 4 * 4; };
    both.replace(116, padded(word_at(both, 120)),
                 growing + std::string(padded(growing.size()) - growing.size(), 0));
    update.delta = with_word(with_word(both, 1, both.size()), 11, 0x40000);
    update.before = update.before + std::string(3096, '\xFF') + other;
    update.after = update.after + std::string(2096, '\xFF') + changed;
    cut_everywhere(update.device(), update);
}

}  // namespace
