// A deferred routine that never runs in two tasks at once.
#pragma once

#include "core/buses/dsr/dsr.h"

class DsrRoutine {
  public:
    // Before the first request; again it changes nothing. False when there is no memory.
    bool create(void (*run)(void* context), void* context);

    // From any thread or interrupt: the routine runs after this. Asked for while it runs, it runs
    // once more.
    void request() { dsr_enqueue(object_, 0); }

  private:
    static void take_turn(void* self, std::uint32_t);
    bool has_more();

    dsr_t object_ = nullptr;
    void (*run_)(void* context) = nullptr;
    void* context_ = nullptr;
    bool running_ = false;
    bool again_ = false;
};
