// A host names its USB endpoint in some messages, where the modem knows the peripheral's. They are
// exchanged where they lie, so elements that our descriptions lack pass unchanged.
#pragma once

#include <optional>

#include "core/memory/dsm/dsm.h"
#include "platform/modem/idl/dpm.h"

namespace hbx_rmnet {

struct Endpoints {
    pcx_endpoint peripheral{};
    std::optional<pcx_endpoint> host;  // from its "set data format"
};

// False: the packet is too short or too long for a message, or an element does not fit. It stays
// the caller's. For the bridge's task only.
[[nodiscard]] bool translate_for_modem(dsm_item_type* packet, Endpoints& endpoints);
[[nodiscard]] bool translate_for_host(dsm_item_type* packet, const Endpoints& endpoints);

}  // namespace hbx_rmnet
