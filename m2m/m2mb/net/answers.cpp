#include "m2m/m2mb/net/answers.h"

#include <algorithm>
#include <array>

#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_net", TC_NET);

namespace network {
namespace {

constexpr std::int16_t kNoRate = -1;

// What the modem tells of one radio technology.
struct Report {
    M2MB_NET_RAT rat;
    bool has_status;
    std::uint32_t status;
    bool has_system;
    nas_system system;
};

template <typename Message>
M2MB_NET_RAT eutran_of(const Message& in) {
    if (in.lte_mode_present && in.lte_mode == kModeWideband) return M2MB_NET_EUTRAN_WIDEBAND;
    if (in.lte_mode_present && in.lte_mode == kModeM1) return M2MB_NET_EUTRAN_M1;
    return M2MB_NET_EUTRAN;
}

// In the order in which they count. The modem may describe a radio without service, too, and that
// says nothing about the one that serves.
template <typename Message>
std::array<Report, 3> reports_of(const Message& in) {
    std::array<Report, 3> reports{{
        {M2MB_NET_GSM, in.gsm_status_present != 0, in.gsm_status, in.gsm_present != 0, in.gsm},
        {M2MB_NET_UTRAN, in.utran_status_present != 0, in.utran_status, in.utran_present != 0,
         in.utran},
        {eutran_of(in), in.lte_status_present != 0, in.lte_status, in.lte_present != 0, in.lte},
    }};
    std::ranges::stable_partition(reports, [](const Report& report) {
        return report.has_status && report.status == kNasFullService;
    });
    return reports;
}

M2MB_NET_STATE state_of(const Report& report) {
    const nas_system& system = report.system;
    switch (report.status) {
        case kNasNoService:
            return system.domain_present && system.domain == kNasDomainBarred
                       ? M2MB_NET_DENIED
                       : M2MB_NET_NOT_REGISTERED;
        case kNasLimitedService:
        case kNasLimitedRegionalService:
            return M2MB_NET_SEARCHING;
        case kNasFullService:
            return system.roaming_present && system.roaming == 1 ? M2MB_NET_ROAMING : M2MB_NET_HOME;
        default:
            return M2MB_NET_UNKNOWN;
    }
}

void fill_place(M2MB_NET_REGISTRATION_T& record, const Report& report) {
    record.rat = report.rat;
    if (report.system.domain_present) record.domain = report.system.domain;
    if (report.system.area_present) record.area = report.system.area;
    if (report.system.cell_present) record.cell = report.system.cell;
}

std::uint16_t number_of(const char (&digits)[3]) {
    std::uint16_t number = 0;
    for (const char digit : digits) {
        if (digit < '0' || digit > '9') break;
        number = number * 10 + (digit - '0');
    }
    return number;
}

M2MB_NET_REGISTRATION_T told_by(const std::array<Report, 3>& reports) {
    M2MB_NET_REGISTRATION_T record{0, M2MB_NET_UNKNOWN, M2MB_NET_NO_RAT, 0, 0, 0};
    for (const Report& report : reports) {
        if (!report.has_status) continue;
        record.state = report.has_system ? state_of(report) : M2MB_NET_NOT_REGISTERED;
        if (record.state == M2MB_NET_HOME || record.state == M2MB_NET_ROAMING) {
            fill_place(record, report);
        }
        if (report.has_system) break;
    }
    return record;
}

}  // namespace

void fill(M2MB_NET_SIGNAL_T& record, MoreSignal& more, const nas_signal_info_resp& answer) {
    record = {record.error, M2MB_NET_NO_RAT, 0, 0, 0, nullptr};
    if (answer.gsm_rssi_present) {
        record.rat = M2MB_NET_GSM;
        record.dbm = answer.gsm_rssi;
    } else if (answer.utran_present) {
        more.utran = {answer.utran.ec_io};
        record = {record.error, M2MB_NET_UTRAN, answer.utran.rssi, 0, sizeof more.utran, &more};
    } else if (answer.lte_present) {
        more.eutran = {answer.lte.rsrq, answer.lte.rsrp, answer.lte.snr};
        record = {record.error, M2MB_NET_EUTRAN, answer.lte.rssi, 0, sizeof more.eutran, &more};
    }
}

void fill(M2MB_NET_BER_T& record, const nas_error_rate_resp& answer) {
    if (!answer.gsm_bit_errors_present && !answer.utran_block_errors_present) {
        TRACE(LOG, "current RAT not supported, BER -1");
        record = {record.error, M2MB_NET_NO_RAT, kNoRate};
        return;
    }
    const bool is_gsm = answer.gsm_bit_errors_present;
    record.rat = is_gsm ? M2MB_NET_GSM : M2MB_NET_UTRAN;
    record.rate = is_gsm ? answer.gsm_bit_errors : answer.utran_block_errors;
    if (record.rate == kNoRate) TRACE(LOG, "BER not available, returning BER -1");
}

void fill(M2MB_NET_OPERATOR_T& record, const nas_system_info_resp& answer) {
    record = {record.error, 0, 0, M2MB_NET_NO_RAT};
    const auto reports = reports_of(answer);
    const auto report = std::ranges::find_if(reports, &Report::has_system);
    if (report == reports.end()) return;
    record.rat = report->rat;
    if (!report->system.plmn_present) return;
    record.mcc = number_of(report->system.mcc);
    record.mnc = number_of(report->system.mnc);
}

void fill(M2MB_NET_REGISTRATION_T& record, const nas_system_info_resp& answer) {
    record = {record.error, M2MB_NET_SEARCHING, M2MB_NET_NO_RAT, 0, 0, 0};
    const auto reports = reports_of(answer);
    const auto report = std::ranges::find_if(reports, &Report::has_system);
    if (report == reports.end()) return;
    if (report->has_status) record.state = state_of(*report);
    fill_place(record, *report);
}

void fill(M2MB_NET_EDRX_T& record, const nas_get_edrx_resp& answer) {
    record.rat = answer.rat;
    if (answer.rat == kRadioEutran && answer.lte_mode == kModeM1) record.rat = M2MB_NET_EDRX_M1;
    if (answer.rat == kRadioEutran && answer.lte_mode == kModeNb1) record.rat = M2MB_NET_EDRX_NB1;
    record.value = answer.paging_window << 4 | (answer.cycle & 0xF);
    record.enabled = answer.enabled;
}

M2MB_NET_REGISTRATION_T registration_of(const nas_system_info_ind& indication) {
    return told_by(reports_of(indication));
}

M2MB_NET_REGISTRATION_T registration_of(const nas_system_info_resp& answer) {
    return told_by(reports_of(answer));
}

}  // namespace network
