#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/engine/files.h"
#include "dataservices/iot_app/lwm2m/engine/hooks.h"
#include "dataservices/iot_app/lwm2m/engine/registration.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"

IOTAPP_LOG_SOURCE("liblwm2m");

using namespace lwm2m_client;

namespace {

constexpr std::size_t kBlockHeaderSize = 3, kLongestBlock = 255, kMostStoredInstances = 50;

timer_type window;
bool is_window_defined;
bool has_window_ended;  // news for the client's thread

// In the task of all the firmware's timers, which must not wait for the engine's lock.
void extObjCreateWindowTimercb(std::uint32_t) {
    if (context() == nullptr)
        return LWM2M_LOG(ERROR, "%s is called while context is not initilized", __func__);
    has_window_ended = true;
    raise(LWM2M_STEP_IND);
}

void forget(registered_extobj_info*& list) { deleteExtObjInfoList(std::exchange(list, nullptr)); }

// Takes the applications' instances one by one, object after object.
class Comparison {
  public:
    explicit Comparison(registered_extobj_info* seen) : seen_(seen) {}

    void take(std::uint16_t object_id, std::uint16_t instance_id) {
        if (is_client_object(object_id) || differs_) return;
        if (object_ == nullptr || object_->id != object_id) begin_object(object_id);
        if (differs_ || instance_id == kNoId) return;
        ++instances_;
        differs_ = lwm2m_idlist_find(object_->instances, instance_id) == nullptr;
        if (differs_) {
            LWM2M_LOG(HIGH, "%s, new instance find, obj id %d, ins id %d", kName, object_id,
                      instance_id);
        }
    }

    bool differs() {
        end_object();
        if (differs_) return true;
        differs_ = objects_ != lwm2m_idlist_count(seen_);
        LWM2M_LOG(HIGH,
                  differs_ ? "%s, object count not match"
                           : "%s, No need trigger Register Update since No ExtObj chagne",
                  kName);
        return differs_;
    }

  private:
    static constexpr char kName[] = "extObjRegUpdateCheck";

    void begin_object(std::uint16_t id) {
        end_object();
        if (differs_) return;
        object_ = lwm2m_idlist_find(seen_, id);
        instances_ = 0;
        ++objects_;
        differs_ = object_ == nullptr;
        if (differs_) LWM2M_LOG(HIGH, "%s, new obj find, obj id %d", kName, id);
    }

    void end_object() {
        if (differs_ || object_ == nullptr) return;
        differs_ = instances_ != lwm2m_idlist_count(object_->instances);
        if (differs_)
            LWM2M_LOG(HIGH, "%s, instance count not match for object %d", kName, object_->id);
    }

