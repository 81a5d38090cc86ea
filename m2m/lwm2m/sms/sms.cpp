#include "m2m/lwm2m/sms/sms.h"

#include <algorithm>
#include <bitset>
#include <cstdio>
#include <string>
#include <utility>

#include "core/kernel/start_thread.h"
#include "core/services/time/time.h"
#include "m2m/fota/sms/sms.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/push/push.h"
#include "m2m/lwm2m/services/received_sms.h"
#include "m2m/lwm2m/session/session.h"
#include "m2m/lwm2m/sms/cipher.h"
#include "m2m/lwm2m/sms/pdu.h"
#include "m2m/lwm2m/sms/waking.h"
#include "m2m/m2mb/info/info.h"
#include "m2m/m2mb/modem/modem.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/sms/sms.h"

TRACE_SOURCE("lwm2m_sms_manager", TC_LWM2M);

using namespace lwm2m;
using namespace lwm2m::sms;

namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr std::uint8_t kRoutes = 5;
constexpr std::uint32_t kQueueBytes = 1200, kStackSize = 0x8000, kPriority = 231;
constexpr int kMostDescriptors = 5;
constexpr std::size_t kTracedBytes = 50;  // in a line
constexpr int kLooks = 3;                 // so that what can never be read costs only a few
constexpr char kUnreadTakenFile[] = "lwm2m_unread_taken";

// A handle has one store at a time, and a message is deleted long after it was read: so each store
// has a handle of its own. The first also hears of what arrives. The last two list what a host has
// read.
struct Store {
    M2MB_SMS_STORAGE storage;
    M2MB_SMS_TAG listed = M2MB_SMS_TAG_NOT_READ;
    M2MB_SMS_T* handle = nullptr;
    std::bitset<256> old = {};  // by the index's low byte: what is only to be deleted
    bool has_only_old = false;  // as it will be listed
};

struct {
    char imei[16] = "";
    char version[96] = "";
    Store stores[4] = {{M2MB_SMS_STORAGE_SIM},
                       {M2MB_SMS_STORAGE_MODEM},
                       {M2MB_SMS_STORAGE_SIM, M2MB_SMS_TAG_READ},
                       {M2MB_SMS_STORAGE_MODEM, M2MB_SMS_TAG_READ}};
    M2MB_OS_Q_T* queue = nullptr;
    M2MB_OS_TASK_T* task = nullptr;
    char task_name[24] = "";
    int posted = 0;
    bool is_wake_accepted = false;  // of the last F01
    bool listens = false, has_takers = false;
    Timer* look = nullptr;  // for what was missed
    int looks_left = kLooks;
} g;

Store& store_of(std::uint8_t storage) { return g.stores[storage == M2MB_SMS_STORAGE_MODEM]; }

// ---- Who the module is

// The line before the first CR LF. A modem may also answer with its model, an LF and the version.
std::string_view version_in(std::string_view package) {
    package = package.substr(0, package.find('\r'));
    return package.substr(package.rfind('\n') + 1);
}

// Each as soon as the modem tells it.
bool knows_identity() { return g.imei[0] != '\0' && g.version[0] != '\0'; }

void read_identity() {
    M2MB_INFO_T* info = nullptr;
    if (m2mb_info_init(&info) != m2mb::kDone) {
        AGENT_TRACE(ERROR, "Info init FAIL");
        return;
    }
    const char* text = nullptr;
    if (m2mb_info_get(info, M2MB_INFO_FACTORY_IMEI, &text) == m2mb::kDone) {
        std::string_view(text).copy(g.imei, sizeof g.imei - 1);
        AGENT_TRACE(LOG, "Device IMEI is %s", g.imei);
    } else {
        AGENT_TRACE(ERROR, "getImei FAIL");
    }
    if (m2mb_info_get(info, M2MB_INFO_SOFTWARE_VERSION, &text) == m2mb::kDone) {
        AGENT_TRACE(LOG, "PK VERSION is %s", text);
        version_in(text).copy(g.version, sizeof g.version - 1) != 0
            ? AGENT_TRACE(LOG, "SW VERSION is %s", g.version)
            : AGENT_TRACE(ERROR, "SW VERSION FAIL");
    } else {
        AGENT_TRACE(ERROR, "PK VERSION FAIL");
    }
    m2mb_info_deinit(info);
}

