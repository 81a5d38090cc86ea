// The access check, for the requests of the object layer. With one server, or outside a server's
// request, everything is allowed.
#pragma once

#include "dataservices/iot_app/lwm2m/engine/instances.h"

namespace lwm2m_client {

bool is_access_checked(const lwm2m_context& context);

bool may_read(lwm2m_context& context, const lwm2m_uri& instance);
// Whether a read of the whole object includes the instance.
bool may_list(lwm2m_context& context, const lwm2m_uri& instance);
bool may_execute(lwm2m_context& context, const lwm2m_uri& instance);
bool may_create(lwm2m_context& context, const lwm2m_uri& object);
// Whether the current server may make an Access Control instance for that path.
bool may_govern(lwm2m_context& context, const lwm2m_uri& instance);
// 0, 4.01, or 4.04 for an Access Control instance that is not there.
std::uint8_t check_write(lwm2m_context& context, const lwm2m_uri& instance);
std::uint8_t check_delete(lwm2m_context& context, const lwm2m_uri& instance);

}  // namespace lwm2m_client
