#include "dataservices/location/adapters/flp.h"
#include "dataservices/location/nmea/nmea.h"
#include "dataservices/location/store/store.h"

namespace geon_core {

bool FlpLocationAdapter::reportPosition(const Location& position, const LocationExtended& extended,
                                        LocationStatus status, std::uint32_t session) {
    if ((extended.flags & LocationExtended::kUsedSatellites) != 0) used_ = extended.used;
    // With neither tracking nor a single shot, the engine runs for GNSS data alone.
    if (!tracks(nullptr, false) && shots_.empty()) return true;
    writeNmea(position, extended, status);
    if (status == LocationStatus::kIntermediate && !settings_.intermediatePositions) return true;
    if (status == LocationStatus::kFailed) {
        expireSingleShots();
        return true;
    }

    const LocationError error = status == LocationStatus::kFinalOfSingleShot
                                    ? LocationError::kSingleShotEnded
                                    : LocationError::kSuccess;
    for (const auto& [api, callbacks] : clients_) {
        if (callbacks.singleShot != nullptr && findOf(shots_, api) != nullptr)
            callbacks.singleShot(api, position, error);
        if (callbacks.tracking != nullptr && takesPosition(api, status, session))
            callbacks.tracking(api, position);
    }
    if (!shots_.empty()) {
        shots_ = {};
        afterSingleShots();
    }
    return true;
}

bool FlpLocationAdapter::wantsNmea() const {
    return clients_.find([](const Client& one) { return one.callbacks.nmea != nullptr; }) !=
           nullptr;
}

void FlpLocationAdapter::writeNmea(const Location& position, const LocationExtended& extended,
                                   LocationStatus status) {
    if (settings_.modemWritesNmea || !wantsNmea() || (tracking_.empty() && shots_.empty())) return;
    const bool is_final =
        status == LocationStatus::kFinal || status == LocationStatus::kFinalOfSingleShot;
    if (!is_final && !settings_.nmeaForIntermediate) return;
    NmeaSentences sentences;
    loc_nmea_generate_pos(position, extended, status != LocationStatus::kFailed, sentences,
                          settings_.skipNmeaTimeCheck);
    for (const NmeaSentence& one : sentences) reportNmea({one.text, one.length});
}

bool FlpLocationAdapter::reportNmea(std::string_view sentence) {
    if (loc_nmea_is_debug(sentence)) status_.setNmeaString(sentence);
    if (tracks(nullptr, true)) reportGnssData();
    const dxi_loc_nmea record{
        .timestamp = LocOSIface::unixTimeMs(), .text = sentence.data(), .length = sentence.size()};
    for (const auto& [api, callbacks] : clients_) {
        if (callbacks.nmea != nullptr) callbacks.nmea(api, record);
    }
    return true;
}

void FlpLocationAdapter::reportGnssData() {
    const SystemStatusItem* radio = status_.newest(SystemStatusItem::kRfAndParams);
    if (radio == nullptr) return;
    const auto value = [=](std::size_t index) -> std::uint32_t {
        return static_cast<std::int32_t>(radio->values[SystemStatusItem::kMeasurements + index]);
    };
    const dxi_loc_gnss_data data{.words = {0, value(0), 0, value(1), 0, value(2), value(3)}};
    for (const auto& [api, callbacks] : clients_) {
        if (callbacks.gnssData != nullptr && tracks(api, true)) callbacks.gnssData(api, data);
    }
}

bool FlpLocationAdapter::reportSv(std::span<GnssSv> satellites) {
    constexpr std::uint16_t kMostMarked = 32, kQzssOffset = 192;
    for (GnssSv& one : satellites) {
        if (one.number >= 1 && one.number <= kMostMarked &&
            (used_.of(one.constellation) >> (one.number - 1) & 1) != 0) {
            one.flags |= GnssSv::kUsedInFix;
        }
        if (one.constellation == Constellation::kQzss) one.number += kQzssOffset;
    }
    if (!wantsNmea()) return true;
    NmeaSentences sentences;
    loc_nmea_generate_sv(satellites, sentences);
    for (const NmeaSentence& one : sentences) reportNmea({one.text, one.length});
    return true;
}

}  // namespace geon_core
