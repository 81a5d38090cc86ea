// The module's situation in the cellular network: signal, operator, cells, registration and eDRX.
//
// A query answers 1 when it is on its way. Its result reaches the handle's callback as the event
// that the query's line names, with that event's record. net.cpp asks the modem; answers.cpp and
// lists.cpp make the records.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/result/result.h"

enum M2MB_NET_EVENT : std::uint32_t {
    M2MB_NET_FAILURE = 0,  // no answer, or no memory; there is no record
    M2MB_NET_SIGNAL = 1,
    M2MB_NET_BER = 2,
    M2MB_NET_OPERATOR = 3,
    M2MB_NET_CELLS = 4,
    M2MB_NET_NETWORKS = 5,
    M2MB_NET_REGISTRATION = 6,
    M2MB_NET_REGISTRATION_IND = 7,  // M2MB_NET_REGISTRATION_T, at each change
    M2MB_NET_EDRX = 8,
    M2MB_NET_EDRX_SET = 9,      // M2MB_NET_OUTCOME_T
    M2MB_NET_IND_ENABLED = 10,  // likewise
};

enum M2MB_NET_RAT : std::uint8_t {
    M2MB_NET_GSM = 0,
    M2MB_NET_UTRAN = 2,
    M2MB_NET_EUTRAN_WIDEBAND = 7,  // these two in the records of operator and registration only
    M2MB_NET_EUTRAN_M1 = 8,
    M2MB_NET_EUTRAN = 9,
    M2MB_NET_NO_RAT = 255,
};

// ---- Records. `error` is 1 when the modem has refused; the rest is then that of the last answer,
// and a list is empty.

struct M2MB_NET_UTRAN_SIGNAL_T {
    std::int16_t ec_io;
};
struct M2MB_NET_EUTRAN_SIGNAL_T {
    std::int8_t rsrq;
    std::int16_t rsrp, snr;
};
struct M2MB_NET_SIGNAL_T {
    std::uint8_t error;
    M2MB_NET_RAT rat;
    std::int8_t dbm;  // 0 without a signal, where `rat` is M2MB_NET_NO_RAT
    std::uint8_t unused;
    std::uint8_t more_size;
    const void* more;  // one of the two above, or null
};
static_assert(sizeof(M2MB_NET_SIGNAL_T) == 12 && sizeof(M2MB_NET_EUTRAN_SIGNAL_T) == 6);

struct M2MB_NET_BER_T {
    std::uint8_t error;
    M2MB_NET_RAT rat;
    std::int16_t rate;  // -1: not available
};
static_assert(sizeof(M2MB_NET_BER_T) == 4);

struct M2MB_NET_OPERATOR_T {
    std::uint8_t error;
    std::uint16_t mcc, mnc;
    M2MB_NET_RAT rat;
};
static_assert(sizeof(M2MB_NET_OPERATOR_T) == 8);

enum M2MB_NET_STATE : std::uint8_t {
    M2MB_NET_NOT_REGISTERED = 0,
    M2MB_NET_HOME = 1,
    M2MB_NET_SEARCHING = 2,
    M2MB_NET_DENIED = 3,
    M2MB_NET_UNKNOWN = 4,
    M2MB_NET_ROAMING = 5,
};
struct M2MB_NET_REGISTRATION_T {
    std::uint8_t error;
    M2MB_NET_STATE state;
    M2MB_NET_RAT rat;
    std::uint8_t domain;  // 1 circuits, 2 packets, 3 both, 4 barred
    std::uint16_t area;   // LAC or TAC
    std::uint32_t cell;

    bool operator==(const M2MB_NET_REGISTRATION_T&) const = default;
};
static_assert(sizeof(M2MB_NET_REGISTRATION_T) == 12);

// Other types are the modem's own numbers.
enum M2MB_NET_EDRX_RAT : std::uint8_t {
    M2MB_NET_EDRX_LTE = 8,
    M2MB_NET_EDRX_M1 = 10,
    M2MB_NET_EDRX_NB1 = 11,
};
struct M2MB_NET_EDRX_T {
    std::uint8_t error;
    std::uint8_t rat;
    std::uint8_t value;  // the paging time window in the high four bits, the cycle in the low
    std::uint8_t enabled;
};

