// Loading stored credentials into an object, and the check of a peer's device identity.
#include <cstring>

#include "dataservices/netservice/ssl/layer/inner.h"
#include "dataservices/netservice/ssl/verify/verify.h"

using namespace ssl;

namespace {

bool is_in_use(const Object& object) { return object.kit.connections() != 0; }

bool rules_out(const Object& object, std::uint8_t type) {
    return type == kPskTable ? object.ca_list || object.certificates != nullptr
                             : bool(object.psk_table);
}

void release_earlier(Object& object, std::uint8_t type) {
    const net::Locked locked(net::kSslLock);
    if (is_in_use(object)) return;
    if (type == kCaList) {
        object.kit.drop_ca_list();
        object.ca_list.release();
    } else if (type == kPskTable) {
        object.kit.drop_psk_table();
        object.psk_table.release();
    }
}

// One that is loaded again, as it was renewed, takes its earlier place.
int take_certificate(Object& object, Loaded file) {
    if (is_in_use(object)) return kUnavailable;
    heap::Owner<OwnCertificate>* link = &object.certificates;
    std::size_t place = 0;
    for (; *link != nullptr && std::strcmp((*link)->file.path(), file.path()) != 0; ++place)
        link = &(*link)->next;
    heap::Owner<OwnCertificate> element = heap::make<OwnCertificate>();
    if (element == nullptr || !object.kit.add_certificate(file.bytes(), place)) return kNoMemory;
    element->file = std::move(file);
    if (*link != nullptr) element->next = std::move((*link)->next);
    *link = std::move(element);
    return kOk;
}

// Reading the file was a wait: what was true of the object before it is asked again.
int take(Object& object, std::uint8_t type, Loaded file) {
    const net::Locked locked(net::kSslLock);
    if (rules_out(object, type)) return kNotSupported;
    if (type == kCertificate) return take_certificate(object, std::move(file));
    release_earlier(object, type);
    const bool is_taken = type == kCaList ? object.kit.take_ca_list(file.bytes())
                                          : object.kit.take_psk_table(file.bytes());
    if (!is_taken) return kFailed;
    (type == kCaList ? object.ca_list : object.psk_table) = std::move(file);
    return kOk;
}

heap::Owner<Reference> make_reference(const tls::Certificate& certificate) {
    heap::Owner<Reference> reference = heap::make<Reference>();
    if (reference == nullptr) {
        MSG(kMsgError, "SSL_cert_load_get_identifier: DI cert allocation failed");
        return nullptr;
    }
    reference->der = Secret(certificate.der);
    if (!reference->der) {
        MSG(kMsgError,
            "SSL_cert_load_get_identifier: DI cert memory allocation failed and cert size:%d",
            certificate.der.size());
        return nullptr;
    }
    if (ssl_cert_get_identifier(&certificate, &reference->identifier) != kOk) {
        MSG(kMsgError, "SSL_cert_load_get_identifier: There is no idenitfier in the DI cert");
        return nullptr;
    }
    return reference;
}

int take_references(Object& object, tls::Bytes file, ssl_identifier& last) {
    const std::vector<tls::Certificate> certificates = tls::read_certificates(file);
    if (certificates.empty()) {
        MSG(kMsgError, "SSL_cert_load_get_identifier: DI cert parsing error ");
        MSG(kMsgError,
            "SSL_cert_load_get_identifier: Constructing DI Cert store from Certificate file "
            "failed");
        return kFailed;
    }
    for (const tls::Certificate& certificate : certificates) {
        heap::Owner<Reference> reference = make_reference(certificate);
        if (reference == nullptr) return kFailed;
        last = reference->identifier;
        const net::Locked locked(net::kSslLock);
        append(object.references, std::move(reference));
    }
    MSG(kMsgHigh, "SSL_cert_load_get_identifier: Cert load and Got the Identifier");
    return kOk;
}

// A session that was made with other credentials would pass without a check.
void drop_session(Object& object) {
    const net::Locked locked;
    object.kit.delete_session();
}

// Takes the same time wherever they differ.
bool are_equal(tls::Bytes a, tls::Bytes b) {
    if (a.size() != b.size()) return false;
    std::uint8_t difference = 0;
    for (std::size_t i = 0; i < a.size(); ++i) difference |= a[i] ^ b[i];
    return difference == 0;
}

const Reference* find_reference(const Object& object, tls::Bytes presented) {
    for (const Reference* one = object.references.get(); one != nullptr; one = one->next.get()) {
        if (are_equal(one->der.bytes(), presented)) return one;
        MSG(kMsgError, "SSL_DI_CERT: Ref Certlen:%d and Pres Certlen:%d \n",
            one->der.bytes().size(), presented.size());
    }
    return nullptr;
}

}  // namespace

