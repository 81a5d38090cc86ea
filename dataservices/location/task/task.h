// Messages and the tasks that carry them out, one after another. All state of the location services
// belongs to such a task, and so has one thread.
//
//     task.post("MsgStopTracking", [=] { stopTracking(id); });
//
//     timer.h     timers, whose expiries are messages too
//     os.h        threads, mutexes and condition variables
//     memutils.h  the guarded allocator; list.h a growing array in it
//     log.h       the log
#pragma once

#include <cstdint>
#include <utility>

#include "dataservices/location/task/memutils.h"
#include "dataservices/location/task/os.h"

class MsgTask;

class LocMsg : public loc::Allocated {
  public:
    virtual ~LocMsg() = default;
    virtual void proc() = 0;
    virtual void describe() const {}

  private:
    friend class MsgQueue;
    friend class MsgTask;

    const MsgTask* task_ = nullptr;
    LocMsg* next_ = nullptr;
};

// A message with a name for the log.
class LocNamedMsg : public LocMsg {
  public:
    explicit LocNamedMsg(const char* name) : name_(name) {}
    void describe() const override;

  private:
    const char* name_;
};

// A message that carries a function with its arguments.
template <typename Function>
class LocCall final : public LocNamedMsg {
  public:
    LocCall(const char* name, Function function)
        : LocNamedMsg(name), function_(std::move(function)) {}
    void proc() override { function_(); }

  private:
    Function function_;
};

enum msg_q_status : std::int32_t {
    eMSG_Q_SUCCESS = 0,
    eMSG_Q_FAILURE_GENERAL = -1,
    eMSG_Q_INVALID_PARAMETER = -2,
    eMSG_Q_INVALID_HANDLE = -3,
    eMSG_Q_UNAVAILABLE_RESOURCE = -4,
    eMSG_Q_INSUFFICIENT_BUFFER = -5,
};
const char* msg_q_status_name(std::int32_t status);

class MsgQueue {
  public:
    ~MsgQueue() { flush(); }

    // The queue owns a message that it has accepted. Both answer -4 once it is unblocked.
    [[nodiscard]] msg_q_status send(LocMsg* message);
    [[nodiscard]] msg_q_status receive(LocMsg** message);  // waits
    void flush();
    void unblock();

  private:
    LocMsg* pop();

    LocMutex mutex_;
    LocCondition filled_;
    LocMsg* first_ = nullptr;
    LocMsg* last_ = nullptr;
    bool unblocked_ = false;
};

class MsgTask final : public LocRunnable, public loc::Allocated {
  public:
    // Null: no memory for it or its thread.
    static MsgTask* create(const LocThreadAttributes& attributes = {});
    // Waits for the message that is being carried out and drops the others. Not from its own
    // thread.
    ~MsgTask() override;

    // From any thread. Takes the message over; false when it is null or was dropped.
    bool sendMsg(LocMsg* message);

    template <typename Function>
    bool post(const char* name, Function function) {
        return sendMsg(new LocCall(name, std::move(function)));
    }
    // For what gives something back and so must not be lost: waits until there is memory.
    template <typename Function>
    void postSurely(const char* name, const Function& function) {
        while (!post(name, function) && thread_.isRunning()) loc_sleep_ms(kMemoryRetryMs);
    }

    std::uint32_t pending() const { return pending_; }  // posted, and not finished
    bool isCurrent() const { return thread_.isCurrent(); }

  private:
    static constexpr std::uint32_t kMemoryRetryMs = 100;

    MsgTask() = default;
    bool run() override;

    MsgQueue queue_;
    LocThread thread_;
    std::uint32_t pending_ = 0;
};
