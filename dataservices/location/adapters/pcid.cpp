#include "dataservices/location/adapters/pcid.h"

#include "dataservices/location/store/store.h"

namespace geon_pcid {

void GeonPcidAdapter::handleEngineUpEvent() {
    const std::uint64_t pcid = loc_get_pcid();
    if (pcid != 0) post("MyMessage", [this, pcid] { engine_.injectGeonPcid(pcid); });
}

}  // namespace geon_pcid
