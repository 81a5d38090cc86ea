// The file-system service: the modem's AT parser tells it when one of its profile commands runs, so
// that both sides restore, reset or load the same profile.
#pragma once

// `restore` 1: everything back to its default, with `full` the factory's too. 0: loads `profile`,
// with `full` all parameters of it. Answers 0 when it failed. Runs in the service's thread.
using pcx_fs_profile_cb = int (*)(int restore, int instance, int profile, int full);

void pcx_fs_register_profile_cb(pcx_fs_profile_cb callback);  // the latest counts, null ends it

void pcx_fs_service_start();  // started by `pcx_fw_service`
