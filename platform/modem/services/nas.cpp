// Network access: registration, cells, signal, selection preferences and paging cycles.
#include "platform/modem/idl/nas.h"

#include <algorithm>
#include <array>
#include <utility>

#include "platform/modem/services/m2m.h"
#include "platform/modem/services/selection.h"
#include "platform/modem/services/service.h"
#include "platform/modem/services/store.h"

namespace modem {
namespace {

constexpr std::uint16_t kGsm = 0x04, kUmts = 0x08, kLte = 0x10;
constexpr std::uint32_t kWideband = 1, kM1 = 2, kNb1 = 3;
constexpr int kMostZone = 79;  // that a network can tell

template <std::size_t Most>
struct Numbers {
    std::uint32_t count = 0;
    std::uint32_t values[Most] = {};
};

struct Selection {
    std::uint16_t mode = kLte;
    std::uint32_t order_count = 1;
    std::uint8_t order[10] = {8};
    Numbers<5> ciot_mode{1, {kM1}};
    Numbers<5> m1_bands{1, {0x0B0E189F}};  // 1 to 5, 8, 12, 13, 18 to 20, 25, 26, 28
    Numbers<5> nb1_bands{1, {0x0B0E189F}};
};

struct Edrx {
    std::uint8_t enabled = 0;
    std::uint8_t cycle = 5;
    std::uint8_t paging_window = 0;
};

constexpr struct {
    std::uint32_t ws46;
    std::uint16_t mode;
} kModes[] = {
    {12, kGsm},         {22, kUmts},       {25, kGsm | kUmts | kLte}, {28, kLte},
    {29, kGsm | kUmts}, {30, kGsm | kLte}, {31, kUmts | kLte},
};

std::uint32_t service_status() {
    switch (registration()) {
        case Registration::kHome:
        case Registration::kRoaming:
            return kNasFullService;
        case Registration::kLimited:
            return kNasLimitedService;
        default:
            return kNasNoService;
    }
}

std::uint32_t lte_operating_mode() {
    switch (state().technology) {
        case Technology::kLteM1:
            return kM1;
        case Technology::kLteNb1:
            return kNb1;
        default:
            return kWideband;
    }
}

// A third digit that is not there is 0xFF.
void put_digits(char (&to)[3], std::string_view digits) {
    std::fill_n(to, 3, '\xFF');
    digits.copy(to, 3);
}

nas_system system() {
    nas_system now{};
    now.domain_present = 1;
    now.domain = domain();
    if (service_status() == kNasNoService) return now;
    now.roaming_present = 1;
    now.roaming = registration() == Registration::kRoaming;
    now.plmn_present = 1;
    put_digits(now.mcc, state().mcc);
    put_digits(now.mnc, state().mnc);
    now.area_present = 1;
    now.area = state().area;
    now.cell_present = 1;
    now.cell = state().cell;
    return now;
}

template <class Message>
void fill_system_info(Message& out) {
    switch (state().technology) {
        case Technology::kGsm:
            out.gsm_status_present = out.gsm_present = 1;
            out.gsm_status = service_status();
            out.gsm = system();
            return;
        case Technology::kWcdma:
            out.utran_status_present = out.utran_present = 1;
            out.utran_status = service_status();
            out.utran = system();
            return;
        default:
            out.lte_status_present = out.lte_present = out.lte_mode_present = 1;
            out.lte_status = service_status();
            out.lte = system();
            out.lte_mode = lte_operating_mode();
    }
}

template <class Message>
void fill_signal_info(Message& out) {
    constexpr std::int16_t kEcIo = -6;
    const State& now = state();
    if (registration() == Registration::kNone) return;
    switch (now.technology) {
        case Technology::kGsm:
            out.gsm_rssi_present = 1;
            out.gsm_rssi = now.rssi;
            return;
        case Technology::kWcdma:
            out.utran_present = 1;
            out.utran = {now.rssi, kEcIo};
            return;
        default:
            out.lte_present = 1;
            out.lte = {now.rssi, now.rsrq, now.rsrp, now.snr};
    }
}

// As in 3GPP TS 24.008.
void put_plmn(std::uint8_t (&to)[3], std::string_view mcc, std::string_view mnc) {
    constexpr std::uint8_t kFiller = 0xF;
    const auto digit = [](std::string_view digits, std::size_t at) -> std::uint8_t {
        return at < digits.size() ? digits[at] & 0xF : kFiller;
    };
    to[0] = digit(mcc, 1) << 4 | digit(mcc, 0);
    to[1] = digit(mnc, 2) << 4 | digit(mcc, 2);
    to[2] = digit(mnc, 1) << 4 | digit(mnc, 0);
}

void fill_cell_location(nas_cell_location_resp& out) {
    const State& now = state();
    if (registration() == Registration::kNone) return;
    out.rrc_state_present = 1;
    if (now.technology == Technology::kGsm) {
        constexpr std::int16_t kLevelOffset = 110;
        out.gsm_present = 1;
        out.gsm.cell = now.cell;
        put_plmn(out.gsm.plmn, now.mcc, now.mnc);
        out.gsm.lac = now.area;
        out.gsm.arfcn = now.earfcn;
        out.gsm.level = static_cast<std::uint16_t>(std::max(0, now.rssi + kLevelOffset));
    } else if (now.technology == Technology::kWcdma) {
        constexpr std::int16_t kEcIo = -6;
        out.utran_present = 1;
        out.utran.cell = static_cast<std::uint16_t>(now.cell);
        put_plmn(out.utran.plmn, now.mcc, now.mnc);
        out.utran.lac = now.area;
        out.utran.uarfcn = now.earfcn;
        out.utran.psc = now.pci;
        out.utran.rscp = now.rssi;
        out.utran.ec_io = kEcIo;
    } else {
        constexpr std::int16_t kTenths = 10, kLeastLevel = -128;
        constexpr std::uint8_t kEmmRegistered = 2, kEmmDeregistered = 0;
        out.lte_present = 1;
        out.lte.idle = 1;
        put_plmn(out.lte.plmn, now.mcc, now.mnc);
        out.lte.tac = now.area;
        out.lte.cell = now.cell;
        out.lte.earfcn = now.earfcn;
        out.lte.serving_pci = now.pci;
        out.lte.cells_count = 1;
        out.lte.cells[0] = {now.pci, static_cast<std::int16_t>(now.rsrq * kTenths),
                            static_cast<std::int16_t>(now.rsrp * kTenths),
                            static_cast<std::int16_t>(now.rssi * kTenths),
                            static_cast<std::int16_t>(now.rsrp - kLeastLevel)};
        out.emm_state_present = out.timing_advance_present = 1;
        out.emm_state = has_packet_service() ? kEmmRegistered : kEmmDeregistered;
    }
}

template <std::size_t Most>
void take(Numbers<Most>& to, bool present, std::uint32_t count, const std::uint32_t* values) {
    if (!present) return;
    to.count = count;
    std::copy_n(values, count, to.values);
}

template <std::size_t Most>
void give(const Numbers<Most>& from, std::uint8_t& present, std::uint32_t& count,
          std::uint32_t* values) {
    present = 1;
    count = from.count;
    std::copy_n(from.values, from.count, values);
}

class Nas : public NamedService {
  public:
    Nas() : NamedService("nas", kNasService) {
        load();
        answer_network();
        answer_selection();
        answer_edrx();
        add_steps();
    }

