// Tells the engine the device's pseudo client id whenever it comes up.
#pragma once

#include "dataservices/location/adapters/adapters.h"

namespace geon_pcid {

class GeonPcidAdapter final : public geon_core::GeonAdapterBase {
  public:
    static GeonPcidAdapter* create() {
        return GeonAdapterBase::create<GeonPcidAdapter>("pcid-loc-api");
    }
    explicit GeonPcidAdapter(geon_core::ContextBase& context)
        : GeonAdapterBase(context, 0, "PcidCleanUp") {}

    void handleEngineUpEvent() override;
};

}  // namespace geon_pcid
