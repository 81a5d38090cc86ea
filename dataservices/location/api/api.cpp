#include "dataservices/location/api/api.h"

#include "core/kernel/static_mutex.h"
#include "dataservices/location/adapters/flp.h"
#include "dataservices/location/adapters/geofence.h"
#include "dataservices/location/api/loc_cfg.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("LocationAPI");

namespace {

using geon_core::assistance;
using geon_core::FlpLocationAdapter;
using geon_core::GeofenceAdapter;
using geon_core::GeonAdapterBase;

constexpr char kContextName[] = "loc-api";

struct Client {
    LocationAPI* api;
    bool has_tracking = false, has_geofences = false;  // the adapters that know it
};

struct Data : loc::Allocated {
    explicit Data(MsgTask& worker) : task(worker) {}

    MsgTask& task;
    loc::List<Client> clients;
    LocationControlAPI* control = nullptr;
    FlpLocationAdapter* tracking = nullptr;
    GeofenceAdapter* geofences = nullptr;
    bool is_gnss_on = false, is_terrestrial_on = false;
};

struct {
    StaticMutex mutex;
    LocationConfig config;
    Data* data = nullptr;  // from the first client on, for ever
} g;

// ---- Configuration

void read_config() {
    LocationConfig& c = g.config = {};
    const loc_config_entry table[] = {
        loc_number_entry("LOCATION_ENABLED", c.enabled),
        loc_number_entry("BATCH_SIZE", c.batchSize),
        loc_number_entry("BATCH_SESSION_TIMEOUT", c.batchSessionTimeout),
        loc_number_entry("ACCURACY", c.accuracy),
        loc_number_entry("MODE", c.mode),
        loc_number_entry("INTERMEDIATE_POS", c.intermediatePositions),
        loc_number_entry("SINGLESHOT_TIMEOUT", c.singleShotTimeoutMs),
        loc_number_entry("WWAN_ACCURACY_THRESHOLD", c.wwanAccuracyThreshold),
        loc_number_entry("NMEA_PROVIDER", c.nmeaProvider),
        loc_number_entry("BATCH_ALL_POS", c.batchAllPositions),
        loc_number_entry("ORBD_INT_DL_WAIT_TIME", c.integrityWaitSeconds),
        loc_number_entry("ORBD_INT_DL_RETRY_LIMIT", c.integrityRetryLimit),
        loc_number_entry("NO_ZPP_BEFORE_WWAN", c.noZppBeforeWwan),
        loc_number_entry("DISABLE_NMEA_TIME_CHECK", c.disableNmeaTimeCheck),
        loc_number_entry("NMEA_FOR_INTERMEDIATE_POS", c.nmeaForIntermediate),
    };
    loc_read_conf(kLocationConfigFile, table);
    LOC_LOG(HIGH,
            "enabled %d, batchSize %u accuracy %u batchingTimeout %u mode %u intermediate_pos %u",
            int(c.enabled), c.batchSize, c.accuracy, c.batchSessionTimeout, c.mode,
            c.intermediatePositions);
    LOC_LOG(HIGH, "singleshotTimeout %u wwanAccuracyThreshold %u nmeaProvider %u batchAllPos %u",
            c.singleShotTimeoutMs, c.wwanAccuracyThreshold, c.nmeaProvider, c.batchAllPositions);
    LOC_LOG(HIGH,
            "intDlWaitTime %u intDlRetryLimit %u noZppBeforeWwan %u noNmeaTimeCheck %u "
            "intermediateNmea %u",
            c.integrityWaitSeconds, c.integrityRetryLimit, c.noZppBeforeWwan,
            c.disableNmeaTimeCheck, c.nmeaForIntermediate);
}

bool make_data() {
    if (g.data != nullptr) return true;
    read_config();
    if (g.config.enabled == 0) {
        LOC_LOG(ERROR, "location is disabled in %s", kLocationConfigFile);
        return false;
    }
    const geon_core::ContextBase* context = geon_core::LocDualContext::getContext(kContextName);
    if (context != nullptr) g.data = new Data(context->task());
    if (g.data == nullptr) LOC_LOG(ERROR, "no memory for the location services");
    return g.data != nullptr;
}

// ---- Adapters come

geon_core::DelaySettings delay_settings() {
    return {g.config.integrityWaitSeconds, g.config.integrityRetryLimit};
}

geon_core::FlpSettings tracking_settings() {
    const LocationConfig& c = g.config;
    const auto accuracy = static_cast<std::uint8_t>(c.accuracy);
    return {.batching = {accuracy, c.batchSessionTimeout, c.batchAllPositions != 0},
            .accuracy = accuracy,
            .intermediatePositions = static_cast<std::uint8_t>(c.intermediatePositions) != 0,
            .wwanAccuracyThreshold = c.wwanAccuracyThreshold,
            .modemWritesNmea = c.nmeaProvider != 0,
            .delay = delay_settings(),
            .noZppBeforeWwan = c.noZppBeforeWwan != 0,
            .skipNmeaTimeCheck = c.disableNmeaTimeCheck != 0,
            .nmeaForIntermediate = c.nmeaForIntermediate != 0};
}

// What a control client changes meanwhile, it puts right when it goes.
void switch_gnss(bool on) {
    if (std::exchange(g.data->is_gnss_on, on) != on)
        g.data->task.postSurely("MsgEnableGnss", [=] { assistance.setGnssEnabled(on); });
}

void switch_terrestrial(bool on) {
    if (std::exchange(g.data->is_terrestrial_on, on) != on) assistance.switchTerraWwan(on);
}

bool make_tracking_adapter() {
    FlpLocationAdapter*& adapter = g.data->tracking;
    if (adapter != nullptr) return true;
    adapter = GeonAdapterBase::create<FlpLocationAdapter>(kContextName, tracking_settings());
    if (adapter == nullptr) return false;
    adapter->initializeCommand(g.config.batchSize);
    switch_gnss(true);
    return true;
}

bool make_geofence_adapter() {
    GeofenceAdapter*& adapter = g.data->geofences;
    if (adapter != nullptr) return true;
    adapter = GeonAdapterBase::create<GeofenceAdapter>(kContextName, delay_settings());
    if (adapter == nullptr) return false;
    switch_gnss(true);
    return true;
}

// False when an adapter that it needs could not be made.
bool join_adapters(Client& client, const LocationCallbacks& callbacks) {
    Data& data = *g.data;
    if (client.has_tracking || callbacks.tracking || callbacks.batching || callbacks.singleShot ||
        callbacks.gnssData || callbacks.metaData) {
        // The control client keeps the adapter over the last client's end, so none registers now.
        if (data.tracking != nullptr)
            data.task.postSurely("OrbdInitMessage", assistance.initOrbdIfNot);
        if (!(client.has_tracking = make_tracking_adapter())) return false;
        data.tracking->addClientCommand(client.api, callbacks);
    }
    if (client.has_geofences || callbacks.geofenceBreach != nullptr) {
        if (!(client.has_geofences = make_geofence_adapter())) return false;
        data.geofences->addClientCommand(client.api, callbacks);
    }
    if (callbacks.singleShot != nullptr) switch_terrestrial(true);
    return true;
}

// ---- Adapters go

// Adapters leave the data at once, and end in their task: a client that comes meanwhile gets new
// ones.
void remove_idle_adapters() {
    Data& data = *g.data;
    if (!data.clients.empty()) return;
    FlpLocationAdapter* tracking =
        data.control == nullptr ? std::exchange(data.tracking, nullptr) : nullptr;
    if (data.control == nullptr) switch_gnss(false);
    switch_terrestrial(false);
    if (tracking != nullptr) tracking->cleanUpCommand();
    if (GeofenceAdapter* geofences = std::exchange(data.geofences, nullptr))
        geofences->cleanUpCommand();
}

// ---- Clients

bool is_whole(const LocationCallbacks& callbacks) {
    if (callbacks.capabilities && callbacks.response && callbacks.collectiveResponse) return true;
    LOC_LOG(ERROR, "a callback is missing: capabilities %p response %p collective response %p",
            reinterpret_cast<void*>(callbacks.capabilities),
            reinterpret_cast<void*>(callbacks.response),
            reinterpret_cast<void*>(callbacks.collectiveResponse));
    return false;
}

Client* find(const LocationAPI* api) {
    Client* client = g.data->clients.find([=](const Client& one) { return one.api == api; });
    if (client == nullptr) LOC_LOG(ERROR, "unknown client %p", static_cast<const void*>(api));
    return client;
}

void remove(Client& client) {
    Data& data = *g.data;
    LocationAPI* const api = client.api;
    if (client.has_tracking) data.tracking->removeClientCommand(api);
    if (client.has_geofences) data.geofences->removeClientCommand(api);
    data.clients.erase(&client);
    data.task.postSurely("MsgFreeClient", [api] { delete api; });
    if (data.clients.empty()) assistance.lastClientDestroyed();
    remove_idle_adapters();
}

// What `command(adapter)` answers, when that adapter knows the client.
template <typename Adapter, typename Command>
auto through(const LocationAPI* api, bool Client::*is_known, Adapter* Data::*adapter,
             Command command) {
    const Lock lock(g.mutex);
    const Client* client = find(api);
    if (client != nullptr && client->*is_known) return command(*(g.data->*adapter));
    LOC_LOG(ERROR, "no adapter for client %p", static_cast<const void*>(api));
    return decltype(command(*(g.data->*adapter)))();
}

template <typename Command, typename... Arguments>
auto to_tracking(LocationAPI* api, Command command, const Arguments&... arguments) {
    return through(api, &Client::has_tracking, &Data::tracking, [&](FlpLocationAdapter& adapter) {
        return (adapter.*command)(api, arguments...);
    });
}

template <typename Command, typename... Arguments>
auto to_geofences(LocationAPI* api, Command command, const Arguments&... arguments) {
    return through(api, &Client::has_geofences, &Data::geofences,
                   [&](GeofenceAdapter& adapter) { return (adapter.*command)(api, arguments...); });
}

}  // namespace

