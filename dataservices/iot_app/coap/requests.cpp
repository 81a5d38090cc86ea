// The requests of customer modules. Messages, and pointers that go with them, are checked by the
// calls themselves, against the session's `Memory`.
#include "dataservices/iot_app/dss/requests.h"
#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "dataservices/iot_app/coap/calls.h"
#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/coap/transaction.h"

namespace coap {
namespace {

// Serves the CoAP requests of modules through a table that pairs each request number with a
// function and a description of its arguments. The descriptions check and copy simple arguments
// and make sure that a session belongs to the caller; the wrappers here do what a description
// cannot, such as copying nested pointers. A module's callbacks are registered with the kernel and
// replaced by wrappers before the CoAP calls see them. Sessions are entered in kSessions, which
// destroys what a module leaves behind.
constexpr std::uint32_t kRequestCallbackId = 85, kTransactionCallbackId = 86;

// Not by a row: the failures of this service are positive.
constexpr dxi::Owned kSessions{[](std::uint32_t id) { dxi_Coap_Destroy_Session(id); },
                               {.most = kMostSessions}};

std::int32_t is_own(std::uint32_t id) {
    if (id == 0) return invalid_parameters();
    const Held session = find_record(id);
    // A session of another module or of the firmware gets the same answer as one that does not
    // exist.
    return session && session->module == dxi_calling_module() ? kOk : unknown_session(id);
}

template <typename Function>
bool wrap(Function*& function, std::uint32_t callback_id, std::uint32_t dispatcher,
          void (*clean_up)(const std::uint32_t (&)[5])) {
    // A null function is not registered and stays null, as wrapper is still 0. When registration
    // fails, the function is left as it was and the caller must give up.
    std::uint32_t wrapper = 0;
    if (function != nullptr &&
        kron_module_callback_register(callback_id, 0, 0, dxi::to_word(function), dispatcher,
                                      &wrapper, clean_up) != 0) {
        return false;
    }
    function = reinterpret_cast<Function*>(wrapper);
    return true;
}

int create(coap_session_id* out, const coap_session_config* given, std::uint32_t dispatcher) {
    coap_session_config config = *given;
    if (!wrap(config.callback, kRequestCallbackId, dispatcher, after_request_callback))
        return kFailed;
    // Asked first, so that a module at its limit does not cause a session to be built and torn
    // down. adopt() can still fail, and then the new session is destroyed and the module's id set
    // back to 0.
    if (!kSessions.has_room()) return kNoMemory;
    if (const Result failure = create_session(out, config, dxi_calling_module())) return failure;
    if (kSessions.adopt(*out)) return kOk;
    dxi_Coap_Destroy_Session(std::exchange(*out, 0));
    return kNoMemory;
}

int destroy(coap_session_id id) {
    // Ownership ends before the session does, so that it is not destroyed a second time when the
    // module stops.
    kSessions.give_up(id);
    return dxi_Coap_Destroy_Session(id);
}

// A connection request, with copies in the place of all that it points to. Null stays null.
class RequestCopy {
  public:
    explicit RequestCopy(const coap_connection_request& given) : request_(given) {}

    // Null when something is not the module's.
    const coap_connection_request* get() {
        // The order matters: config_ must be copied before server_name() looks into it, and names_
        // before its four texts. With a null record the member stays zeroed, and its pointers
        // count as absent.
        const bool is_whole = text(request_.local_address) && text(request_.peer_address) &&
                              record(request_.security, config_) && server_name() &&
                              record(request_.credentials, names_) && text(names_.certificate) &&
                              text(names_.ca_list) && text(names_.pre_shared_key) &&
                              text(names_.device_identity);
        return is_whole ? &request_ : nullptr;
    }

  private:
    bool text(const char*& pointer) {
        if (pointer == nullptr) return true;
        char* const copy = texts_[used_++];
        // The exchange passes the module's pointer to the copying call and leaves the copy's
        // address in its place, so nothing later follows the original.
        return dxi_copy_text_from_module(copy, sizeof texts_[0], std::exchange(pointer, copy));
    }

    template <typename Record>
    bool record(const Record*& pointer, Record& copy) {
        return pointer == nullptr || dxi_copy_from_module(copy, std::exchange(pointer, &copy));
    }

