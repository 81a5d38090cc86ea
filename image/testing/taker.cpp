// Takes what each family and each numbered request gives, until a whole round brings nothing more,
// and gives nothing back. It prints what it got. Before that it asks about objects that are none.
#include <iterator>

#include "core/buses/spi/dxi_spi.h"
#include "core/buses/uart/dxi_uart.h"
#include "core/securemsm/trix/requests.h"
#include "core/services/timer/dxi_timer.h"
#include "core/storage/dxi_fs/dxi_fs.h"
#include "core/systemdrivers/adc/dxi_adc.h"
#include "core/systemdrivers/gpioint/dxi_gpioint.h"
#include "core/systemdrivers/tlmm/dxi_tlmm.h"
#include "core/systemdrivers/tsens/dxi_tsens.h"
#include "core/wiredconnectivity/hsusb/dxi/dxi_usb.h"
#include "dataservices/iot_app/coap/dxi_coap.h"
#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/dss/dss.h"
#include "dataservices/iot_app/lwm2m/service/dxi_lwm2m.h"
#include "dataservices/iot_app/psm/client/dxi_psm.h"
#include "dataservices/location/dxi/dxi_location.h"
#include "dataservices/netmgr/atfwd/atfwd.h"
#include "dataservices/netservice/dns/dxi_dns.h"
#include "dataservices/netservice/httpc/dxi_httpc.h"
#include "dataservices/netservice/mqtt/dxi_mqtt.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "m2m/fota/api/fota.h"
#include "m2m/lwm2m/api/api.h"
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/backup/backup.h"
#include "m2m/m2mb/crypto/crypto.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/gnss/gnss.h"
#include "m2m/m2mb/gpio/gpio.h"
#include "m2m/m2mb/i2c/i2c.h"
#include "m2m/m2mb/info/info.h"
#include "m2m/m2mb/ipraw/ipraw.h"
#include "m2m/m2mb/net/net.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/power/power.h"
#include "m2m/m2mb/rtc/rtc.h"
#include "m2m/m2mb/secure_ms/secure_ms.h"
#include "m2m/m2mb/sim/sim.h"
#include "m2m/m2mb/sms/sms.h"
#include "m2m/m2mb/socket/socket.h"
#include "m2m/m2mb/spi/spi.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/uart/uart.h"
#include "m2m/m2mb/usb/usb.h"
#include "m2m/sdk/library/client.h"
#include "m2m/sdk/library/format.h"
#include "m2m/sdk/library/module.h"
#include "m2m/sdk/library/region.h"

// Counts how many of each kind of resource can be held at once, by making one after another and
// releasing none. The table kTakings pairs a printed name with a function that makes one more and
// tells whether it got it. take_everything() goes round that table and adds up the successes in
// taken, which module_main() prints at the end. Several of the functions remember in static
// variables which number comes next, so they depend on how often they have been called. Requests
// about no object are sent before the rounds, while nothing is held yet.
TRACE_SOURCE("taker", TC_M2M_USER);