LocationAPI* LocationAPI::createInstance(const LocationCallbacks& callbacks) {
    if (!is_whole(callbacks)) return nullptr;
    const Lock lock(g.mutex);
    if (!make_data()) return nullptr;
    loc::List<Client>& clients = g.data->clients;
    LocationAPI* api = clients.reserve(clients.size() + 1) ? new LocationAPI : nullptr;
    if (api == nullptr) return nullptr;
    clients.add_reserved({api});
    if (join_adapters(clients.end()[-1], callbacks)) return api;
    remove(clients.end()[-1]);
    return nullptr;
}

void LocationAPI::destroy() {
    const Lock lock(g.mutex);
    if (Client* client = find(this)) remove(*client);
}

void LocationAPI::updateCallbacks(const LocationCallbacks& callbacks) {
    const Lock lock(g.mutex);
    if (Client* client = find(this); client != nullptr && is_whole(callbacks))
        join_adapters(*client, callbacks);
}

const LocationConfig& LocationAPI::config() { return g.config; }

bool LocationAPI::isEnabled() {
    return g.data == nullptr || g.data->control == nullptr || g.data->control->isGnssEnabled();
}

std::uint32_t LocationAPI::pendingMessages() {
    return g.data != nullptr ? g.data->task.pending() : 0;
}