    bool server_name() {
        // The length is read from the copy, which the module can no longer change between the
        // check and the memcpy.
        const std::uint32_t length = config_.server_name_length;
        if (config_.server_name == nullptr || length == 0) return true;
        // A name that is too long is refused, not cut. It needs no terminator, as its length goes
        // with it.
        if (length > sizeof server_name_ || !dxi_module_may_read(config_.server_name, length)) {
            return false;
        }
        std::memcpy(server_name_, std::exchange(config_.server_name, server_name_), length);
        return true;
    }

    coap_connection_request request_;
    ssl_config config_{};
    coap_credentials names_{};
    char server_name_[sizeof(Security::server_name)];
    // One place for each text: two addresses and four names. used_ is never set back, so get() may
    // be called only once per object.
    char texts_[6][ssl::kLongestName + 1];
    unsigned used_ = 0;
};

int connect(coap_session_id id, const coap_connection_request* given) {
    if (given->data_call != 0 && dss_is_foreign_handle(given->data_call))
        return invalid_parameters();
    // The request handed on points into this object, which therefore has to live until the call
    // returns.
    RequestCopy copy(*given);
    return dxi_Coap_Create_Connection(id, copy.get());
}

int send(coap_session_id id, coap_message* message, const coap_send_parameters* given,
         std::uint32_t dispatcher) {
    // The parameters are copied because the callback in them is replaced, and the module's own
    // must stay as they are.
    coap_send_parameters parameters = *given;
    if (!wrap(parameters.callback, kTransactionCallbackId, dispatcher,
              after_transaction_callback)) {
        return kFailed;
    }
    return dxi_Coap_Send_Message(id, message, &parameters);
}

int get_header(coap_session_id id, coap_message* message, std::uint8_t kind, void* value,
               std::uint32_t* length) {
    return dxi_Coap_Get_Header(id, message, Header{kind}, value, length);
}

int set_header(coap_session_id id, coap_message* message, std::uint8_t kind, const void* value,
               std::uint32_t length) {
    return dxi_Coap_Set_Header(id, message, Header{kind}, value, length);
}

std::int32_t answer(dxi::Refusal why) {
    return why == dxi::Refusal::kHeapFull ? kNoMemory : invalid_parameters();
}

// 65535 passes and 65536 is refused before the payload call is made.
std::int32_t fits_a_message(std::uint32_t length) {
    return length <= UINT16_MAX ? kOk : invalid_parameters();
}

using namespace dxi::arguments;
// Each row but the one that creates a session begins with this, so the functions behind them can
// take the id as the caller's own.
constexpr dxi::Argument kSession = value.checked(is_own);
constexpr dxi::Argument kChecked = opaque;  // by the call itself

// Arguments stand in the order of the function's parameters. In reads(3), 3 is the index of the
// parameter with the payload's length, counted from 0. A new row that takes a session needs
// kSession, or modules could name each other's.
constexpr dxi::Row kRows[] = {
    dxi::row<create>(kDxiCoapCreateSession, out, in, value),
    dxi::row<destroy>(kDxiCoapDestroySession, kSession),
    dxi::row<dxi_Coap_Close_Connection>(kDxiCoapCloseConnection, kSession),
    dxi::row<connect>(kDxiCoapCreateConnection, kSession, in),
    dxi::row<dxi_Coap_Init_Message>(kDxiCoapInitMessage, kSession, out, value, value),
    dxi::row<send>(kDxiCoapSendMessage, kSession, kChecked, in, value),
    dxi::row<dxi_Coap_Free_Message>(kDxiCoapFreeMessage, kSession, kChecked),
    dxi::row<set_header>(kDxiCoapSetHeader, kSession, kChecked, value, kChecked, value),
    dxi::row<get_header>(kDxiCoapGetHeader, kSession, kChecked, value, kChecked, out.or_null()),
    dxi::row<dxi_Coap_Set_Payload>(kDxiCoapSetPayload, kSession, kChecked, reads(3).copied(),
                                   value.checked(fits_a_message)),
    dxi::row<dxi_Coap_Get_Exchange_Lifetime>(kDxiCoapGetExchangeLifetime, kSession, out),
    dxi::row<dxi_Coap_Set_Extended_Config_Option>(kDxiCoapSetExtendedConfigOption, kSession, value,
                                                  opaque),
};
constexpr dxi::Block kBlock{.rows = kRows, .answer = answer};

}  // namespace
}  // namespace coap

const kron_dxi_handler dxi_CoAP_Handler = dxi::handler<coap::kBlock>;