    registered_extobj_info* const seen_;
    registered_extobj_info* object_ = nullptr;
    std::uint16_t objects_ = 0, instances_ = 0;
    bool differs_ = false;
};

// What a server has seen counts no longer once it is told something else: the answer may be lost,
// also by a restart. True when that is so.
bool forget_if_changed(lwm2m_server& server) {
    Comparison comparison(server.registered_objects);
    const InstanceVisitor take = [](void* user, std::uint16_t object, std::uint16_t instance) {
        static_cast<Comparison*>(user)->take(object, instance);
    };
    call(hooks.list_application_objects, take, &comparison);
    if (!comparison.differs()) return false;
    cleanExtObjInfoList(&server);
    return true;
}

// ---- The file

// The objects that do not fit cost an update after the next start.
void put_block(ByteWriter& file, const lwm2m_server& server) {
    constexpr char kName[] = "persistRegisterdExtObj";
    std::uint8_t block[kLongestBlock];
    ByteWriter out(block);
    for (const registered_extobj_info& object : each(server.registered_objects)) {
        std::size_t count =
            std::min<std::size_t>(lwm2m_idlist_count(object.instances), kMostStoredInstances);
        if (out.left() < kTaggedHeaderSize + count * sizeof object.id) continue;
        LWM2M_LOG(HIGH, "%s objid=%d", kName, object.id);
        LWM2M_LOG(HIGH, "%s insid=:", kName);
        out.le32(object.id);
        out.u8(count * sizeof object.id);
        for (auto* instance = object.instances; count-- != 0; instance = instance->next)
            out.le16(instance->id);
    }
    LWM2M_LOG(HIGH, "%s total lenth of current server=%d", kName, out.size());
    file.le16(server.id);
    file.u8(out.size());
    file.bytes(block, out.size());
}

bool get_objects(ByteReader in, registered_extobj_info** list) {
    while (in.left() != 0) {
        const std::uint32_t id = in.le32();
        ByteReader instances(in.bytes(in.u8()));
        if (!in.ok() || id >= kNoId || !add_to_list(list, id, kNoId)) return false;
        while (instances.left() >= sizeof(std::uint16_t)) {
            if (!add_to_list(list, id, instances.le16())) return false;
        }
    }
    return true;
}

bool load_blocks(File& file, lwm2m_context& context) {
    for (;;) {
        std::uint8_t header[kBlockHeaderSize], bytes[kLongestBlock];
        const int got = efs_read(file.descriptor(), header, sizeof header);
        if (got != sizeof header) return got == 0;
        ByteReader in(header);
        const std::uint16_t short_id = in.le16();
        const std::span block(bytes, in.u8());
        if (!block.empty() && file.read(block) != File::Read::kWhole) return false;

        registered_extobj_info* list = nullptr;
        const bool is_sound = get_objects(ByteReader(block), &list);
        lwm2m_server* const server = lwm2m_idlist_find(context.servers, short_id);
        if (server != nullptr && server->status == STATE_REGISTERED) {
            std::swap(server->registered_objects, list);
        } else {
            LWM2M_LOG(HIGH, "server %d is not registered, don't recover registered_extobj_info",
                      short_id);
        }
        deleteExtObjInfoList(list);
        if (!is_sound) return false;
    }
}

}  // namespace

void StartExtObjCreateWindow(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    if (cfg_info.reg_update_on_reconnect) return;
    if (context->bootstrap_servers != nullptr && !context->bootstrap_servers->is_bootstrapped) {
        LWM2M_LOG(HIGH, "%s don't start since same timer will run during bootstrap", __func__);
        return;
    }
    if (!is_window_defined) {
        is_window_defined = timer_def_osal(&window, &timer_group, kTimerNotifyFunc1,
                                           extObjCreateWindowTimercb, 0) == kTimerOk;
    }
    if (!is_window_defined || timer_try_set_64(&window, cfg_info.max_bootstrap_wait_time, 0,
                                               units::kSeconds) != kTimerOk) {
        LWM2M_LOG(ERROR, "%s failure", __func__);
    }
}

bool IsInExtObjCreateWindow() {
    const bool is_open = is_window_defined && timer_is_running(&window);
    LWM2M_LOG(LOW, "IsInExtObjCreateWindow, %d", is_open);
    return is_open;
}

void StopExtObjCreateWindow() {
    if (is_window_defined && timer_clr(&window, units::kSeconds) != 0)
        LWM2M_LOG(HIGH, "StopExtObjCreateWindow");
}

int storeRegisteringExtObj(lwm2m_server* server, std::uint16_t object_id, std::uint16_t instance_id,
                           bool has_instance) {
    if (server == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), -1;
    if (server->registering_objects == nullptr) StopExtObjCreateWindow();
    return add_to_list(&server->registering_objects, object_id, has_instance ? instance_id : kNoId)
               ? 0
               : -1;
}