std::uint32_t LocationAPI::startTracking(const LocationOptions& options) {
    return to_tracking(this, &FlpLocationAdapter::startTrackingCommand, options, false);
}

bool LocationAPI::stopTracking(std::uint32_t id) {
    return to_tracking(this, &FlpLocationAdapter::stopTrackingCommand, id);
}

bool LocationAPI::updateTrackingOptions(std::uint32_t id, const LocationOptions& options) {
    return to_tracking(this, &FlpLocationAdapter::updateTrackingOptionsCommand, id, options);
}

std::uint32_t LocationAPI::startBatching(const LocationOptions& options) {
    return to_tracking(this, &FlpLocationAdapter::startBatchingCommand, options);
}

bool LocationAPI::stopBatching(std::uint32_t id) {
    return to_tracking(this, &FlpLocationAdapter::stopBatchingCommand, id);
}

bool LocationAPI::updateBatchingOptions(std::uint32_t id, const LocationOptions& options) {
    return to_tracking(this, &FlpLocationAdapter::updateBatchingOptionsCommand, id, options);
}

bool LocationAPI::getBatchedLocations(std::uint32_t id, std::uint32_t count) {
    return to_tracking(this, &FlpLocationAdapter::getBatchedLocationsCommand, id, count);
}

loc::List<std::uint32_t> LocationAPI::addGeofences(std::size_t count, const GeofenceOption* options,
                                                   const GeofenceInfo* areas) {
    if (count == 0) return {};
    return to_geofences(this, &GeofenceAdapter::addGeofencesCommand, count, options, areas);
}

