/*
 * Gives the AT handler its built-in commands and `atfwd` a table of functions: start, dispatch,
 * then the three event senders.
 */
#include "image/lwm2m_hooks.h"

#include "dataservices/iot_app/lwm2m/service/service.h"
#include "m2m/at/lwm2m_client/lwm2m_client.h"

void lwm2m_hooks_install() {
    lwm2m_service_connect();
    at_handler_built_in = lwm2m_at_commands();
    atfwd_handler_table = {at_handler_start, at_handler_dispatch, lwm2m_at_event_urc,
                           lwm2m_at_req_urc, lwm2m_at_objchanges_urc};
}
