// Firmware updates, as customer modules and the firmware ask for them:
//
//     m2mb_fota_init(&fota, on_downloaded, nullptr);
//     m2mb_fota_get_delta(fota, M2MB_FOTA_HTTP, &where);   // or write the package block by block
//     ... after the event, with status 0:
//     m2mb_fota_update_package_check_setup(fota, M2MB_FOTA_CHECK_SOURCE);
//     m2mb_fota_start(fota);
//     ... restart the module: m2m/fota/start installs the images.
//
// The calls answer 1 or 0, and leave why in a result code that all handles share. While a download
// or a check runs, all but the init fail with M2MB_FOTA_BUSY. So does a customer module's download
// for up to 75 seconds while a server's update waits for its turn: ask again later.
#pragma once

#include <cstddef>
#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_FOTA_T;
struct M2MB_ATP_T;

enum M2MB_FOTA_RESULT : std::uint8_t {
    M2MB_FOTA_NOT_STARTED = 0,  // the download; also after a null pointer for a result
    M2MB_FOTA_SUCCESS = 1,
    M2MB_FOTA_READ_FAILED = 3,
    M2MB_FOTA_WRITE_FAILED = 4,  // also: no package has passed the check
    M2MB_FOTA_NO_AREA = 5,
    M2MB_FOTA_BAD_VERBOSE = 6,
    M2MB_FOTA_BAD_SPEED = 7,
    M2MB_FOTA_NO_MEMORY = 9,
    M2MB_FOTA_NO_TAG = 10,  // also, once: somebody else's package has replaced the fetched one
    M2MB_FOTA_BAD_ACTION = 13,
    M2MB_FOTA_BACKUP_FAILED = 14,
    M2MB_FOTA_UNKNOWN_HANDLE = 18,  // only reported, never stored
    M2MB_FOTA_NO_DIGEST = 20,       // also: an image names a partition or an agent that it may not
    M2MB_FOTA_WRONG_DIGEST = 21,
    M2MB_FOTA_BUSY = 22,
};

// ---- Downloads. Texts must end within their fields.

enum M2MB_FOTA_DOWNLOAD : std::uint8_t {
    M2MB_FOTA_HTTP = 0,  // with an M2MB_FOTA_HTTP_T
    M2MB_FOTA_FTP = 2,   // with an M2MB_FOTA_FTP_T
};

inline constexpr std::uint8_t M2MB_FOTA_MOST_CIPHERS = 8;
struct M2MB_FOTA_TLS_T {
    std::uint8_t unused;
    std::uint8_t authenticate;    // the server, against the root certificate file
    const std::uint8_t* ciphers;  // suites whose first byte is 0
    std::uint8_t cipher_count;    // 0: any suite that is known
};
static_assert(offsetof(M2MB_FOTA_TLS_T, ciphers) == 4 &&
              offsetof(M2MB_FOTA_TLS_T, cipher_count) == 8);

struct M2MB_FOTA_HTTP_T {
    std::uint8_t cid;  // of a context that is up
    char host[257];
    std::uint16_t port;  // 0: 80
    char path[768];
    std::uint32_t timeout_ms;  // of silence, at least 3000; 0: five minutes
    std::uint8_t use_tls;
    const M2MB_FOTA_TLS_T* tls;  // null: four usual suites, and any server is believed
};
static_assert(sizeof(M2MB_FOTA_HTTP_T) == 1040 && offsetof(M2MB_FOTA_HTTP_T, timeout_ms) == 1028);

struct M2MB_FOTA_FTP_T {
    char url[256];  // "ftp://host/folder/file"
    char user[256];
    char password[256];
    std::uint8_t unused[13];
    std::uint8_t cid;
    std::uint8_t is_context_up;  // else the download brings it up, and down again
};
static_assert(sizeof(M2MB_FOTA_FTP_T) == 783);

enum M2MB_FOTA_EVENT : std::uint32_t {  // a download has ended; with an M2MB_FOTA_ENDED_T
    M2MB_FOTA_HTTP_ENDED = 0,
    M2MB_FOTA_FTP_ENDED = 1,
};
enum M2MB_FOTA_STATUS : std::uint8_t {
    M2MB_FOTA_DOWNLOADED = 0,
    M2MB_FOTA_CLIENT_FAILED = 1,
    M2MB_FOTA_BAD_ADDRESS = 2,
    M2MB_FOTA_BROKEN_OFF = 4,  // HTTP
    M2MB_FOTA_NO_LOGIN = 5,    // FTP: or no connection
    M2MB_FOTA_NO_FOLDER = 6,   // FTP
    M2MB_FOTA_NO_PACKAGE = 7,
    M2MB_FOTA_NOT_STORED = 8,  // HTTP
};
struct M2MB_FOTA_ENDED_T {
    M2MB_FOTA_STATUS status;
    std::uint8_t unused[7];
};

// In the firmware it runs in the download's task, when nothing is busy any more; it may call
// anything here.
using M2MB_FOTA_CALLBACK = void (*)(M2MB_FOTA_T* handle, std::uint32_t event, std::uint16_t size,
                                    const void* data, void* user_data);

