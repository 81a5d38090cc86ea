// What several services know of the module: its identity, card, mode and network. Whoever changes
// something calls `announce` (service.h) with what it was.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "platform/modem/idl/dms.h"

namespace modem {

enum class Technology : std::uint8_t { kGsm, kWcdma, kLte, kLteM1, kLteNb1 };
enum class Registration : std::uint8_t { kHome, kRoaming, kLimited, kDenied, kNone };
enum class Sim : std::uint8_t { kReady, kAbsent, kPinNeeded };

struct State {
    std::string manufacturer = "Brant";
    std::string model = "NX510";
    std::string firmware = "1.0.0";
    std::string hardware = "1.0";
    std::string imei = "490154203237518";
    std::string software_number = "01";  // SVN

    Sim sim = Sim::kReady;
    std::string imsi = "001010123456789";
    std::string iccid = "89882110000001234567";
    std::string msisdn = "15550001111";  // empty: the card holds none
    std::uint8_t messages_sent = 0;      // as the card counts them: it wraps

    dms_operating_mode mode = kDmsOnline;
    std::uint8_t level = 1;  // of functionality, as +CFUN tells it
    bool radio = true;       // on again a second after the mode is online

    // What the network offers; whether the module has it is `registration`.
    Registration offered = Registration::kHome;
    Technology technology = Technology::kLteM1;
    std::uint8_t domain = 3;  // 1 circuit, 2 packet, 3 both, 4 barred
    bool attached = true;     // to the packet domain
    bool searching = true;    // false: a host has told it to leave the network
    std::string network = "Test Network";
    std::string mcc = "001";
    std::string mnc = "01";
    std::uint16_t area = 1;  // TAC or LAC
    std::uint32_t cell = 27447297;
    std::uint16_t pci = 101;
    std::uint16_t earfcn = 6300;
    std::int8_t zone = 0;  // quarter hours east of UTC

    // dBm and dB
    std::int8_t rssi = -65;
    std::int8_t rsrq = -9;
    std::int16_t rsrp = -95;
    std::int16_t snr = 12;
};

State& state();

// With the radio off, or when it does not search, there is no network, without a usable card only
// limited service.
Registration registration();
bool hears_network();       // a scan finds it, also while the module is not registered
bool has_service();         // at home or abroad
std::uint8_t domain();      // what it has of the network's
bool has_packet_service();  // calls may be up
bool is_lte();              // of any kind

// UTC. Follows the host's clock; in virtual time it begins with 2024.
std::chrono::sys_time<std::chrono::milliseconds> network_time();

}  // namespace modem