// ---- In the task, which takes one message at a time

void lwm2m_sms_delete(const Message& message) {
    if (message.index < 0) {
        AGENT_TRACE(LOG, "no need to delete SMS");
        return;
    }
    AGENT_TRACE(LOG, "Delete request of stored SMS (index=%d)", message.index);
    const int result = m2mb_sms_delete(store_of(message.storage).handle, message.index);
    AGENT_TRACE(LOG, "m2mb_sms_delete() result is %d", result);
}

bool is_fota_start(const Message& message) {
    if (g.imei[0] == '\0') return false;
    const std::string expected = std::string("FOTA_START:") + g.imei;
    const std::string_view text = message.text();
    std::uint8_t decoded[sizeof message.data / 2 + 1];
    return message.alphabet == kSevenBit && text.size() == 2 * expected.size() &&
           brant_lwm2m_utils_hex2bin(decoded, text.data(), text.size()) == 0 &&
           std::equal(expected.begin(), expected.end(), decoded);
}

bool is_of_kind(std::string_view text, std::string_view kind) {
    return text.size() == kTag.size() + kind.size() + kCipherTextSize && text.starts_with(kTag) &&
           text.substr(kTag.size()).starts_with(kind);
}

// True: the message is of that kind, whether or not it was accepted.
bool lwm2m_sms_check_fota(std::string_view text, std::string_view kind) {
    if (!is_of_kind(text, kind)) return false;
    if (sms_fota_state_get() != 0) {
        AGENT_TRACE(WARNING,
                    "Incoming SMS complex not managed: FOTA process already ongoing, try later");
        g.is_wake_accepted = false;
        return true;
    }
    const bool is_accepted =
        smsDecrypt(g.imei, g.version, text.substr(kTag.size() + kind.size()), kind);
    if (kind == kWakeKind) g.is_wake_accepted = is_accepted;
    return true;
}

void forward_push(const Message& message) {
    int descriptors[kMostDescriptors], count = kMostDescriptors;
    if (message.sender[0] == '\0' ||
        !brant_lwm2m_sms_push_is_whitelisted(message.sender, descriptors, &count)) {
        AGENT_TRACE(LOG, "brant_lwm2m_sms_push_is_whitelisted returned FALSE");
        return;
    }
    AGENT_TRACE(LOG, "The number is WListed!!! %d entries", count);
    lwm2m_sms_delete(message);
    if (message.alphabet == kUcs2) {
        AGENT_TRACE(ERROR, "UCS2 alphabet NOT SUPPORTED");
        return;
    }
    const bool is_text = message.alphabet == kSevenBit;
    const int length = is_text ? message.text().size() : message.length;
    AGENT_TRACE(LOG, "SMS len = %d", length);
    for (int entry = 0; entry < count; ++entry) {
        AGENT_TRACE(LOG, "Forwarding to Entry %d: fd=%d", entry, descriptors[entry]);
        SMS_push_add(descriptors[entry], is_text ? kPushHex : kPushBinary, message.data, length,
                     message.sender);
    }
}

void delete_if_for_agent(const Message& message) {
    int descriptors[kMostDescriptors], count = kMostDescriptors;
    if (is_fota_start(message) || is_of_kind(message.text(), kWakeKind) ||
        is_of_kind(message.text(), kUpdateKind) ||
        brant_lwm2m_sms_push_is_whitelisted(message.sender, descriptors, &count)) {
        lwm2m_sms_delete(message);
    }
}

void classify(const Message& message) {
    if (!knows_identity()) read_identity();
    if (message.is_only_deleted) return delete_if_for_agent(message);
    const bool is_start = is_fota_start(message);
    // A start only repeats what an F01 has allowed, and not against the host's later word.
    if (is_start && brant_lwm2m_sm_disabled_by_host()) g.is_wake_accepted = false;
    if (is_start || lwm2m_sms_check_fota(message.text(), kWakeKind)) {
        AGENT_TRACE(LOG, "FOTA_START or F01 message");
        lwm2m_sms_delete(message);
        AGENT_TRACE(LOG, g.is_wake_accepted ? "F01 managed" : "F01 not managed");
        if (g.is_wake_accepted) lwm2m_sms_activate_pdp();
    } else if (lwm2m_sms_check_fota(message.text(), kUpdateKind)) {
        AGENT_TRACE(LOG, "FA1 message");
        lwm2m_sms_delete(message);
    } else {
        AGENT_TRACE(LOG, "NOT FOTA_START");
        forward_push(message);
    }
}

