#include "dataservices/location/adapters/geofence.h"

#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("GeofenceAdapter");

namespace geon_core {
namespace {

using enum LocationError;

constexpr std::uint32_t kConfidence = 3;

// A command's arrays, made in the caller's thread: its answer then needs no memory.
struct Batch {
    [[nodiscard]] bool make(std::size_t count) { return ids.resize(count) && errors.resize(count); }

    loc::List<std::uint32_t> ids;
    loc::List<LocationError> errors;
    loc::List<GeofenceOption> options;
    loc::List<GeofenceInfo> areas;
};

}  // namespace

GeofenceAdapter::GeofenceAdapter(ContextBase& context, const DelaySettings& delay)
    : GeonAdapterBase(context, kBreachEvents | kDwellEvents, "GeofenceCleanUp", delay) {}

void GeofenceAdapter::addClientCommand(LocationAPI* client, const LocationCallbacks& callbacks) {
    postSurely("MsgAddClient", [=, this] { addClient(client, callbacks); });
}

void GeofenceAdapter::removeClientCommand(LocationAPI* client) {
    postSurely("MsgRemoveClient", [=, this] {
        geofences_.erase_if([&](const Geofence& one) {
            if (one.key.client != client) return false;
            if (isInEngine(one)) engine_.removeGeofence(one.engineId);
            return true;
        });
        eraseClient(client);
    });
}

loc::List<std::uint32_t> GeofenceAdapter::addGeofencesCommand(LocationAPI* client,
                                                              std::size_t count,
                                                              const GeofenceOption* options,
                                                              const GeofenceInfo* areas) {
    Batch batch;
    loc::List<std::uint32_t> ids;
    if (count > kLocMostGeofences || !batch.make(count)) return {};
    if (options != nullptr && areas != nullptr &&
        !(batch.options.append({options, count}) && batch.areas.append({areas, count}))) {
        return {};
    }
    std::ranges::generate(batch.ids, generateSessionId);
    if (!ids.append(batch.ids)) return {};
    auto run = [this, all = std::move(batch)](const Client& owner) {
        for (std::size_t i = 0; i < all.ids.size(); ++i) {
            all.errors[i] = all.areas.empty()
                                ? kInvalidParameter
                                : add({{owner.api, all.ids[i]}, all.options[i], all.areas[i]});
        }
        owner.callbacks.collectiveResponse(owner.api, all.errors, all.ids);
    };
    if (!postCommand("MsgAddGeofences", {client, 0}, std::move(run), "Add geofence")) return {};
    return ids;
}

bool GeofenceAdapter::removeGeofencesCommand(LocationAPI* client,
                                             std::span<const std::uint32_t> ids) {
    Batch batch;
    if (ids.size() > kLocMostGeofences || !batch.make(ids.size())) return false;
    std::ranges::copy(ids, batch.ids.begin());
    return postCommand("MsgRemoveGeofences", {client, 0},
                       [this, all = std::move(batch)](const Client& owner) {
                           for (std::size_t i = 0; i < all.ids.size(); ++i)
                               all.errors[i] = remove({owner.api, all.ids[i]});
                           owner.callbacks.collectiveResponse(owner.api, all.errors, all.ids);
                       });
}

void GeofenceAdapter::modifyGeofencesCommand() {
    LOC_LOG(ERROR, "modifyGeofencesCommand() unsupported.");
}
void GeofenceAdapter::pauseGeofencesCommand() {
    LOC_LOG(ERROR, "pauseGeofencesCommand() unsupported.");
}
void GeofenceAdapter::resumeGeofencesCommand() {
    LOC_LOG(ERROR, "resumeGeofencesCommand() unsupported.");
}

bool GeofenceAdapter::reportGeofenceBreach(std::uint32_t engineId, const Location& position,
                                           dxi_loc_breach_type type, std::uint64_t time) {
    const Geofence* geofence = geofences_.find(
        [&](const Geofence& one) { return one.engineId == engineId && isInEngine(one); });
    const Client* client = geofence != nullptr ? findClient(geofence->key.client) : nullptr;
    if (client == nullptr || client->callbacks.geofenceBreach == nullptr) return false;
    client->callbacks.geofenceBreach(
        client->api,
        {.count = 1, .ids = &geofence->key.id, .fix = position, .type = type, .timestamp = time});
    return true;
}

void GeofenceAdapter::settle() {
    for (Geofence& geofence : geofences_) {
        if (!engine_.isOpen() || isInEngine(geofence) || addToEngine(geofence) == kSuccess)
            continue;
        LOC_LOG(ERROR, "geofence %u was not added again", geofence.key.id);
        // Next time the others come first.
        std::rotate(&geofence, &geofence + 1, geofences_.end());
        return settleLater();
    }
}

bool GeofenceAdapter::isInEngine(const Geofence& geofence) const {
    return engine_.isOpen() && geofence.opening == engine_.opening();
}

LocationError GeofenceAdapter::addToEngine(Geofence& geofence) {
    const LocationError error = engine_.addGeofence(geofence.key.id, geofence.area, geofence.option,
                                                    kConfidence, &geofence.engineId);
    if (error == kSuccess) geofence.opening = engine_.opening();
    return error;
}

LocationError GeofenceAdapter::add(Geofence geofence) {
    const auto is_its = [&](const Geofence& one) { return one.key.client == geofence.key.client; };
    if (geofences_.count(is_its) == kLocMostGeofences ||
        !geofences_.reserve(geofences_.size() + 1)) {
        return kFailure;
    }
    const LocationError error = addToEngine(geofence);
    if (error == kSuccess) geofences_.add_reserved(geofence);
    return error;
}

LocationError GeofenceAdapter::remove(Key key) {
    Geofence* geofence = geofences_.find([=](const Geofence& one) { return one.key == key; });
    if (geofence == nullptr) return kUnknownId;
    if (isInEngine(*geofence)) engine_.removeGeofence(geofence->engineId);
    geofences_.erase(geofence);
    return kSuccess;
}

}  // namespace geon_core
