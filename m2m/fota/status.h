// The status block: all that an update knows after a reset. It is kept twice, in the first two
// blocks of its partition, so a power cut during a write leaves the old block or the new one.
#pragma once

#include <array>
#include <cstdint>

namespace fota {

// The state word. Up to `kLastImage` it is the index of the image that is installed next.
enum State : std::uint16_t {
    kFirstImage = 0,
    kLastImage = 0xF000,
    kCheckRequested = 0xF800,
    kVersionRequested = 0xFF00,
    kBeforeParameters = 0xFF10,
    kInstalled = 0xFF15,
    kParameters = 0xFF20,
    kParametersToo = 0xFF30,
    kParametersDone = 0xFF33,
    kNewFirmwareRuns = 0xFF40,
    kAnnounced = 0xFF50,
    kResting = 0xFF60,
    kNoUpdate = 0xFFFF,
};

}  // namespace fota

// As it is made, it is the block of a module without an update.
struct t_fota_stat {
    static constexpr std::uint32_t kMagic = 0x69676968;

    std::uint16_t state = fota::kNoUpdate;
    std::uint16_t state_inv = 0;  // its complement, or the block is not valid
    std::uint16_t trace_verbose = 0;
    std::uint16_t trace_speed = 3;
    std::uint16_t agent_phase = 0xFFFF;  // where a Kcf agent goes on
    std::uint16_t image_param = 0xFFFF;
    std::uint16_t spare_a = 0;
    std::uint16_t spare_b = 0xFFFF;
    std::uint16_t restore_mode = 0x3322;
    std::uint16_t is_intact = 0xFFFF;  // 1 from an installation's start on, 0 once it writes
    std::array<std::uint8_t, 224> reserved = [] {
        std::array<std::uint8_t, 224> bytes;
        bytes.fill(0xFF);
        return bytes;
    }();
    std::uint32_t magic = kMagic;

    bool is_valid() const { return magic == kMagic && (state ^ state_inv) == 0xFFFF; }
    void set_state(std::uint16_t next);  // and forgets what the last image's agent has noted
    static t_fota_stat erased();         // all 0xFF
};
static_assert(sizeof(t_fota_stat) == 248);

// 1 or 0. A read gives the first copy that is valid, else the block above; it fails only when
// neither copy can be read.
int m2mb_fota_stat_read(t_fota_stat* out);
int m2mb_fota_stat_write(const t_fota_stat* block);

// Notes whether images wait to be installed, for `fota_pending_flag_get`. Always 0. It needs the
// flash device, and nothing of the module layer.
int fota_stat_boot_check();
void fota_pending_flag_set();
int fota_pending_flag_get();