void checkSMS(void*) {
    for (;;) {
        Message* message = nullptr;
        if (m2mb_os_q_rx(g.queue, &message, M2MB_OS_WAIT_FOREVER) != M2MB_OS_SUCCESS) continue;
        AGENT_TRACE(LOG, "Message arrived");
        classify(*message);
        AGENT_TRACE(LOG, "checkSMS");
        m2mb_os_free(message);
    }
}

// ---- In the thread of the modem's messages

bool start_task() {
    if (g.task != nullptr) return true;
    AGENT_TRACE(LOG, "SMSTask : Thread creation");
    if (g.queue == nullptr) g.queue = m2mb::make_queue("SMSTaskQueue", 1, kQueueBytes);
    if (g.queue == nullptr) {
        AGENT_TRACE(ERROR, "SMSTask : Queue init failed; error %d", kFailed);
        return false;
    }
    std::snprintf(g.task_name, sizeof g.task_name, "ChSMS_Task%d", g.posted);
    g.task = m2mb::make_task(g.task_name, kPriority, kStackSize, checkSMS, nullptr);
    if (g.task == nullptr) AGENT_TRACE(ERROR, "Thread creation failed; error %d", kFailed);
    return g.task != nullptr;
}

void lwm2m_sms_task(m2mb::Ptr<Message> message) {
    if (message == nullptr) {
        AGENT_TRACE(WARNING, "NULL SMS struct. Nothing to do");
        return;
    }
    if (!start_task()) return;
    AGENT_TRACE(LOG, "Checking SMS message #%d", g.posted++);
    AGENT_TRACE(DEBUG, "SMSTask : SENDING A MESSAGE!!!");
    const Message* address = message.get();
    const M2MB_OS_RESULT_E error = m2mb_os_q_tx(g.queue, &address, M2MB_OS_NO_WAIT, 0);
    if (error != M2MB_OS_SUCCESS) {
        AGENT_TRACE(ERROR, "Send message to SMSTask queue failed; error %d", int(error));
        return;
    }
    message.release();
}

// Null: it cannot be decoded, and stays where it is.
m2mb::Ptr<Message> decode(Bytes pdu, std::uint8_t storage, int index) {
    m2mb::Ptr<Message> message = m2mb::make<Message>();
    if (!pduToPayload(pdu, message.get())) return nullptr;
    message->storage = storage;
    message->index = index;
    const std::uint8_t* data = message->data;
    if (message->is_wap_push) {
        AGENT_TRACE(LOG, "WAP Push from %s: len=%d starting with 0x%02X%02X%02X%02X",
                    message->sender, message->length, data[0], data[1], data[2], data[3]);
    } else {
        AGENT_TRACE(LOG, "TEXT from %s: %s", message->sender, message->text().data());
    }
    return message;
}

void trace_pdu(Bytes pdu) {
    for (std::size_t at = 0; at < pdu.size(); at += kTracedBytes) {
        char digits[2 * kTracedBytes + 1] = "";
        brant_lwm2m_utils_bin2hex(digits, &pdu[at], std::min(kTracedBytes, pdu.size() - at));
        AGENT_TRACE(DEBUG, at == 0 ? "PDU is %s" : "%s", digits);
    }
}

Bytes pdu_of(const M2MB_SMS_INCOMING_T& incoming) {
    return {incoming.pdu, incoming.pdu != nullptr ? incoming.length : 0u};
}

void ask_for_unread();

// For what lies unread: the modem was not ready, its answer was lost, or its service has restarted.
void look_again_later() {
    constexpr std::uint32_t kPauseMs = 10'000;
    const TimerCallback look = [](Timer*, void*) {
        brant_lwm2m_utils_tmr_stop(std::exchange(g.look, nullptr));
        ask_for_unread();
    };
    if (g.look != nullptr || g.looks_left == 0) return;
    --g.looks_left;
    brant_lwm2m_utils_tmr_start(&g.look, kPauseMs, look, nullptr);
}

