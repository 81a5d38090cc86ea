// The PHY: its registers, its tuning, and its bring-up on each platform.
#pragma once

#include <cstdint>

// ULPI registers. A failure is fatal.
std::uint8_t hsu_phy_utils_read(std::uint32_t core, std::uint8_t address);
void hsu_phy_utils_write(std::uint32_t core, std::uint8_t address, std::uint8_t value);
void hsu_phy_utils_modify(std::uint32_t core, std::uint8_t address, std::uint8_t kept,
                          std::uint8_t value);

void hsu_phy_utils_tune(std::uint32_t core);   // as `phy_config` says
bool hsu_phy_utils_reset(std::uint32_t core);  // stops the port; false: the PHY did not answer
void hsu_phy_utils_run(std::uint32_t core);

void hsu_phy_utils_disable_BAM(std::uint32_t core);
void hsu_phy_utils_enable_BAM(std::uint32_t core);

// Writes entries `first` up to `count`, or up to the address 0; the address 0xFFFFFFFF is skipped.
void hsu_dci_phy_reg_array_process(const std::uint32_t* addresses, const std::uint8_t* values,
                                   std::uint32_t first, std::uint32_t count);
int hsu_api_ss_phy_functional();

void hsu_conf_sel_usb_zizi_bu_init();
void hsu_prepare_emulated_phy();  // nothing on a real board
void hsu_init_snps_usb();

enum hsu_speed : std::uint32_t {
    kHsuLowSpeed,
    kHsuFullSpeed,
    kHsuHighSpeed,
    kHsuSuperSpeed,
    kHsuNoSpeed
};
hsu_speed hsu_lpm_snps_get_curr_speed_from_hw();
void hsu_lpm_snps_set_hs_phy_suspend_L2_transition(bool enable);
bool hsu_lpm_snps_is_remote_wakeup_allowed();
