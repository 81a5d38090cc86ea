#include <algorithm>

#include "core/kernel/module/module.h"
#include "core/memory/owned.h"
#include "core/securemsm/clock_vote/clock_vote.h"
#include "core/securemsm/log/log.h"
#include "core/securemsm/objects/objects.h"
#include "core/securemsm/trix/driver.h"
#include "core/securemsm/vaultcom/driver.h"
#include "core/securemsm/vaultcom/vaultcom.h"
#include "core/services/msg/msg.h"
#include "platform/log/log.h"

namespace vaultcom {
namespace {

// Later versions want to be told the region, and have a common library.
constexpr std::uint32_t kLastWithoutRegion = 0x401FFF;
constexpr std::uint32_t kLastWithoutLibrary = 0x400000;

constexpr std::uint32_t kRegionAddress = 0x81D42000;
constexpr std::uint32_t kRegionSize = 0xE0000;

constexpr std::uint32_t kElfHeaderSize = 52;

int ask_version() {
    scm_resp response;
    const int status =
        vaultcom_scm_send(kInfoService, kFeatureCommand, {secure::kVersionFeature}, &response);
    if (status != 0) {
        MSG_ERROR("Failed to get Vault version info %d\n", status);
        return status;
    }
    driver.version = response.result;
    log_line("vaultcom.vault_version = 0x%x", driver.version);
    return 0;
}

int announce_region() {
    const securemsm::ClockVote vote;
    MSG(kMsgHigh, "secure app region addr=0x%x size=0x%x", kRegionAddress, kRegionSize);
    scm_resp response;
    const int status = send({kAppRegion, kRegionAddress, kRegionSize}, &response);
    if (status == 0 && response.result == secure::kSuccess) return 0;
    MSG_ERROR("send secapp reg fail %d resp.res %d\n", status, response.result);
    return kVaultcomFailure;
}

int vaultcom_register_vault_log_buffer() {
    auto ring = heap::make<scm_buffer>(secure::kLogRingSize);
    if (ring == nullptr || create_scm_buffer(*ring) != 0) return kVaultcomNoMemory;
    scm_resp response;
    if (const int failed = send({kRegisterLog, ring->physical, ring->size}, &response))
        return failed;
    if (response.result != secure::kSuccess) return kVaultcomFailure;
    trix_log_set_ring(ring.release());
    return 0;
}

int complete_invocation(scm_desc* desc) {
    const auto word = [&](int i) { return static_cast<std::uint32_t>(desc->ret[i]); };
    const scm_resp waiting{word(0), word(1), word(2)};
    scm_resp response = waiting;
    const Lock lock(driver.guard.mutex());
    const int status = process_incomplete_cmd(nullptr, &response);
    if (status != 0) {
        MSG_ERROR("Failed on cmd %d for lsnr %d session %d, ret = %d\n", waiting.result,
                  waiting.data, waiting.resp_type, status);
    }
    desc->ret[0] = response.result;
    desc->ret[1] = response.resp_type;
    desc->ret[2] = response.data;
    return status;
}

bool verification_step(std::uint32_t id, scm_desc desc = {}) {
    return scm_call2(id, &desc) == 0 && desc.ret[0] == secure::kSuccess;
}

// Shows the bytes that will run, never the file: it may have changed since the load.
bool accepts_module(const modules::Instance& instance) {
    constexpr std::uint32_t kOneBuffer = 0x22;
    const auto file = modules::loaded_file(instance);
    scm_buffer copy(file.size());
    if (create_scm_buffer(copy) != 0) return false;
    std::ranges::copy(file, copy.address);
    copy.clean_cache();

    const Lock lock(driver.guard.mutex());  // the secure world verifies one module at a time
    const std::uint32_t header = std::min(copy.size, kElfHeaderSize);
    const bool accepted =
        verification_step(secure::kModuleMetadata, {kOneBuffer, {copy.physical, header}}) &&
        verification_step(secure::kModuleRange, {kOneBuffer, {copy.physical, copy.size}}) &&
        verification_step(secure::kModuleVerify);
    return verification_step(secure::kModuleDone) && accepted;
}

int start() {
    const Lock lock(driver.guard.mutex());
    if (const int failed = ask_version()) return failed;
    MSG(kMsgHigh, "vaultcom.whitelist_support = %d\n", driver.whitelist_support);
    if (driver.version > kLastWithoutRegion) {
        if (const int failed = announce_region()) return failed;
    }
    if (const int failed = vaultcom_register_vault_log_buffer()) {
        MSG_ERROR("Failed to register Vault log buffer with ret:%d\n", failed);
        return failed;
    }
    if (driver.version > kLastWithoutLibrary) load_library();  // each load tries again
    if (drv_obj_table_init() != 0) {
        MSG_ERROR("Driver object init failed\n");
        return kVaultComFailed;
    }
    driver.ready = true;
    return 0;
}

}  // namespace
}  // namespace vaultcom

int vaultcom_driver_init() {
    trix_set_listener_processing(vaultcom::complete_invocation);
    kron_module_set_verifier(vaultcom::accepts_module);
    return vaultcom::start();
}
