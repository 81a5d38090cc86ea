// The instance's data, and the download from its address to a checked package. The agent's task and
// the update's share it; both hold the common mutex, but not while a package is checked.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/objects/firmware/address.h"
#include "m2m/lwm2m/objects/framework/framework.h"

namespace lwm2m::firmware {

inline constexpr int kObject = 5;

enum : int {
    kPackage = 0,
    kPackageUri = 1,
    kUpdate = 2,
    kState = 3,
    kUpdateSupportedObjects = 4,
    kUpdateResult = 5,
    kPackageName = 6,
    kPackageVersion = 7,
    kProtocolSupport = 8,
    kDeliveryMethod = 9,
};

enum State : std::int32_t { kIdle = 0, kDownloading = 1, kDownloaded = 2, kUpdating = 3 };

enum Outcome : std::int32_t {
    kInitial = 0,
    kSucceeded = 1,
    kNoFlash = 2,
    kConnectionLost = 4,
    kCorrupt = 5,
    kInvalidUri = 7,
    kUpdateFailed = 8,
    kUnsupportedProtocol = 9,
};

// Packages have no signature, so the server's certificate is all that tells who has made one.
inline constexpr M2MB_FOTA_TLS_T kChecksServer{
    .unused = 0, .authenticate = 1, .ciphers = nullptr, .cipher_count = 0};

struct Uri {
    char text[256] = "";
    bool empty() const { return text[0] == '\0'; }
};

struct Download {
    Uri current;
    Uri shown;                      // what the server has written last
    Uri pending;                    // waits for the end of another download
    bool is_running = false;        // until the package has been checked
    bool is_sound = false;          // the package has passed its check
    std::uint32_t area_writes = 0;  // of the package area, when the download had ended
    State state = kIdle;
    Outcome outcome = kInitial;
    M2MB_FOTA_HTTP_T http{.cid = 0,
                          .host = "",
                          .port = 8080,
                          .path = "/pubfile/lwm2m/delta_B064.bin",
                          .timeout_ms = 300'000,  // of silence, as after an outage
                          .use_tls = 0,
                          .tls = &kChecksServer};
    M2MB_FOTA_FTP_T ftp{};
    TarnStaticClient* client = nullptr;
    int instance = 0;
    Task task = nullptr;
    // The file that tells the next start how an order has failed, and names its package while that
    // waits for its execute. It is empty when that has succeeded, until the next address or
    // anybody's next package.
    const char* note = "";

    // These tell the observers, and keep the note true.
    void set(State now);
    void set(Outcome now);
    void set(State new_state, Outcome new_outcome) {
        set(new_outcome);  // first, so that a lost connection keeps its note
        set(new_state);
    }
};

// An address may hold a login, so the record is not where customer modules read.
struct Place {
    Download* download;
};
inline Download& download_of(const objects::Instance& instance) {
    return *instance.data<Place>().download;
}
Download* download_of(TarnStaticClient* client);  // null: it has been deleted

void Brant_FirmwareObject_DownloadPackage(Download& download);  // from its current address
// A package that waits for its check gets none, and an address that waits for its download, too.
void forget_unchecked_package(Download& download);
void note_success(const Download& download);
// At the start: what an earlier one has noted. It holds if nobody has stored a package since.
void recall_note(Download& download);

}  // namespace lwm2m::firmware
