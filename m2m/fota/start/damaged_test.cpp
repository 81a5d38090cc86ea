// Packages that are wrong in any field, behind right checksums. Either the check refuses them, or
// they are installed; and no package leaves a module that does not start.
#include "core/debugtools/sys_m/sys_m.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/pcx.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/installer/agent/agent.h"
#include "m2m/fota/installer/testing.h"
#include "m2m/fota/make_package/package_writer.h"
#include "m2m/fota/start/start.h"
#include "m2m/fota/status.h"
#include "m2m/fota/testing.h"
#include "m2m/m2mb/fs/fs.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace testing_fota;

constexpr char kLayout[] = "apps 6\nqdsp 22\nico 70\nscrub 100\n";
constexpr char kRefused[] = "/refused";
// The first is where the package keeps its digest, the second the size of the record that stands
// directly before the delta at the package's end.
constexpr std::uint32_t kDigestAt = 190, kRecordSize = 12;

const std::string kApplication = noise(2 * kBlock - 5, 1);
const testing_delta::Update kModem({"plain"});

// A life in which an update waits for an hour is switched off.
void start_tasks() {
    EXPECT_EQ(0, ipc_router_init() | pcx_fw_init());
    testing_kernel::spawn("sys_m", 20, [] { sys_m_task(0); });
    testing_kernel::spawn("patience", 30, [] {
        testing_kernel::sleep_ms(3'600'000);
        hw::power_off();
    });
    fota_agent_rb_register();
}

std::string sound_package() {
    // The packed image writes the old modem and the delta turns it into the new one. So two checks
    // are switched off: the packed image's target is overwritten by the end, and the delta's
    // source is not there before the installation.
    fota::Package package{
        .images = {fota::raw_image(fota::kApps, kApplication), fota::profile_eraser(4),
                   fota::packed_image(kQdsp, kModem.before, kBlock),
                   fota::delta_image(kQdsp, kModem.before, kModem.after, kModem.delta, kBlock)}};
    package.images[2].header.check_target = package.images[3].header.check_source = 0;
    return package.bytes();
}

// Calls `visit(piece)` for the bytes that are read of the headers, the delta's among them.
void each_piece(std::string& package, const auto& visit) {
    // The pieces follow from fixed offsets and the package's size, not from its content, so
    // `fields_of` and `with_fields` walk the same ones in the same order: 6 bytes, then 4 times 74
    // + 26, which makes 406, then the record and the delta's header.
    const std::span<char> all(package);
    visit(all.subspan(upd_pkg_header::kCheckedFrom, 6));
    for (std::uint32_t index = 0; index < 4; ++index) {
        const std::uint32_t image = upd_pkg_image_header::offset(index);
        visit(all.subspan(image + 16, 74));
        visit(all.subspan(image + 218, 26));
    }
    visit(all.subspan(package.size() - kModem.delta.size() - kRecordSize,
                      kRecordSize + sizeof(kv_delta_header)));
}

std::string fields_of(std::string package) {
    std::string fields;
    each_piece(package, [&](std::span<char> piece) { fields.append(piece.begin(), piece.end()); });
    return fields;
}

std::string with_fields(std::string package, std::string_view fields) {
    each_piece(package, [&](std::span<char> piece) {
        // `copy` returns how much it took. When the mutated fields are too short, the remaining
        // pieces keep their sound bytes; when they are too long, the rest is dropped.
        fields.remove_prefix(fields.copy(piece.data(), piece.size()));
    });
    // The delta is signed before the package is hashed, because the digest has to cover the delta
    // as it finally stands.
    std::string delta = package.substr(package.size() - kModem.delta.size());
    fota::sign_delta(delta);
    package.replace(package.size() - delta.size(), delta.size(), delta);
    std::uint32_t length;
    // The length is itself one of the mutated fields, so it can have any value here.
    std::memcpy(&length, &package[upd_pkg_header::kCheckedFrom], sizeof length);
    fota::Sha256 hash;
    // Without the smaller of the two, a mutated length would make the hash read beyond the end of
    // the string.
    hash.add(&package[upd_pkg_header::kCheckedFrom],
             std::min<std::size_t>(length, package.size() - upd_pkg_header::kCheckedFrom));
    const fota::Digest digest = hash.finish();
    std::ranges::copy(digest, reinterpret_cast<std::uint8_t*>(&package[kDigestAt]));
    return package;
}

bool exists(const char* path) {
    M2MB_FS_STAT_T file;
    return m2mb_fs_stat(path, &file) == 0;
}

// One that is refused is to be installed nevertheless.
void check_and_start(const std::string& package) {
    fill(fota::kPackageArea, package);
    M2MB_FOTA_T* client;
    ASSERT_EQ(1, m2mb_fota_init(&client, nullptr, nullptr));
    if (m2mb_fota_update_package_check_setup(client, M2MB_FOTA_CHECK_SOURCE)) {
        EXPECT_EQ(1, m2mb_fota_start(client));
    } else {
        // Writes the state of the first image directly, so the agents meet a package that the
        // check has turned down.
        EXPECT_EQ(1, m2mb_fota_state_set(client, fota::kFirstImage));
        // The file outlasts the restarts and tells the later lives that this package was refused.
        EXPECT_EQ(0, m2mb_fs_close(m2mb_fs_open(kRefused, M2MB_O_CREAT | M2MB_O_WRONLY, 0660)));
    }
    m2mb_fota_deinit(client);
}

void expect_an_end(const SmallFlash& flash) {
    int end = hw::kResetStatus;
    // A life that ends in a reset is followed by another. If the twelfth still resets, `end` keeps
    // that status and the comparison with `kPoweredOff` fails.
    for (int lives = 0; lives < 12 && end == hw::kResetStatus; ++lives) {
        end = flash.live([] {
            EXPECT_EQ(0, fota_main_run());
            // A start that returns has nothing more to do: either the update is finished, or the
            // refused package has been taken back.
            EXPECT_TRUE(exists(kRefused) || exists("/FOTA_SUCCESS"));
        });
    }
    if (end == 0) return;
    // The other permitted end is an installation that waits until the patience task switches the
    // module off. That is right only for a refused package that has already changed a partition,
    // which the cleared `is_intact` shows.
    EXPECT_EQ(SmallFlash::kPoweredOff, end);
    flash.settle([] {
        t_fota_stat block;
        EXPECT_EQ(1, m2mb_fota_stat_read(&block));
        EXPECT_EQ(0, block.is_intact) << "it could have been taken back";
        EXPECT_TRUE(exists(kRefused)) << "it passed the check";
    });
}

TEST(FotaStart, InstallsEachMutatedPackageThatPassesTheCheck) {
    const SmallFlash prepared(kLayout);
    prepared.settle([] {
        fill(fota::kApps, noise(4 * kBlock, 3));
        fill(kQdsp, noise(4 * kBlock, 4));
        fill(fota::kKcfStore, "\xDC\xFE\4");
    });
    in_practised_life(prepared, start_tasks, [&] {
        const std::string sound = sound_package();
        testing_mutate::run(
            {fields_of(sound)},
            [&](std::string_view fields) {
                // Each mutated package gets its own copy of the prepared flash, so what one has
                // damaged does not reach the next.
                const SmallFlash flash(prepared);
                EXPECT_EQ(0, flash.live([&] { check_and_start(with_fields(sound, fields)); }));
                expect_an_end(flash);
            },
            12);
    });
}

}  // namespace
