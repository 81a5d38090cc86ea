// For tests of the agent's layers.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "core/services/msg/testing.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/testing/testing.h"

namespace testing_agent {

// Runs `body` on a new flash folder, in virtual time, with the task table set up. Once a process.
// `body` is no task of the module layer; to the table it is the task with the handle 10.
inline void run(const std::function<void()>& body, const testing_m2mb::Ground& ground = {}) {
    testing_m2mb::run(ground, [&] {
        brant_lwm2m_task_mutexes_init();
        body();
    });
}

// A task of the module layer that does what it is given, and waits in between.
class Task {
  public:
    Task() : handle_(m2mb::make_task("agent", 220, 0x4000, serve, this)) {}
    ~Task() {
        m2mb_os_taskTerminate(handle_);
        m2mb_os_taskDelete(handle_);
        m2mb_os_sem_deinit(begin_);
        m2mb_os_sem_deinit(end_);
    }
    Task(const Task&) = delete;
    Task& operator=(const Task&) = delete;

    lwm2m::Task handle() const { return handle_; }
    void begin(std::function<void()> step) {
        step_ = std::move(step);
        m2mb_os_sem_put(begin_);
    }
    void wait() { m2mb_os_sem_get(end_, M2MB_OS_WAIT_FOREVER); }
    void run(std::function<void()> step) {
        begin(std::move(step));
        wait();
    }

  private:
    static void serve(void* argument) {
        for (Task& self = *static_cast<Task*>(argument);;) {
            m2mb_os_sem_get(self.begin_, M2MB_OS_WAIT_FOREVER);
            self.step_();
            m2mb_os_sem_put(self.end_);
        }
    }

    std::function<void()> step_;
    M2MB_OS_SEM_T* begin_ = m2mb::make_semaphore("begin");
    M2MB_OS_SEM_T* end_ = m2mb::make_semaphore("end");
    lwm2m::Task handle_;
};

// Makes the calling task a running agent, with the settings of that file or else the defaults.
inline void become(lwm2m::AgentId agent, const char* ini_path = nullptr) {
    ASSERT_EQ(0, setTaskLwm2mCurrentAction(nullptr, lwm2m::kRunning));
    brant_lwm2m_client_record* client = brant_lwm2m_appconfig_get_client_record();
    ASSERT_NE(nullptr, client);
    if (ini_path != nullptr) brant_lwm2m_appconfig_load(client->config, ini_path);
    brant_lwm2m_task_set_agent(nullptr, agent);
    setTaskLwm2mAgentIdByName(nullptr, brant_lwm2m_agent_name(agent));
}

// The agent's trace while this lives: a line for each message, cut at 299 characters.
class Trace {
  public:
    Trace() {
        m2mb_trace_enable(TC_LWM2M);
        brant_lwm2m_debug_sem_get();  // or the first line would take from the heap
        testing_msg::capture(&text);
    }
    ~Trace() {
        testing_msg::capture(nullptr);
        m2mb_trace_disable(TC_LWM2M);
    }
    // Whether it has this text; then it starts anew.
    testing::AssertionResult had(std::string_view part) {
        const std::string all = std::exchange(text, "");
        if (all.find(part) != all.npos) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "the trace was:\n" << all;
    }

    std::string text;
};

inline std::uint32_t free_heap() { return M2MB_OS_HEAP_SIZE - testing_os::heap_in_use(); }

// Takes all of the module layer's heap but one piece of about `left` bytes, while it lives.
class ShortHeap {
  public:
    explicit ShortHeap(std::uint32_t left) {
        void* spared = left != 0 ? m2mb_os_malloc(left) : nullptr;
        for (std::uint32_t size = M2MB_OS_HEAP_SIZE; size != 0; size /= 2) {
            while (void* block = m2mb_os_malloc(size)) taken_.push_back(block);
        }
        m2mb_os_free(spared);
    }
    ~ShortHeap() {
        for (void* block : taken_) m2mb_os_free(block);
    }

  private:
    std::vector<void*> taken_;
};

// "(none)" when there is no such file.
inline std::string content(const std::string& path) {
    const lwm2m::FileContent file = lwm2m::read_whole_file(path.c_str());
    return file ? std::string(file.text()) : "(none)";
}

using testing_m2mb::put;

}  // namespace testing_agent
