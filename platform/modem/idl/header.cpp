#include "platform/modem/idl/idl.h"

void pcx_header::write(ByteWriter& out) const {
    out.u8(kind);
    out.le16(transaction);
    out.le16(message);
    out.le16(length);
}

bool pcx_header::read(ByteReader& in) {
    kind = in.u8();
    transaction = in.le16();
    message = in.le16();
    length = in.le16();
    return in.ok() && kind <= kPcxIndication && length == in.left();
}

std::array<std::uint8_t, pcx_header::kSize + 11> pcx_refusal(const pcx_header& request,
                                                             std::uint32_t error) {
    std::array<std::uint8_t, pcx_header::kSize + 11> bytes;
    ByteWriter out(bytes);
    pcx_header{kPcxResponse, request.transaction, request.message, 11}.write(out);
    out.u8(0x02);
    out.le16(8);
    out.le32(1);
    out.le32(error);
    return bytes;
}
