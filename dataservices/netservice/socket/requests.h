// The socket requests of customer modules. Their arguments are those of the calls in dxi_socket.h.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"

enum : std::uint32_t {
    kDxiSocket = dxi::kSocketIds.first,
    kDxiBind,
    kDxiListen,
    kDxiAccept,
    kDxiConnect,
    kDxiSetSockOpt,
    kDxiGetSockOpt,
    kDxiSocketClose,
    kDxiErrno,
    kDxiRecvFrom,
    kDxiRecv,
    kDxiSendTo,
    kDxiSend,
    kDxiSelect,
    kDxiFdZero,
    kDxiFdClr,
    kDxiFdSet,
    kDxiFdIsSet,
    kDxiGetSockName,
    kDxiGetPeerName,
    kDxiShutdown,
};
static_assert(kDxiShutdown == 66187);
