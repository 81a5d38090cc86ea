#include "dataservices/iot_app/pcx/shared.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"

iotapp_pcx_listeners_type iotapp_pcx_listeners;

iotapp_network iotapp_pcx_network() { return iotapp::network; }

namespace iotapp {
namespace {

constexpr std::uint32_t kNotifiedLength = 16;
constexpr std::uint32_t kLeastWaitMs = 10;

struct {
    kron_thread_t thread;
    std::uint64_t until_ms;
} hurry;

std::uint64_t now_ms() { return kron_sysclock_get_ticks() / kKronCountsPerMs; }

void notify(const device_info_record& record) {
    if (iotapp_pcx_listeners.notify != nullptr) iotapp_pcx_listeners.notify(record);
}

}  // namespace

iotapp_network network{kRatLte, kBearerLteFdd, kBearerLteFdd, false};

int Service::acquire(pcx_service_object service, const char* caller) {
    constexpr std::uint32_t kServiceWaitMs = 10'000;
    ++users_;
    if (client_.is_open()) return client_.is_up() ? 0 : -1;
    if (service == nullptr) {
        iotapp_log_msg(source_, __LINE__, IOTAPP_LOG_ERROR, "%s(): %s service object not available",
                       caller, name_);
        return -1;
    }
    std::int32_t status = client_.open(service, {.opened = opened_, .indication = indication_});
    if (status == kPcxOk && !client_.wait_until_up(kServiceWaitMs)) status = kPcxTimeout;
    if (status == kPcxOk) return 0;
    iotapp_log_msg(source_, __LINE__, IOTAPP_LOG_ERROR, "\n %s() :  failed, err %d\n", caller,
                   status);
    return -1;
}

void Service::release() {
    if (users_ != 0 && --users_ == 0) close();
}

void Service::close() {
    users_ = 0;
    if (!client_.is_open()) return;
    client_.close();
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

ModemPatience::ModemPatience(std::uint32_t ms) : is_outer_(iotapp::hurry.thread == nullptr) {
    if (is_outer_) iotapp::hurry = {kron_thread_get_id(), iotapp::now_ms() + ms};
}

ModemPatience::~ModemPatience() {
    if (is_outer_) iotapp::hurry.thread = nullptr;
}

std::uint32_t iotapp_modem_wait_ms(std::uint32_t most) {
    using namespace iotapp;
    if (hurry.thread == nullptr || hurry.thread != kron_thread_get_id()) return most;
    const std::uint64_t now = now_ms();
    return std::min<std::uint64_t>(std::max(hurry.until_ms, now + kLeastWaitMs) - now, most);
}
