// What a server reads, writes and executes. The download itself is in `download.cpp`.
#include "m2m/lwm2m/objects/firmware/firmware.h"

#include <algorithm>

#include "m2m/lwm2m/base/secrets.h"
#include "m2m/lwm2m/objects/firmware/download.h"
#include "m2m/lwm2m/services/services.h"

TRACE_SOURCE("brant_firmware_object", TC_LWM2M);

using namespace lwm2m::objects;

namespace lwm2m::firmware {
namespace {

constexpr Protocol kSupported[] = {kHttp, kHttps};
constexpr std::int32_t kPullOnly = 0;

constexpr Resource kResources[] = {
    {kPackage, "Package", kOpaque, 1, 1, kWrite},
    {kPackageUri, "Package URI", kString, 1, 1, kReadWrite, always, kNotStored},
    {kUpdate, "Update", kNone, 1, 1, kExecute},
    {kState, "State", kInteger, 1, 1, kRead},
    {kUpdateSupportedObjects, "Update Supported Objects", kBoolean, 1, 1, kReadWrite,
     is_for<kForVzw>},
    {kUpdateResult, "Update Result", kInteger, 0, 1, kRead},
    {kPackageName, "PkgName", kString, 0, 1, kRead},
    {kPackageVersion, "PkgVersion", kString, 0, 1, kRead},
    {kProtocolSupport, "Firmware Update Protocol Support", kInteger, 1, 2, kRead},
    {kDeliveryMethod, "Firmware Update Delivery Method", kInteger, 1, 1, kRead},
};

// ---- The instance

void* make_place() {
    auto download = make_secret<Download>();
    auto place = m2mb::make<Place>();
    if (download == nullptr || place == nullptr) return nullptr;
    place->download = download.release();
    return place.release();
}

void set_up(const Instance& instance, Origin) {
    auto& download = download_of(instance);
    download.client = instance.client;
    download.instance = instance.instance;
    download.task = brant_lwm2m_task_self();
    download.note = is_for<kForBrant>() ? "FOTA_PACKAGE_BRN" : "FOTA_PACKAGE_CAR";
}

void tear_down(const Instance& instance) {
    const SecretPtr<Download> download(&download_of(instance));
    forget_unchecked_package(*download);
}

// Tells the server of the update that has led to this start.
void look_at_markers(const Instance& instance) {
    bool has_succeeded = false;
    if (is_for<kForBrant, kForVzw, kForCustom>()) {
        brant_lwm2m_utils_fota_success_check(&has_succeeded,
                                             is_for<kForBrant>() ? kOwnUpdate : kCarrierUpdate);
    }
    const Guard guard(brant_lwm2m_common_mutex());
    Download& download = download_of(instance);
    download.set(has_succeeded ? kSucceeded : kInitial);
    if (has_succeeded) note_success(download);  // the registration removes the markers
    recall_note(download);
}

// ---- The address

bool is_busy(const Download& download) {
    return download.state == kDownloading || download.state == kUpdating;
}

// A download that runs cannot be stopped; without a current address its result is ignored.
void show_only(Download& download, const Uri& uri) {
    download.shown = uri;
    download.current = download.pending = {};
}

void accept(Download& download, const Uri& uri) {
    AGENT_TRACE(LOG, "Received New URI to download.");
    download.shown = uri;
    if (download.is_running) {
        AGENT_TRACE(LOG, "Download to start when possible.");
        download.pending = uri;
        return download.set(kDownloading, kInitial);
    }
    AGENT_TRACE(LOG, "Download to start now.");
    download.current = uri;
    download.pending = {};
    Brant_FirmwareObject_DownloadPackage(download);
}

int refuse_overlong(Download& download, std::size_t length) {
    if (length == kWriteLimit + 1) return kInternalError;
    if (is_busy(download)) return kBadRequest;
    download.set(kInvalidUri);
    return kInternalError;
}

int write_uri(Download& download, std::string_view value) {
    if (value.size() > kWriteLimit) return refuse_overlong(download, value.size());
    Wiped<Uri> copy;
    Uri& uri = copy.value;
    value.copy(uri.text, value.size());
    if (uri.empty()) {
        AGENT_TRACE(LOG, "Uri clean. ");
        show_only(download, uri);
        forget_unchecked_package(download);
        download.set(kIdle, kInitial);
        return kChanged;
    }
    if (is_busy(download)) {
        AGENT_TRACE(ERROR, "Download denied. Already active ");
        return kBadRequest;
    }
    const Scheme scheme = scheme_of(uri.text);
    if (scheme.protocol == kNoProtocol) {
        show_only(download, uri);
        download.set(kInvalidUri);
    } else if (std::ranges::count(kSupported, scheme.protocol) == 0) {
        AGENT_TRACE(ERROR, "Protocol %s is not supported.", scheme.prefix);
        show_only(download, uri);
        download.set(kUnsupportedProtocol);
    } else {
        AGENT_TRACE(LOG, "Protocol %s is supported.", scheme.prefix);
        accept(download, uri);
    }
    return kChanged;
}

// ---- Update

void before_reboot(TarnStaticClient* client) {
    const Guard guard(brant_lwm2m_common_mutex());
    Download* download = download_of(client);
    if (download == nullptr) return;
    download->is_running = false;
    download->set(kIdle, kInitial);
}

void tell_host() {
    if (is_for<kForBrant>()) {
        if (announce_reboot(RebootReason::kUpdate)) {
            AGENT_TRACE(LOG, "FW Update OBJ - sending URC");
            return;
        }
    } else if (brant_lwm2m_utils_debug_urc(R"(#LWM2MINFO: "GEN","FOTA REBOOT")", true) == 0) {
        return;
    }
    AGENT_TRACE(ERROR, "FW Update OBJ - error sending URC");
}

// Somebody else may have stored a package of his own since the check, and had it checked.
bool has_own_package(const Download& download) {
    return download.is_sound && m2mb_fota_package_area_writes() == download.area_writes;
}

// The update service forgets a check when its last client closes, as the agent does out of service.
bool start_update(const Download& download) {
    if (!has_own_package(download)) return false;
    if (brant_lwm2m_utils_fota_update_start() == m2mb::kDone) return true;
    return brant_lwm2m_utils_fota_package_check_setup(nullptr) == m2mb::kDone &&
           has_own_package(download) && brant_lwm2m_utils_fota_update_start() == m2mb::kDone;
}

int conclude(Download& download, bool is_under_way) {
    const Guard guard(brant_lwm2m_common_mutex());
    is_under_way ? download.set(kUpdating, kInitial) : download.set(kDownloaded, kUpdateFailed);
    return is_under_way ? kOk : kInternalError;
}

int update(Download& download) {
    if (download.state != kDownloaded || getTaskLwm2mHandle(nullptr, kFotaSlot) == nullptr) {
        AGENT_TRACE(ERROR, "Update not allowed. State is %d", static_cast<int>(download.state));
        return kBadRequest;
    }
    AGENT_TRACE(LOG, "Calling fota update.");
    // First, since the module may restart at any moment once the update has been asked for. Without
    // the timer, too, the next start installs the package.
    const char* marker = is_for<kForBrant>() ? kOwnUpdateMarker : kCarrierUpdateMarker;
    if (brant_lwm2m_utils_create_file(marker) != 0) {
        AGENT_TRACE(ERROR, "Not able to create the marker %s", marker);
    }
    if (!start_update(download)) {
        brant_lwm2m_utils_files_removeFileFromEfs(marker);
        return conclude(download, false);
    }
    // An earlier one's success would pass for this one's, should the host still take it back.
    if (brant_lwm2m_utils_file_exists(kUpdateSuccessMarker) == 0) {
        brant_lwm2m_utils_files_removeFileFromEfs(kUpdateSuccessMarker);
    }
    const bool is_scheduled = schedule_reboot(download.client, before_reboot);
    if (is_scheduled) tell_host();
    return conclude(download, is_scheduled);
}

// ---- The handler

int read_version(Call& call) {
    const int result = brant_lwm2m_utils_get_sw_version(call.scratch.text, kTextSize);
    brant_lwm2m_utils_cut_crlf(call.scratch.text);
    return call.serve_text(result);
}

int read(Call& call) {
    if (call.resource == kPackageVersion) return read_version(call);
    const Guard guard(brant_lwm2m_common_mutex());
    const auto& download = download_of(call);
    switch (call.resource) {
        case kPackageUri:
            return call.serve(download.shown.text);
        case kState:
            return call.serve(std::int32_t{download.state});
        case kUpdateSupportedObjects:
            return call.serve(false);
        case kUpdateResult:
            return call.serve(std::int32_t{download.outcome});
        case kPackageName:
            return call.serve("");
        case kProtocolSupport:
            if (call.resource_instance < 0 || call.resource_instance >= std::ssize(kSupported))
                break;
            return call.serve(std::int32_t{kSupported[call.resource_instance]});
        case kDeliveryMethod:
            return call.serve(kPullOnly);
    }
    AGENT_TRACE(ERROR, "FW data not found. Error 4.");
    return kInternalError;
}

int write(Call& call) {
    AGENT_TRACE(LOG, "Writing resource: %d", call.resource);
    if (call.resource != kPackageUri) return kInternalError;
    const Guard guard(brant_lwm2m_common_mutex());
    return write_uri(download_of(call), call.value);
}

int execute(Call& call) {
    AGENT_TRACE(LOG, "Executing resource: %d", call.resource);
    return call.resource == kUpdate ? update(download_of(call)) : kInternalError;
}

constexpr Object kFirmware{
    .id = kObject,
    .name = "Firmware Update",
    .minimum = 0,
    .maximum = 1,
    .resources = kResources,
    .handler = Brant_FirmwareObject_Handler,
    .trace_source = "brant_firmware_object",
    .delete_trace = "Firmware Delete Instance %d Required.",
    .new_data = make_place,
    .set_up = set_up,
    .tear_down = tear_down,
    .finish = look_at_markers,
    .read = read,
    .write = write,
    .execute = execute,
    .value_limit = SIZE_MAX,
};

}  // namespace
}  // namespace lwm2m::firmware

using lwm2m::firmware::kFirmware;

void Brant_FirmwareObject_Define(TarnStaticClient* client) { define<kFirmware>(client); }
void Brant_FirmwareObject_Start(TarnStaticClient* client) { make_instance(client, kFirmware, 0); }
LWM2M_OBJECT_HANDLER(Brant_FirmwareObject_Handler, kFirmware)
