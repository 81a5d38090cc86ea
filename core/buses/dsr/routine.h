// A deferred routine that is made once and asked for without a payload.
#pragma once

#include "core/buses/dsr/dsr.h"

class DsrRoutine {
  public:
    // Before the first request; again it changes nothing. False when there is no memory.
    bool create(dsr_callback run, void* context) {
        return object_ != nullptr || dsr_create(&object_, run, context, 1, kDsrInterruptLevel) != 0;
    }

    // From any thread or interrupt: the routine runs after this.
    void request() { dsr_enqueue(object_, 0); }

  private:
    dsr_t object_ = nullptr;
};
