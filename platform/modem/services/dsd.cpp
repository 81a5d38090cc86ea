// Which data system is preferred: that of the network, while it offers packet service.
#include "platform/modem/idl/dsd.h"

#include "platform/modem/services/bearer.h"
#include "platform/modem/services/service.h"

namespace modem {
namespace {

// Tells clients the data system in use, as an answer when they ask and as an indication when the
// network changes. Both messages are filled by this one template, so they agree.
template <class Message>
void fill(Message& out) {
    out.systems_present = 1;
    // The list is then present but empty. The count is not written here, so callers must pass a
    // zeroed message.
    if (!has_packet_service()) return;
    const Bearer now = bearer();
    out.systems_count = 1;
    out.systems[0] = {.technology = 0, .rat = now.rat, .so_mask = now.so_mask};
}

class Dsd : public NamedService {
  public:
    Dsd() : NamedService("dsd", kDsdService) {
        on(kDsdGetSystemStatus, [](dsd_system_status_resp& out) { fill(out); });
        on(kDsdRegister, [](Client& client, const dsd_register_req& in) {
            if (in.system_status_present) client.want(kDsdSystemStatus, in.system_status != 0);
        });
    }

  private:
    void changed(Change change) override {
        // Other changes do not alter what fill() reads the message for.
        if (change != Change::kNetwork) return;
        dsd_system_status_ind now{};
        fill(now);
        indicate(kDsdSystemStatus, now);
    }
};

}  // namespace

NamedService& dsd_service() {
    static Dsd& service = *new Dsd;
    return service;
}

}  // namespace modem
