// Openers, classes, and the loading of trusted applications.
#include "core/kernel/static_mutex.h"
#include "core/memory/heap.h"
#include "core/securemsm/objects/objects.h"
#include "core/securemsm/trix/requests.h"
#include "core/securemsm/trix/trix.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"
#include "platform/log/log.h"
#include "platform/secure/protocol/protocol.h"

namespace {

constexpr char kKeymasterImage[] = "/firmware/image/keyrix32.mbn";

constinit StaticMutex g_opening;
trix_object g_keymaster;  // its controller, held for good

// The counts announce one input buffer and one output object, in the order of `args`, so the
// object is `args[1]`. `out` is written after a failure too: callers must go by the result.
int buffer_to_object(trix_object target, std::uint32_t op, const void* data, std::size_t size,
                     trix_object* out) {
    trix_arg args[] = {trix_in(data, size), {}};
    const int result = trix_invoke(target, op, args, trix_counts_pack(1, 0, 0, 1));
    *out = args[1].o;
    return result;
}

int IAppLoader_loadFromBuffer(trix_object loader, const void* image, std::size_t size,
                              trix_object* controller) {
    return buffer_to_object(loader, secure::kLoaderLoadFromBuffer, image, size, controller);
}

int getAppObject(trix_object controller, trix_object* out) {
    trix_arg arg{};
    const int result = trix_invoke(controller, secure::kControllerGetAppObject, &arg,
                                   trix_counts_pack(0, 0, 0, 1));
    *out = arg.o;
    return result;
}

// `size` means something only when an image is returned; it stays unset if the file cannot be
// examined. An empty file, or one whose size turns negative in 32 bits, gives null like a missing
// one, and a short read drops the image rather than pass on a part.
heap::Ptr<void> read_image(const char* path, long* size) {
    efs_stat_buf status;
    if (efs_stat(path, &status) != 0) return nullptr;
    *size = static_cast<std::int32_t>(status.size);
    heap::Ptr<void> image(*size > 0 ? heap::malloc(*size) : nullptr);
    if (image != nullptr && efs_get(path, image.get(), *size) != *size) image.reset();
    return image;
}

}  // namespace

// Only the object table is essential. A keymaster that does not load is logged and the answer is
// still 0, since `trix_load_keymaster` can be called again later.
int trix_invoke_init() {
    if (drv_obj_table_init() != 0) {
        MSG_ERROR("Driver object init failed\n");
        return kTrixFailure;
    }
    trix_load_keymaster();
    if (trix_is_null(g_keymaster)) {
        log_line("Failed to load Key Master TA.  Another client may have opened it.");
    }
    return 0;
}

// Does nothing once the controller is held. A failed load leaves it null, so the next call tries
// again.
void trix_load_keymaster() {
    if (trix_is_null(g_keymaster)) g_keymaster = ta_load_from_file(kKeymasterImage);
}

// The reference is the caller's to drop; the callers here put it in a `trix::Ref`.
trix_object client_env_get() {
    trix_object opener;
    return dxi_TRIXInvoke_GetOpener(&opener) == 0 ? opener : trix_object{};
}

int IOpener_open(trix_object opener, std::uint32_t class_id, trix_object* out) {
    return buffer_to_object(opener, secure::kOpenerOpen, &class_id, sizeof class_id, out);
}

// `IOpener_open` takes no lock itself. Holding `g_opening` here keeps these openings apart from
// each other and from whatever runs between `ta_sync_lock` and `ta_sync_unlock`. A null opener
// gives null without a message.
trix_object client_env_open(trix_object opener, std::uint32_t class_id) {
    if (trix_is_null(opener)) return {};
    trix_object object;
    ta_sync_lock();
    const int result = IOpener_open(opener, class_id, &object);
    ta_sync_unlock();
    if (result == 0) return object;
    MSG_ERROR("IOpener_open(%u) returned %d\n", class_id, result);
    return {};
}

trix_object client_env_open_keymaster(trix_object opener) {
    return client_env_open(opener, kKeymasterClass);
}

trix_object ta_app_loader_open() {
    const trix::Ref opener(client_env_get());
    if (!opener) {
        MSG_ERROR("GetClientEnv failed\n");
        return {};
    }
    const trix_object loader = client_env_open(opener.get(), secure::kAppLoaderClass);
    if (trix_is_null(loader)) {
        MSG_ERROR("Failed to open CAppLoader");
    } else {
        MSG(kMsgLow, "Successfully opened CAppLoader(3)\n");
    }
    return loader;
}

// Opens the loader first, so no image is read when there is nothing to give it to. The loader and
// the image are let go on return; only the controller passes to the caller.
trix_object ta_load_from_file(const char* path) {
    const trix::Ref loader(ta_app_loader_open());
    if (!loader) return {};
    long size;
    const heap::Ptr<void> image = read_image(path, &size);
    if (image == nullptr) return {};

    MSG(kMsgLow, "Passing %ld bytes to loadFromBuffer\n", size);
    trix_object controller;
    if (const int failed =
            IAppLoader_loadFromBuffer(loader.get(), image.get(), size, &controller)) {
        MSG_ERROR("IAppLoader_loadFromBuffer failed: %d\n", failed);
        return {};
    }
    log_line("Loaded TA (%s)", path);
    return controller;
}

// Hands out two references on success, and none on failure: `controller` is cleared before the
// first check, and `loaded` keeps its reference until `release`, so a failed `getAppObject` drops
// it on return. The `||` keeps a null controller from being invoked.
trix_object ta_get_app_object(const char* path, trix_object* controller) {
    trix::Ref loaded(ta_load_from_file(path));
    trix_object application{};
    *controller = {};
    if (!loaded || getAppObject(loaded.get(), &application) != 0) {
        MSG_TEXT(kMsgError, "getAppObject for %s failed\n", path);
        return {};
    }
    MSG_TEXT(kMsgLow, "Retrieved TA handle for %s\n", path);
    *controller = loaded.release();
    return application;
}

void ta_sync_lock() { g_opening.lock(); }
void ta_sync_unlock() { g_opening.unlock(); }
