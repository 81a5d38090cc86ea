// Opens and closes handles of one family after the other, at random and in three tasks, while their
// events are on the way. Every second handle asks for nothing. It prints what a handle hears that
// is not its own, at the end the families that have brought events, and "done".
#include <iterator>

#include "m2m/fota/api/fota.h"
#include "m2m/lwm2m/api/api.h"
#include "m2m/m2mb/ati/ati.h"
#include "m2m/m2mb/atp/atp.h"
#include "m2m/m2mb/gnss/gnss.h"
#include "m2m/m2mb/gpio/gpio.h"
#include "m2m/m2mb/ipraw/ipraw.h"
#include "m2m/m2mb/net/net.h"
#include "m2m/m2mb/os/hw_tmr.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/pdp/pdp.h"
#include "m2m/m2mb/sms/sms.h"
#include "m2m/m2mb/spi/spi.h"
#include "m2m/m2mb/trace/trace.h"
#include "m2m/m2mb/uart/uart.h"
#include "m2m/m2mb/usb/usb.h"
#include "m2m/sdk/library/module.h"
#include "platform/kernel/kernel.h"

TRACE_SOURCE("reopener", TC_M2M_USER);

namespace {

constexpr int kTasks = 3, kRounds = 200;  // of each task

std::uint32_t random(std::uint32_t limit) {
    static std::uint32_t state = 1;
    state = state * 1664525 + 1013904223;
    return (state >> 8) % limit;
}

struct Kind;

// Of one handle; the user data of its callback.
struct Life {
    Kind* kind;
    bool asks;
    bool is_open;
    bool is_called;
};

struct Kind {
    const char* name;
    std::uint32_t (*open)(Life& life);  // 0: somebody else has it
    bool (*close)(std::uint32_t handle, const Life& life);
    std::uint32_t ticks;  // that an event may take
    std::uint32_t heard = 0;
};

Life lives[2 * kTasks * kRounds];
int lives_begun;

// ---- Callbacks

void hear(Life& life) {
    if (!life.is_open || !life.asks) TRACE(LOG, "%s: another's event", life.kind->name);
    ++life.kind->heard;
    life.is_called = true;
    kernel::thread_sleep(random(8));  // those of timers cannot wait for another timer
    life.is_called = false;
}

template <typename First, typename... Others>
void on_event(First first, Others... others) {
    if constexpr (sizeof...(others) == 0) {
        hear(*static_cast<Life*>(first));
    } else {
        on_event(others...);
    }
}

void on_agent(m2mb_lwm2m_handle*, std::uint32_t event, std::uint16_t, const void*, void* life) {
    if (event < M2MB_LWM2M_RING_IND) on_event(life);
}

void on_parser(M2MB_ATI_T* ati, std::uint32_t event, std::uint16_t, void*, void* life) {
    char answer[20];
    if (event != M2MB_ATI_RECEIVED) return;
    m2mb_ati_rcv_resp(ati, answer, sizeof answer);
    on_event(life);
}

M2MB_ATP_T* parser;

void on_command(M2MB_ATP_T*, std::uint32_t, std::uint32_t, const void* data, void* life) {
    const std::uint32_t instance = *static_cast<const std::uint16_t*>(data);
    on_event(life);
    m2mb_atp_release(parser, instance, M2MB_ATP_OK, 0);
}

template <auto kRead, std::uint32_t kReceived>
void on_port(int port, std::uint32_t event, std::uint16_t, void*, void* life) {
    char bytes[20];
    if (event != kReceived) return;
    kRead(port, bytes, sizeof bytes);
    on_event(life);
}

// ---- Families

template <typename Object>
std::uint32_t word(Object* object) {
    return reinterpret_cast<std::uint32_t>(object);
}

template <typename Handle, auto kInit, auto kAsk>
std::uint32_t open(Life& life) {
    Handle* handle = nullptr;
    if (kInit(&handle, on_event, &life) != m2mb::kDone) return 0;
    if (life.asks) kAsk(handle);
    return word(handle);
}

template <typename Handle, auto kDeinit>
bool close(std::uint32_t handle, const Life&) {
    return kDeinit(reinterpret_cast<Handle*>(handle)) == m2mb::kDone;
}

void locate(M2MB_GNSS_T* gnss) {
    m2mb_gnss_enable(gnss, M2MB_GNSS_SERVICE_POSITION_REPORT);
    m2mb_gnss_start(gnss);
}

constexpr std::uint8_t kContext = 2, kOthersContext = 1;

void activate(M2MB_PDP_T* pdp) {
    m2mb_pdp_activate(pdp, kContext, nullptr, nullptr, nullptr, M2MB_PDP_IPV4);
}
bool close_context(std::uint32_t handle, const Life& life) {
    auto* pdp = reinterpret_cast<M2MB_PDP_T*>(handle);
    if (life.asks) m2mb_pdp_deactivate(pdp, kContext);
    return m2mb_pdp_deinit(pdp) == m2mb::kDone;
}

void send_echo(M2MB_IPRAW_T* raw) {
    constexpr std::uint8_t kEcho[] = {0x45, 0,  0,  28, 0, 1, 0, 0, 64,   1,    0x62, 0xD0, 10, 0,
                                      2,    15, 10, 0,  2, 2, 8, 0, 0xF7, 0xFD, 0,    1,    0,  1};
    m2mb_ipraw_open(raw, M2MB_PDP_IPV4, 1, kOthersContext);
    m2mb_ipraw_send(raw, kEcho, sizeof kEcho);
}

void download(M2MB_FOTA_T* fota) {
    const M2MB_FOTA_HTTP_T where{1, "host", 0, "/", 0, 0, nullptr};
    m2mb_fota_get_delta(fota, M2MB_FOTA_HTTP, &where);
}

std::uint32_t open_agent(Life& life) {
    m2mb_lwm2m_handle* agent = nullptr;
    if (m2mb_lwm2m_init(&agent, on_agent, &life) != m2mb::kDone) return 0;
    if (life.asks) m2mb_lwm2m_get_stat(agent);
    return word(agent);
}

std::uint32_t open_parser(Life& life) {
    M2MB_ATI_T* ati = nullptr;
    if (m2mb_ati_init(&ati, 2, on_parser, &life) != m2mb::kDone) return 0;
    if (life.asks) m2mb_ati_send_cmd(ati, "AT\r", 3);
    return word(ati);
}

// The host types the first name.
std::uint32_t open_command(Life& life) {
    const char* name = life.asks ? "#ASK" : "#QUIET";
    return m2mb_atp_register(parser, name, 0, on_command, &life) == m2mb::kDone ? word(name) : 0;
}
bool close_command(std::uint32_t name, const Life&) {
    return m2mb_atp_deregister(parser, reinterpret_cast<const char*>(name)) == m2mb::kDone;
}

std::uint32_t open_timer(Life& life) {
    M2MB_HWTMR_ATTR_T* attr = nullptr;
    const M2MB_HWTMR_CALLBACK expired = on_event;
    m2mb_hwTmr_setAttrItem(&attr, 6, M2MB_HWTMR_SEL_CMD_CREATE_ATTR, M2MB_HWTMR_SEL_CMD_CALLBACK,
                           M2MB_HWTMR_SEL_CMD_ARGUMENT, M2MB_HWTMR_SEL_CMD_PERIOD,
                           M2MB_HWTMR_SEL_CMD_AUTO_RESTART, M2MB_HWTMR_SEL_CMD_AUTO_START, nullptr,
                           expired, &life, 5000, 1, std::uint32_t{life.asks});
    M2MB_HWTMR_T* timer = nullptr;
    m2mb_hwTmr_init(&timer, &attr);
    return word(timer);
}
bool close_timer(std::uint32_t timer, const Life&) {
    return m2mb_hwTmr_deinit(reinterpret_cast<M2MB_HWTMR_T*>(timer)) == M2MB_HWTMR_SUCCESS;
}

// Of two devices, something happens only at the first.

std::uint32_t open_pin(Life& life) {
    const int pin = m2mb_gpio_open(life.asks ? "/dev/GPIO2" : "/dev/GPIO3");
    const M2MB_GPIO_CALLBACK interrupted = on_event;
    if (pin == m2mb::kDeviceError) return 0;
    m2mb_gpio_multi_ioctl(pin, 3, M2MB_GPIO_IOCTL_SET_INTR_CB, interrupted,
                          M2MB_GPIO_IOCTL_SET_INTR_ARG, &life, M2MB_GPIO_IOCTL_ENABLE_INTR, 0);
    return static_cast<std::uint32_t>(pin);
}

std::uint32_t open_bus(Life& life) {
    const int bus = m2mb_spi_open(life.asks ? "/dev/spidev1.0" : "/dev/spidev2.0");
    M2MB_SPI_CFG_T wanted{0, 0, 0, 0, on_event, &life, M2MB_SPI_LEAST_FREQUENCY, 0, 0, 0, 0};
    if (bus == m2mb::kDeviceError) return 0;
    m2mb_spi_ioctl(bus, M2MB_SPI_SET_CFG, &wanted);
    if (life.asks) m2mb_spi_write(bus, "x", 1);
    return static_cast<std::uint32_t>(bus);
}

std::uint32_t open_uart(Life& life) {
    const int uart = m2mb_uart_open(life.asks ? "/dev/tty0" : "/dev/tty1", 1);
    const M2MB_UART_CALLBACK callback = on_port<m2mb_uart_read, M2MB_UART_RECEIVED>;
    if (uart == m2mb::kDeviceError) return 0;
    m2mb_uart_ioctl(uart, M2MB_UART_SET_USER_DATA, word(&life));
    m2mb_uart_ioctl(uart, M2MB_UART_SET_CALLBACK, reinterpret_cast<std::uint32_t>(callback));
    return static_cast<std::uint32_t>(uart);
}

std::uint32_t open_usb(Life& life) {
    const int usb = m2mb_usb_open(life.asks ? "/dev/USB0" : "/dev/USB1", 1);
    M2MB_USB_CFG_T wanted{on_port<m2mb_usb_read, M2MB_USB_RECEIVED>, &life};
    if (usb == m2mb::kDeviceError) return 0;
    m2mb_usb_ioctl(usb, M2MB_USB_SET_CFG, word(&wanted));
    return static_cast<std::uint32_t>(usb);
}

template <auto kClose>
bool close_device(std::uint32_t device, const Life&) {
    return kClose(static_cast<int>(device)) == m2mb::kDeviceOk;
}

Kind kinds[] = {
    {"net", open<M2MB_NET_T, m2mb_net_init, m2mb_net_get_signal_info>,
     close<M2MB_NET_T, m2mb_net_deinit>, 5},
    {"sms", open<M2MB_SMS_T, m2mb_sms_init, m2mb_sms_get_storage_stat>,
     close<M2MB_SMS_T, m2mb_sms_deinit>, 5},
    {"gnss", open<M2MB_GNSS_T, m2mb_gnss_init, locate>, close<M2MB_GNSS_T, m2mb_gnss_deinit>, 400},
    {"pdp", open<M2MB_PDP_T, m2mb_pdp_init, activate>, close_context, 30},
    {"ipraw", open<M2MB_IPRAW_T, m2mb_ipraw_init, send_echo>,
     close<M2MB_IPRAW_T, m2mb_ipraw_deinit>, 200},
    {"fota", open<M2MB_FOTA_T, m2mb_fota_init, download>, close<M2MB_FOTA_T, m2mb_fota_deinit>, 5},
    {"lwm2m", open_agent, close<m2mb_lwm2m_handle, m2mb_lwm2m_deinit>, 100},
    {"ati", open_parser, close<M2MB_ATI_T, m2mb_ati_deinit>, 5},
    {"atp", open_command, close_command, 20},
    {"timer", open_timer, close_timer, 5},
    {"pin", open_pin, close_device<m2mb_gpio_close>, 5},
    {"spi", open_bus, close_device<m2mb_spi_close>, 5},
    {"uart", open_uart, close_device<m2mb_uart_close>, 5},
    {"usb", open_usb, close_device<m2mb_usb_close>, 5},
};

// ---- The tasks

void live(Kind& kind, bool asks) {
    Life& life = lives[lives_begun++];
    life = {&kind, asks, true, false};
    const std::uint32_t handle = kind.open(life);
    if (handle == 0) return;
    // One that asks may close at once; the next one stays until what waits has been told.
    m2mb_os_taskSleep(asks ? random(2) * random(kind.ticks) : random(10));
    for (int i = 0; !kind.close(handle, life); ++i) {  // an answer is under way
        if (i == 1000) TRACE(LOG, "%s: stays open", kind.name);
        m2mb_os_taskSleep(1);
    }
    life.is_open = false;
    // Only of a command and of a bus, one that has begun goes on.
    const bool waits = kind.open != open_command && kind.open != open_bus;
    if (life.is_called && waits) TRACE(LOG, "%s: closed in its callback", kind.name);
}

int tasks_over;

void run(void*) {
    for (int round = 0; round < kRounds; ++round) {
        Kind& kind = kinds[random(std::size(kinds))];
        live(kind, true);
        live(kind, false);
    }
    if (++tasks_over != kTasks) return;
    for (const Kind& kind : kinds) {
        if (kind.heard != 0) TRACE(LOG, "%s", kind.name);
    }
    TRACE(LOG, "done");
}

}  // namespace

void module_main() {
    m2mb_atp_init(&parser, nullptr, nullptr);
    // Some are more urgent than the task of the callbacks.
    for (const std::uint32_t priority : {195, 200, 205}) {
        m2mb::make_task("reopener", priority, 8192, run, nullptr);
    }
}
