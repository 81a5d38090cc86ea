// What the boot loader has left.
#include "core/kernel/memory/memory.h"
#include "dataservices/iot_app/psm/daemon/modem.h"
#include "platform/hw/board.h"
#include "platform/hw/registers.h"

namespace {

constexpr std::uint32_t kWord = sizeof(std::uint32_t);

int read_word(std::uint32_t physical, std::uint32_t* value) {
    std::uint32_t address = 0;
    const int error =
        kron_mem_region_phys_to_virt(&address, physical, kWord, kCacheDevice, kPermitReadWrite);
    if (error == 0) *value = hw::read32(address);
    return error;
}

int psm_pcx_check_is_fota(bool* is_update) {
    constexpr std::uint32_t kVersion = 4, kUpdateBytes = 40, kUpdating = 2;
    const std::uint32_t magic = hw::read32(hw::kBootPage);
    const std::uint32_t updates = hw::read32(hw::kBootPage + kUpdateBytes);
    const auto update_byte = [=](int index) { return updates >> 8 * index & 0xFF; };
    PSM_WRITE("PCX %s: boot_shared_imem_cookie_ptr->shared_imem_magic: %zu", magic);
    PSM_WRITE("PCX %s: boot_shared_imem_cookie_ptr->shared_imem_version: %zu",
              hw::read32(hw::kBootPage + kVersion));
    PSM_WRITE("PCX %s: boot_shared_imem_cookie_ptr->fota: %d %d", update_byte(0), update_byte(1));
    if (magic != hw::kBootCookieMagic) {
        PSM_WRITE("PCX %s: IMEM magic doesn't match.");
        return -1;
    }
    *is_update = false;
    for (int image = 1; image <= 2 && !*is_update; ++image) {
        *is_update = update_byte(image) == kUpdating;
        if (*is_update) PSM_WRITE("PCX %s: FOTA Bootup of Image: %d Do not load modem", image);
    }
    PSM_WRITE("PCX %s: is_fota flag: %d", int{*is_update});
    return 0;
}

}  // namespace

void psm::map_boot_words() {
    for (const std::uint32_t word : {hw::kBootReason, hw::kBootPage}) {
        kron_mapping_create(word, word, kWord, kCacheDevice, kPermitReadWrite);
    }
}

int psm_pcx_get_boot_type(psm::BootType* type) {
    psm::Call call;
    if (bool is_update = false; psm_pcx_check_is_fota(&is_update) == 0 && is_update) {
        *type = psm::BootType::kForUpdate;
        PSM_TELL("PCX", "FOTA Boot Type detected. Skip modem loading");
        return call.ends(0);
    }
    std::uint32_t reason = 0;
    const int error = read_word(hw::kBootReason, &reason);
    if (error == 0 && reason == hw::kBootAfterHibernation) {
        *type = psm::BootType::kAfterHibernation;
        PSM_WRITE("PCX %s: Bootup was after Hibernation");
    } else if (error == 0) {
        *type = psm::BootType::kAfterPowerSaving;
        reason == hw::kBootAfterPowerSaving
            ? PSM_WRITE("PCX %s: Bootup was after PSM")
            : PSM_WRITE("PCX %s: Wonce register value: %d Assume PSM Bootup", reason);
    }
    PSM_WRITE("PCX %s: PSM Boot Type: %d, Mem lookup call result: %d", int(*type), error);
    return call.ends(error);
}
