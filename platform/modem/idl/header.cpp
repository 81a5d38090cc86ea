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