namespace {

// Converts to whichever callback pointer a function wants, because it accepts any arguments and
// captures nothing. It returns nothing, so it fits only callbacks that return void.
constexpr auto kIgnore = [](auto...) {};

// A new name at each call, also beside another taker.
struct Name {
    explicit Name(const char* format) {
        // One count serves all formats. It starts at a thousand times the tick count: a taker that
        // begins at tick 5 starts with 5001 and one that begins at tick 6 with 6001, so the first
        // can make a thousand names before it meets the other's.
        static std::uint32_t last = 1000 * m2mb_os_getSysTicks();
        module::print(text, sizeof text, format, ++last);
    }
    // The text lies within the object, so a Name written as an argument lasts only until the end
    // of that full expression. The pointer must not be kept beyond it.
    operator const char*() const { return text; }
    char text[40];
};

template <typename Handle, typename Callback>
bool opens(int (*init)(Handle** out, Callback callback, void* user_data)) {
    // The handle is dropped on return without being released, and that is the point: what was
    // opened stays taken. Both template types follow from the signature of `init`, so a row of the
    // table names only the function.
    Handle* handle = nullptr;
    return init(&handle, kIgnore, nullptr) == m2mb::kDone;
}

template <typename Context, typename... Settings>
bool makes(int (*init)(Context** out, Settings...), std::type_identity_t<Settings>... settings) {
    // The settings' types are deduced from `init` alone; std::type_identity_t keeps the arguments
    // out of it. Otherwise a plain nullptr or kIgnore would be deduced as a type of its own and
    // clash with the parameter's.
    Context* context = nullptr;
    return init(&context, settings...) == m2mb::kDone;
}

// The next of its devices or numbers that can be had.
template <typename Open>
bool next_of(std::uint32_t& next, std::uint32_t end, Open open) {
    // The number moves on before the answer is known, so a refused one is not tried again. With
    // next at 0, 0 refused and 1 granted, the call returns true and leaves next at 2. Once next
    // has reached the end, it returns false without asking anybody.
    while (next < end) {
        if (open(next++)) return true;
    }
    return false;
}

template <std::uint32_t kFirst = 0, typename Open>
bool next_device(const char* format, std::uint32_t end, Open open) {
    static std::uint32_t next = kFirst;  // for each `Open`
    return next_of(next, end, [=](std::uint32_t number) {
        char name[20];
        module::print(name, sizeof name, format, number);
        // A negative result is a refusal; zero is a valid descriptor and counts as taken.
        return open(name) >= 0;
    });
}

// Shared by several takers, as its content does not matter to them. It is static because it would
// not fit on a task's stack: the waiting tasks have 2048 bytes.
std::uint8_t bytes[100'000];  // what is written, or waited for

// Every request there is, about no object and with null addresses. Its answer is not looked at.
void ask_about_nothing() {
    // Goes through the numbers blindly, 0x120 or 288 for each family, whether or not a family has
    // so many.
    for (std::uint32_t family = M2MB_FAMILY_FS; family < M2MB_FAMILIES; ++family) {
        if (family == M2MB_FAMILY_ATI) continue;  // its first instance is the host's
        for (std::uint32_t subfunction = 0; subfunction < 0x120; ++subfunction) {
            // The first word holds the array's own size, 64 bytes, and the other 31 words are
            // zero, so any handle or address read from them is null.
            std::uint16_t request[32] = {sizeof request};
            // Made anew for each request, so that nothing from one answer is carried into the
            // next.
            M2MB_RESPONSE_T response{};
            module::request(M2MB_FAMILY(family), subfunction, request, response);
        }
    }
}

// ---- What takes more than one call

M2MB_ATP_T* parser() {
    static M2MB_ATP_T* all;
    // Made at the first call and then shared by the AT names and the profile parameters. If making
    // it fails, the pointer stays null and the next call tries again.
    if (all == nullptr) m2mb_atp_init(&all, nullptr, nullptr);
    return all;
}

bool take_parameter() {
    // Only the name is new each time; all the parameters share the same 64 bytes.
    return m2mb_atp_profile_param_register(parser(), Name("Taken%u"), 0, bytes, 64) == 1;
}

bool fill_file() {
    // Opened once and kept, so each write goes on where the last one ended and the file grows by
    // 100,000 bytes a call. The limit of 500 successes stops it at 50 million bytes.
    static const int file = m2mb_fs_open("/taken", M2MB_O_CREAT | M2MB_O_WRONLY, 0660);
    // A short write counts as a refusal, though what it did write still uses up room. A negative
    // result becomes a huge unsigned number in this comparison and so differs too.
    return m2mb_fs_write(file, bytes, sizeof bytes) == sizeof bytes;
}

bool take_timer() {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    m2mb_hwTmr_setAttrItem(&attr, 2, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_PERIOD,
                           nullptr, 1'000'000);
    M2MB_HWTMR_T* timer = nullptr;
    // Counts only a timer that also runs; one that was made but would not start is a refusal.
    return m2mb_hwTmr_init(&timer, &attr) == M2MB_HWTMR_SUCCESS &&
           m2mb_hwTmr_start(timer) == M2MB_HWTMR_SUCCESS;
}

bool take_platform_timer() {
    constexpr std::uint32_t kHours = 5;
    constexpr dxi_timer_attr kAttr{0, kDxiTimerSilent, 0, 0};
    // An hour, and then another hour each time, so the timer remains active while the others are
    // taken.
    constexpr dxi_timer_times kTimes{.time = 1, .reload = 1, .unit = kHours};
    timer_type* timer;
    return dxi_timer_define(&timer, &kAttr) == 0 && dxi_timer_start(timer, &kTimes) == 0;
}

bool take_context() {
    static M2MB_OS_SEM_T* const event = m2mb::make_semaphore("event");
    static M2MB_PDP_T* pdp;
    static std::uint32_t cid = 1;
    // Captures nothing and so converts to the plain callback pointer; it may use the semaphore
    // because that is static.
    const auto on_event = [](auto...) { m2mb_os_sem_put(event); };
    // The handle is made once for all contexts. After a failure it is still null, so the next call
    // tries again.
    if (pdp == nullptr && m2mb_pdp_init(&pdp, on_event, nullptr) != m2mb::kDone) return false;
    return next_of(cid, 20, [](std::uint8_t one) {
        std::uint8_t is_up = 0;
        if (m2mb_pdp_activate(pdp, one, "internet", nullptr, nullptr, M2MB_PDP_IPV4) != 1) {
            return false;
        }
        // An event tells only that something happened, perhaps to another context, and the wait
        // may also run out after 20 seconds. Therefore the status below decides. A context that
        // does not come up is passed over for the next number, so one call can wait several times.
        m2mb_os_sem_get(event, m2mb_os_ms2ticks(20'000));
        return m2mb_pdp_get_status(pdp, one, &is_up) == m2mb::kDone && is_up;
    });
}

bool take_call() {
    dss_handle call;
    // The steps build on each other and stop at the first failure. A handle whose call cannot be
    // started counts as a refusal.
    return dxi_DSS_Init(0) == 0 && dxi_DSS_Get_Data_Srvc_Hndl(kIgnore, nullptr, &call) == 0 &&
           dxi_DSS_Start_Data_Call(call) == 0;
}

bool take_positions() {
    M2MB_GNSS_T* gnss = nullptr;
    return m2mb_gnss_init(&gnss, kIgnore, nullptr) == m2mb::kDone &&
           m2mb_gnss_enable(gnss, M2MB_GNSS_SERVICE_POSITION_REPORT) == m2mb::kDone &&
           m2mb_gnss_start(gnss) == m2mb::kDone;
}

bool track() {
    // The callbacks and the buffer are static because tracking goes on after this function has
    // returned. All clients share them, as nobody reads the positions.
    static const dxi_loc_callbacks callbacks{.capabilities = kIgnore,
                                             .response = kIgnore,
                                             .collective_response = kIgnore,
                                             .tracking = kIgnore};
    static std::uint8_t buffer[256];
    const dxi_loc_track_options options{.min_interval_ms = 1000};
    std::uint32_t client = 0, session = 0;
    return dxi_Loc_Init(&client, &callbacks) == DXI_LOCATION_ERROR_SUCCESS &&
           dxi_Loc_Set_User_Buffer(client, buffer, sizeof buffer) == DXI_LOCATION_ERROR_SUCCESS &&
           dxi_Loc_Start_Tracking(client, &options, &session) == DXI_LOCATION_ERROR_SUCCESS;
}

bool make_tls_connection() {
    // One object for all connections, so that this row measures connections; the objects have a
    // row of their own.
    static const ssl_obj_hndl object = dxi_Net_SSL_Obj_New(ssl::kClient);
    return dxi_Net_SSL_Con_New(object, ssl::kTls) != 0;
}

bool make_tls_configuration() {
    int error = 0;
    return m2mb_ssl_create_config(m2mb_ssl_mode(M2MB_SSL_TLS_1_2, M2MB_SSL_NO_AUTH), nullptr, 0,
                                  &error) != nullptr;
}

bool secure_item() {
    static std::uint16_t item = 100;
    M2MB_SECURE_MS_T* handle = nullptr;
    constexpr std::uint16_t kNew = M2MB_SECURE_MS_CREATE | M2MB_SECURE_MS_WRITE;
    // Each attempt uses a new number, the first being 101, even after a refusal. With 32 KiB in
    // each, 500 items would hold 16,000 KiB.
    return m2mb_secure_ms_open(&handle, 0, ++item, kNew) == m2mb::kDone &&
           m2mb_secure_ms_write(handle, bytes, 32 * 1024) == m2mb::kDone;
}

bool offer_region() {
    // The memory is offered again and again under a new handle, from 1 upwards. It must be static,
    // since the offer outlasts the call.
    static module::Region<1000> region;
    static std::uint32_t handle;
    return region.offer(++handle, net::kRegionCoap) == 0;
}

bool take_pin() {
    static std::uint32_t next;
    // Tries the pins 0 to 79, each once.
    return next_of(next, 80, [](std::uint32_t pin) {
        const dxi_TLMM_Config config{.pin = pin};
        std::uint16_t id;
        return dxi_TLMM_Get_Gpio_ID(&config, &id) == 0;
    });
}

bool take_interrupt() {
    static std::uint32_t next;
    return next_of(next, 80, [](std::uint32_t pin) {
        return dxi_GPIOINT_Register_Interrupt(pin, kIgnore, 0, kGpioIntRising) == 0;
    });
}

bool take_uart() {
    static std::uint32_t next;
    return next_of(next, 24, [](std::uint32_t port) {
        // Uses the configuration's own defaults, for the ports 0 to 23.
        const dxi_uart_config config;
        dxi_uart_handle handle;
        return dxi_UART_Open(&handle, port, &config) == 0;
    });
}

bool power_bus() {
    dxi_spim_handle bus;
    // Opens the same bus at each call and keeps the handle's power on; neither is undone.
    return dxi_SPIM_Open(1, &bus) == 0 && dxi_SPIM_Power_On(bus) == 0;
}

bool make_coap_session() {
    const coap_session_config config{};
    coap_session_id session;
    return dxi_Coap_Create_Session(&session, &config) == 0;
}

bool save_power() {
    // Static because the registration, which is given its address, outlasts this call.
    static psm_daemon_status status;
    std::int32_t client;
    return dxi_PSM_Client_Register(&client, kIgnore, &status) == 0;
}

// A request that waits, with a copy of its buffers in the firmware.
bool wait_for_data() {
    constexpr int kBytes = 100'000;
    // All the waiting tasks receive on this one socket. Nothing here sends to it, so a receive
    // that is accepted stays pending.
    static const int s = dxi_socket(sock::kInet, sock::kDatagram, 0);
    static bool has_returned;
    constexpr std::uint32_t kPriority = 190, kStackSize = 2048;
    // Must be cleared before the task exists, or it could wipe out the mark of a receive that was
    // refused at once.
    has_returned = false;
    const auto wait = [](void*) {
        int size = kBytes;
        // The same array serves as the data and as the address, both with its full size, so that
        // each waiting request asks for two large buffers.
        dxi_recvfrom(s, bytes, kBytes, 0, bytes, &size);
        has_returned = true;
    };
    // A receive that has returned already was refused. This can be seen here only if the new task
    // gets to run before the check, so its priority matters.
    return m2mb::make_task("waits", kPriority, kStackSize, wait, nullptr) != nullptr &&
           !has_returned;
}

// ---- Everything but the first serial port and its AT instance, which the host types at

struct Taking {
    const char* name;
    bool (*take)();
    // Ends the taking of what never runs out. A tally equal to this number therefore says nothing
    // about where the firmware's own limit lies.
    std::uint32_t most = 500;
};
template <typename Handle>
constexpr auto opened = [](auto call) {
    // Left without a value, as the call fills it in. The row names the type, because the generic
    // lambda it passes cannot reveal it. Zero means success here, unlike in opens() and makes().
    Handle handle;
    return call(&handle) == 0;
};

// A row's position is also its index in taken and in refusals. Functions must capture nothing to
// fit the pointer. Room in files stands last, so in each round the other kinds have had their turn
// before the storage shrinks.
constexpr Taking kTakings[] = {
    {"AT names", [] { return m2mb_atp_register(parser(), Name("#T%u"), 0, kIgnore, 0) == 1; }},
    {"AT instances",
     [] {
         // Starts at 1, so only the instances 1 and 2 are tried and the host keeps instance 0.
         static std::uint32_t next = 1;
         return next_of(next, 3, [](std::int32_t instance) {
             return makes(m2mb_ati_init, instance, kIgnore, nullptr);
         });
     }},
    {"forwarded AT names", [] { return atfwd_reg_cmd(Name("+T%u"), kIgnore) == 0; }},
    {"profile parameters", take_parameter},
    {"regions", offer_region},

    {"streams", [] { return m2mb_fs_fopen("/taken", "r") != nullptr; }},
    {"files", [] { return m2mb_fs_open("/taken", M2MB_O_RDONLY) >= 0; }},
    {"folders", [] { return m2mb_fs_opendir("/") != nullptr; }},
    {"platform's files",
     [] { return opened<std::int32_t>([](auto out) { return dxi_FS_Open("/taken", 1, out); }); }},
    {"iterators",
     [] { return opened<std::uint32_t>([](auto out) { return dxi_FS_Iter_Open("/", out); }); }},

    {"timers", take_timer},
    {"platform's timers", take_platform_timer},

    {"data calls", take_call},
    {"contexts", take_context},
    {"context handles", [] { return opens(m2mb_pdp_init); }},
    {"network handles", [] { return opens(m2mb_net_init); }},
    {"raw packets", [] { return opens(m2mb_ipraw_init); }},
    {"waits", wait_for_data, 24},
    {"sockets", [] { return dxi_socket(sock::kInet, sock::kStream, 0) >= 0; }},
    {"family's sockets",
     [] { return m2mb_socket_bsd_socket(M2MB_SOCKET_INET, M2MB_SOCKET_DGRAM, 0) >= 0; }},
    {"name servers",
     [] { return dxi_Net_DNSc_Add_Server(Name("192.0.2.%u"), dns::kAnySlot) == 0; }},
    {"TLS connections", make_tls_connection},
    {"TLS objects", [] { return dxi_Net_SSL_Obj_New(ssl::kClient) != 0; }},
    {"TLS contexts", [] { return m2mb_ssl_create_ctxt() != nullptr; }},
    {"TLS configurations", make_tls_configuration},
    {"HTTP sessions", [] { return dxi_Net_HTTPc_New_sess(0, 0, kIgnore, nullptr, 64, 64) != 0; }},
    {"MQTT clients", [] { return opened<mqtt_client*>(dxi_Net_MQTT_New); }},
    {"CoAP sessions", make_coap_session},

    {"updates", [] { return opens(m2mb_fota_init); }},
    {"agent's handles", [] { return opens(m2mb_lwm2m_init); }},
    {"client's applications", [] { return opened<lwm2m_handle>(dxi_Net_LWM2M_Register_App); }},
    {"messages", [] { return opens(m2mb_sms_init); }},
    {"remote SIMs", [] { return opens(m2mb_sim_init); }},
    {"positions", take_positions},
    {"trackings", track},
    {"device information", [] { return opened<device_info_handle>(dxi_Device_Info_Init2); }},
    {"family's device information", [] { return makes(m2mb_info_init); }},
    {"power saving", save_power},
    {"power", [] { return opens(m2mb_power_init); }},
    {"backups", [] { return opens(m2mb_backup_init); }},

    {"digests", [] { return makes(m2mb_crypto_md_init); }},
    {"ciphers", [] { return makes(m2mb_crypto_aes_init); }},
    {"signatures", [] { return makes(m2mb_crypto_rsa_init, 0u, M2MB_CRYPTO_MD_SHA256); }},
    {"secured items", secure_item},
    {"secure buffers",
     [] {
         // Only the success matters; the buffer of 1000 bytes is never given back.
         M2MB_SECURE_MS_BUFFER_T* buffer;
         return m2mb_secure_ms_crypto_alloc(1000, &buffer) == m2mb::kDone;
     }},
    {"secure objects", [] { return opened<std::int32_t>(dxi_trix_open); }},

    {"family's pins", [] { return next_device("/dev/GPIO%u", 11, m2mb_gpio_open); }},
    {"pins", take_pin},
    {"interrupts", take_interrupt},
    {"I2C devices", [] { return next_device("/dev/I2C-%u", 1000, m2mb_i2c_open); }},
    {"SPI buses", [] { return next_device("/dev/spidev%u.0", 25, m2mb_spi_open); }},
    {"SPI power", power_bus},
    {"UARTs", take_uart},
    {"family's UARTs",
     [] {
         // Starts at /dev/tty1, which leaves the first port alone, and ends with /dev/tty23.
         return next_device<1>("/dev/tty%u", 24,
                               [](const char* name) { return m2mb_uart_open(name, 0); });
     }},
    {"USB ports",
     [] {
         // The lambda supplies the second argument, since next_device() passes just the name.
         return next_device("/dev/USB%u", 7,
                            [](const char* name) { return m2mb_usb_open(name, 0); });
     }},
    {"USB channel", [] { return dxi_USB_Open() == 0; }},
    {"clocks", [] { return m2mb_rtc_open("/dev/rtc0", 0) >= 0; }},
    {"voltages", [] { return opened<std::uint32_t>(dxi_ADC_Open); }},
    {"temperatures", [] { return opened<std::uint32_t>(dxi_TSENS_Open); }},

    {"room in files", fill_file},
};
std::uint32_t taken[std::size(kTakings)];

// One of each kind in turn, so that what all kinds share goes to all of them.
void take_everything() {
    // Refusals in a row, not in total. Granted, refused, granted, refused, refused gives a tally
    // of 2 and ends that kind.
    constexpr std::uint32_t kPatience = 2;
    std::uint32_t refusals[std::size(kTakings)]{};
    for (bool has_more = true; has_more;) {
        has_more = false;
        for (std::size_t i = 0; i < std::size(kTakings); ++i) {
            if (taken[i] == kTakings[i].most || refusals[i] == kPatience) continue;
            // Set by an attempt, not by a success, so the loop ends only after a round in which
            // all kinds were skipped. It does end, as each kind runs into its limit or its
            // refusals.
            has_more = true;
            if (!kTakings[i].take()) {
                ++refusals[i];
            } else {
                // A success clears the refusals, since something may have become free in the
                // meantime.
                refusals[i] = 0;
                ++taken[i];
            }
        }
    }
}

}  // namespace

void module_main() {
    ask_about_nothing();
    // The rows that open /taken for reading do not create it, so it has to exist before the first
    // round. It is closed again so as not to count as held.
    m2mb_fs_close(m2mb_fs_open("/taken", M2MB_O_CREAT | M2MB_O_RDWR, 0660));
    take_everything();
    for (std::size_t i = 0; i < std::size(kTakings); ++i) {
        // Printed only when all the rounds are over, and with everything still held.
        TRACE(LOG, "%u %s", taken[i], kTakings[i].name);
    }
    TRACE(LOG, "took everything");
}
