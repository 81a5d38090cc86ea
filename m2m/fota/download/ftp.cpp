#include <memory>
#include <string_view>

#include "m2m/fota/download/protocols.h"
#include "m2m/fota/download/reception.h"
#include "m2m/ftpc/ftpc.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fota_api.c", TC_FOTA);

namespace fota {
namespace {

using Status = M2MB_FOTA_STATUS;
using Written = AreaWriter::Result;

constexpr std::uint32_t kStackSize = 16 * 1024;
constexpr std::uint32_t kBufferSize = 8192;
constexpr int kTries = 5;  // for the connection
constexpr std::uint32_t kSettleMs = 500;
// A device that moves may be without a network for minutes. Its goodbye is no reason to wait.
constexpr std::uint32_t kOutageMs = 300'000, kGoodbyeMs = 10'000;
// Some servers first ask silent name servers who calls.
constexpr std::uint32_t kGreetingMs = 60'000;
constexpr Status kGoOn = M2MB_FOTA_DOWNLOADED;  // of a step that has succeeded

struct Version {
    // Of a date that is missing, the answer may have been lost.
    bool operator==(const Version& other) const {
        const bool have_dates = changed[0] != '\0' && other.changed[0] != '\0';
        return size == other.size && !(have_dates && std::strcmp(changed, other.changed) != 0);
    }

