// How the device names itself to an assistance server.
#pragma once

#include "dataservices/location/orbd/config.h"
#include "dataservices/location/orbd/items.h"
#include "dataservices/location/orbd/text.h"

namespace geon_orbd {

struct OrbdUserAgent {
    OrbdUserAgent(const OrbdConfig& config, const OrbdNvItems& items);

    Text text;
    // The software's version is told until one download with it has succeeded.
    bool carriesVersion;
};

}  // namespace geon_orbd
