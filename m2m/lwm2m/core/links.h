// Lists of links (RFC 6690), for discovery and registration. A call answers a `Result`, and fills
// `*out`, which must be empty, only with `kOk`.
#pragma once

#include <cstddef>
#include <string>

#include "m2m/lwm2m/core/endpoints.h"

// "</3/0/7>;dim=2;pmin=10", with the attributes that this server has set on the path; with
// `inherit` also those of the levels above.
int Lwm2mCore_GetCoreLinkWithAttributes(const Lwm2mCoreContext* context, int short_server_id,
                                        const lwm2m::Path& path, bool inherit, std::string* out);

// What a management server discovers. Nothing of the Security object.
int Lwm2mCore_GetResourceLinks(const Lwm2mCoreContext* context, int short_server_id,
                               const lwm2m::Path& path, std::string* out);
int Lwm2mCore_GetInstanceLinks(const Lwm2mCoreContext* context, int short_server_id,
                               const lwm2m::Path& path, std::string* out);
int Lwm2mCore_GetObjectListLinks(const Lwm2mCoreContext* context, int short_server_id,
                                 const lwm2m::Path& path, std::string* out);

// What the bootstrap server discovers, of one object or of all: the instances, and for accounts
// their ";ssid=". `prefix`, unless null, comes first.
int Lwm2mCore_GetRegisterLinks(const Lwm2mCoreContext* context, int object, const char* prefix,
                               std::string* out);
int Lwm2mCore_GetAllRegisterLinks(const Lwm2mCoreContext* context, const char* prefix,
                                  std::string* out);

// A registration's payload, "</1/1>,</2>,</3/0>", as far as whole links and a terminator fit;
// without `with_objects` an empty text. A null `prefix` is "/". Answers the length.
int Lwm2mCore_GetObjectLinks(const Lwm2mCoreContext* context, const char* prefix, char* buffer,
                             std::size_t size, bool with_objects);
