// The objects that tell of the network and the position. What objects.h says holds here too; they
// ask the framework's modem clients, which must be open.
//
// Each is made with its instance, unless a server has deleted that.
#pragma once

#include <cstdint>
#include <optional>

#include "dataservices/iot_app/lwm2m/engine/engine.h"

struct dxi_loc_fix;

// ---- 4, Connectivity Monitoring

lwm2m_object* get_object_conn_m();
// In carrier mode: the APN names that a server has written, also for the carrier's entries.
int load_conn_mon_persistent_info(lwm2m_context* context);
// The names come from the carrier's entries; the second begins anew, with the APN in use.
int conn_m_load_apn_list(lwm2m_context* context);
int conn_m_update_apn_list(lwm2m_context* context);
void conn_m_update_bearer(lwm2m_context* context);
const char* conn_m_changed_apn(std::uint8_t apn_class);  // as it was last written; class 3, 6 or 7

// ---- 6, Location

lwm2m_object* get_object_location();
std::uint8_t prv_res2tlv(const dxi_loc_fix& fix, lwm2m_value& value);  // by its id: 2.05 or 4.04

// ---- 7, Connectivity Statistics

lwm2m_object* get_object_conn_s();

// ---- 10, Cellular Network Connectivity

lwm2m_object* get_object_cell_nw_conn();  // without its instance while its file exists
int load_cell_nw_conn_persistent_info(lwm2m_object* object);
// Takes the module off the network for the instance's period. `LWM2M_ATTACH_IND` tells its end, and
// comes again until the modem has accepted the attach.
void cell_nw_detach(lwm2m_object* object);
bool cell_nw_attach();  // ends the pause, if there is one; false when the modem has not agreed
