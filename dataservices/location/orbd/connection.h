// One connection to an assistance server, over the client's data call. It closes itself.
#pragma once

#include "dataservices/location/net/net.h"
#include "dataservices/location/orbd/address.h"

namespace geon_orbd {

class PalNetIf {
  public:
    explicit PalNetIf(LocNetIface& net) : net_(net) {}
    PalNetIf(const PalNetIf&) = delete;
    ~PalNetIf();

    // Once. `caFile` has the authorities for a secure address.
    Status connect(const Address& address, const char* caFile);
    Status send(std::string_view text) const;
    // 0: the server has ended, failed, or been silent for a minute.
    std::size_t receive(std::span<char> buffer) const;

  private:
    Status resolve(const char* host, std::uint16_t port);
    Status openSocket();
    bool shakeHands(const char* host, const char* caFile);

    LocNetIface& net_;
    sock::Endpoint server_;
    client::Stream stream_;
    ssl_obj_hndl object_ = 0;
};

}  // namespace geon_orbd
