// What the controller needs to run: clocks, bus votes, the crystal, regulators; and VBUS. On the
// ZIZI platform, where the hardware is emulated, nothing is switched. Switching to the present
// state changes nothing.
#pragma once

#include <cstdint>

#include "core/power/npa/npa.h"

void hsu_clkmgr_init();
void hsu_clkmgr_system_clocks_on();
void hsu_clkmgr_system_clocks_off();
void hsu_clkmgr_bus_votes_on();
void hsu_clkmgr_bus_votes_off();
bool hsu_clkmgr_system_clocks_are_on();
bool hsu_clkmgr_bus_votes_are_on(std::uint32_t core);

void hsu_clkmgr_set_ahb2ahb_bypass(std::uint32_t core, bool bypass);  // the system clocks are on
void hsu_clkmgr_select_utmi_clk();

void hsu_clkmgr_xo_init();  // and votes for it
void hsu_clkmgr_xo_vote(bool needed);

void hsu_npa_issue_required_request(npa_client* client, std::uint32_t value);
void hsu_npa_complete_request(npa_client* client);

void hsu_vregmgr_init();
void hsu_vregmgr_turn_on(std::uint32_t regulator);  // there is one: 0
void hsu_vregmgr_turn_off(std::uint32_t regulator);

void hsu_vregmgr_pmic_vbus_register();
void hsusb_vregmgr_vbus_callback(std::uint32_t present);  // from any thread or interrupt
bool hsu_vregmgr_vbus_is_present();