    void attach(bool wanted) {
        if (state().attached == wanted) return;
        state().attached = wanted;
        announce(Change::kNetwork);
    }

    const Selection& selection() const { return selection_; }
    bool select(const Selection& wanted) {
        const Selection before = std::exchange(selection_, wanted);
        if (save()) return true;
        selection_ = before;
        return false;
    }

  private:
    void changed(Change change) override {
        if (change == Change::kNetwork) {
            nas_system_info_ind info{};
            fill_system_info(info);
            indicate(kNasSystemInfo, info);
        }
        if (change == Change::kSignal) {
            nas_signal_info_ind signal{};
            fill_signal_info(signal);
            indicate(kNasSignalInfo, signal);
        }
    }

    void answer_network() {
        on(kNasRegisterIndications, [](Client& client, const nas_indication_register_req& in) {
            if (in.system_info_present) client.want(kNasSystemInfo, in.system_info != 0);
            if (in.signal_info_present) client.want(kNasSignalInfo, in.signal_info != 0);
            if (in.error_rate_present) client.want(kNasErrorRate, in.error_rate != 0);
        });
        on(kNasScanNetworks, [](nas_network_scan_resp& out) { scan(out); });
        on(kNasGetMdn, [](nas_mdn_resp& out) {
            const std::string& number = state().msisdn;
            if (number.empty()) return kPcxErrorNotProvisioned;
            out.digits_count = std::min(number.size(), sizeof out.digits);
            std::copy_n(number.begin(), out.digits_count, out.digits);
            return kPcxErrorNone;
        });
        on(kNasGetCellLocation, [](nas_cell_location_resp& out) { fill_cell_location(out); });
        on(kNasGetSystemInfo, [](nas_system_info_resp& out) { fill_system_info(out); });
        on(kNasGetSignalInfo, [](nas_signal_info_resp& out) { fill_signal_info(out); });
        on(kNasGetErrorRate, [](nas_error_rate_resp& out) {
            out.gsm_bit_errors_present = state().technology == Technology::kGsm;
            out.utran_block_errors_present = state().technology == Technology::kWcdma;
        });
        on(kNasSetSignalReport, [](const nas_signal_report_req&) {});
        on(kNasGetNetworkTime, [](nas_network_time_resp& out) {
            using namespace std::chrono;
            const auto now = network_time();
            const auto today = floor<days>(now);
            const year_month_day date(today);
            const hh_mm_ss time(now - today);
            out.time_present = 1;
            out.time.year = static_cast<std::uint16_t>(int{date.year()});
            out.time.month = static_cast<std::uint8_t>(unsigned{date.month()});
            out.time.day = static_cast<std::uint8_t>(unsigned{date.day()});
            out.time.hour = static_cast<std::uint8_t>(time.hours().count());
            out.time.minute = static_cast<std::uint8_t>(time.minutes().count());
            out.time.second = static_cast<std::uint8_t>(time.seconds().count());
            out.time.weekday = static_cast<std::uint8_t>(weekday(today).iso_encoding() - 1);
            out.time.zone = state().zone;
        });
    }