struct M2MB_NET_OUTCOME_T {
    std::uint8_t error;
    std::uint8_t done;
};

// The nodes are good until the next answer of their kind.
template <typename Node>
struct M2MB_NET_LIST_T {
    std::uint8_t error;
    std::uint16_t count;
    Node* first;
};

enum M2MB_NET_AVAILABILITY : std::uint8_t {
    M2MB_NET_NOT_KNOWN = 0,
    M2MB_NET_AVAILABLE = 1,
    M2MB_NET_CURRENT = 2,
    M2MB_NET_FORBIDDEN = 3,
};
struct M2MB_NET_NETWORK_T {
    std::uint16_t mcc, mnc;
    M2MB_NET_AVAILABILITY availability;
    M2MB_NET_RAT rat;
    M2MB_NET_NETWORK_T* next;
};
using M2MB_NET_NETWORKS_T = M2MB_NET_LIST_T<M2MB_NET_NETWORK_T>;
static_assert(sizeof(M2MB_NET_NETWORK_T) == 12 && sizeof(M2MB_NET_NETWORKS_T) == 8);

enum M2MB_NET_CELL_TYPE : std::uint8_t {
    M2MB_NET_SERVING = 1,        // M2MB_NET_GSM_CELL_T, ..._UTRAN_CELL_T or ..._EUTRAN_CELL_T
    M2MB_NET_NEIGHBOUR = 2,      // M2MB_NET_GSM_NEIGHBOUR_T and its two sisters, as `rat` says
    M2MB_NET_GSM_NEIGHBOUR = 3,  // M2MB_NET_MEASURED_GSM_T: seen from a cell of another RAT
};
struct M2MB_NET_CELL_T {
    std::uint8_t is_neighbour;
    M2MB_NET_RAT rat;
    M2MB_NET_CELL_TYPE type;
    std::uint16_t size;
    const void* record;
    M2MB_NET_CELL_T* next;
    std::uint8_t is_idle;  // the module, for the neighbours of an E-UTRAN cell
};
using M2MB_NET_CELLS_T = M2MB_NET_LIST_T<M2MB_NET_CELL_T>;
static_assert(sizeof(M2MB_NET_CELL_T) == 20 && offsetof(M2MB_NET_CELL_T, is_idle) == 16);

struct M2MB_NET_GSM_CELL_T {
    std::uint32_t cell;
    std::uint16_t mcc, mnc, lac, arfcn;
    std::uint8_t bsic;
    std::uint32_t timing_advance;
    std::int16_t dbm;
};
struct M2MB_NET_GSM_NEIGHBOUR_T {
    std::uint32_t cell;
    std::uint16_t lac, arfcn;
    std::uint8_t bsic;
    std::int16_t dbm;
    std::uint8_t unused[12] = {};
};
struct M2MB_NET_MEASURED_GSM_T {
    std::uint16_t arfcn, bsic;
    std::int16_t rssi;
    std::int16_t srxlev = 0;  // seen from E-UTRAN only
    std::uint8_t unused[16] = {};
};
static_assert(sizeof(M2MB_NET_GSM_CELL_T) == 24 && sizeof(M2MB_NET_GSM_NEIGHBOUR_T) == 24 &&
              sizeof(M2MB_NET_MEASURED_GSM_T) == 24);

struct M2MB_NET_UTRAN_CELL_T {
    std::uint32_t cell;
    std::uint16_t mcc, mnc, lac, uarfcn, psc;
    std::int16_t rscp, ec_io;
};
struct M2MB_NET_UTRAN_NEIGHBOUR_T {
    std::uint16_t uarfcn, psc;
    std::int16_t rscp, ec_io;
    std::int16_t srxlev = 0;  // seen from E-UTRAN only
    std::uint8_t unused[10] = {};
};
static_assert(sizeof(M2MB_NET_UTRAN_CELL_T) == 20 && sizeof(M2MB_NET_UTRAN_NEIGHBOUR_T) == 20);