int SSL_cert_load(ssl_obj_hndl handle, std::uint8_t type, const char* name) {
    if (name == nullptr || !is_plain_name(name)) {
        MSG(kMsgError, "Invalid EFS file name");
        return kBadArgument;
    }
    Path path;
    if (SSL_cert_get_abs_path(name, type, path, sizeof path, false) != kOk) {
        MSG_TEXT(kMsgError, "SSL_cert_load:Invalid abs path for the file name:%s type:%d", name,
                 type);
        return kFailed;
    }
    if (type == kDeviceIdentity) {
        MSG(kMsgError, "Invalid Cert Type: %d", type);
        return kBadArgument;
    }
    const Shared<Object> object = find_object(handle);
    if (!object) return kBadArgument;
    if (rules_out(*object, type)) return kNotSupported;
    if (type == kCertificate && is_in_use(*object)) return kUnavailable;

    release_earlier(*object, type);
    Loaded file;
    if (const int failed = file.load(type, path)) return type == kCertificate ? kNoMemory : failed;
    if (const int failed = take(*object, type, std::move(file))) return failed;
    drop_session(*object);
    return kOk;
}

int SSL_cert_load_get_identifier(ssl_obj_hndl handle, ssl_identifier* identifier,
                                 const char* name) {
    if (handle == 0) {
        MSG(kMsgError, "SSL_cert_load_get_identifier: SSL handle is null");
        return kFailed;
    }
    if (name == nullptr || identifier == nullptr || !is_plain_name(name)) {
        MSG(kMsgError, "SSL_cert_load_get_identifier: Invalid EFS file name or Idenitifer is NULL");
        return kBadArgument;
    }
    Path path;
    if (SSL_cert_get_abs_path(name, kDeviceIdentity, path, sizeof path, false) != kOk) {
        MSG_TEXT(kMsgError,
                 "SSL_cert_load_get_identifier:Invalid abs path for the file name:%s type:%d", name,
                 kDeviceIdentity);
        return kFailed;
    }
    const Shared<Object> object = find_object(handle);
    if (!object) {
        MSG(kMsgError,
            "SSL_cert_load_get_identifier: Invalid SSL handle or already have a valid connection");
        return kBadArgument;
    }
    Loaded file;
    if (file.load(kDeviceIdentity, path) != kOk) {
        MSG(kMsgError,
            "SSL_cert_load_get_identifier: Unable to retrive DI Cert from secure location");
        return kNoMemory;
    }
    const int result = take_references(*object, file.bytes(), *identifier);
    drop_session(*object);
    return result;
}

bool SSL_obj_holds(ssl_obj_hndl handle, std::uint8_t type) {
    const Shared<Object> object = find_object(handle);
    if (!object) return false;
    return (type == kCertificate && object->certificates != nullptr) ||
           (type == kCaList && object->ca_list) || (type == kPskTable && object->psk_table) ||
           (type == kDeviceIdentity && object->references != nullptr);
}

std::optional<tls::Alert::Description> ssl::check_identity(const Object& object,
                                                           tls::Bytes presented) {
    const Reference* reference = find_reference(object, presented);
    if (reference == nullptr) return tls::Alert::kBadCertificate;
    const std::vector<tls::Certificate> parsed = tls::read_certificates(presented);
    if (parsed.empty()) return tls::Alert::kUnsupportedCertificate;
    ssl_identifier identifier;
    if (ssl_cert_get_identifier(&parsed.front(), &identifier) != kOk) {
        MSG(kMsgError, "SSL_DI_CERT: No presented identifier and Sending bad certificate alert");
        return tls::Alert::kBadCertificate;
    }
    if (std::memcmp(&identifier, &reference->identifier, sizeof identifier) != 0) {
        MSG(kMsgError,
            "SSL_DI_CERT: Presented certificate doesn't match the ref Certificates Sending bad "
            "certificate alert");
        return tls::Alert::kBadCertificate;
    }
    return std::nullopt;
}
