#include <cstring>

#include "dataservices/location/engine/convert.h"
#include "dataservices/location/engine/engine.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("GeonApiV02");

namespace geon_core {
namespace {

template <typename Indication>
const Indication& as(const void* payload) {
    return *static_cast<const Indication*>(payload);
}

LocationError error_of(const loc_terrestrial_fix_ind& fix) {
    constexpr std::uint32_t kRefused = 2;
    if (fix.status == kRefused) return LocationError::kTerrestrialRefused;
    const bool is_whole = fix.latitude_present && fix.longitude_present && fix.accuracy_present;
    return fix.status == 0 && is_whole ? LocationError::kSuccess : LocationError::kFailure;
}

}  // namespace

void GeonApiV02::onEvent(std::uint32_t id, const void* payload) {
    switch (id) {
        case kLocPosition:
            return onPosition(as<loc_position_ind>(payload));
        case kLocNmea:
            return onNmea(as<loc_nmea_ind>(payload));
        case kLocLiveBatched:
            if (const auto& in = as<loc_live_batched_ind>(payload);
                in.latitude_present && in.longitude_present) {
                postPosition(toLocation(in), toExtended(in), LocationStatus::kFinal);
            }
            break;
        case kLocTimeWanted:
            task_.post("MsgRequestTime", [this] { report(&GeonListener::requestTime); });
            break;
        case kLocAssistanceWanted: {
            const auto& in = as<loc_assistance_request_ind>(payload);
            task_.post("MsgRequestOrbdData",
                       [this, names = toServerNames({in.servers, in.servers_count})] {
                           report(&GeonListener::reportOrbdServers, names);
                           report(&GeonListener::requestOrbdData);
                       });
            break;
        }
        case kLocBreach: {
            const auto& in = as<loc_breach_ind>(payload);
            Location place = toLocation(in);
            place.timestamp = LocOSIface::unixTimeMs();
            task_.post("MsgGeofenceBreach", [this, place, fence = in.geofence,
                                             type = toBreachType(in.kind)] {
                report(&GeonListener::reportGeofenceBreach, fence, place, type, place.timestamp);
            });
            break;
        }
        case kLocBatchFull:  // it is told once
            task_.postSurely("FlpGetBatchedLocations",
                             [this, stored = as<loc_batch_full_ind>(payload).stored] {
                                 insist({kLocReadBatch, stored});
                             });
            break;
        case kLocTerrestrialWanted:
            task_.post("MsgTerraWwanRequest",
                       [this, request = as<loc_terrestrial_request_ind>(payload)] {
                           report(&GeonListener::requestTerraWwanData, request);
                       });
            break;
    }
}

void GeonApiV02::onResponse(std::uint32_t id, const void* payload) {
    if (id != kLocGetTerrestrialFix) {
        if (loc_sync_process_ind(client_, id, payload)) return;
        // Nobody has waited for this answer: the request counts as failed.
        if (id == kLocAddGeofence) {  // the geofence goes again
            if (const auto& late = as<loc_add_geofence_ind>(payload); late.geofence_present)
                task_.post("MsgLateGeofence",
                           [this, fence = late.geofence] { removeGeofence(fence); });
        } else if (id == kLocReadBatch) {  // the engine has forgotten these positions
            task_.postSurely("MsgLateBatch", [this, late = as<loc_read_batch_ind>(payload)] {
                for (const auto& entry : std::span(late.positions, late.positions_count)) {
                    const Location position = toLocation(entry);
                    report(&GeonListener::reportLocations, std::span(&position, 1));
                }
            });
        }
        return;
    }
    const auto& in = as<loc_terrestrial_fix_ind>(payload);
    const LocationError error = error_of(in);
    Location fix = error == LocationError::kSuccess ? toLocation(in) : Location{};
    fix.timestamp = LocOSIface::unixTimeMs();
    task_.post("MsgReportWwanFix",
               [this, fix, error] { report(&GeonListener::reportWwanFix, fix, error); });
}

void GeonApiV02::onPosition(const loc_position_ind& in) {
    switch (in.status) {
        case kLocFinal:
        case kLocIntermediate:
            if (!in.latitude_present || !in.longitude_present) return;
            return postPosition(toLocation(in), toExtended(in), LocationStatus{in.status},
                                in.session);
        case kLocFailed:
            return postPosition({}, {}, LocationStatus::kFailed, in.session);
        case kLocIgnored:
            return;
        default:
            LOC_LOG(ERROR, "position report with status %u dropped", in.status);
    }
}

void GeonApiV02::onNmea(const loc_nmea_ind& in) {
    const char* sentence = in.extended_present ? in.extended : in.sentence;
    LOC_LOG(LOW, "Sending NMEA string: %s", sentence);
    loc::List<char> copy;
    if (!copy.append({sentence, std::strlen(sentence) + 1})) return;
    task_.post("MsgReportNmea", [this, text = std::move(copy)] {
        report(&GeonListener::reportNmea, std::string_view(text.begin(), text.size() - 1));
    });
}

void GeonApiV02::postPosition(const Location& position, const LocationExtended& extended,
                              LocationStatus status, std::optional<std::uint8_t> number) {
    task_.post("MsgReportLocation", [=, this] {
        report(&GeonListener::reportPosition, position, extended, status, sessionOf(number));
    });
}

}  // namespace geon_core
