// Applications that are loaded by name, and the library that they all need.
#include <cstdio>
#include <cstring>
#include <optional>

#include "core/memory/owned.h"
#include "core/securemsm/clock_vote/clock_vote.h"
#include "core/securemsm/support/list.h"
#include "core/securemsm/vaultcom/driver.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"
#include "platform/bytes/bytes.h"
#include "platform/log/log.h"

namespace vaultcom {
namespace {

constexpr char kLibrary[] = "tabase";
// The fixed parts of the path take 16 + 4 characters and the terminator one, which leaves 43 for
// the name.
constexpr std::uint32_t kPathSize = 64;
constexpr std::uint32_t kNamePageSize = 4096;

using Name = char[kVaultcomNameSize];

// One record for each application that clients have loaded or found by a query. `references` is
// the sum of the clients' `loads`: two loads by one client and one by another make 3.
struct Application {
    std::uint32_t id = 0;
    std::uint32_t references = 0;
    Name name = {};
    // As given by the load that made the record; 0 when a query made it.
    std::uint32_t architecture = 0;
    Application* next = nullptr;
};

securemsm::List<Application> g_applications;

// Null when there is no record. The pointer holds only while the driver's lock is kept, since
// another thread may remove the record during a wait.
Application* find(std::uint32_t id) {
    return g_applications.find([=](const Application& one) { return one.id == id; });
}

int read_image(const char* name, std::optional<scm_buffer>& image) {
    char path[kPathSize];
    // snprintf returns the length that the whole text needs, so 64 already means that it was cut.
    if (std::snprintf(path, sizeof path, "/firmware/image/%s.mbn", name) >= int{sizeof path}) {
        MSG_ERROR("FW Path too long\n");
        return kVaultcomPathTooLong;
    }
    const int file = efs_open(path, kEfsRead);
    if (file < 0) {
        MSG_TEXT(kMsgError, "Failed to open file %s, fd %d\n", path, file);
        return kVaultcomImageFailed;
    }
    efs_stat_buf status;
    // The order matters: the size is known only after efs_fstat, and there are bytes to fill only
    // once the buffer exists. A short read counts as a failure.
    const bool whole = efs_fstat(file, &status) == 0 &&
                       create_scm_buffer(image.emplace(status.size)) == 0 &&
                       read_file(file, image->bytes()) == static_cast<int>(status.size);
    efs_close(file);
    if (whole) return 0;
    MSG_ERROR("Not all bytes could be read\n");
    return kVaultcomImageFailed;
}

int send_library() {
    std::optional<scm_buffer> image;
    if (const int failed = read_image(kLibrary, image)) return failed;
    const securemsm::ClockVote vote;
    // The secure world gets a physical address, so the image has to be in memory and not just in
    // the cache.
    image->clean_cache();
    scm_resp response;
    // Two failures are told apart here: the call did not get through, or it did and the secure
    // world answered with something other than success.
    if (const int failed = send({kLoadServices, 0, image->size, image->physical}, &response)) {
        return failed;
    }
    return response.result == secure::kSuccess ? 0 : kVaultcomImageFailed;
}

// `*id` is 0 when it is not loaded.
int look_up(const Name& name, std::uint32_t* id) {
    scm_buffer page(kNamePageSize);
    if (create_scm_buffer(page) != 0) return kVaultcomNoMemory;
    ByteWriter out(page.bytes());
    out.text(name);
    page.clean_cache();
    scm_resp response;
    if (const int failed = send({kLookUpApp, page.physical, out.size()}, &response)) return failed;

    *id = 0;
    // A refusal is the answer for a name that is not loaded, so it is a success with id 0.
    if (response.result == secure::kRefused) return 0;
    if (response.resp_type == secure::kApplicationId) {
        *id = response.data;
        return 0;
    }
    if (response.resp_type == secure::kListenerId) {
        MSG_ERROR("resp type is of listener type instead of app");
    } else {
        MSG_ERROR("invalid resp type (%d) from vault", response.resp_type);
    }
    return kVaultcomFailure;
}

int send_image(const Client& client, const vaultcom_load_app_req& request, std::uint32_t* id) {
    // The reference keeps the caller's memory object alive while the lock is let go for a
    // listener.
    const trix::Ref memory = find_memory(request.memory);
    if (!memory || request.image_length > buffer_of(memory).size) return kVaultcomLoadFailed;
    const scm_buffer& image = buffer_of(memory);
    image.clean_cache();
    scm_resp response;
    if (const int failed = send(
            {kLoadApp, request.metadata_length, request.image_length, image.physical}, &response)) {
        return failed;
    }
    if (response.result == secure::kRefused) {
        MSG_ERROR("scm_call rsp.result is VAULTOS_RESULT_FAILURE\n");
        return kVaultcomLoadFailed;
    }
    const bool waits =
        response.result == secure::kNeedsListener || response.result == secure::kBlocked;
    // This replaces `response` with the command's last answer, so the check below covers both an
    // immediate result and one that needed listeners.
    if (waits && process_incomplete_cmd(&client, &response) != 0) return kVaultcomLoadFailed;
    if (response.result != secure::kSuccess) {
        MSG_ERROR("scm_call failed resp.result unknown, %d\n", response.result);
        return kVaultcomLoadFailed;
    }
    *id = response.data;
    return 0;
}

// May let go of the lock while listeners serve the command, so a caller must not rely on an
// Application pointer afterwards.
int shut_down(const Client& client, std::uint32_t id) {
    scm_resp response;
    if (const int failed = send({kUnloadApp, id}, &response)) return failed;
    return process_incomplete_cmd(&client, &response);
}

// Counts one more load of the application, as this client's.
int take(Client& client, std::uint32_t id, const Name& name, std::uint32_t architecture) {
    Application* application = find(id);
    if (application == nullptr) {
        application = heap::make<Application>().release();
        if (application == nullptr) {
            // Without a record no later unload could find the application, so it is ended at once.
            shut_down(client, id);
            return kVaultcomNoMemory;
        }
        application->id = id;
        application->architecture = architecture;
        // Fits because `may_take` has terminated the name and both arrays have the same size.
        std::strcpy(application->name, name);
        g_applications.add(application);
    }
    ++application->references;
    ++client.loads;
    client.kind = Client::kApplication;
    client.id = id;
    std::strcpy(client.name, name);
    return 0;
}

// A client stands for one application.
bool may_take(const Client& client, Name& name) {
    // The name comes from the caller and may lack its end; the later copies, comparisons and
    // messages rely on this terminator.
    name[kVaultcomNameSize - 1] = '\0';
    return client.loads == 0 || std::strcmp(client.name, name) == 0;
}

// If the caller cannot be given the record, it never learns the id, so the load just counted is
// taken back.
template <typename Record>
bool write_back(Client& client, void* record, const Record& request) {
    if (copy_to_caller(record, sizeof request, &request, sizeof request) == 0) return true;
    vaultcom_unload_app(client, nullptr);
    return false;
}

}  // namespace

int load_library() {
    if (driver.library_loaded) return 0;
    const int result = send_library();
    // Stays false after a failure, so the next load tries again.
    driver.library_loaded = result == 0;
    log_line(driver.library_loaded ? "tabase is loaded" : "failed to load tabase");
    return result;
}

int vaultcom_load_app(Client& client, void* record) {
    vaultcom_load_app_req request;
    if (copy_record(request, record) != 0) return kVaultcomLoadFailed;
    if (!may_take(client, request.name)) return kVaultcomFailure;
    if (load_library() != 0) return kVaultcomImageFailed;

    const securemsm::ClockVote vote;
    // Refers into the request, so the id found or assigned below goes back to the caller with the
    // record.
    std::uint32_t& id = request.app_id;
    if (const int failed = look_up(request.name, &id)) return failed;
    // An application that is already running is not sent again; it only gets one more reference.
    if (id != 0) {
        MSG_TEXT(kMsgLow, "App id %d (%s) already exists\n", id, request.name);
    } else {
        MSG_TEXT(kMsgLow, "App (%s) does'nt exist, loading apps for first time\n", request.name);
        if (const int failed = send_image(client, request, &id)) return failed;
        MSG_TEXT(kMsgHigh, "App with id %u (%s) now loaded\n", id, request.name);
    }
    if (const int failed = take(client, id, request.name, request.architecture)) return failed;
    return write_back(client, record, request) ? 0 : kVaultcomLoadFailed;
}

// Finding the application also counts as a load and needs an unload of its own. The result is 0
// when it is not loaded and kVaultcomAppLoaded when it is.
int vaultcom_query_app(Client& client, void* record) {
    vaultcom_query_app_req request;
    if (copy_record(request, record) != 0) return kVaultcomLoadFailed;
    if (!may_take(client, request.name)) return kVaultcomFailure;
    if (const int failed = look_up(request.name, &request.app_id)) return failed;
    if (request.app_id == 0) return 0;

    if (const int failed = take(client, request.app_id, request.name, 0)) return failed;
    // Looked up after `take`, which has made the record if there was none.
    request.architecture = find(request.app_id)->architecture;
    return write_back(client, record, request) ? kVaultcomAppLoaded : kVaultcomLoadFailed;
}

int vaultcom_unload_app(Client& client, void*) {
    // The id is looked up only while the client has loads, since it stays in the client after the
    // last unload.
    Application* application = client.loads != 0 ? find(client.id) : nullptr;
    if (application == nullptr) {
        MSG_TEXT(kMsgError, "Cannot find app with id = %d (%s)\n", client.id, client.name);
        client.loads = 0;
        return kVaultcomFailure;
    }
    --client.loads;
    // With loads of 2 and 1 by two clients, the first two unloads end here and the third shuts the
    // application down.
    if (--application->references != 0) return 0;

    heap::Destroy()(g_applications.remove(application));  // first: the command may wait
    // If this fails the error is returned, but the record and the client's load are gone already.
    const int result = shut_down(client, client.id);
    MSG(kMsgHigh, "App id %d now unloaded\n", client.id);
    return result;
}

}  // namespace vaultcom
