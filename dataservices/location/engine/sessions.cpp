#include <algorithm>
#include <cmath>

#include "dataservices/location/engine/convert.h"
#include "dataservices/location/engine/engine.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("GeonApiV02");

namespace geon_core {
namespace {

using enum LocationError;

constexpr std::uint32_t kNotGiven = 0xFFFFFFFF;

std::uint32_t whole_seconds(std::uint32_t ms) { return std::max(ms / 1000, 1u); }

// Keeps the order of equal times.
void sort_by_time(loc::List<Location>& positions) {
    for (Location& one : positions) {
        std::rotate(std::ranges::upper_bound(positions.begin(), &one, one.timestamp, {},
                                             &Location::timestamp),
                    &one, &one + 1);
    }
}

}  // namespace

// ---- Positions

LocationError GeonApiV02::startSingleShot(std::uint8_t accuracy, const SingleShotOptions& options) {
    return startSession(accuracy, 0, true, options.timeoutMs);
}

LocationError GeonApiV02::startTracking(std::uint8_t accuracy, const LocationOptions& options) {
    return startSession(accuracy, options.minInterval, false, 0);
}

LocationError GeonApiV02::startSession(std::uint8_t accuracy, std::uint32_t intervalMs,
                                       bool isSingle, std::uint32_t timeoutMs) {
    constexpr std::uint32_t kPeriodic = 1, kSingle = 2, kBestLevel = 3;
    loc_start_session_req request{};
    request.session = kTimeBasedSession;
    request.recurrence_present = request.accuracy_present = request.interval_ms_present = 1;
    request.recurrence = isSingle ? kSingle : kPeriodic;
    request.accuracy = std::min(accuracy + 1u, kBestLevel);
    request.interval_ms = intervalMs;
    request.timeout_ms_present = timeoutMs != 0;
    request.timeout_ms = timeoutMs;

    if (!isOpen()) return kFailure;
    forget(kLocStopSession);
    const bool was_active = std::exchange(sessionActive_, true);
    LocationError error = registerEvents();
    if (error == kSuccess) error = toError(client_.sendRequest(kLocStartSession, &request));
    // The receiver may run all the same: then only the answer was lost. A single shot goes on
    // waiting for it.
    if (error != kSuccess && !was_active && !isSingle) stopSession();
    return error;
}

void GeonApiV02::stopSession() {
    if (!std::exchange(sessionActive_, false)) return;
    insist({kLocStopSession, kTimeBasedSession});
    registerEvents();
}

std::uint8_t GeonApiV02::freeSessionNumber() const {
    std::uint8_t number = kTimeBasedSession + 1;
    const auto has_it = [&](const DistanceSession& one) { return one.number == number; };
    while (number != kTimeBasedSession && (distanceSessions_.find(has_it) != nullptr ||
                                           isOutstanding({kLocStopTracking, number}))) {
        ++number;
    }
    return number;
}

LocationError GeonApiV02::startDistanceBasedTracking(std::uint32_t id,
                                                     const LocationOptions& options) {
    const auto is_it = [=](const DistanceSession& one) { return one.id == id; };
    const DistanceSession* running = distanceSessions_.find(is_it);
    const bool is_new = running == nullptr;
    const std::uint8_t number = is_new ? freeSessionNumber() : running->number;
    if (is_new && (number == kTimeBasedSession || !distanceSessions_.add({id, number})))
        return kFailure;

    loc_start_tracking_req request{};
    request.session = number;
    request.interval_s = whole_seconds(options.minInterval);
    request.distance = options.minDistance;
    loc_tracking_ind outcome{};
    LocationError error = registerEvents();
    if (error == kSuccess) error = ask(kLocStartTracking, &request, &outcome);
    if (error == kSuccess && outcome.session != number) error = kFailure;
    if (error != kSuccess && is_new) {
        stopDistanceBasedTracking(id);  // as above, it may run
    }
    return error;
}

void GeonApiV02::stopDistanceBasedTracking(std::uint32_t id) {
    const DistanceSession* session =
        distanceSessions_.find([=](const auto& one) { return one.id == id; });
    if (session == nullptr) return;
    const std::uint8_t number = session->number;
    distanceSessions_.erase_if([=](const DistanceSession& one) { return one.id == id; });
    insist({kLocStopTracking, number});
    if (distanceSessions_.empty()) registerEvents();
}

std::uint32_t GeonApiV02::sessionOf(std::optional<std::uint8_t> number) const {
    if (number == kTimeBasedSession) return kTimeBasedPosition;
    const DistanceSession* session =
        distanceSessions_.find([=](const DistanceSession& one) { return one.number == number; });
    return session != nullptr ? session->id : kOtherPosition;
}

// ---- What must reach the modem

LocationError GeonApiV02::send(const Insistence& what) {
    const loc_session_req session{static_cast<std::uint8_t>(what.number)};
    const loc_remove_geofence_req geofence{what.number, ++transaction_};
    const loc_stop_batching_req batching{what.number, transaction_, {}};
    const loc_release_batch_req batch{transaction_, {}};
    switch (what.message) {
        case kLocStopSession:
            return toError(client_.sendRequest(kLocStopSession, &session));
        case kLocStopTracking:
            return ask<loc_tracking_ind>(kLocStopTracking, &session);
        case kLocRemoveGeofence:
            return ask<loc_remove_geofence_ind>(kLocRemoveGeofence, &geofence);
        case kLocStopBatching:
            return ask<loc_stop_batching_ind>(kLocStopBatching, &batching);
        case kLocReadBatch:
            return readBatch(what.number, false);
        default:
            return ask<loc_release_batch_ind>(kLocReleaseBatch, &batch);
    }
}

void GeonApiV02::insist(const Insistence& what) {
    if (!isOpen()) return;  // it has ended with the engine
    const LocationError error = send(what);
    // An invalid parameter is something that has ended before, while the answer was lost.
    if (error == kSuccess || error == kInvalidParameter) return;
    if (!outstanding_.add(what)) LOC_LOG(ERROR, "no memory to send %u again", what.message);
    againTimer_.start();
}

// A request that fails lets the others wait, so that a silent modem does not hold the task up.
void GeonApiV02::askAgain() {
    if (isOpen() && client_.eventMask() != wantedMask() && registerEvents() != kSuccess) return;
    while (isOpen() && !outstanding_.empty()) {
        const LocationError error = send(outstanding_[0]);
        if (error != kSuccess && error != kInvalidParameter) return void(againTimer_.start());
        outstanding_.erase(outstanding_.begin());
    }
}

bool GeonApiV02::isOutstanding(const Insistence& what) const {
    return outstanding_.find([&](const Insistence& one) {
        return one.message == what.message && one.number == what.number;
    }) != nullptr;
}

void GeonApiV02::forget(std::uint32_t message) {
    outstanding_.erase_if([=](const Insistence& one) { return one.message == message; });
}

LocationError GeonApiV02::getBestAvailablePosition(Location* position) {
    const loc_transaction_req request{++transaction_};
    loc_best_position_ind outcome{};
    if (ask(kLocGetBestPosition, &request, &outcome) != kSuccess) return kNoBestPosition;
    if (!outcome.latitude_present || !outcome.longitude_present || !outcome.accuracy_present) {
        LOC_LOG(ERROR, "One of lat/long/accuracy missing.");
        return kNoBestPosition;
    }
    *position = toLocation(outcome);
    position->flags |= DXI_LOCATION_BEST_AVAIL_POS_BIT;
    return kSuccess;
}

LocationError GeonApiV02::requestWwanFix() {
    const loc_transaction_req request{++transaction_};
    return toError(client_.sendRequest(kLocGetTerrestrialFix, &request));
}

// ---- Geofences

LocationError GeonApiV02::addGeofence(std::uint32_t transaction, const GeofenceInfo& area,
                                      const GeofenceOption& option, std::uint32_t confidence,
                                      std::uint32_t* engineId) {
    if (std::isnan(area.latitude + area.longitude) ||
        !(area.radius >= 0 && area.radius <= UINT32_MAX)) {
        return kInvalidParameter;
    }
    loc_add_geofence_req request{};
    request.transaction = transaction;
    request.latitude = area.latitude;
    request.longitude = area.longitude;
    request.radius = static_cast<std::uint32_t>(area.radius);
    request.breach_mask = option.breach_mask & (DXI_GEOFENCE_ENTER_BIT | DXI_GEOFENCE_EXIT_BIT);
    request.confidence_present = request.responsiveness_s_present = 1;
    request.confidence = confidence == 2 || confidence == 3 ? confidence : 1;
    request.responsiveness_s = whole_seconds(option.responsiveness_ms);
    if (option.dwell_time != 0) {
        request.dwell_s_present = request.dwell_mask_present = 1;
        request.dwell_s = option.dwell_time;
        request.dwell_mask =
            (option.breach_mask & (DXI_GEOFENCE_DWELL_IN_BIT | DXI_GEOFENCE_DWELL_OUT_BIT)) >> 2;
    }
    loc_add_geofence_ind outcome{};
    if (const LocationError error = ask(kLocAddGeofence, &request, &outcome); error != kSuccess) {
        return error;
    }
    if (!outcome.success || !outcome.geofence_present) return kFailure;
    *engineId = outcome.geofence;
    if (outcome.transaction == transaction) return kSuccess;
    removeGeofence(outcome.geofence);  // the late answer to an earlier request
    return kFailure;
}

void GeonApiV02::removeGeofence(std::uint32_t engineId) { insist({kLocRemoveGeofence, engineId}); }

// ---- The batch

LocationError GeonApiV02::askBatchSize() {
    loc_batch_size_req request{};
    request.transaction = ++transaction_;
    request.size = wantedBatchSize_;
    loc_batch_size_ind outcome{};
    if (const LocationError error = ask(kLocGetBatchSize, &request, &outcome); error != kSuccess) {
        return error;
    }
    batchSize_ = outcome.size;
    return batchSize_ != 0 ? kSuccess : kFailure;
}

LocationError GeonApiV02::startBatching(std::uint32_t id, const LocationOptions& options,
                                        const BatchingSettings& settings) {
    forget(kLocStopBatching);
    forget(kLocReleaseBatch);
    if (batchSize_ == 0) {
        if (const LocationError error = askBatchSize(); error != kSuccess) return error;
    }
    loc_start_batching_req request{};
    request.session = id;
    request.interval_ms_present = options.minInterval != kNotGiven;
    request.interval_ms = options.minInterval;
    request.distance_present = options.minDistance != kNotGiven;
    request.distance = options.minDistance;
    if (request.distance_present)
        LOC_LOG(MEDIUM, "Batching distance is %d.", int(request.distance));
    request.accuracy_present = request.batch_all_present = 1;
    request.accuracy = settings.accuracy == 1 || settings.accuracy == 2 ? settings.accuracy + 1 : 1;
    request.timeout_ms_present = settings.timeoutMs != 0;
    request.timeout_ms = settings.timeoutMs;
    request.batch_all = settings.batchAll;
    const LocationError error = ask<loc_start_batching_ind>(kLocStartBatching, &request);
    const bool was_active = std::exchange(batchingActive_, true);
    if (error != kSuccess && !was_active) stopBatching(id);
    return error;
}

void GeonApiV02::stopBatching(std::uint32_t id) {
    if (std::exchange(batchingActive_, false)) insist({kLocStopBatching, id});
}

LocationError GeonApiV02::readBatch(std::uint32_t count, bool reportsNone) {
    loc::List<Location> positions;
    LocationError error = kSuccess;
    while (positions.size() < count) {
        loc_read_batch_ind outcome{};
        constexpr std::uint32_t kMostAtOnce = std::extent_v<decltype(outcome.positions)>;
        loc_read_batch_req request{};
        request.count = std::min<std::uint32_t>(count - positions.size(), kMostAtOnce);
        request.transaction = ++transaction_;
        // The engine forgets what it hands out, so the room is made first.
        error = positions.reserve(positions.size() + kMostAtOnce)
                    ? ask(kLocReadBatch, &request, &outcome)
                    : kFailure;
        if (error != kSuccess || outcome.positions_count == 0) break;
        for (const auto& entry : std::span(outcome.positions, outcome.positions_count)) {
            positions.add_reserved(toLocation(entry));
        }
    }
    if (positions.size() > count) {
        LOC_LOG(ERROR, "%zu batched positions for %u that were asked for", positions.size(), count);
        sort_by_time(positions);
    }
    if (!positions.empty() || (error == kSuccess && reportsNone)) {
        const std::span<const Location> all(positions);
        report(&GeonListener::reportLocations, all.last(std::min<std::size_t>(count, all.size())));
    }
    return error;
}

void GeonApiV02::releaseBatch() {
    forget(kLocReadBatch);
    batchingActive_ = false;
    if (std::exchange(batchSize_, 0) != 0) insist({kLocReleaseBatch, 0});
}

// ---- The engine's own state

LocationError GeonApiV02::getBackoffTime(LocationMetaData* data) {
    const loc_transaction_req request{++transaction_};
    loc_backoff_ind outcome{};
    if (const LocationError error = ask(kLocGetBackoff, &request, &outcome); error != kSuccess) {
        return error;
    }
    *data = {};
    take(*data, LocationMetaData::kBackoffTime, data->backoffMs, outcome.backoff_s_present,
         std::min<std::uint64_t>(outcome.backoff_s * 1000ull, UINT32_MAX));
    take(*data, LocationMetaData::kGeofenceDistance, data->geofenceDistance,
         outcome.geofence_distance_present, outcome.geofence_distance);
    if (data->flags != 0) return kSuccess;
    LOC_LOG(ERROR, "Neither backoff nor distance to gf valid");
    return kFailure;
}

LocationError GeonApiV02::getGnssEnergyConsumed(LocationMetaData* data) {
    loc_energy_ind outcome{};
    if (const LocationError error = ask(kLocGetEnergy, nullptr, &outcome); error != kSuccess) {
        return error;
    }
    *data = {
        .flags = LocationMetaData::kEnergySinceLastBoot | LocationMetaData::kEnergySinceFirstBoot,
        .energySinceLastBoot = outcome.since_last_boot,
        .energySinceFirstBoot = outcome.since_first_boot};
    return kSuccess;
}

}  // namespace geon_core
