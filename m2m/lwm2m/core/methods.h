// The handlers of the methods. Each answers the response's code.
#pragma once

#include <string>

#include "m2m/lwm2m/core/endpoints.h"
#include "m2m/lwm2m/core/operations.h"
#include "m2m/lwm2m/core/request.h"

namespace lwm2m {

// A request whose peer and path are known.
struct Call {
    const Request& request;
    Response* response;
    Lwm2mCoreContext* context;
    Requester requester;
    int short_server_id;
    Path path;
    std::string path_text;

    // `kOk`, or the refusal. The bootstrap server needs no rights.
    int check_access(int operation) const;
    int check_access(int operation, int instance) const;
    // False when it does not fit.
    bool answer_with(std::string_view text) const;
};

}  // namespace lwm2m

// `reading.cpp`
int Lwm2mCore_HandleReadOrDiscover(const lwm2m::Call& call);
int Lwm2mCore_HandleObserve(const lwm2m::Call& call);
int Lwm2mCore_HandleCancelObserve(const lwm2m::Call& call);

// `changing.cpp`
int Lwm2mCore_HandleWriteReplace(const lwm2m::Call& call);
int Lwm2mCore_HandleBootstrapWrite(const lwm2m::Call& call);
int Lwm2mCore_HandlePost(const lwm2m::Call& call);
int Lwm2mCore_HandleDelete(const lwm2m::Call& call);

// `attributes.cpp`
int Lwm2mCore_HandleWriteAttributes(const lwm2m::Call& call);
