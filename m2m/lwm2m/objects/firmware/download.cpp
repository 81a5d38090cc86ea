#include "m2m/lwm2m/objects/firmware/download.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "m2m/fota/api/stored_package.h"
#include "m2m/lwm2m/base/files.h"
#include "m2m/lwm2m/objects/firmware/firmware.h"
#include "m2m/lwm2m/services/update.h"

TRACE_SOURCE("brant_firmware_object", TC_LWM2M);

namespace lwm2m::firmware {
namespace {

constexpr int kCheckAttempts = 5;
constexpr std::uint8_t kSocketError = 3;  // a status of FTP downloads

struct Failure {
    std::uint8_t status;
    const char* trace;
    State state;
    Outcome outcome;
};
constexpr char kBadUri[] = "FOTA result: invalid uri. ", kLost[] = "FOTA result: connection lost. ";
constexpr Failure kFailures[] = {
    {M2MB_FOTA_BAD_ADDRESS, kBadUri, kIdle, kInvalidUri},
    {M2MB_FOTA_NO_FOLDER, kBadUri, kIdle, kInvalidUri},
    {M2MB_FOTA_BROKEN_OFF, kLost, kIdle, kConnectionLost},
    {M2MB_FOTA_NO_PACKAGE, kLost, kIdle, kConnectionLost},
    {M2MB_FOTA_NOT_STORED, "FOTA result: noflash. ", kIdle, kNoFlash},
};
constexpr Failure kSocketFailure{kSocketError, "FOTA result: socket error. ", kIdle, kUpdateFailed};
// Update cannot install what has not been checked, whatever the state says.
constexpr Failure kOtherFailure{0, "FOTA result: generic error. ", kDownloaded, kUpdateFailed};

// ---- The start

void request(Download& download, M2MB_FOTA_DOWNLOAD type, const void* parameters) {
    download.is_running = true;
    download.is_sound = false;
    download.set(kDownloading, kInitial);
    if (brant_lwm2m_utils_fota_package_download(download.task, type, parameters) == m2mb::kDone) {
        AGENT_TRACE(LOG, "Download manager. Download called with success.");
        return;
    }
    AGENT_TRACE(ERROR, "Download manager. Something wrong happened, download not started.");
    download.is_running = false;
    // Another agent or the host has an update under way: `Brant_Firmware_DeltaCheck` tries again.
    if (brant_lwm2m_utils_fota_was_refused(download.task) &&
        setTaskLwm2mDeltaPending(download.task, 1) == 0) {
        download.pending = download.current;
        return;
    }
    AGENT_TRACE(ERROR, "Download manager. Some Error occurs.");
    download.set(kIdle, kInvalidUri);
}

void start_http(Download& download, char secure) {
    AGENT_TRACE(DEBUG, "Download manager. Protocol is valid.");
    AGENT_TRACE(DEBUG, "HTTP URI Parser of %s ", scheme_of(download.current.text).prefix);
    if (!parse_http(download.current.text, &download.http)) {
        AGENT_TRACE(ERROR, "Failed Parsing HTTP%c URI ", secure);
        return download.set(kIdle, kInvalidUri);
    }
    AGENT_TRACE(LOG, "Calling fota_pkg_download HTTP%c", secure);
    download.http.cid = static_cast<std::uint8_t>(brant_lwm2m_task_cid(download.task));
    request(download, M2MB_FOTA_HTTP, &download.http);
}

void start_ftp(Download& download) {
    if (!parse_ftp(download.current.text, &download.ftp)) {
        AGENT_TRACE(ERROR, "Failed Parsing FTP URI ");
        return download.set(kIdle, kInvalidUri);
    }
    AGENT_TRACE(LOG, "Calling fota_pkg_download  FTP");
    download.ftp.cid = static_cast<std::uint8_t>(brant_lwm2m_task_cid(download.task));
    download.ftp.is_context_up = 1;
    request(download, M2MB_FOTA_FTP, &download.ftp);
}

// ---- The end

const Failure& failure_of(std::uint8_t status, bool is_ftp) {
    if (is_ftp && status == kSocketError) return kSocketFailure;
    const auto* found = std::ranges::find(kFailures, status, &Failure::status);
    return found != std::end(kFailures) ? *found : kOtherFailure;
}

// True: the package is there, and is the caller's to check.
bool take_result(Download& download, std::uint8_t status, bool is_ftp) {
    download.is_running = false;
    if (!download.pending.empty()) {
        download.current = std::exchange(download.pending, {});
        Brant_FirmwareObject_DownloadPackage(download);
    } else if (download.current.empty()) {
        AGENT_TRACE(LOG, "Current uri has been cleaned. Do nothing. ");
    } else if (status != M2MB_FOTA_DOWNLOADED) {
        const Failure& failure = failure_of(status, is_ftp);
        AGENT_TRACE(ERROR, "%s", failure.trace);
        download.set(failure.state, failure.outcome);
    } else if (is_ftp) {
        return true;
    } else if (setTaskLwm2mDeltaPending(download.task, 1) == 0) {
        download.is_running = true;
    } else {
        AGENT_TRACE(ERROR, "Error setting new delta availability");
    }
    return false;
}

// ---- The note

// The execute may come days later, with many sleeps between.
void note_package(const Download& download) {
    const auto header = fota::read_package_header();
    if (!header || m2mb_fota_package_area_writes() != download.area_writes) return;
    if (!replace_file(download.note, header->sha256.data(), header->sha256.size())) {
        AGENT_TRACE(ERROR, "Not able to note the package in %s", download.note);
    }
}

void remove_note(const Download& download) {
    if (brant_lwm2m_utils_file_exists(download.note) != 0) return;
    brant_lwm2m_utils_files_removeFileFromEfs(download.note);
}

// The result that the next start is to tell, since the server may ask much later. None while a
// sound package waits.
std::optional<Outcome> next_outcome(const Download& download) {
    if (download.state == kDownloading) return kConnectionLost;
    if (download.state == kDownloaded && download.is_sound) return std::nullopt;
    return download.outcome;
}

constexpr std::string_view kEarlierLost = "ordered";  // `kConnectionLost` of earlier firmware

void note_failure(const Download& download, Outcome outcome) {
    const char digit = '0' + outcome;
    if (replace_file(download.note, &digit, sizeof digit)) return;
    AGENT_TRACE(ERROR, "Not able to note the result in %s", download.note);
    remove_note(download);  // it tells of the package before
}

// Who finds a sound package or a success notes it then.
template <typename Value>
void change(Download& download, Value Download::*field, Value now, int resource) {
    const auto before = next_outcome(download);
    download.*field = now;
    const auto after = next_outcome(download);
    if (after != before && after == kInitial) remove_note(download);
    if (after != before && after > kSucceeded) note_failure(download, *after);
    TarnStaticClient_MarkChangedIfListed(download.client, kObject, download.instance, resource);
}

// ---- The check

void give_verdict(TarnStaticClient* client, bool is_sound) {
    const Guard guard(brant_lwm2m_common_mutex());
    Download* download = download_of(client);
    if (download == nullptr) return;
    download->is_running = false;
    // Somebody else may have stored a package of his own before the check had its turn.
    download->is_sound = is_sound && m2mb_fota_package_area_writes() == download->area_writes;
    if (!download->is_sound) return download->set(kIdle, kCorrupt);
    download->set(kDownloaded);
    note_package(*download);
}

// False: there was no check, since somebody else uses the update service.
bool judge(TarnStaticClient* client, Task task, int attempts) {
    bool is_sound = false;
    for (int attempt = 1; attempt <= attempts && !is_sound; ++attempt) {
        is_sound = brant_lwm2m_utils_fota_package_check_setup(task) == m2mb::kDone;
        if (is_sound) {
            AGENT_TRACE(LOG, "Integrity check OK!");
        } else if (brant_lwm2m_utils_fota_was_refused(task)) {
            AGENT_TRACE(LOG, "Integrity check put off");
            return false;
        } else {
            AGENT_TRACE(ERROR, "Integrity check failed  %d/%d.", attempt, attempts);
        }
    }
    give_verdict(client, is_sound);
    return true;
}

}  // namespace

void Download::set(State now) { change(*this, &Download::state, now, kState); }
void Download::set(Outcome now) { change(*this, &Download::outcome, now, kUpdateResult); }

Download* download_of(TarnStaticClient* client) {
    const auto instance = objects::only_instance(client, kObject);
    return instance ? &download_of(*instance) : nullptr;
}

void Brant_FirmwareObject_DownloadPackage(Download& download) {
    AGENT_TRACE(DEBUG, "Download manager.");
    if (getTaskLwm2mHandle(download.task, kFotaSlot) == nullptr) {
        AGENT_TRACE(ERROR, "Brant_FirmwareObject_DownloadPackage: NULL FOTA HANDLE ");
        return download.set(kIdle, kConnectionLost);
    }
    // The instance may be deleted before the result comes, so the callback only gets its client.
    setTaskLwm2mHandleData(download.task, kFotaSlot, download.client);
    const Protocol protocol = scheme_of(download.current.text).protocol;
    if (protocol == kHttp || protocol == kHttps) {
        return start_http(download, protocol == kHttps ? 'S' : ' ');
    }
    if (protocol == kFtp) return start_ftp(download);
    AGENT_TRACE(ERROR, "Brant_FirmwareObject_DownloadPackage fails. Unsupported protocol %d.",
                static_cast<int>(protocol));
    download.set(kUnsupportedProtocol);
}

void forget_unchecked_package(Download& download) {
    std::uint8_t is_waiting = 0;
    if (getTaskLwm2mDeltaPending(download.task, &is_waiting) != 0 || is_waiting == 0) return;
    setTaskLwm2mDeltaPending(download.task, 0);
    download.is_running = false;
}

void note_success(const Download& download) {
    if (replace_file(download.note, "", 0)) return;
    AGENT_TRACE(ERROR, "Not able to note the update in %s", download.note);
}

void recall_note(Download& download) {
    if (brant_lwm2m_utils_file_exists(download.note) != 0) return;
    const FileContent noted = read_whole_file(download.note);
    const std::uint32_t area_writes = m2mb_fota_package_area_writes();
    const auto header = fota::read_package_header();
    const bool has_package = header && header->has_tag();
    if (!has_package && brant_lwm2m_utils_file_size(download.note) == 0) {
        return download.set(kSucceeded);
    }
    if (noted && noted.text().size() == 1) {
        download.outcome = Outcome(noted.text()[0] - '0');  // not `set`: it stands there
        return;
    }
    if (noted && noted.text() == kEarlierLost) return download.set(kConnectionLost);
    if (!noted || !header ||
        !std::ranges::equal(std::as_bytes(std::span(noted.text())),
                            std::as_bytes(std::span(header->sha256)))) {
        return remove_note(download);
    }
    download.is_sound = true;  // the update service checks it once more before it installs it
    download.area_writes = area_writes;
    download.set(kDownloaded);
}

}  // namespace lwm2m::firmware

