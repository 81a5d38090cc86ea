#include "m2m/fota/api/awake.h"
#include "m2m/fota/api/context.h"
#include "m2m/fota/base.h"
#include "m2m/fota/status.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fota_api.c", TC_FOTA);

namespace {

using fota::context;
using fota::operate;
using Word = std::uint16_t t_fota_stat::*;

constexpr std::uint16_t kInvalidSetting = 0xFFFF;

M2MB_FOTA_RESULT success_if(bool is_done, M2MB_FOTA_RESULT otherwise) {
    return is_done ? M2MB_FOTA_SUCCESS : otherwise;
}

M2MB_FOTA_RESULT change_status(const auto& change) {
    const Lock lock(context.mutex);
    t_fota_stat block;
    if (!m2mb_fota_stat_read(&block)) return M2MB_FOTA_READ_FAILED;
    change(block);
    return success_if(m2mb_fota_stat_write(&block), M2MB_FOTA_WRITE_FAILED);
}

M2MB_FOTA_RESULT get(Word word, std::uint16_t* out) {
    t_fota_stat block;
    if (out == nullptr) return M2MB_FOTA_NOT_STARTED;
    if (!m2mb_fota_stat_read(&block)) return M2MB_FOTA_READ_FAILED;
    *out = block.*word;
    return M2MB_FOTA_SUCCESS;
}

M2MB_FOTA_RESULT set(Word word, std::uint16_t value) {
    return change_status([=](t_fota_stat& block) { block.*word = value; });
}

M2MB_FOTA_RESULT set_state(std::uint16_t state) {
    return change_status([=](t_fota_stat& block) { block.set_state(state); });
}

int answer(M2MB_FOTA_RESULT result) { return m2mb::done_if(result == M2MB_FOTA_SUCCESS); }

// The first `most` blocks, or all that there are.
bool erase_blocks(std::uint32_t id, std::uint32_t most) {
    const fota::Partition partition(id);
    if (!partition.ok() || id == fota::kRam) return false;
    if (id >= fota::kAppsBackup && id <= fota::kAgentBackup && !fota::note_area_write()) {
        return false;
    }
    const std::uint32_t count = std::min(most, partition.size() / partition.block_size());
    for (std::uint32_t block = 0; block < count; ++block) {
        if (!m2mb_fota_base_partition_block_erase(id, block * partition.block_size())) return false;
    }
    return true;
}

}  // namespace

bool fota::note_area_write() {
    const Lock lock(context.mutex);
    context.checked = false;
    ++context.area_writes;
    stay_awake();
    if (context.is_started && set_state(kNoUpdate) != M2MB_FOTA_SUCCESS) return false;
    context.is_started = false;
    return true;
}

int m2mb_fota_reset(M2MB_FOTA_T* handle) {
    return operate(handle, [] {
        context.checked = false;
        return M2MB_FOTA_SUCCESS;
    });
}

int m2mb_fota_result_code_get(M2MB_FOTA_T* handle, std::uint8_t* code) {
    return operate(handle, [=] {
        if (code == nullptr) return M2MB_FOTA_NOT_STARTED;
        *code = context.result;
        return M2MB_FOTA_SUCCESS;
    });
}

int m2mb_fota_config_set(M2MB_FOTA_T* handle, std::uint16_t verbose, std::uint16_t speed) {
    return operate(handle, [=] {
        if (verbose == kInvalidSetting) {
            TRACE(ERROR, "Invalid trace verbose level %d", verbose);
            return M2MB_FOTA_BAD_VERBOSE;
        }
        if (speed == kInvalidSetting) {
            TRACE(ERROR, "Invalid trace speed %d", speed);
            return M2MB_FOTA_BAD_SPEED;
        }
        return change_status([=](t_fota_stat& block) {
            if (verbose != M2MB_FOTA_KEEP_VERBOSE) block.trace_verbose = verbose;
            if (speed != M2MB_FOTA_KEEP_SPEED) block.trace_speed = speed;
        });
    });
}

int m2mb_fota_config_get(M2MB_FOTA_T* handle, std::uint16_t* verbose, std::uint16_t* speed) {
    return operate(handle, [=] {
        const M2MB_FOTA_RESULT result = get(&t_fota_stat::trace_verbose, verbose);
        return result == M2MB_FOTA_SUCCESS ? get(&t_fota_stat::trace_speed, speed) : result;
    });
}

int m2mb_fota_update_package_info_get(M2MB_FOTA_T* handle, std::uint32_t* block_size,
                                      std::uint32_t* area_size) {
    return operate(handle, [=] {
        return success_if(
            m2mb_fota_base_partition_info_get(fota::kPackageArea, block_size, area_size),
            M2MB_FOTA_NO_AREA);
    });
}

