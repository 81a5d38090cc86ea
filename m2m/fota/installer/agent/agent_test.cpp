// The installer on the module's flash, with a process for each life. With EVERY_CUT in the
// environment all pairs of cuts are made, and 200 chains of each case.
#include "m2m/fota/installer/agent/agent.h"

#include "m2m/fota/api/fota.h"
#include "m2m/fota/api/stored_package.h"
#include "m2m/fota/installer/testing.h"
#include "m2m/fota/make_package/package_writer.h"
#include "m2m/fota/testing.h"

namespace {

using namespace testing_fota;
using testing_delta::Case;
using testing_delta::Update;
using testing_delta::with_word;

const bool kIsThorough = std::getenv("EVERY_CUT") != nullptr;
constexpr char kLayout[] = "apps 6\nqdsp 22\nscrub 28\n";

fota::PackageImage image_of(const Update& update) {
    return fota::delta_image(kQdsp, update.before, update.after, update.delta, kBlock);
}

upd_pkg_image_header stored(const fota::PackageImage& image) {
    fill(fota::kPackageArea, fota::Package{.images = {image}}.bytes());
    return *fota::read_image_header(0);
}

void prepare(const SmallFlash& flash, const Update& update) {
    flash.settle([&] {
        fill(kQdsp, update.before);
        fill(fota::kAgentBackup, update.old_backups,
             fota::Partition(fota::kAgentBackup).size() - update.old_backups.size());
        stored(image_of(update));
    });
}

// Reads the header from the package area on every call, since a start after a cut has nothing but
// the flash to go on.
void install() {
    const upd_pkg_image_header image = *fota::read_image_header(0);
    EXPECT_EQ(0, fota_agent_start_rb(&image));
}

void expect_installed(const Update& update) {
    EXPECT_TRUE(content(kQdsp, update.after.size()) == update.after);
}

// Whether the cut has come. If not, the image must be the new one.
bool live_until(const SmallFlash& flash, const Update& update, unsigned cut_at,
                bool is_unreadable) {
    const int end = flash.live([&] {
        flash::cut_power_at(
            cut_at, is_unreadable ? flash::TornWrite::kUnreadable : flash::TornWrite::kHalf);
        install();
        expect_installed(update);
    });
    // Two ends are right: 0 for a life that ran through, the reset status for one that was cut.
    // Any other end fails the test here. Callers that want no cut pass 0 for its place.
    EXPECT_TRUE(end == 0 || end == hw::kResetStatus);
    return end == hw::kResetStatus;
}

TEST(DeltaAgent, WhatItWouldRefuseFailsThePackageCheck) {
    const Update update({"plain"});
    // Words count from the start of the payload, so 0 to 2 are the agent's own three and word 50
    // is word 47 of the delta. The patch goes into a finished image.
    const auto with_record = [&](int word, std::uint32_t value) {
        fota::PackageImage image = image_of(update);
        std::memcpy(&image.payload[4 * word], &value, 4);
        return image;
    };
    const auto with_delta = [&](const std::string& delta) {
        return fota::delta_image(kQdsp, update.before, update.after, delta, kBlock);
    };
    // Each number is what the agent must return. 11 backup blocks are one over its ten, 17 << 20
    // asks for 17 MB of RAM, and 0x11000 is 69,632 bytes, which it gets but the installer then
    // refuses. The good image has to stay last, because it replaces the old firmware that the
    // other rows expect to find.
    const std::pair<fota::PackageImage, int> kCases[] = {
        {with_record(2, 11), -2},
        {with_record(1, 2 * kBlock), -4},
        {with_record(0, 0), -5},
        {with_record(0, 17 << 20), -5},
        {with_record(0, 0x11000), -6},
        {with_record(2, 1), -6},
        {with_record(50, 0), -6},  // the delta's signature is wrong
        {with_delta(with_word(update.delta, 2, 1)), -6},
        {with_delta(with_word(update.delta, 5, 0x80)), -6},
        {with_delta(with_word(update.delta, 5, 0x200)), -6},
        {with_delta(with_word(update.delta, 26, 100)), -6},  // its plan does not fit its size
        {image_of(update), 0},
    };
    run(
        [&] {
            fota_agent_rb_register();
            M2MB_FOTA_T* client;
            ASSERT_EQ(1, m2mb_fota_init(&client, nullptr, nullptr));
            fill(kQdsp, update.before);
            for (int number = 0; const auto& [image, result] : kCases) {
                SCOPED_TRACE(number++);
                const upd_pkg_image_header header = stored(image);
                std::uint8_t code = 0;
                // The return value is left aside, as the result code says more: a refusal must
                // show as a wrong digest, whichever of the agent's codes lies behind it.
                m2mb_fota_update_package_check(client, M2MB_FOTA_CHECK_SOURCE);
                m2mb_fota_result_code_get(client, &code);
                EXPECT_EQ(result == 0 ? M2MB_FOTA_SUCCESS : M2MB_FOTA_WRONG_DIGEST, code);
                // The check may only read the partition. The agent's own run on the next line
                // needs the old image there and has to come to the same verdict.
                EXPECT_TRUE(content(kQdsp, update.before.size()) == update.before);
                EXPECT_EQ(result, fota_agent_start_rb(&header));
            }
            expect_installed(update);
            m2mb_fota_deinit(client);
        },
        kLayout);
}

// The package passes the check over the right old image, and not over the other one.
void expect_to_fit_only(const Update& update, const fota::PackageImage& image,
                        const std::string& other) {
    run(
        [&] {
            fota_agent_rb_register();
            M2MB_FOTA_T* client;
            ASSERT_EQ(1, m2mb_fota_init(&client, nullptr, nullptr));
            stored(image);
            for (const bool fits : {false, true}) {
                fill(kQdsp, fits ? update.before : other);
                EXPECT_EQ(fits, m2mb_fota_update_package_check(client, M2MB_FOTA_CHECK_SOURCE));
            }
            m2mb_fota_deinit(client);
        },
        kLayout);
}

TEST(DeltaAgent, ADeltaForOtherFirmwareFailsAlsoWithoutADigestOfIt) {
    const Update update({"plain"});
    fota::PackageImage image = image_of(update);
    // With the source digest out of use, only the rehearsal can tell the noise from the old image,
    // which has the same length.
    image.header.check_source = 0;
    expect_to_fit_only(update, image, noise(update.before.size(), 1));
}

TEST(DeltaAgent, ASourceDigestOfTheFirstBytesDoesNotProveTheOldImage) {
    const Update update({"shorter", 2, -6000});
    fota::PackageImage image = image_of(update);
    // The digest covers the first 8000 bytes, and the byte changed below is the tenth from the
    // end. So the digest holds for both images and the refusal must come from the rehearsal.
    image.from(std::string_view(update.before).substr(0, 8000));
    std::string other = update.before;
    ++other[other.size() - 10];
    expect_to_fit_only(update, image, other);
}

// The signature of each sector, old and new, is wrong once.
TEST(DeltaAgent, AWrongSignatureOfASectorFailsThePackageCheck) {
    const std::string before = noise(4 * kBlock, 1);
    std::string after = before;
    for (const std::uint32_t sector : {0, 1}) ++after[sector * kBlock + 100];
    const std::string delta =
        fota::write_delta(before, after, kBlock, 2, {.coding = fota::DeltaOptions::kStored});
    run(
        [&] {
            fota_agent_rb_register();
            M2MB_FOTA_T* client;
            ASSERT_EQ(1, m2mb_fota_init(&client, nullptr, nullptr));
            fill(kQdsp, before);
            const auto check = [&](const std::string& changed) {
                stored(fota::delta_image(kQdsp, before, after, changed, kBlock));
                return m2mb_fota_update_package_check(client, M2MB_FOTA_CHECK_SOURCE);
            };
            // The untouched delta has to pass first, or the four refusals below would prove
            // nothing.
            EXPECT_EQ(1, check(delta));
            for (const std::string* image : {&before, &std::as_const(after)}) {
                for (const std::uint32_t sector : {0, 1}) {
                    const std::uint32_t sig =
                        fota::delta::crc(std::string_view(*image).substr(sector * kBlock, kBlock));
                    const std::string bytes(reinterpret_cast<const char*>(&sig), sizeof sig);
                    const std::size_t at = delta.find(bytes);
                    ASSERT_NE(delta.npos, at);
                    std::string changed = delta;
                    ++changed[at];
                    // Signed anew after the change; otherwise the delta's own signature would
                    // already fail and the sector's would not be what is tested.
                    fota::sign_delta(changed);
                    EXPECT_EQ(0, check(changed)) << (image == &before) << sector;
                }
            }
            m2mb_fota_deinit(client);
        },
        kLayout);
}

// Puts the last section before the others, right behind the header of 29 words, or 116 bytes. Word
// 1 holds the total size and is written again, because the padding can add up to 3 bytes.
std::string with_last_section_first(const std::string& delta) {
    constexpr std::size_t kHeader = 29 * 4;
    std::uint32_t size;
    std::size_t last = kHeader;
    // A section has its size in its second word, and the next one starts at the following multiple
    // of 4: a size of 13 leads 16 bytes on. The assignment inside the index notes where the
    // section just read starts, so after the loop that is the final one.
    for (std::size_t at = kHeader; at < delta.size(); at += (size + 3) / 4 * 4) {
        std::memcpy(&size, &delta[(last = at) + 4], 4);
    }
    std::string section = delta.substr(last);
    // The final section may end without padding. In front of the others it needs it, or all behind
    // it would start off a word boundary.
    section.resize((section.size() + 3) / 4 * 4);
    std::string turned = delta.substr(0, kHeader) + section + delta.substr(kHeader, last - kHeader);
    return with_word(turned, 1, turned.size());
}

TEST(DeltaAgent, ADeltaThatWouldNotGiveItsTargetFailsThePackageCheck) {
    std::vector<std::pair<std::string, Update>> updates;
    for (const Case& each : testing_delta::cases()) updates.emplace_back(each.name, each);
    // The reference into the vector stays good only while nothing more is added to it.
    Update& turned =
        updates.emplace_back("last section first", Case{"", 2, 9000, {.section_starts = {3, 8}}})
            .second;
    turned.delta = with_last_section_first(turned.delta);
    run(
        [&] {
            fota_agent_rb_register();
            M2MB_FOTA_T* client;
            ASSERT_EQ(1, m2mb_fota_init(&client, nullptr, nullptr));
            for (const auto& [name, update] : updates) {
                SCOPED_TRACE(name);
                fill(kQdsp, update.before);
                fota::PackageImage image = image_of(update);
                stored(image);
                EXPECT_EQ(1, m2mb_fota_update_package_check(client, M2MB_FOTA_CHECK_SOURCE));
                // One changed byte is enough, and a step from 255 to 0 is a change too. The delta
                // itself is as before, so the refusal must come from the digest of the result.
                ++image.header.target_sha256[0];
                stored(image);
                EXPECT_EQ(0, m2mb_fota_update_package_check(client, M2MB_FOTA_CHECK_SOURCE));
            }
            m2mb_fota_deinit(client);
        },
        kLayout);
}

TEST(DeltaAgent, ADeltaOnTopOfAnotherImageIsForWhatThatOneLeaves) {
    const Update update({"plain"});
    const std::string other = noise(update.before.size(), 1);
    const struct {
        const char* what;
        fota::PackageImage below;
        bool fits;
    } kCases[] = {
        {"raw", fota::raw_image(kQdsp, update.before), true},
        {"packed", fota::packed_image(kQdsp, update.before, kBlock), true},
        {"other", fota::raw_image(kQdsp, other), false},
    };
    run(
        [&] {
            fota_agent_rb_register();
            M2MB_FOTA_T* client;
            ASSERT_EQ(1, m2mb_fota_init(&client, nullptr, nullptr));
            for (const auto& [what, below, fits] : kCases) {
                SCOPED_TRACE(what);
                fota::Package package{.images = {below, image_of(update)}};
                package.images[0].header.check_target = package.images[1].header.check_source = 0;
                // The flash holds the opposite of what the lower image would leave: noise when the
                // delta fits, the right old image when it does not. A check that rehearsed on the
                // partition as it stands would be wrong in every row.
                fill(kQdsp, fits ? other : update.before);
                fill(fota::kPackageArea, package.bytes());
                EXPECT_EQ(fits, m2mb_fota_update_package_check(client, M2MB_FOTA_CHECK_SOURCE));
                ++package.images[1].header.target_sha256[0];
                fill(fota::kPackageArea, package.bytes());
                EXPECT_EQ(0, m2mb_fota_update_package_check(client, M2MB_FOTA_CHECK_SOURCE));
            }
            m2mb_fota_deinit(client);
        },
        kLayout);
}

class DeltaAgentCut : public testing::TestWithParam<Sweep> {};

void cut_at_each_write(const Update& update, const Sweep& sweep) {
    const SmallFlash flash(kLayout);
    prepare(flash, update);
    in_practised_life(flash, install, [&] {
        cut_everywhere(flash, sweep, install, install, [&] { expect_installed(update); });
    });
}

TEST_P(DeltaAgentCut, AtEachWrite) { cut_at_each_write(Update({"plain"}), GetParam()); }
TEST_P(DeltaAgentCut, AtEachWriteOfAnImageWithDeflatedBlocks) {
    // Takes the last case of the list, so a case appended there changes what is cut here.
    cut_at_each_write(Update(testing_delta::cases().back()), GetParam());
}
INSTANTIATE_TEST_SUITE_P(Sweep, DeltaAgentCut, testing::ValuesIn(sweeps(4)));

// Cuts a first life, cuts a second one that starts from the flash so left, and then lets a third
// one finish. The loops have no upper bound: a place beyond the end of the work gives no cut, so
// live_until returns false and the loop is left. A failure stops them too.
void cut_in_pairs(const SmallFlash& prepared, const Update& update) {
    const unsigned stride = kIsThorough ? 1 : 7;
    // In the short run the places are 1, 8, 15 and so on, in the thorough one every number. An odd
    // first place leaves an unreadable write, an even one a half write.
    for (unsigned first = 1; !testing::Test::HasFailure(); first += stride) {
        const SmallFlash once(prepared);
        if (!live_until(once, update, first, first % 2)) return;
        for (unsigned second = 1 + first % stride; !testing::Test::HasFailure();
             second += stride + !kIsThorough) {
            SCOPED_TRACE(std::to_string(first) + ", " + std::to_string(second));
            // A copy of the flash after the first cut, so that cut is made once for all the second
            // ones tried on it.
            const SmallFlash twice(once);
            if (!live_until(twice, update, second, second % 2)) break;
            live_until(twice, update, 0, false);
        }
    }
}

TEST(DeltaAgent, GoesOnAfterPairsOfCuts) {
    const Update update({"small", 2, 200, {}, 3});
    const SmallFlash prepared(kLayout);
    prepare(prepared, update);
    in_practised_life(prepared, install, [&] { cut_in_pairs(prepared, update); });
}

class DeltaAgentChain : public testing::TestWithParam<Case> {};

void cut_in_chains(const SmallFlash& prepared, const Update& update) {
    for (unsigned chain = 0; chain < (kIsThorough ? 200 : 3) && !testing::Test::HasFailure();
         ++chain) {
        SCOPED_TRACE(chain);
        // Seeded with the number of the chain, so the number in a failure's trace is enough to get
        // the same cuts again.
        std::mt19937 random(chain);
        const SmallFlash flash(prepared);
        // After at most 30 cuts, each at a place from 1 to 45, comes a life without a cut, which
        // must return false and so ends the chain. A life that finishes before its cut ends it
        // earlier.
        for (int cuts = 0; !testing::Test::HasFailure(); ++cuts) {
            const unsigned at = cuts < 30 ? 1 + random() % 45 : 0;
            if (!live_until(flash, update, at, random() % 2)) break;
        }
    }
}

TEST_P(DeltaAgentChain, EndsWithTheNewImage) {
    const Update update(GetParam());
    const SmallFlash prepared(kLayout);
    prepare(prepared, update);
    in_practised_life(prepared, install, [&] { cut_in_chains(prepared, update); });
}
INSTANTIATE_TEST_SUITE_P(Each, DeltaAgentChain, testing::ValuesIn(testing_delta::cases()));

}  // namespace
