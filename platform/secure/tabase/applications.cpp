// What the library keeps for each application, and what it passes on to its host.
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <string>
#include <unordered_map>

#include "platform/secure/tabase/library.h"
#include "platform/secure/tabase/tabase.h"

namespace {

constexpr std::size_t kLongestLine = 511;

// Blocks come from the host's allocator one by one, so that the sanitiser sees their ends.
struct Heap {
    std::size_t size = 0;
    std::size_t used = 0;
    // Size of each live block, needed to give its bytes back in vault_free and to wipe it in
    // tabase_release.
    std::unordered_map<void*, std::size_t> blocks;
};

tabase_host g_host;
std::uint32_t g_application;

// Never destroyed, so it can still be used while other statics are torn down at exit.
std::map<std::uint32_t, Heap>& heaps() {
    static auto& all = *new std::map<std::uint32_t, Heap>;
    return all;
}

// The first look creates an empty heap of size 0, from which vault_malloc gives nothing until
// tabase_init sets a size.
Heap& heap() { return heaps()[g_application]; }

}  // namespace

const tabase_host& tabase::host() { return g_host; }

void tabase_attach(const tabase_host* host) {
    static auto& store = *new std::string;
    g_host = *host;
    // Keeps a copy of the path, so the caller's string need not outlive this call.
    if (host->store != nullptr) g_host.store = (store = host->store).c_str();
    tabase::forget_secret();
}

// All heap calls after this work on that application's blocks, so it must be selected before its
// code runs.
void tabase_select(std::uint32_t application) { g_application = application; }

std::size_t tabase_heap_used() { return heap().used; }

int tabase_init(const tabase_start_record* record) {
    if (record == nullptr || record->version != kTabaseStartVersion) return kVaultBadArgument;
    heap().size = record->heap_size;
    return 0;
}

// Wipes and frees whatever the application still holds; its pointers are dead afterwards. With the
// entry gone, the heap has size 0 again until the next tabase_init.
int tabase_release() {
    for (const auto& [block, size] : heap().blocks) {
        ::explicit_bzero(block, size);
        std::free(block);
    }
    heaps().erase(g_application);
    return 0;
}

int GPAppLib_init() { return 0; }
int GPAppLib_appInit() { return 0; }
int GPAppLib_appShutdown() { return 0; }
std::uint32_t GPAppLib_handleRequest(void*, ...) { return kGpErrorGeneric; }
std::uint32_t CApp_openSession(void*, trix_arg*) { return kGpErrorGeneric; }

std::uint32_t app_stack_base, app_stack_limit, app_heap_base, app_heap_limit;

// Does not come back to its caller, whatever the host does: vault_free relies on that when it goes
// on to use `found`.
void vault_err_fatal() {
    if (g_host.end_application != nullptr) g_host.end_application();
    std::abort();
}

void* vault_malloc(std::size_t size) {
    Heap& own = heap();
    // With 4096 in all and 4000 used, 96 bytes pass and 97 do not. The `min` keeps the difference
    // at 0, not wrapped round, if a later tabase_init set a size below what is in use.
    if (size == 0 || size > own.size - std::min(own.used, own.size)) return nullptr;
    void* block = std::malloc(size);
    if (block == nullptr) return nullptr;
    own.blocks[block] = size;
    own.used += size;
    return block;
}

void vault_free(void* block) {
    if (block == nullptr) return;
    Heap& own = heap();
    const auto found = own.blocks.find(block);
    // A block freed twice, or one that belongs to another application, is not in this map and ends
    // the application.
    if (found == own.blocks.end()) vault_err_fatal();
    own.used -= found->second;
    own.blocks.erase(found);
    std::free(block);
}

void vault_log(std::uint8_t, const char* format, ...) {
    if (g_host.log == nullptr || format == nullptr) return;
    char line[kLongestLine + 2] = {};
    std::va_list values;
    va_start(values, format);
    std::vsnprintf(line, kLongestLine + 1, format, values);
    va_end(values);
    const std::size_t length = std::strlen(line);
    // A cut text fills places 0 to 510, the newline goes to 511, and 512 keeps its zero. An empty
    // text becomes a bare newline.
    if (length == 0 || line[length - 1] != '\n') line[length] = '\n';
    g_host.log(line);
}

std::uint64_t vault_get_uptime() { return g_host.uptime_ms != nullptr ? g_host.uptime_ms() : 0; }

int vault_request_service(std::uint32_t listener, const void* request, std::uint32_t request_length,
                          void* response, std::uint32_t response_length) {
    // A request is needed even when its length is 0; a response may be null if no room is claimed
    // for it.
    if (request == nullptr || (response == nullptr && response_length != 0)) {
        return kVaultBadArgument;
    }
    const bool answered =
        g_host.ask_listener != nullptr &&
        g_host.ask_listener(listener, request, request_length, response, response_length);
    return answered ? 0 : kVaultFailure;
}
