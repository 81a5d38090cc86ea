#include "dataservices/location/task/task.h"

#include <iterator>
#include <memory>

#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("MsgTask");

void LocNamedMsg::describe() const { LOC_LOG(LOW, "%s", name_); }

const char* msg_q_status_name(std::int32_t status) {
    constexpr const char* kNames[] = {
        "eMSG_Q_SUCCESS",        "eMSG_Q_FAILURE_GENERAL",      "eMSG_Q_INVALID_PARAMETER",
        "eMSG_Q_INVALID_HANDLE", "eMSG_Q_UNAVAILABLE_RESOURCE", "eMSG_Q_INSUFFICIENT_BUFFER"};
    return status <= 0 && status > -std::ssize(kNames) ? kNames[-status] : "UNKNOWN";
}

msg_q_status MsgQueue::send(LocMsg* message) {
    if (message == nullptr) return eMSG_Q_INVALID_PARAMETER;
    const Lock lock(mutex_);
    if (unblocked_) return eMSG_Q_UNAVAILABLE_RESOURCE;
    message->next_ = nullptr;
    (last_ != nullptr ? last_->next_ : first_) = message;
    last_ = message;
    filled_.signal();
    return eMSG_Q_SUCCESS;
}

msg_q_status MsgQueue::receive(LocMsg** message) {
    if (message == nullptr) return eMSG_Q_INVALID_PARAMETER;
    const Lock lock(mutex_);
    while (first_ == nullptr && !unblocked_) filled_.wait(mutex_);
    if (unblocked_) return eMSG_Q_UNAVAILABLE_RESOURCE;
    *message = pop();
    return eMSG_Q_SUCCESS;
}

void MsgQueue::flush() {
    const Lock lock(mutex_);
    while (first_ != nullptr) delete pop();
}

void MsgQueue::unblock() {
    const Lock lock(mutex_);
    unblocked_ = true;
    filled_.broadcast();
}

LocMsg* MsgQueue::pop() {
    if (first_ == last_) last_ = nullptr;
    return std::exchange(first_, first_->next_);
}

MsgTask* MsgTask::create(const LocThreadAttributes& attributes) {
    std::unique_ptr<MsgTask> task(new MsgTask);
    return task != nullptr && task->thread_.start(*task, attributes) ? task.release() : nullptr;
}

MsgTask::~MsgTask() {
    queue_.unblock();
    thread_.join();
}

bool MsgTask::sendMsg(LocMsg* message) {
    constexpr std::uint32_t kUsualPending = 10;
    if (message == nullptr || !thread_.isRunning()) {
        LOC_LOG(ERROR, "message %p dropped: no memory or no thread", static_cast<void*>(message));
        delete message;
        return false;
    }
    message->task_ = this;
    // Counted first: a more urgent task has finished the message when the send returns.
    if (++pending_ > kUsualPending) LOC_LOG(HIGH, "%u messages pending", pending_);
    if (queue_.send(message) == eMSG_Q_SUCCESS) return true;
    --pending_;
    delete message;
    return false;
}

bool MsgTask::run() {
    LocMsg* received = nullptr;
    if (const msg_q_status status = queue_.receive(&received); status != eMSG_Q_SUCCESS) {
        LOC_LOG(ERROR, "fail receiving msg: %s", msg_q_status_name(status));
        return false;
    }
    std::unique_ptr<LocMsg> message(received);
    if (message->task_ != this) {
        LOC_LOG(ERROR, "message %p is for another task", static_cast<void*>(received));
        return false;
    }
    message->describe();
    message->proc();
    message.reset();
    --pending_;
    return true;
}
