// The requests of customer modules. What their records point to is copied before an operation sees
// it, and they may name fewer of the client's objects than the firmware.
#include <algorithm>

#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "dataservices/iot_app/lwm2m/service/copier.h"

// Takes a module's request by number, has a table row check its plain arguments, and runs the
// function that the row names. Linked records pass the row unchecked; the function takes them over
// with a Copier and looks at the copier's result before it uses the copy. Then come the checks of
// what a module may do with an object, and last the client call that applications use too. One set
// of templates serves both generations, which differ in the width of their ids and in their record
// types.
IOTAPP_LOG_SOURCE("dxi_lwm2m_txm");

using namespace lwm2m_client;
using namespace lwm2m_service;

namespace {

constexpr std::uint8_t kMessageCallbackId = 79, kFirstObserveId = 80, kSecondObserveId = 83;
constexpr std::uint32_t kLongestUrl = 512;
// The only device resources that set() lets through; any other, such as 13, refuses the request.
constexpr std::uint16_t kSettableOfDevice[] = {0, 1, 22};

// No handle, and a client that does not run, are the operation's to answer.
std::int32_t is_own(std::uint32_t handle) {
    if (handle == 0 || lwm2m_client_data.state == 0 || kHandles.is_own(handle)) return LWM2M_OK;
    return unknown_handle(handle);
}

int refuse_object(const char* operation, std::uint16_t id) {
    return REFUSE(LWM2M_UNSUPPORTED, "%s on object[%d] not supported from LWM2M DAM applications",
                  operation, id);
}

int register_plain(lwm2m_handle* out) {
    return register_application(out, nullptr, nullptr, dxi_calling_module());
}

// A null callback goes to the application's entry point, which answers it; only a real one is
// registered in the calling module's name.
int register_listener(lwm2m_handle* out, void* user_data, lwm2m_app_callback callback) {
    if (callback == nullptr) return dxi_Net_LWM2M_Register_App_Cb(out, user_data, nullptr);
    return register_application(out, user_data, callback, dxi_calling_module());
}

int deregister(lwm2m_handle handle) {
    const int result = dxi_Net_LWM2M_DeRegister_App(handle);
    // Ownership ends only after the client has let the handle go. After a failure it stays with
    // the module, which can try again.
    if (result == 0) kHandles.give_up(handle);
    return result;
}

// ---- Objects. The calls of both generations are made from the same code.

template <class Id>
int check_observable(const char* operation, const lwm2m_id_list<Id>* paths, const Copier& copier) {
    // The copier's result comes first, because a failed copy has its own answer. Only after that
    // does null mean that the module gave no list.
    if (copier.result() != 0) return copier.result();
    if (paths == nullptr) return LWM2M_BAD_PARAMETER;
    // Every path is checked before the operation starts, so a single object that is not observable
    // refuses the whole list. An empty list passes and is left to the operation.
    for (const lwm2m_id_node<Id>& node : each(paths->ids)) {
        if (!allows(node.object_id, kObservable)) return refuse_object(operation, node.object_id);
    }
    return LWM2M_OK;
}

template <class Id, class Callback,
          int (*Observe)(lwm2m_handle, Callback, const lwm2m_id_list<Id>*)>
int observe(lwm2m_handle handle, std::uint32_t function, const lwm2m_id_list<Id>* given,
            std::uint32_t dispatcher) {
    // One-byte ids mark the first generation, and the callback id and the release function follow
    // from that.
    constexpr bool is_first = sizeof(Id) == 1;
    Copier copier = Copier::from_calling_module();
    const auto* const paths = copier.paths(given);
    if (const int refusal = check_observable("Observe operations", paths, copier)) return refusal;
    // Stays 0 if the module names no function, and the operation then gets a null callback.
    // Registration waits until the paths have passed, so a refused list registers nothing.
    std::uint32_t wrapper = 0;
    // Calls of the second generation carry a status word in a block of its own, which
    // release_status_word is there to free; the first generation has nothing to release.
    if (function != 0 && kron_module_callback_register(
                             is_first ? kFirstObserveId : kSecondObserveId, 0, 0, function,
                             dispatcher, &wrapper, is_first ? nullptr : release_status_word) != 0) {
        return LWM2M_FAILED;
    }
    return Observe(handle, reinterpret_cast<Callback>(wrapper), paths);
}

// Cancelling needs the same right as observing, so an object that observe() refuses is refused
// here as well, before the client looks at the paths.
template <class Id, int (*Cancel)(lwm2m_handle, const lwm2m_id_list<Id>*)>
int cancel(lwm2m_handle handle, const lwm2m_id_list<Id>* given) {
    Copier copier = Copier::from_calling_module();
    const auto* const paths = copier.paths(given);
    const int refusal = check_observable("Cancel observe operations", paths, copier);
    return refusal != 0 ? refusal : Cancel(handle, paths);
}

// Create and set answer a bad record with -1.
int bad_data(const Copier& copier) {
    // Only the bad-parameter code changes; a lack of memory, for instance, keeps its own. The same
    // unreadable address therefore gives -2 from get() and -1 from create().
    return copier.result() == LWM2M_BAD_PARAMETER ? LWM2M_FAILED : copier.result();
}

template <class Data, int (*Create)(lwm2m_handle, const Data*)>
int create(lwm2m_handle handle, const Data* given) {
    Copier copier = Copier::from_calling_module();
    const Data* const data = copier.object<Data>(given);
    if (copier.result() != 0) return bad_data(copier);
    // The right is asked for only where the object is one of the client's. Others pass, and a null
    // record is left to the operation to answer.
    if (data != nullptr && is_client_object(data->id) && !allows(data->id, kCreatable))
        return refuse_object("Create operation", data->id);
    return Create(handle, data);
}

template <class Id, int (*Delete)(lwm2m_handle, const lwm2m_id_list<Id>*)>
int remove(lwm2m_handle handle, const lwm2m_id_list<Id>* given) {
    Copier copier = Copier::from_calling_module();
    const auto* const paths = copier.paths(given);
    if (copier.result() != 0) return copier.result();
    // A missing or empty list has no object to check and goes on to the operation.
    if (paths != nullptr && paths->ids != nullptr) {
        const std::uint16_t id = paths->ids->object_id;
        if (is_client_object(id) && !allows(id, kCreatable))
            return refuse_object("Delete operation", id);
    }
    return Delete(handle, paths);
}

template <class Id, class Data, int (*Get)(lwm2m_handle, const lwm2m_id_list<Id>*, Data**)>
int get(lwm2m_handle handle, const lwm2m_id_list<Id>* given, Data** out) {
    Copier copier = Copier::from_calling_module();
    const auto* const paths = copier.paths(given);
    // Reading needs no right, so only a list that cannot be copied is stopped here.
    return copier.result() != 0 ? copier.result() : Get(handle, paths, out);
}

template <class Data, int (*Set)(lwm2m_handle, const Data*)>
int set(lwm2m_handle handle, const Data* given) {
    Copier copier = Copier::from_calling_module();
    const Data* const data = copier.object<Data>(given);
    if (copier.result() != 0) return bad_data(copier);
    // Has to come before the checks below, which read the object id and go through the instance's
    // resources.
    if (data == nullptr || data->instances == nullptr) return LWM2M_BAD_PARAMETER;
    if (!allows(data->id, kSettable)) return refuse_object("Set operation", data->id);
    // Only the device object is limited by resource. Setting /3/0/13 ends here, as 13 is not in
    // kSettableOfDevice, and nothing has been set by then; for other objects each pass just
    // continues.
    for (const lwm2m_resource_info& resource : each(data->instances->resources)) {
        if (data->id != kDeviceObject || std::ranges::count(kSettableOfDevice, resource.id) != 0)
            continue;
        return REFUSE(LWM2M_UNSUPPORTED,
                      "Set operation on object/resource[%d/%d] not supported from LWM2M DAM "
                      "applications",
                      data->id, resource.id);
    }
    return Set(handle, data);
}

// ---- The rest

int send(lwm2m_handle handle, lwm2m_app_data* given) {
    // The operation works on this copy, so the module cannot change the record under it.
    lwm2m_app_data data = *given;
    Copier copier = Copier::from_calling_module();
    // Code 2.05 is 2 * 32 + 5 = 69. Only with that code is the payload taken over.
    if (data.code == coap::kContent) data.payload = copier.bytes(data.payload, data.payload_length);
    if (copier.result() != 0) return copier.result();
    const int result = dxi_Net_LWM2M_Send_Message(handle, &data);
    // The operation had only the copy, so the message id must be carried back into the module's
    // record. That happens whatever the result is.
    given->coap_message_id = data.coap_message_id;
    return result;
}

int removed(const char* call, const char* successor) {
    SERVICE_LOG(ERROR, "%s is deprecated from LWM2M DAM applications", call);
    return REFUSE(LWM2M_REMOVED, "Please use %s instead", successor);
}

// The rows of the two old calls take no arguments, so the answer is the same whatever the module
// passes, even a wrong handle.
int old_encode() {
    return removed("dxi_Net_LWM2M_Encode_App_Payload", "dxi_Net_LWM2M_Encode_Data");
}
int old_decode() {
    return removed("dxi_Net_LWM2M_Decode_App_Payload", "dxi_Net_LWM2M_Decode_Data");
}

std::int32_t fits_a_message_id(std::uint32_t length) {
    // Only the low byte counts: 258 is taken as 2 and passes, while 256 becomes 0 and is refused.
    // The upper limit is the room that lwm2m_info has for an id.
    const std::uint8_t low = length;
    return low >= 2 && low <= sizeof lwm2m_info::msg_id ? LWM2M_OK : LWM2M_BAD_PARAMETER;
}

int configure(lwm2m_handle handle, const lwm2m_config_data* given) {
    lwm2m_config_data request = *given;
    Copier copier = Copier::from_calling_module();
    // The object list matters only for the accounts type. With other types the pointer is dropped,
    // so the operation never gets an address that was not copied.
    request.objects =
        request.type == LWM2M_CONFIG_ACCOUNTS ? copier.objects(request.objects) : nullptr;
    if (copier.result() != 0) return copier.result();
    return dxi_Net_LWM2M_Config_Bootstrap_Info(handle, &request);
}

int encode(lwm2m_handle handle, const lwm2m_obj_info* path, const lwm2m_value* values,
           std::uint32_t count, const lwm2m_write_attributes* attributes, std::uint16_t format,
           std::uint8_t** payload, std::uint32_t* length) {
    const bool is_discover = format == LWM2M_CONTENT_LINK;
    Copier copier = Copier::from_calling_module();
    // The copier is told about the link format because values and attributes are treated
    // differently there. Attributes are copied for that format alone and are null for the others,
    // whatever the module passed.
    values = copier.values(values, count, is_discover);
    attributes = is_discover ? copier.attributes(attributes) : nullptr;
    if (copier.result() != 0) return copier.result();
    return dxi_Net_LWM2M_Encode_Data(handle, path, values, count, attributes, format, payload,
                                     length);
}

// The limit is what 16 bits can hold: 65535 bytes pass and 65536 do not.
std::int32_t fits_a_message(std::uint32_t length) {
    return length <= UINT16_MAX ? LWM2M_OK : LWM2M_BAD_PARAMETER;
}

// Turns the reason why a row refused an argument into one of the client's codes. Everything but a
// bad callback and a full heap counts as a bad parameter.
std::int32_t answer(dxi::Refusal why) {
    if (why == dxi::Refusal::kCallback) return LWM2M_FAILED;
    return why == dxi::Refusal::kHeapFull ? LWM2M_NO_MEMORY : LWM2M_BAD_PARAMETER;
}

using namespace dxi::arguments;
using Narrow = std::uint8_t;
using Wide = std::uint16_t;
// Every row with a handle uses this, so a module cannot work with the handle of another.
constexpr dxi::Argument kHandle = value.checked(is_own);
constexpr dxi::Argument kCopied = opaque;  // by the call itself
constexpr dxi::Argument kUrl = text(kLongestUrl).or_null();

// Arguments stand in the order of the function's parameters. reads(n) names the argument with the
// length, counted from 0: in the decode row reads(3) means the length that fits_a_message limits.
// Send takes its record as out because the message id is written back. The last six rows repeat
// six earlier ones with wide ids and the later records.
constexpr dxi::Row kRows[] = {
    dxi::row<register_plain>(kDxiLwm2mRegister, out),
    dxi::row<register_listener>(kDxiLwm2mRegisterWithCallback, out, opaque,
                                callback_as(kMessageCallbackId).or_null()),
    dxi::row<deregister>(kDxiLwm2mDeregister, kHandle),

    dxi::row<observe<Narrow, lwm2m_observe_callback_v1, dxi_Net_LWM2M_Observe>>(
        kDxiLwm2mObserve, kHandle, value, kCopied, value),
    dxi::row<cancel<Narrow, dxi_Net_LWM2M_Cancel_Observe>>(kDxiLwm2mCancelObserve, kHandle,
                                                           kCopied),
    dxi::row<create<lwm2m_data_v1, dxi_Net_LWM2M_Create_Object_Instance>>(kDxiLwm2mCreate, kHandle,
                                                                          kCopied),
    dxi::row<remove<Narrow, dxi_Net_LWM2M_Delete_Object_Instance>>(kDxiLwm2mDelete, kHandle,
                                                                   kCopied),
    dxi::row<get<Narrow, lwm2m_data_v1, dxi_Net_LWM2M_Get>>(kDxiLwm2mGet, kHandle, kCopied, out),
    dxi::row<set<lwm2m_data_v1, dxi_Net_LWM2M_Set>>(kDxiLwm2mSet, kHandle, kCopied),

    dxi::row<send>(kDxiLwm2mSendMessage, kHandle, out),
    dxi::row<old_encode>(kDxiLwm2mEncodeAppPayload),
    dxi::row<old_decode>(kDxiLwm2mDecodeAppPayload),
    dxi::row<dxi_Net_LWM2M_Wakeup>(kDxiLwm2mWakeup, kHandle, reads(2),
                                   value.checked(fits_a_message_id)),
    dxi::row<configure>(kDxiLwm2mConfigBootstrapInfo, kHandle, in),
    dxi::row<dxi_Net_LWM2M_Get_Default_Pmin_Pmax>(kDxiLwm2mGetDefaultPeriods, kHandle, value, out,
                                                  out),
    dxi::row<dxi_Net_LWM2M_Set_Server_Lifetime>(kDxiLwm2mSetLifetime, kHandle, kUrl, value),
    dxi::row<dxi_Net_LWM2M_Get_Server_Lifetime>(kDxiLwm2mGetLifetime, kHandle, kUrl, out),
    dxi::row<encode>(kDxiLwm2mEncodeData, kHandle, in, kCopied, value, kCopied, value, out, out),
    dxi::row<dxi_Net_LWM2M_Decode_Data>(kDxiLwm2mDecodeData, kHandle, in, reads(3).copied(),
                                        value.checked(fits_a_message), value, out, out),

    dxi::row<observe<Wide, lwm2m_observe_callback, dxi_Net_LWM2M_Observe_new>>(
        kDxiLwm2mObserveNew, kHandle, value, kCopied, value),
    dxi::row<cancel<Wide, dxi_Net_LWM2M_Cancel_Observe_new>>(kDxiLwm2mCancelObserveNew, kHandle,
                                                             kCopied),
    dxi::row<create<lwm2m_data, dxi_Net_LWM2M_Create_Object_Instance_new>>(kDxiLwm2mCreateNew,
                                                                           kHandle, kCopied),
    dxi::row<remove<Wide, dxi_Net_LWM2M_Delete_Object_Instance_new>>(kDxiLwm2mDeleteNew, kHandle,
                                                                     kCopied),
    dxi::row<get<Wide, lwm2m_data, dxi_Net_LWM2M_Get_new>>(kDxiLwm2mGetNew, kHandle, kCopied, out),
    dxi::row<set<lwm2m_data, dxi_Net_LWM2M_Set_new>>(kDxiLwm2mSetNew, kHandle, kCopied),
};
constexpr dxi::Block kBlock{.rows = kRows, .answer = answer};

}  // namespace

const kron_dxi_handler dxi_LWM2M_Handler = dxi::handler<kBlock>;
