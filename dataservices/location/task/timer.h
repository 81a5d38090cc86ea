// Timers of the location services. Their callbacks run one after another in "LocTimerMsgTask", and
// do little more than post a message.
//
// An expiry that is on its way when its timer is stopped or destroyed does nothing. A stop waits
// for a callback that runs, so its caller holds no lock that a callback takes.
#pragma once

#include <cstdint>

#include "core/services/timer/timer.h"
#include "dataservices/location/task/memutils.h"

// Repeats until it is stopped. The destructor of a derived class stops it.
class LocTimer : public loc::Allocated {
  public:
    LocTimer();
    virtual ~LocTimer();
    LocTimer(const LocTimer&) = delete;
    LocTimer& operator=(const LocTimer&) = delete;

    bool start(std::uint32_t ms);  // false: it runs already and stays as it is, or none is free
    void stop();
    bool isRunning() const { return run_ != 0; }

  protected:
    virtual void timeOutCallback() = 0;

  private:
    static void expired(std::uint32_t run);

    timer_type timer_{};
    std::uint32_t run_ = 0;  // the number of this start; no other has it
    LocTimer* next_ = nullptr;
};

// Expires once.
class LocUtilTimer : public LocTimer {
  public:
    using Callback = void (*)(void* argument);

    explicit LocUtilTimer(const char* name);  // the name must live on
    ~LocUtilTimer() override { LocTimer::stop(); }

    void set(std::uint32_t seconds, Callback callback, void* argument);
    bool start();
    bool start(std::uint32_t seconds);  // which stay its duration
    void stop();

  protected:
    struct Silent {};  // for a derived class with log lines of its own
    LocUtilTimer(const char* name, Silent) : name_(name) {}
    virtual void logNotStarted() const;

    const char* const name_;

  private:
    void timeOutCallback() override;

    std::uint32_t durationMs_ = 0;
    Callback callback_ = nullptr;
    void* argument_ = nullptr;
};

// The single-shot timer of the tracking adapter.
class FlpTimer final : public LocTimer {
  public:
    class Adapter {
      public:
        virtual void postSingleShotTimeout(std::uint32_t kind) = 0;

      protected:
        ~Adapter() = default;
    };

    FlpTimer(Adapter* adapter, std::uint32_t kind, bool repeats);
    ~FlpTimer() override { LocTimer::stop(); }

    void setDuration(std::uint32_t seconds);
    void start();
    void stop();

  private:
    void timeOutCallback() override;

    Adapter* const adapter_;
    const std::uint32_t kind_;
    const bool repeats_;
    std::uint32_t durationMs_ = 0;
};
