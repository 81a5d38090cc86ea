#include "dataservices/iot_app/pcx/shared.h"

#include <cstdarg>
#include <cstdio>
#include <utility>

iotapp_pcx_listeners_type iotapp_pcx_listeners;

iotapp_network iotapp_pcx_network() { return iotapp::network; }

namespace iotapp {
namespace {

constexpr std::uint32_t kNotifiedLength = 16;

void notify(const device_info_record& record) {
    if (iotapp_pcx_listeners.notify != nullptr) iotapp_pcx_listeners.notify(record);
}

}  // namespace

iotapp_network network{kRatLte, false, kBearerLteFdd, kBearerLteFdd, false};

int Service::acquire(pcx_service_object service, const char* caller) {
    ++users_;
    if (client_.is_open()) return 0;
    if (service == nullptr) {
        iotapp_log_msg(source_, __LINE__, IOTAPP_LOG_ERROR, "%s(): %s service object not available",
                       caller, name_);
        return -1;
    }
    return connect(service, caller, false) ? 0 : -1;
}

bool Service::connect(pcx_service_object service, const char* caller, bool again) {
    pcx_client_handle handle = nullptr;
    const std::int32_t status =
        open_(service, kPcxAnyInstance, indication_, nullptr, nullptr, kModemWaitMs, &handle);
    if (status != kPcxOk) {
        iotapp_log_msg(source_, __LINE__, IOTAPP_LOG_ERROR, "\n %s() :  failed, err %d\n", caller,
                       status);
        return false;
    }
    pcx::Client opened(handle);
    // During the wait another user may have opened it, or the last one may have gone.
    if ((client_.is_open() && !again) || users_ == 0) return true;
    client_ = std::move(opened);
    service_ = service;
    restart_.begin(
        handle, service,
        [](void* data) {
            auto& self = *static_cast<Service*>(data);
            self.connect(self.service_, self.name_, true);
        },
        this);
    if (opened_ != nullptr) opened_(again);
    return true;
}

void Service::release() {
    if (users_ != 0 && --users_ == 0) close();
}

void Service::close() {
    users_ = 0;
    if (!client_.is_open()) return;
    client_.close();
    restart_.end();
    iotapp_log_msg(source_, __LINE__, IOTAPP_LOG_HIGH, "IOT_COMMON: %s release success \n", name_);
}

void Service::log_no_memory() const {
    iotapp_log_msg(source_, __LINE__, IOTAPP_LOG_ERROR, "Memory allocation failure\n");
}

void Service::log_not_sent(std::int32_t status, const char* caller) const {
    iotapp_log_msg(source_, __LINE__, IOTAPP_LOG_ERROR,
                   "\n %s() : pcx_client_send_msg_sync failed, err %d\n", caller, status);
}

char* new_text(std::string_view text) {
    auto* copy = static_cast<char*>(heap::malloc(text.size() + 1));
    if (copy != nullptr) copy[text.copy(copy, text.size())] = '\0';
    return copy;
}

void notify_text(device_info_id id, const char* format, ...) {
    device_info_record record{};
    record.id = id;
    record.type = kInfoText;
    record.length = kNotifiedLength;
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(record.text, kNotifiedLength, format, arguments);
    va_end(arguments);
    notify(record);
}

void notify_boolean(device_info_id id, bool value) {
    device_info_record record{};
    record.id = id;
    record.type = kInfoBoolean;
    record.boolean = value;
    notify(record);
}

void notify_service(bool has_service) {
    const iotapp_pcx_listeners_type& listeners = iotapp_pcx_listeners;
    if (listeners.nas_status != nullptr) listeners.nas_status(has_service);
    if (listeners.notify_network != nullptr) listeners.notify_network(has_service);
}

}  // namespace iotapp