enum M2MB_NET_EUTRAN_KIND : std::uint8_t {
    M2MB_NET_OWN_CELL = 0,
    M2MB_NET_SAME_FREQUENCY = 1,
    M2MB_NET_OTHER_FREQUENCY = 2,
};
struct M2MB_NET_EUTRAN_LEVELS_T {
    std::int16_t rsrq, rsrp, rssi, srxlev;
};
struct M2MB_NET_EUTRAN_CELL_T {
    M2MB_NET_EUTRAN_KIND kind;
    std::uint32_t cell;
    std::uint16_t mcc, mnc, tac, earfcn, pci;
    M2MB_NET_EUTRAN_LEVELS_T levels;
};
struct M2MB_NET_EUTRAN_NEIGHBOUR_T {
    M2MB_NET_EUTRAN_KIND kind;
    std::uint16_t earfcn, pci;
    M2MB_NET_EUTRAN_LEVELS_T levels;
    std::uint8_t unused[14] = {};
};
static_assert(sizeof(M2MB_NET_EUTRAN_CELL_T) == 28 && sizeof(M2MB_NET_EUTRAN_NEIGHBOUR_T) == 28);

// ---- Calls. They answer 1 or 0 unless their line says otherwise.

struct M2MB_NET_T;
// In the firmware it runs in the thread of the modem's messages.
using M2MB_NET_CALLBACK = void (*)(M2MB_NET_T* handle, std::uint32_t event, std::uint32_t size,
                                   const void* record, void* user_data);

int m2mb_net_init(M2MB_NET_T** out, M2MB_NET_CALLBACK callback, void* user_data);
int m2mb_net_deinit(M2MB_NET_T* handle);  // refused while a query or an event is under way

int m2mb_net_get_signal_info(M2MB_NET_T* handle);                  // M2MB_NET_SIGNAL
int m2mb_net_get_ber(M2MB_NET_T* handle);                          // M2MB_NET_BER
int m2mb_net_get_current_operator_info(M2MB_NET_T* handle);        // M2MB_NET_OPERATOR
int m2mb_net_get_current_cell_list(M2MB_NET_T* handle);            // M2MB_NET_CELLS
int m2mb_net_get_available_nw_list(M2MB_NET_T* handle);            // M2MB_NET_NETWORKS
int m2mb_net_get_reg_status_info(M2MB_NET_T* handle);              // M2MB_NET_REGISTRATION
int m2mb_net_get_edrx_info(M2MB_NET_T* handle, std::uint8_t rat);  // M2MB_NET_EDRX
// M2MB_NET_EDRX_SET. An `enable` above 1 leaves that as it is.
int m2mb_net_set_edrx_info(M2MB_NET_T* handle, std::uint8_t rat, std::uint8_t value,
                           std::uint8_t enable);

// Only M2MB_NET_REGISTRATION_IND exists. Waits for the modem, unless the handle is set to the
// asynchronous way: then M2MB_NET_IND_ENABLED follows.
int m2mb_net_enable_ind(M2MB_NET_T* handle, std::uint8_t indication, std::uint8_t enable);

enum M2MB_NET_SELECTOR : std::uint32_t {
    M2MB_NET_CONF_NOTHING = 0,
    M2MB_NET_SET_ASYNC = 1,  // 0 or 1 follows
    M2MB_NET_GET_ASYNC = 2,  // the address of a byte follows
};
int m2mb_net_conf(M2MB_NET_T* handle, std::uint32_t count, std::uint32_t selector, ...);  // or -1

// ---- For the firmware only

// Ends the handle whatever is under way. Once it has returned, the callback runs no more.
void m2mb_net_release(M2MB_NET_T* handle);

// The radio technologies that are selected: the value of +WS46, then that of #WS46. -1 for null.
int _m2mb_net_query_ws46(M2MB_NET_T* handle, std::uint8_t* out);