bool LocationAPI::removeGeofences(std::span<const std::uint32_t> ids) {
    return to_geofences(this, &GeofenceAdapter::removeGeofencesCommand, ids);
}

void LocationAPI::modifyGeofences() { GeofenceAdapter::modifyGeofencesCommand(); }
void LocationAPI::pauseGeofences() { GeofenceAdapter::pauseGeofencesCommand(); }
void LocationAPI::resumeGeofences() { GeofenceAdapter::resumeGeofencesCommand(); }

std::uint32_t LocationAPI::getSingleShot(std::uint32_t powerLevel) {
    const SingleShotOptions options{sizeof options, static_cast<std::uint8_t>(g.config.mode),
                                    powerLevel == 1, g.config.singleShotTimeoutMs};
    return to_tracking(this, &FlpLocationAdapter::getSingleShotCommand, options);
}

bool LocationAPI::cancelSingleShot(std::uint32_t id) {
    return to_tracking(this, &FlpLocationAdapter::cancelSingleShotCommand, id);
}

std::uint32_t LocationAPI::getBestAvailablePosition() {
    return to_tracking(this, &FlpLocationAdapter::getBestAvailablePositionCommand);
}

std::uint32_t LocationAPI::startGnssData() {
    constexpr std::uint32_t kIntervalMs = 1000;
    const LocationOptions options{sizeof options, kIntervalMs, 0, g.config.mode};
    return to_tracking(this, &FlpLocationAdapter::startTrackingCommand, options, true);
}

std::uint32_t LocationAPI::getBackoffTime() {
    return to_tracking(this, &FlpLocationAdapter::getBackoffTimeCommand);
}

std::uint32_t LocationAPI::getGnssEnergyConsumed() {
    return to_tracking(this, &FlpLocationAdapter::getGnssEnergyConsumedCommand);
}

// ---- The control client

LocationControlAPI* LocationControlAPI::createInstance(const LocationControlCallbacks& callbacks) {
    const Lock lock(g.mutex);
    if (!make_data() || callbacks.response == nullptr) return nullptr;
    LocationControlAPI*& control = g.data->control;
    if (control == nullptr) control = new LocationControlAPI;
    if (control == nullptr || !make_tracking_adapter()) {
        delete std::exchange(control, nullptr);
        return nullptr;
    }
    g.data->tracking->setControlCallbacksCommand(callbacks);
    return control;
}

void LocationControlAPI::destroy() {
    const Lock lock(g.mutex);
    if (g.data->control != this) return LOC_LOG(ERROR, "unknown control client");
    g.data->tracking->setControlCallbacksCommand({});
    // Without a control client GNSS counts as enabled.
    if (!gnss_) g.data->tracking->enableCommand(LocationTechnologyType::kGnss);
    delete std::exchange(g.data->control, nullptr);
    remove_idle_adapters();
}

std::uint32_t LocationControlAPI::enable(LocationTechnologyType technology) {
    const Lock lock(g.mutex);
    if (technology == LocationTechnologyType::kGnss) gnss_ = true;
    if (technology == LocationTechnologyType::kTerrestrial) terrestrial_ = true;
    return g.data->tracking->enableCommand(technology);
}

std::uint32_t LocationControlAPI::disable(LocationTechnologyType technology) {
    const Lock lock(g.mutex);
    if (technology == LocationTechnologyType::kGnss) gnss_ = false;
    return g.data->tracking->disableCommand(technology);
}

std::uint32_t LocationControlAPI::enableTerraWwan() {
    const Lock lock(g.mutex);
    terrestrial_ = true;
    return g.data->tracking->enableTerraWwanCommand();
}

std::uint32_t LocationControlAPI::disableTerraWwan() {
    const Lock lock(g.mutex);
    terrestrial_ = false;
    return g.data->tracking->disableTerraWwanCommand();
}
