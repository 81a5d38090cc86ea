#include "dataservices/netservice/socket/endpoint.h"

#include "platform/bytes/bytes.h"

namespace sock {

Address Address::v4(ip_addr address) {
    Address made{kInet};
    ByteWriter(made.bytes).le32(address);
    return made;
}

ip_addr Address::four() const { return ByteReader(bytes).le32(); }

std::optional<Endpoint> read_sockaddr(Family family, std::span<const std::uint8_t> bytes) {
    if (bytes.size() != sockaddr_size(family)) return std::nullopt;
    ByteReader in(bytes);
    Endpoint endpoint{{family}};
    in.skip(sizeof(dxi_sockaddr_in::family));
    endpoint.port = in.be16();
    if (family == kInet6) in.skip(sizeof(dxi_sockaddr_in6::flow));
    in.copy(endpoint.address.bytes.data(), endpoint.address.used().size());
    return endpoint;
}

std::uint16_t sockaddr_family(std::span<const std::uint8_t> bytes) {
    return ByteReader(bytes).le16();
}

std::uint32_t write_sockaddr(const Endpoint& endpoint, std::uint8_t* out, std::uint32_t scope) {
    const Family family = endpoint.address.family;
    ByteWriter to(out, sockaddr_size(family));
    to.le16(family);
    to.be16(endpoint.port);
    if (family == kInet6) to.le32(0);
    to.bytes(endpoint.address.used());
    if (family == kInet6) to.le32(scope);
    to.fill(0, to.left());
    return to.size();
}

}  // namespace sock
