#include <algorithm>

#include "dataservices/location/engine/convert.h"
#include "dataservices/location/engine/engine.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("GeonApiV02");

namespace geon_core {
namespace {

using enum GeonResult;

// The server numbers two air interfaces that the engine does not have.
constexpr std::uint32_t kFirstMissingInterface = 4, kMissingInterfaces = 2;

GeonResult result_of(LocationError error) {
    if (error == LocationError::kInvalidParameter) return kInvalid;
    return error == LocationError::kSuccess ? kSuccess : kFailure;
}

void fill(OrbdConfigInfo& info, const loc_assistance_config_ind& in) {
    const auto copy = [&](OrbdConfigInfo::Part part, auto& field, bool is_present,
                          const auto& value) {
        if (!is_present) return;
        info.mask |= part;
        field = value;
    };
    using enum OrbdConfigInfo::Part;
    copy(kAge, info.ageHours, in.age_hours_present, in.age_hours);
    copy(kTimeInformation, info.timeInformation, in.time_information_present, in.time_information);
    copy(kTimeFlag, info.timeFlag, in.time_flag_present, in.time_flag);
    copy(kPreferredHours, info.preferredHours, in.preferred_hours_present, in.preferred_hours);
    copy(kTimeServers, info.timeServers, in.time_servers_present,
         toServerNames({in.time_servers, in.time_servers_count}));
    copy(kAssistanceServers, info.assistanceServers, in.assistance_servers_present,
         toServerNames({in.assistance_servers, in.assistance_servers_count}));
}

}  // namespace

GeonResult GeonApiV02::setOrbdVersionCheck(std::uint32_t value) {
    constexpr std::uint32_t kLargest = 3;
    if (value > kLargest) return kInvalid;
    const loc_setting_req request{value};
    return result_of(ask<loc_status_ind>(kLocSetEngine, &request));
}

GeonResult GeonApiV02::injectGeonPcid(std::uint64_t pcid) {
    if (pcid == 0) return kInvalid;
    const loc_client_id_req request{
        {static_cast<std::uint32_t>(pcid), static_cast<std::uint32_t>(pcid >> 32)}};
    return result_of(ask<loc_status_ind>(kLocSetClientId, &request));
}

GeonResult GeonApiV02::injectOrbdData(std::span<const std::uint8_t> data) {
    loc_assistance_part_req request{};
    constexpr std::size_t kPartSize = sizeof request.data;
    if (data.empty() || data.size() > UINT16_MAX * kPartSize) return kInvalid;
    request.total = data.size();
    request.parts = (data.size() - 1) / kPartSize + 1;
    for (; !data.empty(); data = data.subspan(request.data_count)) {
        ++request.part;
        request.data_count = std::min(data.size(), kPartSize);
        std::copy_n(data.begin(), request.data_count, request.data);
        loc_assistance_part_ind outcome{};
        if (ask(kLocInjectAssistancePart, &request, &outcome) != LocationError::kSuccess ||
            outcome.part != request.part) {
            LOC_LOG(ERROR, "assistance part %u of %u failed", request.part, request.parts);
            return kFailure;
        }
    }
    return kSuccess;
}

GeonResult GeonApiV02::injectTime(std::uint64_t utcMs, std::uint64_t referenceMs,
                                  std::uint32_t uncertaintyMs) {
    loc_inject_time_req request{};
    request.utc_ms = utcMs;
    request.uncertainty_ms = uncertaintyMs;
    if (const std::uint64_t now = LocOSIface::uptimeMs(); referenceMs <= now) {
        request.utc_ms += now - referenceMs;
    } else {
        LOC_LOG(ERROR, "time reference %llu lies after now, %llu", referenceMs, now);
    }
    return result_of(ask<loc_status_ind>(kLocInjectTime, &request));
}

GeonResult GeonApiV02::injectPosition(double latitude, double longitude, float accuracy) {
    constexpr std::uint8_t kConfidence = 63;  // percent
    loc_inject_position_req request{};
    request.latitude_present = request.longitude_present = 1;
    request.accuracy_present = request.confidence_present = 1;
    request.latitude = latitude;
    request.longitude = longitude;
    request.accuracy = accuracy;
    request.confidence = kConfidence;
    return result_of(ask<loc_status_ind>(kLocInjectPosition, &request));
}

GeonResult GeonApiV02::requestOrbdServers() {
    loc_assistance_servers_ind outcome{};
    const GeonResult result = result_of(ask(kLocGetAssistanceServers, nullptr, &outcome));
    if (result == kSuccess && outcome.servers_count != 0) {
        report(&GeonListener::reportOrbdServers,
               toServerNames({outcome.servers, outcome.servers_count}));
    }
    return result;
}

void GeonApiV02::requestOrbdConfigInfo(std::uint32_t mask, std::uint32_t source) {
    constexpr std::uint32_t kEngineHasNone = 11;
    const loc_assistance_config_req request{mask};
    loc_assistance_config_ind outcome{};
    const bool answered = ask(kLocAssistanceConfig, &request, &outcome) == LocationError::kSuccess;
    OrbdConfigInfo info{};
    info.status = answered                           ? OrbdConfigInfo::kAnswered
                  : outcome.status == kEngineHasNone ? OrbdConfigInfo::kNoData
                                                     : OrbdConfigInfo::kFailed;
    info.source = source;
    fill(info, outcome);
    report(&GeonListener::reportOrbdConfigInfo, info);
}

LocationError GeonApiV02::switchTerraWwan(bool on) {
    const std::uint8_t values[] = {'A', 'R', 'T', 'X', on};
    for (const std::uint8_t value : values) {
        const loc_terrestrial_switch_req request{value};
        if (ask<loc_status_ind>(kLocSwitchTerrestrial, &request) != LocationError::kSuccess) {
            return LocationError::kFailure;
        }
    }
    return LocationError::kSuccess;
}

GeonResult GeonApiV02::injectTerraWwanResult(loc_terrestrial_result_req result) {
    if (result.cells_count > std::size(result.cells)) return kInvalid;
    for (loc_located_cell& cell : std::span(result.cells, result.cells_count)) {
        if (cell.air_interface >= kFirstMissingInterface + kMissingInterfaces) {
            cell.air_interface -= kMissingInterfaces;
        }
    }
    loc_terrestrial_result_ind outcome{};
    const GeonResult answer = result_of(ask(kLocTerrestrialResult, &result, &outcome));
    return GeonResult{outcome.status} == kInvalid ? kInvalid : answer;
}

GeonResult GeonApiV02::getObservations(std::span<loc_observation> observations,
                                       std::uint32_t* count) {
    const loc_transaction_req request{++transaction_};
    loc_observations_ind outcome{};
    const GeonResult result = result_of(ask(kLocGetObservations, &request, &outcome));
    *count = result == kSuccess
                 ? std::min<std::size_t>(outcome.observations_count, observations.size())
                 : 0;
    std::copy_n(outcome.observations, *count, observations.begin());
    return result;
}

GeonResult GeonApiV02::getCells(loc_cells_ind* cells) {
    const loc_transaction_req request{++transaction_};
    *cells = {};
    const GeonResult result = result_of(ask(kLocGetCells, &request, cells));
    for (loc_cell& cell : std::span(cells->cells, cells->cells_count)) {
        if (cell.air_interface >= kFirstMissingInterface) cell.air_interface += kMissingInterfaces;
    }
    return result;
}

}  // namespace geon_core