    static void scan(nas_network_scan_resp& out) {
        constexpr std::uint8_t kCurrent = 1, kAvailable = 2, kForbidden = 0x10;
        const State& now = state();
        out.networks_present = out.radios_present = 1;
        if (!hears_network()) return;
        const auto mcc = static_cast<std::uint16_t>(std::stoul(now.mcc));
        const auto mnc = static_cast<std::uint16_t>(std::stoul(now.mnc));
        std::uint8_t status = has_service() ? kCurrent : kAvailable;
        if (now.offered == Registration::kDenied) status |= kForbidden;
        out.networks_count = out.radios_count = 1;
        out.networks[0] = {mcc, mnc, status, {}};
        put_text(out.networks[0].name, now.network);
        const std::uint8_t radio = now.technology == Technology::kGsm     ? 4
                                   : now.technology == Technology::kWcdma ? 5
                                                                          : 8;
        out.radios[0] = {mcc, mnc, radio};
    }

    void answer_selection() {
        on(kNasSetSelection, [this](const nas_set_selection_req& in) {
            Selection wanted = selection_;
            if (in.mode_present) wanted.mode = in.mode;
            if ((wanted.mode & (kGsm | kUmts | kLte)) == 0) return kPcxErrorSettingRefused;
            if (in.packet_service_present && in.packet_service != 1 && in.packet_service != 2) {
                return kPcxErrorSettingRefused;
            }
            if (in.acquisition_order_present) {
                wanted.order_count = in.acquisition_order_count;
                std::copy_n(in.acquisition_order, in.acquisition_order_count, wanted.order);
            }
            take(wanted.ciot_mode, in.ciot_mode_present, in.ciot_mode_count, in.ciot_mode);
            take(wanted.m1_bands, in.m1_bands_present, in.m1_bands_count, in.m1_bands);
            take(wanted.nb1_bands, in.nb1_bands_present, in.nb1_bands_count, in.nb1_bands);
            if (!select(wanted)) return kPcxErrorRefused;
            if (in.packet_service_present) attach(in.packet_service == 2);
            return kPcxErrorNone;
        });
        on(kNasGetSelection, [this](nas_get_selection_resp& out) {
            out.mode_present = out.acquisition_order_present = 1;
            out.mode = selection_.mode;
            out.acquisition_order_count = selection_.order_count;
            std::ranges::copy(selection_.order, out.acquisition_order);
            give(selection_.ciot_mode, out.ciot_mode_present, out.ciot_mode_count, out.ciot_mode);
            give(selection_.m1_bands, out.m1_bands_present, out.m1_bands_count, out.m1_bands);
            give(selection_.nb1_bands, out.nb1_bands_present, out.nb1_bands_count, out.nb1_bands);
        });
    }

