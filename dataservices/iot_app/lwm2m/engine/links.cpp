// The lists of the client's objects: for a registration, and for the bootstrap server.
#include <cstdarg>
#include <cstdio>

#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/engine/hooks.h"

IOTAPP_LOG_SOURCE("objects");

using namespace lwm2m_client;

namespace {

// Items that end in a comma. The last comma's place takes the terminator.
class Links {
  public:
    Links(char* buffer, std::size_t size) : buffer_(buffer), size_(size) {}

    [[gnu::format(printf, 2, 3)]] void add(const char* format, ...) {
        // Once `used_` is past the size, the difference below would wrap round to a huge one.
        if (used_ >= size_) return fail();
        std::va_list arguments;
        va_start(arguments, format);
        // `vsnprintf` returns the length that the whole text needs, even when it cuts it off. With
        // a size of 100, 95 used and 10 characters to add, `used_` becomes 105 and `fits` turns
        // false. With 5 to add, it becomes 100 with the last character cut, and `end_item` then
        // fails.
        used_ += std::vsnprintf(buffer_ + used_, size_ - used_, format, arguments);
        va_end(arguments);
    }
    void add_path(std::uint16_t object_id, std::uint16_t instance_id) {
        instance_id == kNoId ? add("</%u>", object_id) : add("</%u/%u>", object_id, instance_id);
    }
    void end_item() {
        if (used_ >= size_) return fail();
        // The comma may take the buffer's last byte, because `finish` puts the terminator in its
        // place. A list that ends with `used_` equal to `size_` therefore still fits.
        buffer_[used_++] = ',';
    }
    // One past the size marks the failure. It lasts through later calls, as `add` and `end_item`
    // then fail again.
    void fail() { used_ = size_ + 1; }
    // Also takes back a failure that came after this position. A position noted after a failure is
    // itself past the size, so that failure stays.
    void go_back_to(std::size_t used) { used_ = used; }

    std::size_t size() const { return used_; }
    bool fits() const { return used_ <= size_; }
    // The text's length; 0 when it has not fitted.
    std::size_t finish() {
        if (used_ == 0 || used_ > size_) return 0;
        buffer_[used_ - 1] = '\0';
        return used_ - 1;
    }

  private:
    char* const buffer_;
    const std::size_t size_;
    std::size_t used_ = 0;
};

// Names the instances of an object, unless it has more than `most`: then only the object.
class ObjectLinks {
  public:
    ObjectLinks(Links& links, std::size_t most) : links_(links), most_(most) {}

    // Object after object; `kNoId` for one that has no instance.
    void add(std::uint16_t object_id, std::uint16_t instance_id) {
        if (object_id != object_id_) {
            object_id_ = object_id;
            start_ = links_.size();
            count_ = 0;
        }
        if (instance_id != kNoId) ++count_;
        // With a `most` of 2 and four instances, the first two are written; the third makes the
        // count 3, takes both back and writes the object alone; the fourth is ignored. With a
        // `most` of 0, the first instance already does this.
        if (count_ > most_ + 1) return;
        if (count_ == most_ + 1) {
            links_.go_back_to(start_);
            instance_id = kNoId;
        }
        links_.add_path(object_id, instance_id);
        links_.end_item();
    }