using namespace lwm2m;
using namespace lwm2m::firmware;

void Brant_FirmwareObject_Callback(M2MB_FOTA_T*, std::uint32_t event, std::uint16_t,
                                   const void* data, void* user_data) {
    if ((event != M2MB_FOTA_HTTP_ENDED && event != M2MB_FOTA_FTP_ENDED) || data == nullptr) return;
    const bool is_ftp = event == M2MB_FOTA_FTP_ENDED;
    const std::uint32_t area_writes = m2mb_fota_package_area_writes();  // before any wait
    Guard guard(brant_lwm2m_common_mutex());
    auto* client = user_data != nullptr ? *static_cast<TarnStaticClient**>(user_data) : nullptr;
    Download* download = download_of(client);
    if (download == nullptr) {
        AGENT_TRACE(ERROR, is_ftp ? "INVALID FW CALLBACK USER DATA "
                                  : "INVALID FW CALLBACK USER DATA FOR HTTP ");
        return;
    }
    download->area_writes = area_writes;
    if (!take_result(*download, static_cast<const M2MB_FOTA_ENDED_T*>(data)->status, is_ftp))
        return;
    const Task task = download->task;
    download->is_running = true;
    guard.release();
    if (!judge(client, task, 1)) setTaskLwm2mDeltaPending(task, 1);
}

int Brant_Firmware_DeltaCheck() {
    AGENT_TRACE(DEBUG, "Brant_Firmware_DeltaCheck entered!");
    TarnStaticClient* client = brant_lwm2m_appconfig_get_client_info();
    Guard guard(brant_lwm2m_common_mutex());
    Download* download = download_of(client);
    if (download == nullptr) {
        AGENT_TRACE(ERROR, "Integrity check failed!");
        return kFailed;
    }
    if (!download->is_running && !download->pending.empty()) {
        setTaskLwm2mDeltaPending(nullptr, 0);
        download->current = std::exchange(download->pending, {});
        Brant_FirmwareObject_DownloadPackage(*download);
        return 0;
    }
    guard.release();
    if (!judge(client, nullptr, kCheckAttempts)) return 0;
    if (setTaskLwm2mDeltaPending(nullptr, 0) == 0) return 0;
    AGENT_TRACE(ERROR, "Error resetting new delta availability ");
    return kFailed;
}
