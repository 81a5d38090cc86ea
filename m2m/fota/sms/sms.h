// The update that a short message asks for: downloads the package over FTP, checks it, says
// #OTAEV: "FOTA REBOOT" and restarts the module. Whoever decodes the message does this:
//
//     if (sms_fota_state_get()) return;   // one run at a time
//     sms_fota_state_set(1);
//     sms_fota_init(fields);
#pragma once

#include <cstdint>

// A text that fills its field is cut by one character.
struct sms_fota_fields {
    char server[96];  // with or without "ftp://"
    char user[96];
    char password[96];
    char path[96];
    char version[96];  // only kept
    char unused[96];
};
static_assert(sizeof(sms_fota_fields) == 576);

// 1: the run goes on in other tasks. It waits for the modem, to learn the operator.
int sms_fota_init(sms_fota_fields fields);

// Whether a run is under way. It becomes 0 at a run's end, also when the init fails.
void sms_fota_state_set(std::uint8_t is_running);
std::uint8_t sms_fota_state_get();

int sms_fota_handle_free();  // the run's download parameters; 1