enum M2MB_FOTA_ACTION : std::uint8_t {
    // Before an update: the package is whole and made for this module. Backs up "apps".
    M2MB_FOTA_CHECK_SOURCE = 0,
    M2MB_FOTA_CHECK_TARGET = 1,  // after it: the partitions hold what they should
};

inline constexpr std::uint16_t M2MB_FOTA_KEEP_VERBOSE = 4;
inline constexpr std::uint16_t M2MB_FOTA_KEEP_SPEED = 0;

int m2mb_fota_init(M2MB_FOTA_T** out, M2MB_FOTA_CALLBACK callback, void* user_data);
int m2mb_fota_deinit(M2MB_FOTA_T* handle);
// Returns at once; the parameters are copied. The download begins five seconds later.
int m2mb_fota_get_delta(M2MB_FOTA_T* handle, std::uint8_t type, const void* parameters);
int m2mb_fota_reset(M2MB_FOTA_T* handle);  // forgets the check and the result code
int m2mb_fota_result_code_get(M2MB_FOTA_T* handle, std::uint8_t* code);  // once; then it is 1
// The installation shows its "[OTA]" lines of the levels below `verbose`. The speed is only kept.
int m2mb_fota_config_set(M2MB_FOTA_T* handle, std::uint16_t verbose, std::uint16_t speed);
int m2mb_fota_config_get(M2MB_FOTA_T* handle, std::uint16_t* verbose, std::uint16_t* speed);
int m2mb_fota_update_package_info_get(M2MB_FOTA_T* handle, std::uint32_t* block_size,
                                      std::uint32_t* area_size);
// One whole block, at a block's beginning.
int m2mb_fota_update_package_write(M2MB_FOTA_T* handle, std::uint32_t offset, const void* block);
int m2mb_fota_update_package_check_setup(M2MB_FOTA_T* handle, std::uint8_t action);
// Asks for the installation at the next start. The package must have passed the check of its
// sources since it was last written. There is one for all: this fails when somebody else's has
// replaced the one that the handle had fetched, or was checked by an LwM2M server's agent alone.
int m2mb_fota_start(M2MB_FOTA_T* handle);
int m2mb_fota_abort(M2MB_FOTA_T* handle);                            // takes that back
int m2mb_fota_state_get(M2MB_FOTA_T* handle, std::uint16_t* state);  // m2m/fota/status.h

// ---- For the firmware only

// A deinit that cannot fail. A download of this handle runs to its end, and tells nobody.
void m2mb_fota_release(M2MB_FOTA_T* handle);

int m2mb_fota_update_package_check(M2MB_FOTA_T* handle, std::uint8_t action);
// The check of the sources, after which only this handle may start the installation.
int m2mb_fota_update_package_check_alone(M2MB_FOTA_T* handle);
// With "#OTAUP" lines for the command that runs on the instance: errors always, from `level` 2 the
// partition to blame, from 3 the digests.
int m2mb_fota_update_package_check_setup_ext(M2MB_FOTA_T* handle, M2MB_ATP_T* parser,
                                             std::uint16_t instance, std::uint8_t action,
                                             std::uint16_t level);
int m2mb_fota_check_param_set(M2MB_FOTA_T* unused, std::uint16_t level);

int m2mb_fota_state_set(M2MB_FOTA_T* handle, std::uint16_t state);
int m2mb_fota_state_param_set(M2MB_FOTA_T* handle, std::uint16_t state, std::uint16_t parameter);
int m2mb_fota_stat_field_set(M2MB_FOTA_T* handle, std::uint16_t restore_mode);
int m2mb_fota_stat_restore_mode_get(M2MB_FOTA_T* handle, std::uint16_t* restore_mode);
int m2mb_fota_stat_erase(M2MB_FOTA_T* handle);

// For agents: words of the status block that last until the next image. These leave no result code.
int m2mb_fota_agent_phase_get(std::uint16_t* phase);
int m2mb_fota_agent_phase_set(std::uint16_t phase);
int m2mb_fota_spare_a_get(std::uint16_t* value);
int m2mb_fota_spare_a_set(std::uint16_t value);
int m2mb_fota_spare_b_get(std::uint16_t* value);
int m2mb_fota_spare_b_set(std::uint16_t value);
// Before an agent's first write to a partition. A package that is refused earlier is taken back.
int m2mb_fota_note_write();
int m2mb_fota_update_pending();  // 1: images wait to be installed

int m2mb_fota_partition_erase(M2MB_FOTA_T* handle, std::uint32_t id);
// Changes with each write to it, since the start; so it tells whether a package is still the same.
std::uint32_t m2mb_fota_package_area_writes();
int m2mb_fota_package_area_invalidate();  // erases the package's first three blocks
int m2mb_fota_partition_copy(std::uint32_t from, std::uint32_t to);
int m2mb_fota_partition_backup(M2MB_FOTA_T* handle, std::uint8_t action);
int m2mb_fota_partition_sha256(std::uint32_t id, std::uint32_t length, std::uint32_t offset,
                               std::uint8_t* digest);  // 32 bytes