void on_passed_through(M2MB_SMS_T* handle, const M2MB_SMS_INCOMING_T& incoming) {
    const Bytes pdu = pdu_of(incoming);
    trace_pdu(pdu);
    m2mb::Ptr<Message> message = decode(pdu, M2MB_SMS_STORAGE_NONE, -1);
    if (incoming.transaction >= 0) {
        const int result = m2mb_sms_ack(handle, 1, incoming.transaction, 0, 0);
        AGENT_TRACE(LOG, "Ack request res %d, transactionID: %ld", result,
                    long{incoming.transaction});
    }
    lwm2m_sms_task(std::move(message));
}

void on_incoming(M2MB_SMS_T* handle, const M2MB_SMS_INCOMING_T& incoming) {
    AGENT_TRACE(LOG, "## MESSAGE RECEIVED: storage %d, index %ld, PDU len %ld, transactionID: %ld",
                incoming.storage, long{incoming.index}, long{incoming.length},
                long{incoming.transaction});
    if (incoming.failed) return;
    lwm2m_sms_count_received();
    if (incoming.index < 0) return on_passed_through(handle, incoming);
    Store& store = store_of(incoming.storage);
    store.old.reset(incoming.index & 0xFF);
    // Another client of the same server may delete it before it could be read.
    if (const Bytes pdu = pdu_of(incoming); !pdu.empty()) {
        return lwm2m_sms_task(decode(pdu, incoming.storage, incoming.index));
    }
    AGENT_TRACE(LOG, "Read request of stored SMS (storage=%d,index=%d)", incoming.storage,
                int{incoming.index});
    g.looks_left = kLooks;
    const int asked = m2mb_sms_read(store.handle, incoming.index);
    AGENT_TRACE(LOG, "m2mb_sms_read() result is %d", asked);
    if (asked != m2mb::kDone) look_again_later();
}

// A host may list what came before the agent has started. An older one may have been carried out.
bool is_new_wake_up(const Message& message) {
    // The network stamps it when it is sent, and keeps it for a week while the module is off.
    constexpr std::int64_t kDay = 24 * 3600, kLongest = 8 * kDay;
    const std::int64_t now = time_get_secs();
    const bool has_clock = now > 365 * kDay;  // without a battery it begins in 1980
    return is_of_kind(message.text(), kWakeKind) &&
           (!has_clock || std::abs(now - message.sent) < kLongest);
}

void on_read(const Store& store, const M2MB_SMS_MESSAGE_T& read) {
    AGENT_TRACE(LOG, "## MESSAGE READ RESP: err %d, index %ld, PDU len %ld, tag: %d", read.failed,
                long(read.index), long{read.length}, read.tag);
    if (read.failed) return look_again_later();
    m2mb::Ptr<Message> message = decode({read.pdu, read.length}, store.storage, read.index);
    if (message != nullptr) {
        message->is_only_deleted = store.old[read.index & 0xFF];
        if (store.listed == M2MB_SMS_TAG_READ && !is_new_wake_up(*message)) return;
    }
    lwm2m_sms_task(std::move(message));
}

void on_unread(Store& store, const M2MB_SMS_INDEXES_T& unread) {
    if (unread.failed) return look_again_later();
    AGENT_TRACE(LOG, "%d unread messages in storage %d", unread.count, store.storage);
    const bool are_old = std::exchange(store.has_only_old, false);
    for (const std::uint8_t index : std::span(unread.indexes, unread.count)) {
        if (are_old) store.old.set(index);
        m2mb_sms_read(store.handle, index);
    }
}