    // One setting for each operating mode of LTE, and one for other technologies.
    Edrx& edrx(bool mode_present, std::uint32_t mode) {
        return edrx_[mode_present && mode < edrx_.size() ? mode : 0];
    }

    void answer_edrx() {
        on(kNasSetEdrx, [this](const nas_set_edrx_req& in) {
            constexpr std::uint8_t kMostCycle = 15;
            if (in.cycle > kMostCycle || in.paging_window > kMostCycle) return kPcxErrorBadArgument;
            Edrx& setting = edrx(in.lte_mode_present, in.lte_mode);
            const Edrx before = setting;
            if (in.enabled_present) setting.enabled = in.enabled != 0;
            if (in.cycle_present) setting.cycle = in.cycle;
            if (in.paging_window_present) setting.paging_window = in.paging_window;
            if (save()) return kPcxErrorNone;
            setting = before;
            return kPcxErrorRefused;
        });
        on(kNasGetEdrx, [this](const nas_get_edrx_req& in, nas_get_edrx_resp& out) {
            const Edrx& setting = edrx(in.lte_mode_present, in.lte_mode);
            out.enabled_present = out.cycle_present = out.paging_window_present = 1;
            out.enabled = setting.enabled;
            out.rat_present = in.rat_present;
            out.rat = in.rat;
            out.lte_mode_present = in.lte_mode_present;
            out.lte_mode = in.lte_mode;
            out.cycle = setting.cycle;
            out.paging_window = setting.paging_window;
        });
    }

    void add_steps() {
        step("net", [](Words& words) -> Action {
            constexpr std::pair<const char*, Registration> kOffers[] = {
                {"home", Registration::kHome},       {"roaming", Registration::kRoaming},
                {"limited", Registration::kLimited}, {"denied", Registration::kDenied},
                {"none", Registration::kNone},
            };
            return choose(words, kOffers, &State::offered);
        });
        step("rat", [](Words& words) -> Action {
            constexpr std::pair<const char*, Technology> kTechnologies[] = {
                {"gsm", Technology::kGsm},    {"wcdma", Technology::kWcdma},
                {"lte", Technology::kLte},    {"m1", Technology::kLteM1},
                {"nb1", Technology::kLteNb1},
            };
            return choose(words, kTechnologies, &State::technology);
        });
        digits_setting("mcc", &State::mcc, 3, 3, Change::kNetwork);
        digits_setting("mnc", &State::mnc, 2, 3, Change::kNetwork);
        setting("domain", [](Words& words) -> Action {
            return [domain = static_cast<std::uint8_t>(words.number(0, kNasDomainBarred))] {
                state().domain = domain;
                announce(Change::kNetwork);
            };
        });
        setting("tac", &State::area, Change::kNetwork);
        setting("cell", &State::cell, Change::kNetwork);
        setting("pci", &State::pci, Change::kNetwork);
        setting("earfcn", &State::earfcn, Change::kNetwork);
        setting("zone", [](Words& words) -> Action {
            return [zone = static_cast<std::int8_t>(words.number(-kMostZone, kMostZone))] {
                state().zone = zone;
                set_module_zone(zone);
            };
        });
        setting("rssi", &State::rssi, Change::kSignal);
        setting("rsrq", &State::rsrq, Change::kSignal);
        setting("rsrp", &State::rsrp, Change::kSignal);
        setting("snr", &State::snr, Change::kSignal);
    }

