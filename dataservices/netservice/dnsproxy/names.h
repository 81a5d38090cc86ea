#pragma once

#include <optional>

#include "dataservices/netservice/dnsproxy/dnsproxy.h"

namespace dnsproxy {

bool is_same(std::string_view a, std::string_view b);

// A name with a dot is the whole name, one without is its host part. Zeros: it has no address of
// that family.
std::optional<sock::Address> find_local(std::string_view name, sock::Family family);

}  // namespace dnsproxy
