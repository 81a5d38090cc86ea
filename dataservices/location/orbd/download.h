// Fetches the assistance or the integrity file. It waits for the network, so it runs in the
// download task, while the data call is up.
#pragma once

#include <utility>

#include "dataservices/location/net/net.h"
#include "dataservices/location/orbd/address.h"
#include "dataservices/location/orbd/awake.h"
#include "dataservices/location/orbd/items.h"
#include "dataservices/location/orbd/jitter.h"

namespace geon_orbd {

class OrbdDataRequest {
  public:
    OrbdDataRequest(const OrbdConfig& config, OrbdNvItems& items, LocNetIface& net);

    // Tries the servers in a random order. `body` is empty unless it succeeds.
    Status download(DownloadType type, const ServerNames& servers, loc::List<char>* body);
    // What has kept the module on since a server was there; the caller lets it sleep.
    std::int32_t takeAwake() { return std::exchange(awake_, kNotAwake); }

  private:
    void countOne(const char* counter);
    bool isWithinLimit(const char* counter, std::uint32_t limit, DownloadType type) const;
    Status downloadWithRedirects(const char* url, DownloadType type, Region region,
                                 loc::List<char>* body);
    Status get(const Address& address, loc::List<char>* body, Text* location);
    std::uint32_t secondsForBrokenFiles() const;

    const OrbdConfig& config_;
    OrbdNvItems& items_;
    LocNetIface& net_;
    Jitter jitter_;
    std::int32_t awake_ = kNotAwake;
    const char* broken_ = nullptr;  // one of `kBrokenFiles`
};

}  // namespace geon_orbd
