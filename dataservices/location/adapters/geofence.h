// The geofences of all clients. They keep their ids over a restart of the engine.
#pragma once

#include "dataservices/location/adapters/adapters.h"

namespace geon_core {

class GeofenceAdapter final : public GeonAdapterBase {
  public:
    GeofenceAdapter(ContextBase& context, const DelaySettings& delay);

    void addClientCommand(LocationAPI* client, const LocationCallbacks& callbacks);
    void removeClientCommand(LocationAPI* client);

    // Both are answered by the collective response. The new ids; none when there is no memory. With
    // a null array each geofence is answered as an invalid parameter.
    loc::List<std::uint32_t> addGeofencesCommand(LocationAPI* client, std::size_t count,
                                                 const GeofenceOption* options,
                                                 const GeofenceInfo* areas);
    bool removeGeofencesCommand(LocationAPI* client, std::span<const std::uint32_t> ids);

    // These only say that they are not supported.
    static void modifyGeofencesCommand();
    static void pauseGeofencesCommand();
    static void resumeGeofencesCommand();

    bool reportGeofenceBreach(std::uint32_t engineId, const Location& position,
                              dxi_loc_breach_type type, std::uint64_t time) override;

  private:
    struct Geofence {
        Key key;
        GeofenceOption option;
        GeofenceInfo area;
        std::uint32_t engineId = 0;
        std::uint32_t opening = 0;  // of the engine that has it
    };

    void settle() override;
    bool isInEngine(const Geofence& geofence) const;
    LocationError addToEngine(Geofence& geofence);
    LocationError add(Geofence geofence);
    LocationError remove(Key key);

    loc::List<Geofence> geofences_;
};

}  // namespace geon_core
