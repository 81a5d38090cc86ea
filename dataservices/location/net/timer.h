// A timer that is used, and expires, in an adapter's task. An expiry that is on its way when the
// timer is stopped does nothing. It lives until the adapter is cleaned up.
#pragma once

#include "dataservices/location/adapters/adapters.h"

class LocAdapterTimer : private LocUtilTimer {
  public:
    template <typename Owner, void (Owner::*expire)()>
    static void call(void* owner) {
        (static_cast<Owner*>(owner)->*expire)();
    }

    LocAdapterTimer(const char* name, geon_core::GeonAdapterBase& adapter, Callback expire,
                    void* owner);
    ~LocAdapterTimer() override { LocTimer::stop(); }

    // A timer that runs stays as it is. The shortest wait is a second.
    void start(std::uint32_t seconds);
    void restart(std::uint32_t seconds);
    void stop();
    bool isRunning() const { return isArmed_; }

  private:
    static void postExpiry(void* self);
    void logNotStarted() const override;

    geon_core::GeonAdapterBase& adapter_;
    const Callback expire_;
    void* const owner_;
    bool isArmed_ = false;
    std::uint32_t starts_ = 0;
};
