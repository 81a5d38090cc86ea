/*
 * Answers the TLS requests that modules make. A table ties each request number to a function and
 * gives a rule for each argument, and `serve` hands every request to the block built from that
 * table. Where an argument points on to further memory of the module, a function in between first
 * copies it into the firmware, so that the TLS layer reads bytes the module can no longer change.
 * Handles are tied to the module that made them through two owner lists. `enter_hooks` also places
 * the layer in the IP stack, and must run before that starts.
 */
#include "dataservices/netservice/ssl/requests/requests.h"

#include <algorithm>

#include "core/kernel/dxi/block.h"
#include "core/services/msg/msg.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/ssl/layer/layer.h"
#include "dataservices/netservice/ssl/requests/buffers.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "dataservices/netservice/ssl/store/store.h"

namespace ssl {

// The lambda tells the list how to release a handle that its module leaves behind. The rows below
// enter new handles here and look up those that a module names.
const dxi::Owned kModuleObjects{[](std::uint32_t object) { SSL_obj_free(object); }};
const dxi::Owned kModuleConnections{[](std::uint32_t connection) { SSL_shutdown(connection); }};

namespace {

constexpr std::uint32_t kLongestText = 255;  // a session name or a pass phrase
constexpr std::uint32_t kLengthMask = 0xFFFF;

// ---- Requests with pointers that a row cannot check

// Puts copies in the place of what a record of the module's points to. Null stays null.
class Copies {
  public:
    // Stays `kOk` until something is refused, and no later success clears it. Callers can
    // therefore make all their copies in a row and ask once, before the TLS layer gets any of
    // them.
    int result() const { return result_; }

    // Aims the pointer at a copy that lives as long as this object, so the object must outlast the
    // call that uses it. The `zeros_behind` bytes are only room: nothing is written to them here.
    template <typename T>
    void bytes(const T*& pointer, std::uint32_t length, std::uint32_t zeros_behind = 0) {
        // With no bytes to copy the pointer stays as given and unchecked, so its reader must go by
        // the length. That is how a store of zero bytes passes on and deletes.
        if (pointer == nullptr || length + zeros_behind == 0) return;
        // Null from here on, so that a refusal leaves no address of the module's in the record.
        const T* given = std::exchange(pointer, nullptr);
        // Checked before the heap is asked: a length of 0xFFFFFFFF ends here and not in an
        // allocation.
        if (!dxi_module_may_read(given, length)) return refuse(kBadArgument);
        // `count_` is not checked, so the array must have a place for every copy one request
        // makes: three for a certificate, up to `kMostCaInputs` for a CA list.
        const Secret& copy = copies_[count_++] = Secret(length + zeros_behind);
        if (!copy) return refuse(kNoMemory);
        // Again: the heap may have made this task wait.
        if (!dxi_module_may_read(given, length)) return refuse(kBadArgument);
        std::ranges::copy(bytes_at(given, length), copy.bytes().data());
        pointer = reinterpret_cast<const T*>(copy.bytes().data());
    }

    // The search may go to 256, one past the longest text, and a length of 256 is then refused.
    // The copy has one byte more than the text for its end, so even an empty text gets past the
    // early return in `bytes`.
    void text(const char*& pointer) {
        if (pointer == nullptr) return;
        const auto length = dxi_module_text_length(pointer, kLongestText + 1);
        length&&* length <= kLongestText ? bytes(pointer, *length, 1) : refuse(kBadArgument);
    }

    // A record that cannot be read becomes all zero. Its pointers are then null, the copies that
    // follow do nothing, and the refusal stands.
    template <typename Record>
    void record(Record& to, const void* from) {
        if (dxi_copy_from_module(to, static_cast<const Record*>(from))) return;
        to = {};
        refuse(kBadArgument);
    }

  private:
    void refuse(int why) { result_ = why; }

