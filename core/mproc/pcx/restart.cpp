/*
 * Calls the owner back when a service comes up after its client was lost. `begin` hooks the
 * client's error callback and opens a notifier, which later calls keep using. `on_gone` sets a
 * flag and `on_event` consumes it, so that an up event without a loss before it is ignored.
 */
#include "core/mproc/pcx/restart.h"

#include <utility>

namespace pcx {

void RestartWatch::begin(pcx_client_handle client, pcx_service_object service, Restarted restarted,
                         void* data) {
    restarted_ = restarted;
    data_ = data;
    pcx_client_register_error_cb(client, on_gone, this);
    if (notifier_ != nullptr || pcx_client_notifier_init(service, nullptr, &notifier_) != kPcxOk) {
        return;
    }
    pcx_client_register_notify_cb(notifier_, on_event, this);
}

void RestartWatch::end() {
    if (notifier_ != nullptr) pcx_client_release(std::exchange(notifier_, nullptr));
    is_gone_ = false;
}

void RestartWatch::on_gone(pcx_client_handle, std::int32_t, void* self) {
    static_cast<RestartWatch*>(self)->is_gone_ = true;
}

void RestartWatch::on_event(pcx_client_handle, void* self, std::uint32_t event) {
    auto& watch = *static_cast<RestartWatch*>(self);
    // The flag is cleared before the call, so one loss gives one restart.
    if (event == kPcxServiceUp && std::exchange(watch.is_gone_, false)) {
        watch.restarted_(watch.data_);
    }
}

}  // namespace pcx