    std::uint32_t size = 0;
    char changed[24] = "";
};

struct Place {
    using Text = char[sizeof M2MB_FOTA_FTP_T::url];
    Text host = "", folder = "", file = "";
    Version version;  // whose bytes have come
};

Status m2mb_fota_ftp_url_parse(std::string_view url, Place& place) {
    constexpr std::string_view kScheme = "ftp://";
    if (url.starts_with(kScheme)) url.remove_prefix(kScheme.size());
    const std::size_t first = url.find('/'), last = url.rfind('/');
    if (first == url.npos) return M2MB_FOTA_CLIENT_FAILED;
    if (first == 0 || last + 1 == url.size()) return M2MB_FOTA_BAD_ADDRESS;
    url.copy(place.host, first);
    if (last != first) url.copy(place.folder, last - first - 1, first + 1);
    url.copy(place.file, url.npos, last + 1);
    return kGoOn;
}

// What the client's callback needs.
struct Transfer {
    Reception& reception;
    ftpc_xfer_info into{};
};

// After a failure, which stays in the writer, nothing more is to come.
void m2mb_fota_ftp_write_partition(Transfer& transfer, const void* data, std::uint32_t length) {
    TRACE(DEBUG, "Writing...");
    TRACE(DEBUG, "Copying 0x%x bytes", length);
    const Written result =
        transfer.reception.take({static_cast<const std::uint8_t*>(data), length});
    if (result != Written::kDone) transfer.into.length = 0;
    if (result == Written::kNotErased) TRACE(ERROR, "Error in block unlock %d", m2mb::kFailed);
    if (result == Written::kNotWritten) TRACE(ERROR, "Error in data write %d", m2mb::kFailed);
}

bool m2mb_fota_ftp_write_last_block(Reception& reception) {
    TRACE(DEBUG, "Last Writing...");
    return reception.finish() == Written::kDone;
}

void m2mb_fota_ftp_cb(m2mb_ftpc_handle*, M2MB_FTPC_EVENT event, std::uint16_t length, void* data,
                      void* argument) {
    auto& transfer = *static_cast<Transfer*>(argument);
    const int total = transfer.reception.total();
    if (event == M2MB_FTPC_RX_START_EVT) {
        TRACE(LOG, "######### M2MB_FTPC_RX_START_EVT %d - %d\r\n", length, total);
    } else if (event == M2MB_FTPC_RX_EVT) {
        TRACE(DEBUG, "######### M2MB_FTPC_RX_EVT %d - %d\r\n", length, total + length);
        m2mb_fota_ftp_write_partition(transfer, data, length);
    } else if (event == M2MB_FTPC_RX_END_EVT) {
        TRACE(LOG, "######### M2MB_FTPC_RX_END_EVT %d \r\n", total);
    } else {
        TRACE(LOG, "######### EVENT UKNOWN %d \r\n", event);
    }
}

bool succeeds(const char* failure, int result) {
    if (result != m2mb::kDone) TRACE(ERROR, failure, result);
    return result == m2mb::kDone;
}

bool connect(m2mb_ftpc_handle* client, const char* host) {
    for (int tries = 1;; ++tries) {
        if (succeeds("m2mb_ftpc_connect returns %d", m2mb_ftpc_connect(client, host))) return true;
        if (tries == kTries) return false;
        sleep_for(kRetryDelayMs);
    }
}

bool get_rest(m2mb_ftpc_handle* client, const Place& place, void* buffer, Transfer& transfer) {
    const std::uint32_t offset = transfer.reception.total(), rest = place.version.size - offset;
    transfer.into = {M2MB_FTPC_BUFFER, nullptr, buffer, kBufferSize, rest};
    return succeeds("m2mb_ftpc_get returns %d",
                    m2mb_ftpc_get_or_list(client, &transfer.into, place.file, M2MB_FTPC_BINARY,
                                          FTPC_LIB_FILE_READ, offset));
}

bool ask_version(m2mb_ftpc_handle* client, const Place& place, Version& version) {
    if (!succeeds("m2mb_ftpc_size returns %d",
                  m2mb_ftpc_size(client, place.file, &version.size, M2MB_FTPC_BINARY))) {
        return false;
    }
    m2mb_ftpc_mod_date(client, place.file, version.changed, sizeof version.changed - 1);
    return true;
}

// An upload writes over the file that is being sent. A server that is silent by now has sent it.
bool has_changed_meanwhile(m2mb_ftpc_handle* client, const Place& place) {
    m2mb_ftpc_conf(client, 2, M2MB_FTPC_CONF_FTPTO, kGoodbyeMs);
    Version version, later;
    if (!ask_version(client, place, version) || version == place.version) return false;
    if (version.size != place.version.size) return true;
    sleep_for(kRetryDelayMs);  // some servers tell the time of the question as the file's date
    return !ask_version(client, place, later) || later == version;
}

bool is_refusal(const char* reply) { return reply != nullptr && reply[0] == '5'; }

Status fetch(m2mb_ftpc_handle* client, const M2MB_FOTA_FTP_T& where, Place& place,
             Transfer& transfer) {
    Reception& reception = transfer.reception;
    if (!succeeds("m2mb_ftpc_login returns %d",
                  m2mb_ftpc_login(client, where.user, where.password))) {
        return M2MB_FOTA_NO_LOGIN;
    }
    if (place.folder[0] != '\0' &&
        !succeeds("m2mb_ftpc_chdir returns %d", m2mb_ftpc_chdir(client, place.folder))) {
        return M2MB_FOTA_NO_FOLDER;
    }
    const Buffer buffer = erased_buffer(kBufferSize);
    if (buffer == nullptr) {
        TRACE(ERROR, "output.payload.buffInfo.buffer NULL");
        return M2MB_FOTA_CLIENT_FAILED;
    }
    Version version;
    if (!ask_version(client, place, version)) return M2MB_FOTA_CLIENT_FAILED;
    if (version.size == 0 || version.size > Partition(kPackageArea).size()) {
        return M2MB_FOTA_NO_PACKAGE;
    }
    if (version != place.version) {
        reception.begin_again();  // another file
        place.version = version;
    }
    m2mb_ftpc_conf(client, 2, M2MB_FTPC_CONF_FTPTO, kLongestSilenceMs);
    const std::uint32_t offset = reception.total();
    const bool is_whole =
        get_rest(client, place, buffer.get(), transfer) && reception.total() >= version.size;
    if (is_whole && has_changed_meanwhile(client, place)) {
        reception.begin_again();
        return M2MB_FOTA_NO_PACKAGE;
    }
    const bool is_stored = is_whole && m2mb_fota_ftp_write_last_block(reception);
    if (!is_stored && reception.total() == offset && is_refusal(m2mb_ftpc_last_response(client))) {
        reception.begin_again();  // it may know no `REST`
    }
    if (is_stored) TRACE(LOG, "DOWNLOAD SUCCESS");
    return is_stored ? M2MB_FOTA_DOWNLOADED : M2MB_FOTA_NO_PACKAGE;
}

Status visit_server(const M2MB_FOTA_FTP_T& where, Place& place, Reception& reception) {
    Transfer transfer{reception};
    m2mb_ftpc_handle* client = nullptr;
    if (m2mb_ftpc_init(&client, m2mb_fota_ftp_cb, &transfer) != m2mb::kDone) {
        return M2MB_FOTA_CLIENT_FAILED;
    }
    const std::unique_ptr<m2mb_ftpc_handle, decltype(&m2mb_ftpc_deinit)> owner(client,
                                                                               m2mb_ftpc_deinit);
    if (m2mb_ftpc_conf(client, 2, M2MB_FTPC_CONF_CID, where.cid) != m2mb::kDone) {
        return M2MB_FOTA_CLIENT_FAILED;
    }
    // Behind a NAT, many servers announce the address that they have there.
    m2mb_ftpc_conf(client, 2, M2MB_FTPC_CONF_PIPIGNO, 1);
    m2mb_ftpc_conf(client, 2, M2MB_FTPC_CONF_FTPTO, kGreetingMs);
    sleep_for(kSettleMs);
    if (!connect(client, place.host)) return M2MB_FOTA_NO_LOGIN;
    m2mb_ftpc_conf(client, 2, M2MB_FTPC_CONF_FTPTO, kOutageMs);
    const Status status = fetch(client, where, place, transfer);
    m2mb_ftpc_conf(client, 2, M2MB_FTPC_CONF_FTPTO, kGoodbyeMs);
    m2mb_ftpc_quit(client);
    return status;
}

Status download(const M2MB_FOTA_FTP_T& where) {
    Reception reception(where.cid, kOutageMs);
    sleep_for(kStartDelayMs);
    if (!has_end(where.url) || !has_end(where.user) || !has_end(where.password)) {
        return M2MB_FOTA_CLIENT_FAILED;
    }
    Place place;
    if (const Status wrong = m2mb_fota_ftp_url_parse(where.url, place)) return wrong;
    if (!reception.ok()) {
        TRACE(ERROR, "Error %d", m2mb::kFailed);
        return M2MB_FOTA_CLIENT_FAILED;
    }
    if (!where.is_context_up && !reception.hold_context()) return M2MB_FOTA_CLIENT_FAILED;
    Status status;
    do status = visit_server(where, place, reception);
    while (reception.goes_on(status));
    return reception.outcome(status, M2MB_FOTA_NO_PACKAGE);
}

void m2mb_fota_ftp_task(void* parameters) {
    const Status status = download(*static_cast<const M2MB_FOTA_FTP_T*>(parameters));
    TRACE(LOG, "_m2mb_ftpgetota status: %d", status);
    end_download(M2MB_FOTA_FTP_ENDED, status);
}

}  // namespace

int m2mb_fota_ftp_task_create(const Download& download, M2MB_OS_TASK_T** slot) {
    *slot = m2mb::make_task("m2mbFotaFtpTask", kDownloadPriority, kStackSize, m2mb_fota_ftp_task,
                            const_cast<M2MB_FOTA_FTP_T*>(&download.ftp));
    if (*slot == nullptr) TRACE(ERROR, "Failed creating FTP task ");
    return m2mb::done_if(*slot != nullptr);
}

}  // namespace fota