void lwm2m_sms_callback(M2MB_SMS_T* handle, std::uint32_t event, std::uint16_t, const void* record,
                        void* store) {
    if (record == nullptr) {
        AGENT_TRACE(ERROR, "*******ERROR: event %d has resp_struct = NULL", int(event));
        look_again_later();
    } else if (event == M2MB_SMS_INCOMING_IND) {
        on_incoming(handle, *static_cast<const M2MB_SMS_INCOMING_T*>(record));
    } else if (event == M2MB_SMS_READ_RESP) {
        on_read(*static_cast<Store*>(store), *static_cast<const M2MB_SMS_MESSAGE_T*>(record));
    } else if (event == M2MB_SMS_STORAGE_INDEX_RESP) {
        on_unread(*static_cast<Store*>(store), *static_cast<const M2MB_SMS_INDEXES_T*>(record));
    } else if (event == M2MB_SMS_ACK_RESP || event == M2MB_SMS_DELETE_RESP) {
        AGENT_TRACE(LOG, event == M2MB_SMS_ACK_RESP ? "ACK RESP" : "DELETE RESP");
    } else {
        AGENT_TRACE(WARNING, "Unexpected callback (%d)", int(event));
    }
}

// ---- The start

// False: the modem does not answer yet.
bool renew_routes(M2MB_SMS_T* handle) {
    constexpr std::uint8_t kNoRoute = 0xFF;
    for (std::uint8_t route = 0; route < kRoutes; ++route) {
        std::uint8_t storage = kNoRoute, action = kNoRoute;
        if (m2mb_sms_get_route(handle, route, &storage, &action) != m2mb::kDone) return false;
        AGENT_TRACE(DEBUG, "*******m2mb_lwm2m_init storage:%d, action:%d", storage, action);
        if (action != kNoRoute) m2mb_sms_set_route(handle, route, storage, action);
    }
    return true;
}

void ask_for_unread() {
    if (!g.listens || !g.has_takers) return;
    if (brant_lwm2m_utils_file_exists(kUnreadTakenFile) != 0) {
        for (Store& store : g.stores) store.has_only_old = true;
        if (!replace_file(kUnreadTakenFile, "", 0)) {
            AGENT_TRACE(ERROR, "%s cannot be written", kUnreadTakenFile);
        }
    }
    for (const Store& store : g.stores) {
        m2mb_sms_get_storage_indexes(store.handle, store.listed);
    }
}

bool listen() {
    for (Store& store : g.stores) {
        if (store.handle == nullptr &&
            m2mb_sms_init(&store.handle, lwm2m_sms_callback, &store) != m2mb::kDone) {
            return false;
        }
        m2mb_sms_set_storage(store.handle, store.storage);
    }
    AGENT_TRACE(LOG, "m2mb_sms_init succeeded");
    M2MB_SMS_T* handle = g.stores[0].handle;
    if (m2mb_sms_enable_ind(handle, M2MB_SMS_INCOMING_IND, 1) != m2mb::kDone) return false;
    AGENT_TRACE(LOG, "M2MB_SMS_INCOMING_IND enabled");
    if (!renew_routes(handle)) return false;
    g.listens = true;
    ask_for_unread();
    return true;
}

// In a thread of its own: the agents' timers do not wait for the modem.
void listen_later(void*) {
    constexpr std::uint32_t kRetryMs = 10'000;
    do {
        m2mb_os_taskSleep(m2mb_os_ms2ticks(kRetryMs));
    } while (!listen());
}

}  // namespace

int lwm2m_sms_manager_init(const char* ini_path) {
    Config config;
    if (ini_path != nullptr) brant_lwm2m_appconfig_load(&config, ini_path);
    read_identity();
    prepare_waking(config.apn_class);  // before the first message can come
    const auto look = [](void*) {
        g.looks_left = kLooks;
        if (g.listens) look_again_later();
    };
    static m2mb::ModemClient& service = *new m2mb::ModemClient;
    if (!service.open_early(M2MB_PCX_WMS, nullptr, nullptr, look)) {
        AGENT_TRACE(ERROR, "What comes during a restart of the modem's service waits");
    }
    if (listen()) return 0;
    constexpr std::uint16_t kPriority = 220;  // as the timers'
    constexpr std::uint32_t kStackBytes = 16 * 1024;
    kron_thread_t thread;
    if (start_thread(&thread, "LWM2M_SMS", kPriority, kStackBytes, listen_later) != 0) {
        AGENT_TRACE(ERROR, "No messages will come");
    }
    return kFailed;
}

void lwm2m_sms_take_unread() {
    g.has_takers = true;
    ask_for_unread();
}