  private:
    Links& links_;
    const std::size_t most_;
    std::uint16_t object_id_ = kNoId;
    std::size_t start_ = 0, count_ = 0;
};

// Under `application_mutex`.
template <class Visit>
void for_application_objects(Visit visit) {
    if (hooks.list_application_objects == nullptr) return;
    // The hook takes a plain function, so this lambda captures nothing and gets `visit` back
    // through `user`. That pointer is good only until this call returns.
    hooks.list_application_objects(
        [](void* user, std::uint16_t object_id, std::uint16_t instance_id) {
            // The client's own objects are listed from the context, so they are skipped here and
            // do not appear twice.
            if (!is_client_object(object_id)) (*static_cast<Visit*>(user))(object_id, instance_id);
        },
        &visit);
}

void add_account(Links& links, const lwm2m_object& object, const lwm2m_instance& instance) {
    if (object.id == kServerObject) {
        links.add(";ssid=%u", static_cast<const server_instance&>(instance).short_id);
    } else if (object.id == kSecurityObject) {
        const auto& security = static_cast<const security_instance&>(instance);
        // A bootstrap server's account is listed with its path alone.
        if (security.is_bootstrap) return;
        links.add(";ssid=%u", security.short_id);
        if (cfg_info.version > kVersion10 && security.uri != nullptr) {
            links.add(";uri=\"%s\"", security.uri);
        }
    }
}

void add_object(Links& links, const lwm2m_object& object) {
    // The object is then named by itself, and the loop below has nothing to go through.
    if (object.instances == nullptr) {
        links.add_path(object.id, kNoId);
        links.end_item();
    }
    for (const lwm2m_instance& instance : object.all()) {
        links.add_path(object.id, instance.id);
        add_account(links, object, instance);
        links.end_item();
    }
}

void list_objects(const lwm2m_context& context, Links& links, std::size_t most_instances) {
    const char* const root = context.alternate_path;
    links.add("<%s>;rt=\"oma.lwm2m\"", root != nullptr && *root != '\0' ? root : "/");
    links.end_item();
    ObjectLinks objects(links, most_instances);
    for (const lwm2m_object& object : each(context.objects)) {
        // A registration does not name the Security object. `object_bs_discover` does, for the
        // bootstrap server.
        if (object.id == kSecurityObject) continue;
        if (object.instances == nullptr) objects.add(object.id, kNoId);
        for (const lwm2m_instance& instance : object.all()) objects.add(object.id, instance.id);
    }
    for_application_objects([&](std::uint16_t object_id, std::uint16_t instance_id) {
        objects.add(object_id, instance_id);
    });
}

}  // namespace

int object_getRegisterPayload(lwm2m_context* context, lwm2m_server* server, char* buffer,
                              std::size_t size) {
    if (context == nullptr || buffer == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return 0;
    }
    // Held for both walks, so that the objects noted for the server and those in the payload come
    // from the same state of the applications.
    const Lock lock(application_mutex);
    if (server != nullptr) {
        begin_registering(*server);
        for_application_objects([=](std::uint16_t object_id, std::uint16_t instance_id) {
            storeRegisteringExtObj(server, object_id, instance_id, instance_id != kNoId);
        });
    }
    // Where the list is too long, the objects with the most instances lose theirs.
    for (std::size_t most = kNoId;; most /= 2) {
        Links links(buffer, size);
        list_objects(*context, links, most);
        // Each round writes the list anew from the buffer's start. The limit falls by halves, such
        // as 6, 3, 1 and 0; at 0 just the objects are named, and if even that is too long,
        // `finish` gives 0.
        if (links.fits() || most == 0) return links.finish();
    }
}

std::uint8_t object_bs_discover(lwm2m_context* context, std::uint16_t object_id,
                                std::uint8_t** payload, std::size_t* length) {
    if (context == nullptr || payload == nullptr || length == nullptr) {
        LWM2M_LOG_NULL_ARGUMENT();
        return coap::kBadRequest;
    }
    *payload = nullptr;
    *length = 0;
    // Owned here until it is released to the caller, so the early returns below free it.
    heap::Ptr<std::uint8_t> text(static_cast<std::uint8_t*>(lwm2m_malloc(kLwm2mLinkListSize)));
    if (text == nullptr) return coap::kInternalError;

    Links links(reinterpret_cast<char*>(text.get()), kLwm2mLinkListSize);
    if (cfg_info.version == kVersion10) links.add("lwm2m=\"1.0\",");
    if (cfg_info.version == kVersion11) links.add("lwm2m=\"1.1\",");
    const std::size_t without_links = links.size();
    // `kNoId` asks for all objects.
    const auto is_asked = [=](std::uint16_t id) { return object_id == kNoId || object_id == id; };
    for (const lwm2m_object& object : each(context->objects)) {
        if (is_asked(object.id)) add_object(links, object);
    }
    {
        // Taken just for this walk, since the hook has to be called under this mutex and the
        // client's own objects are listed without it.
        const Lock lock(application_mutex);
        for_application_objects([&](std::uint16_t id, std::uint16_t instance_id) {
            if (!is_asked(id)) return;
            links.add_path(id, instance_id);
            links.end_item();
        });
    }

    // A list that is too long does not end here: its failure moves the size past the buffer, so it
    // differs from `without_links`. It is told apart below, where `finish` gives 0.
    if (links.size() == without_links) return coap::kNotFound;
    *length = links.finish();
    if (*length == 0) return coap::kEmpty;
    *payload = text.release();
    return coap::kContent;
}
