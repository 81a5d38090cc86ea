/*
 * Registers two listeners with the secure world, one for file commands and one for GP file
 * commands, and gives each a thread that answers its requests. A thread loops over receive, serve
 * and send until receiving fails or the command served was the last. Each listener's handle and
 * thread lie in a global that its thread shares with the start and stop functions. The driver has
 * to be up before the listeners start, and stopping unregisters a listener before it joins the
 * thread.
 */
#include <algorithm>
#include <array>
#include <utility>

#include "core/kernel/start_thread.h"
#include "core/securemsm/listeners/listeners.h"
#include "core/securemsm/listeners/services.h"
#include "core/securemsm/vaultcom/vaultcom.h"
#include "core/services/msg/msg.h"

namespace listeners {
namespace {

constexpr std::uint32_t kFileListener = 10;
constexpr std::uint16_t kPriority = 175;

constexpr std::uint32_t kFileBufferSize = 8192;
constexpr std::uint32_t kFileMessageSize = 8040;
constexpr std::uint32_t kFileStackSize = 36480;
constexpr std::uint32_t kGpBufferSize = 12288;
constexpr std::uint32_t kGpStackSize = 10240;

struct Listener {
    VaultCom_handle* handle;  // read anew for each call: closing takes it away
    kron_thread_t thread;
};
Listener g_files, g_gp_files;

// The buffers are static, so they take no room on the thread's stack. Each instantiation has its
// own pair, which holds only while one thread runs each.
template <std::size_t Size, bool Serve(std::uint32_t, ByteReader&, ByteWriter&)>
void dispatch(void* argument) {
    Listener& listener = *static_cast<Listener*>(argument);
    static std::array<std::uint8_t, Size> request, response;
    for (bool more = true; more;) {
        // Both are cleared for each request, so that nothing of an earlier, longer one is left in
        // them.
        request.fill(0);
        response.fill(0);
        const int received = VaultCom_rcv_req(listener.handle, request.data(), request.size());
        if (received == kVaultComInterrupted) {
            MSG(kMsgHigh, " VaultCom_rcv_req got restartsys, resending the request\n");
            // `more` is still true here, so the loop just receives again.
            continue;
        }
        if (received != 0) break;

        ByteReader in(request);
        ByteWriter out(response);
        const std::uint32_t command = in.le32();
        out.le32(command);
        more = Serve(command, in, out);
        // Sent also when Serve has returned false: the last command gets its answer before the
        // thread ends.
        VaultCom_send_resp(listener.handle, response.data(), out.size());
    }
    // A request that came later would wait for ever. Nothing is left to do when `stop` was first.
    if (VaultCom_handle* handle = std::exchange(listener.handle, nullptr)) {
        VaultCom_unregister_listener(handle);
    }
}
constexpr auto fsdispatch = dispatch<kFileMessageSize, serve_file_command>;
constexpr auto gpdispatch = dispatch<kGpBufferSize, serve_gp_command>;

// On failure the handle stays registered and is left to `stop`. The thread is set to null so that
// `stop` has nothing to join.
int start(Listener& listener, const char* name, std::uint32_t stack_size, void (*entry)(void*)) {
    if (start_thread(&listener.thread, name, kPriority, stack_size, entry, &listener) == 0)
        return 0;
    MSG_TEXT(kMsgError, "Error: %s could not be created", name);
    listener.thread = nullptr;
    return kFailed;
}

// The thread ends even when the secure world does not answer.
bool stop(Listener& listener) {
    // Unregistering comes before the join, because the thread may be waiting for a request on this
    // handle. A null handle counts as unregistered: the listener never started, or its thread has
    // closed it already.
    VaultCom_handle* handle = std::exchange(listener.handle, nullptr);
    const bool unregistered = handle == nullptr || VaultCom_unregister_listener(handle) == 0;
    // A thread that ended by itself is joined here too, and a failed unregistering does not
    // prevent it.
    if (const auto thread = std::exchange(listener.thread, nullptr))
        kron_thread_join(thread, nullptr);
    return unregistered;
}

int fs_start(std::uint32_t id) {
    const int result = VaultCom_register_listener(&g_files.handle, id, kFileBufferSize, 0);
    // Counts as success, and no second thread is started.
    if (result == kVaultComRegisteredAlready) return 0;
    if (result == 0) return start(g_files, "fs_thread", kFileStackSize, fsdispatch);
    MSG_ERROR("Error: file service listener registration failed with ret = %d", result);
    return result;
}

int gpfs_start(std::uint32_t id) {
    const int result = VaultCom_register_listener(&g_gp_files.handle, id, kGpBufferSize, 0);
    if (result == kVaultComRegisteredAlready) return 0;
    if (result == 0) return start(g_gp_files, "gpfs_thread", kGpStackSize, gpdispatch);
    MSG_ERROR("Error: gpfile service listener registration failed with ret = %d", result);
    return result;
}

int filesystem_close() {
    if (stop(g_files)) return 0;
    MSG_ERROR("Error: fs_close ioctl failed!");
    return kFailed;
}

int gpfs_close() {
    if (stop(g_gp_files)) return 0;
    MSG_ERROR("Error: gpfs_close ioctl failed!");
    return kFailed;
}

}  // namespace
}  // namespace listeners

int vaultcom_init() {
    if (const int failed = vaultcom_driver_init()) return failed;
    return vaultcom_listeners_start();
}

int vaultcom_listeners_start() {
    int result = listeners::fs_start(listeners::kFileListener);
    if (result == 0) result = listeners::gpfs_start(kGpFileListener);
    // Stops both, whichever failed. One that never started has neither handle nor thread, so
    // stopping it does nothing.
    if (result != 0) vaultcom_listeners_stop();
    return result;
}

void vaultcom_listeners_stop() {
    listeners::gpfs_close();
    listeners::filesystem_close();
}
