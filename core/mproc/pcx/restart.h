// Tells the owner of a client that its server has gone and that the service is there again: a
// client does not outlive its server, so that another one must be opened.
#pragma once

#include "core/mproc/pcx/pcx.h"

namespace pcx {

class RestartWatch {
  public:
    // In the framework's thread. It opens the next client, and watches that one.
    using Restarted = void (*)(void* data);

    void begin(pcx_client_handle client, pcx_service_object service, Restarted restarted,
               void* data);
    // After the client's release. Waits for the function, except when called from it.
    void end();

  private:
    static void on_gone(pcx_client_handle client, std::int32_t error, void* self);
    static void on_event(pcx_client_handle notifier, void* self, std::uint32_t event);

    pcx_client_handle notifier_ = nullptr;
    bool is_gone_ = false;
    Restarted restarted_ = nullptr;
    void* data_ = nullptr;
};

}  // namespace pcx
