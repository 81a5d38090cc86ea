// The road of a request: from the client through the plugin to the driver.
#pragma once

#include <span>

#include "core/power/npa/framework.h"

// Of an asynchronous client.
struct npa_async {
    npa_callback callback;
    void* context;
    std::uint32_t attributes;       // for the next request posted
    volatile std::uint32_t posted;  // requests on their way, and the client's destruction
    bool destroyed;                 // what is posted is dropped; the last one frees the client
};

namespace npa {

struct Vote {
    npa_client* client;
    npa_request request;
};

// Whether the request goes further than the client. One that need not wait for the hardware does
// not confirm an earlier one of that kind.
bool counts(npa_client& client, const npa_request& request, bool always);
void skip(npa_client& client);  // it does not

// Takes the votes, all on one resource, and calls the driver once if it has to know. Under the node
// lock.
void process(npa_resource& resource, std::span<const Vote> votes);

// To the log and to the callback of an asynchronous client. Without the lock.
void complete(npa_client& client);

// What `npa_client::issue` may be.
void issue_now(npa_client* client, bool always);
void issue_later(npa_client* client, bool always);
void issue_last(npa_client* client, bool always);  // like `issue_now`, once it is being destroyed

int run_posted_request(void* item);  // the handler of the request queue
void release_client(npa_client* client);

bool has_client_of_type(const npa_resource& resource, std::uint32_t type);

}  // namespace npa
