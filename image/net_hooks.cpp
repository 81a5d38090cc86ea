/*
 * Fills in the functions that the IP stack calls in the layers above it. Some are assigned to
 * `net::hooks` here, others are entered by the modules' own registering functions, and the non-IP
 * protocol is registered beside them.
 */
#include "image/net_hooks.h"

#include "core/securemsm/random/random.h"
#include "core/wiredconnectivity/hsusb/ecm/ecm.h"
#include "dataservices/mobileap/manager/manager.h"
#include "dataservices/netservice/httpc/httpc.h"
#include "dataservices/netservice/inet/inet.h"
#include "dataservices/netservice/nonip/nonip.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/ssl/requests/requests.h"

void net_hooks_install() {
    net::hooks.random = secure_random_u32;
    net::connect_sockets();
    net_proto_register(nonip_protocol);
    ssl::enter_hooks();
    net::hooks.httpc_init = httpc_init;
    net::hooks.ecm_register = hsu_al_ecm_usb_iNiche_cb_reg;
    mobap_enter_hooks();
}
