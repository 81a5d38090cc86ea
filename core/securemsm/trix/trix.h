// Objects of the secure world, invoked like local ones.
//
//     const trix::Ref opener(client_env_get());
//     const trix::Ref service(client_env_open(opener.get(), kKeymasterClass));
//     service.invoke(op, args, counts);
//
// The way of an invocation:
//
//   environment.cpp  openers, classes and the loading of applications
//   proxy.cpp        turns objects into ids of the driver object table
//   requests.cpp     the three requests, of the firmware and of customer modules
//   worker.cpp       makes the call for a module's thread, which may be ended at any time
//   message.cpp      packs it for the monitor, and unpacks the answer
//
// Every object that these calls return is the caller's to release; after a failure it is null.
#pragma once

#include <cstdint>

#include "platform/secure/objects/objects.h"

inline constexpr std::uint32_t kKeymasterClass = 121;

int trix_invoke_init();  // start-up row `trix_invoke`: loads the keymaster. 0 or -7
// Unless it is loaded. For its client in the firmware, since the start may have failed to.
void trix_load_keymaster();

[[nodiscard]] int dxi_TRIXInvoke_GetOpener(trix_object* opener);
trix_object client_env_get();  // a new opener

[[nodiscard]] int IOpener_open(trix_object opener, std::uint32_t class_id, trix_object* out);
trix_object client_env_open(trix_object opener, std::uint32_t class_id);  // one at a time
trix_object client_env_open_keymaster(trix_object opener);

// An application stays loaded while its controller, or one of its objects, is held.
trix_object ta_app_loader_open();
trix_object ta_load_from_file(const char* path);  // the controller
trix_object ta_get_app_object(const char* path, trix_object* controller);

// The lock around every opening of a class.
void ta_sync_lock();
void ta_sync_unlock();