void storeRegisteredExtObj(lwm2m_server* server, bool has_succeeded) {
    if (server == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    LWM2M_LOG(HIGH, "storeRegisteredExtObj, registersuccess=%d", has_succeeded);
    if (!has_succeeded) return forget(server->registering_objects);
    if (server->registering_objects == nullptr) {
        LWM2M_LOG(HIGH,
                  "storeRegisteredExtObj, register update without ExtObjects, no need persist "
                  "extobj");
        return;
    }
    forget(server->registered_objects);
    server->registered_objects = std::exchange(server->registering_objects, nullptr);
    persistRegisterdExtObj();
}

void extObjRegUpdateCheck(lwm2m_server* server) {
    if (server == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    const Lock lock(application_mutex);
    if (!forget_if_changed(*server)) return;
    LWM2M_LOG(HIGH, "%s, trigger Register Update", __func__);
    registration_update(context(), server->id, true);
}

void cleanExtObjInfoList(lwm2m_server* server) {
    if (server == nullptr || server->registered_objects == nullptr) return;
    forget(server->registered_objects);
    persistRegisterdExtObj();
}

void deleteExtObjInfoList(registered_extobj_info* list) {
    for (const registered_extobj_info& object : each(list)) lwm2m_idlist_free(object.instances);
    lwm2m_idlist_free(list);
}

int persistRegisterdExtObj() {
    if (context() == nullptr) return 0;
    const std::size_t size = lwm2m_server_count(context()) * (kBlockHeaderSize + kLongestBlock);
    const heap::Ptr<std::uint8_t> bytes(static_cast<std::uint8_t*>(lwm2m_malloc(size + 1)));
    if (bytes != nullptr) {
        ByteWriter file(std::span(bytes.get(), size));
        for (const lwm2m_server& server : each(context()->servers)) put_block(file, server);
        if (replace_file(kRegisteredObjectsFile, std::span(bytes.get(), file.size()))) return 0;
    }
    LWM2M_LOG(ERROR, "failed to store persistent value of RegsiterdExtObj");
    efs_unlink(kRegisteredObjectsFile);
    return -1;
}

int loadRegisterdExtObj(lwm2m_context* context) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), -1;
    {
        File file(kRegisteredObjectsFile, kEfsRead);
        if (!file.is_open())
            return LWM2M_LOG(ERROR, "failed to open RegisterdExtObj persistence file "), -1;
        if (load_blocks(file, *context))
            return LWM2M_LOG(HIGH, "%s reach end of file", __func__), 0;
    }
    for (lwm2m_server& server : each(context->servers)) forget(server.registered_objects);
    efs_unlink(kRegisteredObjectsFile);
    return -1;
}

bool lwm2m_client::add_to_list(registered_extobj_info** list, std::uint16_t object_id,
                               std::uint16_t instance_id) {
    registered_extobj_info* object = lwm2m_idlist_find(*list, object_id);
    heap::Ptr<lwm2m_instance> instance;
    if (instance_id != kNoId &&
        (object == nullptr || lwm2m_idlist_find(object->instances, instance_id) == nullptr)) {
        instance.reset(static_cast<lwm2m_instance*>(lwm2m_malloc(sizeof(lwm2m_instance))));
        if (instance == nullptr) return false;
        *instance = {nullptr, instance_id};
    }
    if (object == nullptr) {
        object = static_cast<registered_extobj_info*>(lwm2m_malloc(sizeof *object));
        if (object == nullptr) return false;
        *object = {nullptr, object_id, nullptr};
        *list = lwm2m_idlist_add(*list, object);
    }
    if (instance) object->instances = lwm2m_idlist_add(object->instances, instance.release());
    return true;
}

bool lwm2m_client::is_listed(registered_extobj_info* list, std::uint16_t object_id,
                             std::uint16_t instance_id) {
    const registered_extobj_info* const object = lwm2m_idlist_find(list, object_id);
    return object != nullptr && lwm2m_idlist_find(object->instances, instance_id) != nullptr;
}

std::uint8_t lwm2m_client::tell_of_ext_objects() {
    if (!IsInExtObjCreateWindow()) return registration_update(context(), 0, true);
    LWM2M_LOG(HIGH, "Timer is running to wait ExtObj create");
    return 0;
}

void lwm2m_client::take_window_end() {
    if (!std::exchange(has_window_ended, false)) return;
    for (lwm2m_server& server : each(context()->servers)) {
        if (server.status == STATE_REGISTERED) extObjRegUpdateCheck(&server);
    }
}

void lwm2m_client::begin_registering(lwm2m_server& server) {
    forget(server.registering_objects);
    forget_if_changed(server);
}

void lwm2m_client::free_object_lists(lwm2m_server* server) {
    forget(server->registering_objects);
    forget(server->registered_objects);
}
