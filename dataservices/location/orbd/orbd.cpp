#include "dataservices/location/orbd/orbd.h"

#include "dataservices/location/adapters/pcid.h"
#include "dataservices/location/orbd/client.h"

namespace geon_orbd {
namespace {

using namespace geon_core;

constexpr char kContextName[] = "orbd-loc-api";

ConcurrentOrbdInfoCache g_cache;

class OrbdGeonAdapter final : public GeonAdapterBase {
  public:
    explicit OrbdGeonAdapter(ContextBase& context)
        : GeonAdapterBase(context, kAssistanceEvents, "OrbdCleanUp"),
          client(*this, engine_, g_cache) {}

    void handleEngineUpEvent() override {
        GeonAdapterBase::handleEngineUpEvent();
        client.onEngineUp();
    }
    bool requestTime() override {
        client.requestTime(false, kEngineSource);
        return true;
    }
    bool requestOrbdData() override {
        if (!client.passesRateCheck()) return false;
        client.requestAssistance(false, kEngineSource);
        return true;
    }
    bool reportOrbdConfigInfo(const OrbdConfigInfo& info) override {
        client.onReceiveOrbdConfigInfo(info);
        return true;
    }
    bool reportOrbdServers(const ServerNames& servers) override {
        client.onReceiveOrbdServers(servers);
        return true;
    }

    OrbdClient client;
};

struct OrbdSystem {
    OrbdGeonAdapter* adapter = nullptr;
    geon_pcid::GeonPcidAdapter* pcid = nullptr;
} g_system;

// What there was no memory for is made at the next registration.
void initOrbdIfNot() {
    const bool was_enabled = std::exchange(g_cache.orbdEnabled, true);
    if (g_system.adapter == nullptr)
        g_system.adapter = GeonAdapterBase::create<OrbdGeonAdapter>(kContextName);
    if (g_system.pcid == nullptr) g_system.pcid = geon_pcid::GeonPcidAdapter::create();
    // A control client has kept GNSS enabled.
    if (!was_enabled && g_cache.gnssEnabled && g_system.adapter != nullptr)
        g_system.adapter->client.onGnssChange();
}

void setGnssEnabled(bool enabled) {
    g_cache.gnssEnabled = enabled;
    if (g_system.adapter != nullptr) g_system.adapter->client.onGnssChange();
}

void lastClientDestroyed() {
    if (ContextBase* context = LocDualContext::getContext(kContextName)) {
        context->task().postSurely("OrbdDisableMessage", [] { g_cache.orbdEnabled = false; });
    }
}

}  // namespace

void install() {
    assistance.initOrbdIfNot = initOrbdIfNot;
    assistance.setGnssEnabled = setGnssEnabled;
    assistance.lastClientDestroyed = lastClientDestroyed;
    assistance.isIntegrityDownloadDue = [] {
        return g_system.adapter != nullptr &&
               g_system.adapter->client.minimumTimeToIntegrity() == 0;
    };
    assistance.requestIntegrityDownload = [] {
        g_system.adapter->client.requestIntegrity(false, true);
    };
}

}  // namespace geon_orbd
