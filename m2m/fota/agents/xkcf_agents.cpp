#include <algorithm>

#include "m2m/fota/agents/xkcf_layout.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/api/report.h"
#include "m2m/fota/base.h"
#include "m2m/fota/ico_buffer.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("fota_agent_xkcf", TC_FOTA);

namespace xkcf {
namespace {

using fota::kAgentBackup;
using fota::kKcfStore;

enum Phase : std::uint16_t {
    kStart = 0xFFFF,
    kCustomise = 0,
    kEraseProfiles = 0x1500,
    kEraseBackup = 0x1000,
    kDone = 0x2000,
};

constexpr std::uint32_t kRepairedVersion = 5;

std::uint32_t g_backup_base;  // in its partition

std::uint32_t xkcf_blocks_needed(std::uint32_t block_size) {
    return block_size == 0 ? 0 : (kRewrittenSize - 1) / block_size + 1;
}

bool xkcf_backup_base_set(std::uint32_t blocks) {
    const fota::Partition backup(kAgentBackup);
    if (!backup.holds(0, blocks * backup.block_size())) return false;
    g_backup_base = backup.size() - blocks * backup.block_size();
    return true;
}

bool xkcf_backup_copy(std::uint32_t blocks, std::uint32_t block_size) {
    const fota::IcoBuffer block(block_size);
    if (block.get() == nullptr) return false;
    for (std::uint32_t at = 0; at < blocks * block_size; at += block_size) {
        if (!m2mb_fota_base_partition_block_read(kKcfStore, at, block.get()) ||
            !m2mb_fota_base_partition_block_write(kAgentBackup, g_backup_base + at, block.get())) {
            return false;
        }
    }
    return true;
}

bool xkcf_backup_erase(std::uint32_t blocks, std::uint32_t block_size) {
    for (std::uint32_t at = 0; at < blocks * block_size; at += block_size) {
        if (!m2mb_fota_base_partition_block_erase(kAgentBackup, g_backup_base + at)) return false;
    }
    return true;
}

// Always from the backup: a power cut may have left the store itself half written.
bool rewrite(std::uint32_t blocks, std::uint32_t block_size, const auto& change) {
    const std::uint32_t size = blocks * block_size;
    const fota::IcoBuffer bytes(size);
    if (bytes.get() == nullptr ||
        !m2mb_fota_base_partition_data_read(kAgentBackup, g_backup_base, bytes.get(), size) ||
        !change(bytes.get()) || !m2mb_fota_note_write()) {
        return false;
    }
    for (std::uint32_t at = 0; at < size; at += block_size) {
        if (!m2mb_fota_base_partition_block_write(kKcfStore, at, bytes.get() + at)) return false;
    }
    return true;
}

void repair(std::uint8_t* kcf, XKCF_CONTAINER container, std::uint32_t second_item) {
    const Container& row = kContainers[container];
    if (has_valid_start(kcf + row.offset, container)) return;
    store(kcf + row.offset, container, row.magic_id, row.magic);
    store(kcf + row.offset, container, row.magic_id + 1, second_item);
}

bool erase_profiles(std::uint8_t* kcf, int first) {
    repair(kcf, XKCF_HEADER, kRepairedVersion);
    repair(kcf, XKCF_PROFILES, 1);
    std::uint8_t* const base = kcf + kContainers[XKCF_PROFILES].offset;
    for (const std::uint32_t id : std::span(kProfileIds).subspan(first)) {
        std::uint8_t* data;
        if (xkcf_item_locate(base, XKCF_PROFILES, id + kProfileData, &data) != XKCF_OK)
            return false;
        store(base, XKCF_PROFILES, id, 0);
        store(base, XKCF_PROFILES, id + kProfileLength, 0);
        std::fill_n(data, kProfileDataSize, 0);
    }
    return true;
}

// The modem restores its items from the store when the two differ.
bool ask_for_restore(std::uint8_t* kcf) {
    std::uint8_t* const base = kcf + kContainers[XKCF_FACTORY_LIST].offset;
    if (!has_valid_start(base, XKCF_FACTORY_LIST)) return false;
    const std::uint32_t flag = load(base, XKCF_FACTORY_LIST, kRestoreFlagId);
    if (flag != load(base, XKCF_FACTORY_LIST, kRestoreDoneId)) return true;
    TRACE(LOG, "ICO, SetRestoreAfterUpdateData");
    return xkcf_item_set(base, XKCF_FACTORY_LIST, kRestoreFlagId, flag == 3 ? 4 : 3) == XKCF_OK;
}

bool customise(std::uint8_t* kcf, const upd_pkg_image_header& image) {
    if (image.partition >= kProfiles || image.payload_length > kProfileDataSize) return false;
    std::uint8_t* const base = kcf + kContainers[XKCF_PROFILES].offset;
    const std::uint32_t id = kProfileIds[image.partition];
    std::uint8_t* data;
    if (xkcf_item_locate(base, XKCF_PROFILES, id + kProfileData, &data) != XKCF_OK) return false;
    std::fill_n(data, kProfileDataSize, fota::kErased);
    return m2mb_fota_base_partition_data_read(fota::kPackageArea, image.payload_offset, data,
                                              image.payload_length) &&
           xkcf_item_set(base, XKCF_PROFILES, id + kProfileLength, image.payload_length) ==
               XKCF_OK &&
           xkcf_item_set(base, XKCF_PROFILES, id, kProfileMagic) == XKCF_OK && ask_for_restore(kcf);
}

int fail(int result, const char* text) {
    m2mb_fota_trace(fota::kOutline, 0, "%s", text);
    TRACE(ERROR, "%s", text);
    return result;
}

// `update(blocks, block_size)` is the agent's own step.
int run(Phase own_phase, const auto& update) {
    std::uint16_t phase;
    std::uint32_t block_size, size;
    if (!m2mb_fota_agent_phase_get(&phase)) return fail(-1, "Error, state get");
    if (!m2mb_fota_base_partition_info_get(kKcfStore, &block_size, &size)) {
        return fail(-2, "Error, info get");
    }
    const std::uint32_t blocks = xkcf_blocks_needed(block_size);
    if (blocks == 0) return fail(-3, "Error, num backup sectors");
    if (!xkcf_backup_base_set(blocks)) return fail(-4, "Error, init");

    while (phase != kDone) {
        m2mb_fota_trace(fota::kSteps, 0, "Phase %d", phase);
        if (phase == kStart) {
            if (!xkcf_backup_copy(blocks, block_size)) return fail(-5, "Error, backup");
            phase = own_phase;
        } else if (phase == own_phase) {
            if (!update(blocks, block_size)) return fail(-6, "Error, UpdateData");
            phase = kEraseBackup;
        } else if (phase == kEraseBackup) {
            if (!xkcf_backup_erase(blocks, block_size))
                return fail(-7, "Error, EraseBackupSectors");
            phase = kDone;
        } else {
            return fail(-8, "Error, state machine");
        }
        if (!m2mb_fota_agent_phase_set(phase)) return fail(-9, "Error, state set");
    }
    m2mb_fota_trace(fota::kSteps, 0, "Done");
    return 0;
}

}  // namespace
}  // namespace xkcf

int xkcf_erase_agent(int first_profile) {
    using namespace xkcf;
    m2mb_fota_trace(fota::kSteps, 0, "Starting erase XKCF");
    return run(kEraseProfiles, [=](std::uint32_t blocks, std::uint32_t block_size) {
        if (first_profile < 0 || first_profile >= kProfiles) return first_profile == kProfiles;
        return rewrite(blocks, block_size,
                       [=](std::uint8_t* kcf) { return erase_profiles(kcf, first_profile); });
    });
}

int xkcf_cust_agent(const upd_pkg_image_header* image) {
    using namespace xkcf;
    m2mb_fota_trace(fota::kSteps, 0, "Starting agent cust");
    return run(kCustomise, [=](std::uint32_t blocks, std::uint32_t block_size) {
        const auto change = [=](std::uint8_t* kcf) { return customise(kcf, *image); };
        return image != nullptr && rewrite(blocks, block_size, change);
    });
}