int m2mb_fota_update_package_write(M2MB_FOTA_T* handle, std::uint32_t offset, const void* block) {
    return operate(handle, [=] {
        fota::forget_fetched(handle);
        return success_if(fota::note_area_write() && m2mb_fota_base_partition_block_write(
                                                         fota::kPackageArea, offset, block),
                          M2MB_FOTA_WRITE_FAILED);
    });
}

int m2mb_fota_start(M2MB_FOTA_T* handle) {
    return operate(handle, [=] {
        if (!context.checked || (context.starter != nullptr && context.starter != handle) ||
            fota::is_replaced(handle)) {
            TRACE(ERROR, "Can not start update");
            return M2MB_FOTA_WRITE_FAILED;
        }
        context.is_started = true;  // a write that fails may have reached one copy
        if (set_state(fota::kFirstImage) != M2MB_FOTA_SUCCESS) return M2MB_FOTA_WRITE_FAILED;
        m2mb_fota_base_disable_lpm();
        fota::stay_awake();
        return M2MB_FOTA_SUCCESS;
    });
}

int m2mb_fota_abort(M2MB_FOTA_T* handle) {
    return operate(handle, [] {
        if (set_state(fota::kNoUpdate) != M2MB_FOTA_SUCCESS) return M2MB_FOTA_WRITE_FAILED;
        context.is_started = false;
        return M2MB_FOTA_SUCCESS;
    });
}

int m2mb_fota_state_get(M2MB_FOTA_T* handle, std::uint16_t* state) {
    return operate(handle, [=] { return get(&t_fota_stat::state, state); });
}

int m2mb_fota_state_set(M2MB_FOTA_T* handle, std::uint16_t state) {
    return operate(handle, [=] { return set_state(state); });
}

int m2mb_fota_state_param_set(M2MB_FOTA_T* handle, std::uint16_t state, std::uint16_t parameter) {
    return operate(handle, [=] {
        return change_status([=](t_fota_stat& block) {
            block.set_state(state);
            block.image_param = parameter;
        });
    });
}

int m2mb_fota_stat_field_set(M2MB_FOTA_T* handle, std::uint16_t restore_mode) {
    return operate(handle, [=] { return set(&t_fota_stat::restore_mode, restore_mode); });
}

int m2mb_fota_stat_restore_mode_get(M2MB_FOTA_T* handle, std::uint16_t* restore_mode) {
    return operate(restore_mode != nullptr ? handle : nullptr,
                   [=] { return get(&t_fota_stat::restore_mode, restore_mode); });
}

int m2mb_fota_stat_erase(M2MB_FOTA_T* handle) {
    return operate(handle, [] {
        const t_fota_stat erased = t_fota_stat::erased();
        return success_if(m2mb_fota_stat_write(&erased), M2MB_FOTA_WRITE_FAILED);
    });
}

int m2mb_fota_agent_phase_get(std::uint16_t* phase) {
    return answer(get(&t_fota_stat::agent_phase, phase));
}
int m2mb_fota_agent_phase_set(std::uint16_t phase) {
    return answer(set(&t_fota_stat::agent_phase, phase));
}
int m2mb_fota_spare_a_get(std::uint16_t* value) {
    return answer(get(&t_fota_stat::spare_a, value));
}
int m2mb_fota_spare_a_set(std::uint16_t value) { return answer(set(&t_fota_stat::spare_a, value)); }
int m2mb_fota_spare_b_get(std::uint16_t* value) {
    return answer(get(&t_fota_stat::spare_b, value));
}
int m2mb_fota_spare_b_set(std::uint16_t value) { return answer(set(&t_fota_stat::spare_b, value)); }

int m2mb_fota_note_write() {
    std::uint16_t is_intact;
    if (get(&t_fota_stat::is_intact, &is_intact) != M2MB_FOTA_SUCCESS) return m2mb::kFailed;
    return is_intact == 0 ? m2mb::kDone : answer(set(&t_fota_stat::is_intact, 0));
}

int m2mb_fota_update_pending() {
    std::uint16_t state;
    return get(&t_fota_stat::state, &state) == M2MB_FOTA_SUCCESS && state <= fota::kLastImage;
}

int m2mb_fota_partition_erase(M2MB_FOTA_T* handle, std::uint32_t id) {
    return operate(
        handle, [=] { return success_if(erase_blocks(id, UINT32_MAX), M2MB_FOTA_WRITE_FAILED); });
}

std::uint32_t m2mb_fota_package_area_writes() {
    const Lock lock(context.mutex);
    return context.area_writes;
}

int m2mb_fota_package_area_invalidate() {
    constexpr std::uint32_t kBlocks = 3;
    return m2mb::done_if(erase_blocks(fota::kPackageArea, kBlocks));
}

int m2mb_fota_partition_backup(M2MB_FOTA_T* handle, std::uint8_t action) {
    return operate(handle, [=] { return fota::back_up(action); });
}