    template <class Value, std::size_t Count>
    static Action choose(Words& words, const std::pair<const char*, Value> (&choices)[Count],
                         Value State::*member) {
        const std::string_view word = words.word();
        for (const auto& [name, value] : choices) {
            if (word != name) continue;
            return [member, value = value] {
                if (state().*member == value) return;
                state().*member = value;
                announce(Change::kNetwork);
            };
        }
        return nullptr;
    }

    void load() {
        const auto bytes = kept("selection");
        if (!bytes) return;
        ByteReader in{std::span(*bytes)};
        Selection selection;
        selection.mode = in.le16();
        selection.order_count = std::min<std::uint32_t>(in.u8(), sizeof selection.order);
        in.copy(selection.order, sizeof selection.order);
        for (auto* numbers : {&selection.ciot_mode, &selection.m1_bands, &selection.nb1_bands}) {
            numbers->count = std::min<std::uint32_t>(in.u8(), std::size(numbers->values));
            for (std::uint32_t& value : numbers->values) value = in.le32();
        }
        auto edrx = edrx_;
        for (Edrx& setting : edrx) setting = {in.u8(), in.u8(), in.u8()};
        if (!in.ok() || (selection.mode & (kGsm | kUmts | kLte)) == 0) return;
        selection_ = selection;
        edrx_ = edrx;
    }

    bool save() const {
        std::uint8_t bytes[256];
        ByteWriter out(bytes);
        out.le16(selection_.mode);
        out.u8(static_cast<std::uint8_t>(selection_.order_count));
        out.bytes(selection_.order);
        for (const auto* numbers :
             {&selection_.ciot_mode, &selection_.m1_bands, &selection_.nb1_bands}) {
            out.u8(static_cast<std::uint8_t>(numbers->count));
            for (const std::uint32_t value : numbers->values) out.le32(value);
        }
        for (const Edrx& setting : edrx_) {
            out.u8(setting.enabled);
            out.u8(setting.cycle);
            out.u8(setting.paging_window);
        }
        return keep("selection", out.written());
    }

    Selection selection_;
    std::array<Edrx, 4> edrx_;
};

Nas& nas() {
    static Nas& service = *new Nas;
    return service;
}

}  // namespace

NamedService& nas_service() { return nas(); }

std::uint32_t ws46() {
    const std::uint16_t mode = nas().selection().mode & (kGsm | kUmts | kLte);
    return std::ranges::find(kModes, mode, [](const auto& row) { return row.mode; })->ws46;
}

bool set_ws46(std::uint32_t value) {
    const auto row = std::ranges::find(kModes, value, [](const auto& each) { return each.ws46; });
    if (row == std::end(kModes)) return false;
    Selection wanted = nas().selection();
    wanted.mode = row->mode;
    return nas().select(wanted);
}

std::uint32_t lte_mode() {
    const auto& modes = nas().selection().ciot_mode;
    const std::span chosen(modes.values, modes.count);
    const bool m1 = std::ranges::count(chosen, kM1) != 0;
    const bool nb1 = std::ranges::count(chosen, kNb1) != 0;
    return m1 && nb1 ? 2 : nb1 ? 1 : 0;
}

bool set_lte_mode(std::uint32_t value) {
    constexpr Numbers<5> kChoices[] = {{1, {kM1}}, {1, {kNb1}}, {2, {kM1, kNb1}}};
    if (value >= std::size(kChoices)) return false;
    Selection wanted = nas().selection();
    wanted.ciot_mode = kChoices[value];
    return nas().select(wanted);
}

void attach(bool wanted) { nas().attach(wanted); }

}  // namespace modem
