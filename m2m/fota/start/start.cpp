/*
 * Carries out the one step of an update that the stored state names. `fota_main_run` opens a
 * handle, `run` fills an `Update` with the state, verbose level and trace speed, and `take_step`
 * chooses the step. While the state is an image index, `install` hands the images marked for it to
 * their agents and stores the next index behind each, so a restart goes on from there. Trouble in
 * the steps around the installation comes back as a negative result, whereas a failure inside it
 * ends in `stop`, which does not return.
 */
#include "m2m/fota/start/start.h"

#include "m2m/fota/agents/agents.h"
#include "m2m/fota/api/awake.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/api/report.h"
#include "m2m/fota/api/stored_package.h"
#include "m2m/fota/base.h"
#include "m2m/fota/installer/agent/agent.h"
#include "m2m/fota/start/waits.h"
#include "m2m/fota/status.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("fota_main.c", TC_FOTA);

namespace fota {
namespace {

using Image = upd_pkg_image_header;

constexpr std::uint32_t kRebootDelayMs = 3000;
constexpr std::uint32_t kSettleMs = 6000;

// What `fota_main_run` returns when a step could not be taken. `kNoState` stands both for a state
// that cannot be read and for one that cannot be written or erased.
enum Failure : int { kNoHandle = -1, kNoReset = -2, kNoState = -3, kNoConfig = -4, kBadState = -6 };

struct Update {
    M2MB_FOTA_T* handle;
    std::uint16_t state, verbose, speed;
};

[[noreturn]] void fota_main_reboot() {
    sleep_ms(kRebootDelayMs);
    m2mb_power_reboot(nullptr);
    // Should the reboot call return, this keeps the promise of `[[noreturn]]`, and no caller goes
    // on with the update.
    wait_for_ever();
}

// As long as no partition has changed, the old firmware can still start. An older firmware that has
// begun the installation, and may have restarted into this one, did not note whether one has.
bool take_package_back() {
    t_fota_stat block;
    // Just the value 1 allows it. With 0 a partition has changed, and 0xFFFF is what an older
    // firmware leaves that did not note it.
    if (!m2mb_fota_stat_read(&block) || block.is_intact != 1) return false;
    block = t_fota_stat::erased();
    // If the erased block cannot be written the answer is false, so `stop` waits rather than
    // restarting into the same failure.
    return m2mb_fota_stat_write(&block);
}

// The log hears of it whatever the verbose level.
template <typename Number>
[[noreturn]] void stop(const char* format, Number number) {
    TRACE(ERROR, format, number);
    m2mb_fota_trace(kOutline, 0, format, number);
    // The state still names the failed image, so the next start after a power cut tries it again.
    if (!take_package_back()) wait_for_ever();
    // Announced only after the status block has been erased, when a restart can no longer lead
    // back into the installation.
    announce_refusal();
    fota_main_reboot();
}

int last_result(const Update& update) {
    // Stays 0 if the handle yields no code.
    std::uint8_t code = 0;
    m2mb_fota_result_code_get(update.handle, &code);
    return code;
}

void begin_trace(const Update& update) {
    // A trace that cannot be opened is only logged; the update does not depend on it.
    if (m2mb_fota_printfInit(update.speed, update.verbose)) {
        TRACE(LOG, "m2mb_fota_printfInit OK");
    } else {
        TRACE(ERROR, "m2mb_fota_printfInit Error");
    }
}

void trace_version() {
    char installer[sizeof kFotaUpiVersion];
    m2mb_fota_base_upi_version_get(installer);
    m2mb_fota_trace(kOutline, 0, "Ver.%s, UPI ver.%s", "3.0", installer);
}

// ---- The installation

void run_agent(const Image& image) {
    const auto run = [&](int (*agent)(const Image*), const char* failure) {
        // A long, to match the %ld in the messages passed to this lambda.
        const long result = agent(&image);
        if (result < 0) stop(failure, result);
    };
    switch (image.agent_type) {
        case kRawAgent:
            // This agent signals failure by any value but 0, the others only by a negative one.
            if (const int failed = fota_agent_start_raw(&image)) stop("Agent RAW Error %d", failed);
            return;
        case kPackedAgent:
            return run(fota_agent_start_type1, "Agent Compressor Error %ld");
        case kDeltaAgent:
            return run(fota_agent_start_rb, "Agent RB Error %ld");
        case kSpecialAgent:
            return run(fota_agent_special_cases, "Agent special case Error %ld");
        // Nothing is written for these two, and the image counts as done.
        case kCustomisationAgent:
        case kNoAgent:
            return;
        default:
            stop("Unsupported agent 0x%02X", image.agent_type);
    }
}

void note_installed(const Update& update, const Image& image, std::uint16_t next) {
    // The restore marker is stored before the state moves on. A cut between the two writes repeats
    // the image; in the other order the marker would be lost.
    if (image.restore_marker == kSkipBackupRestore &&
        !m2mb_fota_stat_field_set(update.handle, kSkipBackupRestore)) {
        stop("Error, set skip backup restore parameters %d", last_result(update));
    }
    if (image.apps_marker == kLoadUpdatedApps) {
        // State and marker go in with one call, so the new index is not stored without its marker.
        if (!m2mb_fota_state_param_set(update.handle, next, kLoadUpdatedApps)) {
            stop("Error, load updated apps %d", last_result(update));
        }
    } else if (!m2mb_fota_state_set(update.handle, next)) {
        stop("Error, state set %d", last_result(update));
    }
}

void install_image(const Update& update, std::uint16_t index) {
    m2mb_fota_trace(kSteps, 0, "Phase %d", index);
    m2mb_fota_trace(kFlashAccess, 0, "Read partition header");
    const auto image = read_image_header(index);
    if (!image) stop("Error, read data %d", M2MB_FOTA_READ_FAILED);
    // Any value but 1 skips the image, yet the state still moves past it below.
    if (image->install == 1) {
        m2mb_fota_trace(kSteps, 0, "Updating partition 0x%02X, type 0x%02X", image->partition,
                        image->agent_type);
        run_agent(*image);
    } else {
        m2mb_fota_trace(kSteps, 0, "Skipping partition 0x%02X, type 0x%02X", image->partition,
                        image->agent_type);
    }
    // After image 0 the state becomes 1. After the last of two images it is 2, equal to the count,
    // so a restart then goes straight to the final check.
    note_installed(update, *image, index + 1);
    // The restart comes after the new index is stored; before it, the same image would be
    // installed at each start.
    if (image->reboot_after == 1) {
        m2mb_fota_trace(kOutline, 0, "Rebooting...");
        fota_main_reboot();
    }
}

[[noreturn]] void install(const Update& update) {
    // `announce_refusal`, reached through `stop`, tries just once, so the parser has to be up
    // before anything can fail.
    wait_for_parser();
    const int is_awake = m2mb_fota_base_disable_lpm();
    TRACE(LOG, "m2mb_fota_base_disable_lpm %d", is_awake);
    begin_trace(update);
    m2mb_fota_base_led_init();
    m2mb_fota_trace(kOutline, 0, "FW Update...");
    trace_version();

    const auto header = read_package_header();
    if (!header) stop("Error, read data %d", M2MB_FOTA_READ_FAILED);
    // An erased area would seem to have 65,535 images.
    if (!header->has_tag()) stop("Error, read data %d", M2MB_FOTA_NO_TAG);
    // The precision ends each name after 64 characters even where no zero terminates it.
    TRACE(LOG, "Baseline: %.64s ---> Baseline: %.64s", header->source_baseline,
          header->target_baseline);
    TRACE(LOG, "ImageHeadersNumber %d", header->image_count);
    // Goes on at the stored index. A state of 5 with two images runs no pass at all and leaves the
    // decision to the check of the targets.
    for (std::uint16_t index = update.state; index < header->image_count; ++index) {
        install_image(update, index);
    }

    // When this fails after a partition has changed, the module waits, and the next start repeats
    // only the check, since the state already equals the count.
    if (!m2mb_fota_update_package_check_setup(update.handle, M2MB_FOTA_CHECK_TARGET)) {
        stop("Error, update_package_check_setup destination %d", last_result(update));
    }
    // The package goes with the backup, so the state must not lead to it any more.
    if (!m2mb_fota_state_set(update.handle, kInstalled)) {
        stop("Error, state set %d", last_result(update));
    }
    m2mb_fota_partition_erase(update.handle, kAppsBackup);
    m2mb_fota_trace(kOutline, 0, "Update OK");
    fota_main_reboot();
}

// ---- The steps around it. One whose state cannot be written would come again after a restart, and
// again: the start goes on instead.

int restart_if(bool is_written) {
    if (is_written) fota_main_reboot();
    return kNoState;
}

int check_and_start(const Update& update) {
    if (!m2mb_fota_update_package_check_setup(update.handle, M2MB_FOTA_CHECK_SOURCE)) {
        TRACE(ERROR, "Error %d", last_result(update));
        // The request is erased along with the block, so a package that fails is not checked again
        // at each start.
        return restart_if(m2mb_fota_stat_erase(update.handle));
    }
    return restart_if(m2mb_fota_start(update.handle));
}

int tell_version(const Update& update) {
    begin_trace(update);
    trace_version();
    return restart_if(m2mb_fota_stat_erase(update.handle));
}

int start_new_firmware(const Update& update) {
    const bool is_written = m2mb_fota_state_set(update.handle, kNewFirmwareRuns);
    // The state is written before the pause, so a power cut during these six seconds leads on to
    // the announcement. Without a written state there is no restart to pause for.
    if (is_written) sleep_ms(kSettleMs);
    return restart_if(is_written);
}

void create_marker(const char* path) {
    const int file = m2mb_fs_open(path, M2MB_O_CREAT | M2MB_O_WRONLY, 0660);
    // A missing marker is only logged, and `finish` still erases the block.
    if (file < 0 || m2mb_fs_close(file) != 0) TRACE(ERROR, "Can't create %s", path);
}

int finish(const Update& update) {
    create_marker("/FOTA_SUCCESS");
    m2mb_fs_mkdir("/lwm2m", 0660);
    create_marker("/lwm2m/fwUpdated");
    // Erased last: a cut before this repeats the step from `kAnnounced`, where the files and the
    // directory may already exist.
    return m2mb_fota_stat_erase(update.handle) ? 0 : kNoState;
}

int take_step(const Update& update) {
    // `install` does not return, so the switch below sees no image index.
    if (update.state <= kLastImage) install(update);
    switch (update.state) {
        case kCheckRequested:
            return check_and_start(update);
        case kVersionRequested:
            return tell_version(update);
        case kBeforeParameters:
            // The result is not needed, since the step goes on to `kParametersDone` whether or not
            // this intermediate state was stored.
            m2mb_fota_state_set(update.handle, kParameters);
            [[fallthrough]];
        case kParameters:
        case kParametersToo:
            wait_for_parameters();
            return restart_if(m2mb_fota_state_set(update.handle, kParametersDone));
        case kInstalled:
        case kParametersDone:
            return start_new_firmware(update);
        case kNewFirmwareRuns:
            m2mb_fota_package_area_invalidate();
            announce_new_firmware();
            // Stored behind the announcement: a cut before this line announces again, a cut after
            // it only repeats `finish`.
            m2mb_fota_state_set(update.handle, kAnnounced);
            [[fallthrough]];
        case kAnnounced:
            return finish(update);
        // Both are left as they are: nothing is written, and the start goes on.
        case kResting:
        case kNoUpdate:
            return 0;
        default:
            TRACE(ERROR, "Fota state protection Error 0x%04X", update.state);
            return kBadState;
    }
}

int run(Update& update) {
    if (!m2mb_fota_reset(update.handle)) {
        TRACE(ERROR, "m2mb_fota_reset failed: %d", last_result(update));
        return kNoReset;
    }
    if (!m2mb_fota_state_get(update.handle, &update.state)) {
        TRACE(ERROR, "FotaState Error %d", last_result(update));
        return kNoState;
    }
    if (!m2mb_fota_config_get(update.handle, &update.verbose, &update.speed)) {
        TRACE(ERROR, "FotaState Error %d, TraceSpeed, VerboseLevel", last_result(update));
        return kNoConfig;
    }
    TRACE(LOG, "Fota update");
    TRACE(LOG, "Fota state: 0x%04X", update.state);
    TRACE(LOG, "Fota config: Verbose 0x%02X, TraceSpeed 0x%02X", update.verbose, update.speed);
    // An idle module stays free to sleep. Any other state keeps it awake, even one that
    // `take_step` then rejects.
    if (update.state != kNoUpdate && update.state != kResting) stay_awake();
    return take_step(update);
}

}  // namespace
}  // namespace fota

int fota_main_run() {
    fota::Update update{};
    const int opened = m2mb_fota_init(&update.handle, nullptr, nullptr);
    if (opened != m2mb::kDone) {
        TRACE(ERROR, "m2mb_fota_init failed: %d", opened);
        return fota::kNoHandle;
    }
    const int result = fota::run(update);
    // Reached only by steps that return. If closing fails, the handle is given up through
    // `m2mb_fota_release` instead.
    if (!m2mb_fota_deinit(update.handle)) m2mb_fota_release(update.handle);
    return result;
}

int fota_main_urc_init() { return m2mb_fota_update_pending(); }
int fota_main_pending() { return fota_pending_flag_get(); }