    Secret copies_[kMostCaInputs];
    unsigned count_ = 0;
    int result_ = kOk;
};

int configure(ssl_con_hndl connection, const ssl_config* given) {
    ssl_config config = *given;
    Copies copies;
    copies.bytes(config.server_name, config.server_name_length);
    return copies.result() != kOk ? copies.result() : dxi_Net_SSL_Configure(connection, &config);
}

// The option decides how much is copied, not `length`: a session name up to its end, any other
// value as four bytes.
int set_option(ssl_con_hndl connection, std::uint8_t option, const char* value,
               std::uint32_t length) {
    Copies copies;
    option == kSessionName ? copies.text(value) : copies.bytes(value, sizeof(std::uint32_t));
    if (copies.result() != kOk) return copies.result();
    return dxi_Net_SSL_Set_Extended_Option(connection, option, value, length);
}

// Takes the copies by reference because the request still points into them while it is converted.
int store_copies(const Copies& copies, ssl_store_request request, const char* name) {
    return copies.result() != kOk ? copies.result()
                                  : dxi_Net_SSL_Cert_Convert_And_Store(&request, name);
}

int store_certificate(const void* given, const char* name) {
    Copies copies;
    ssl_certificate_input input;
    copies.record(input, given);
    copies.bytes(input.certificate, input.certificate_length & kLengthMask);
    copies.bytes(input.key, input.key_length & kLengthMask);
    copies.text(input.pass_phrase);
    return store_copies(copies, {kCertificate, &input}, name);
}

// The module's record need only be as long as its count says.
int store_ca_list(const ssl_ca_list_input* given, const char* name) {
    Copies copies;
    ssl_ca_list_input input{};
    ssl_ca_input entries[kMostCaInputs];
    // The count is read alone first, since the entries behind it may not all be there.
    copies.record(input.count, &given->count);
    // Stops at the size of both arrays, whatever count the module gave.
    for (unsigned i = 0; i < std::min(input.count, kMostCaInputs); ++i) {
        // Three steps, each checked by itself: the pointer in the list, the entry it leads to, and
        // the bytes that the entry names.
        const ssl_ca_input* entry;
        copies.record(entry, &given->entries[i]);
        copies.record(entries[i], entry);
        copies.bytes(entries[i].data, entries[i].length);
        input.entries[i] = &entries[i];
    }
    return store_copies(copies, {kCaList, &input}, name);
}

int store_bytes(const ssl_store_request& request, const char* name) {
    Copies copies;
    ssl_bytes_input input;
    copies.record(input, request.input);
    copies.bytes(input.data, input.length);
    return store_copies(copies, {request.type, &input}, name);
}

int convert_and_store(const ssl_store_request* request, const char* name) {
    if (request->input == nullptr) return dxi_Net_SSL_Cert_Convert_And_Store(request, name);
    switch (request->type) {
        case kCertificate:
            return store_certificate(request->input, name);
        case kCaList:
            return store_ca_list(static_cast<const ssl_ca_list_input*>(request->input), name);
        case kPskTable:
        case kDeviceIdentity:
            return store_bytes(*request, name);
        default:
            // An unknown type goes on without its input, so the answer is the converter's and no
            // pointer of the module's gets through.
            return store_copies({}, {request->type, nullptr}, name);
    }
}

// Not by a row's copy, which would leave a key in freed memory.
int store(const char* name, std::uint8_t type, const void* data, std::uint32_t length) {
    Copies copies;
    copies.bytes(data, length);
    return copies.result() != kOk ? copies.result()
                                  : dxi_Net_SSL_Cert_Store(name, type, data, length);
}

// ---- The block

std::int32_t answer(dxi::Refusal why) {
    if (why == dxi::Refusal::kTooLong) return kFailed;
    return why == dxi::Refusal::kHeapFull ? kNoMemory : kBadArgument;
}

using namespace dxi::arguments;
constexpr dxi::Argument kName = text(kLongestName).or_null();
constexpr dxi::Argument kObject = own(kModuleObjects);
constexpr dxi::Argument kConnection = own(kModuleConnections);
// For `store` and `set_option`, which check these pointers with `Copies`.
constexpr dxi::Argument kChecked = opaque;  // by the function itself

// The numbers in `writes(2)` and `reads(2)` count arguments from 0: the length is the third. A
// refused request for a new handle answers 0, as a failed one does. `or_else(kOk)` makes freeing
// another's object answer 0 too, though the object stays.
constexpr dxi::Row kRows[] = {
    dxi::row<dxi_Net_SSL_Obj_New>(kDxiSslObjNew, value).returns(kModuleObjects, 0),
    dxi::row<dxi_Net_SSL_Con_New>(kDxiSslConNew, kObject, value).returns(kModuleConnections, 0),
    dxi::row<configure>(kDxiSslConfigure, kConnection, in),
    dxi::row<dxi_Net_SSL_Cert_Delete>(kDxiSslCertDelete, kName, value),
    dxi::row<store>(kDxiSslCertStore, kName, value, kChecked, value),
    dxi::row<dxi_Net_SSL_Cert_Load>(kDxiSslCertLoad, kObject, value, kName),
    dxi::row<dxi_Net_SSL_Cert_List>(kDxiSslCertList, value, out),
    dxi::row<dxi_Net_SSL_Fd_Set>(kDxiSslFdSet, kConnection, own(sock::kModuleSockets)),
    dxi::row<dxi_Net_SSL_Accept>(kDxiSslAccept, kConnection),
    dxi::row<dxi_Net_SSL_Connect>(kDxiSslConnect, kConnection),
    dxi::row<dxi_Net_SSL_Shutdown>(kDxiSslShutdown, closes(kModuleConnections)),
    dxi::row<dxi_Net_SSL_Obj_Free>(kDxiSslObjFree, closes(kModuleObjects)).or_else(kOk),
    dxi::row<dxi_Net_SSL_Read>(kDxiSslRead, kConnection, writes(2).received(), value),
    dxi::row<dxi_Net_SSL_Write>(kDxiSslWrite, kConnection, reads(2).copied(), value),
    dxi::row<convert_and_store>(kDxiSslCertConvertAndStore, in, kName),
    dxi::row<dxi_Net_SSL_Cert_Load_Get_Identifier>(kDxiSslCertLoadGetIdentifier, kObject.or_null(),
                                                   out.or_null(), kName),
    dxi::row<dxi_Net_SSL_Cert_File_Exists>(kDxiSslCertFileExists, kName, value),
    dxi::row<set_option>(kDxiSslSetExtendedOption, kConnection, value, kChecked, value),
};
constexpr dxi::Block kBlock{.rows = kRows, .answer = answer};

std::int32_t serve(const dxi::Request& request) {
    MSG(kMsgLow, "dxi_SSL_Handler %d %d %d ", request.id, request.words[0], request.words[1]);
    return kBlock(request);
}

}  // namespace

void enter_hooks() {
    net::hooks.ssl_init = SSL_init;
    // Only hands over the step: `udp_rx_hook` itself is set when the stack calls this.
    net::hooks.install_udp_rx_hook = [] { udp_rx_hook = ssl_udp_rx_hook; };
    net::hooks.ssl_requests = dxi_SSL_Handler;
    net::hooks.ssl_buffer_requests = kBufferRequests;
    sock::tls = {.tcp_receive = ssl_tcp_rx_hook,
                 .tcp_space = ssl_tcp_rcv_space,
                 .closed = ssl_sock_closed,
                 .nonip_receive = ssl_nonip_rx_hook,
                 .module_packets = &kModulePackets};
}

}  // namespace ssl

// Outside the namespace, as the header declares it. That `extern` declaration is also what makes a
// constant visible to other files.
const kron_dxi_handler dxi_SSL_Handler = dxi::handler<ssl::serve>;
