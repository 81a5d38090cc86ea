// For the tests and benchmarks of the three families: a loaded module that does what it is told.
#pragma once

#include <map>

#include "core/kernel/module/module.h"
#include "core/kernel/signals.h"
#include "m2m/m2mb/crypto/family/family.h"
#include "m2m/m2mb/crypto/testing.h"
#include "m2m/m2mb/secure_ms/family/family.h"
#include "m2m/m2mb/secure_ms/family/testing/key_user.h"
#include "m2m/m2mb/secure_ms/secure_ms.h"

namespace testing_key_user {

// The test's side of a loaded module. The module asks for its next task through a service call and
// is held in serve until begin or the module's end lets it go on.
class Module {
  public:
    Module() {
        kron_signal_init(&signal_);
        testing_m2mb::put("/mod/user.bin", testing_host::read_file(KEY_USER_IMAGE));
        EXPECT_EQ(modules::load(instance_, "user", "/mod/user.bin"), kernel::kSuccess);
        // Has to come before the start, because the module's first request looks itself up here.
        // The wait below returns when that request has arrived.
        all()[instance_.id] = this;
        EXPECT_EQ(modules::start(instance_), kernel::kSuccess);
        wait();
    }
    Module(const Module&) = delete;
    // The entry stays until the unload is over, since the callback for a module's end finds the
    // signal through it.
    ~Module() {
        const std::uint32_t id = instance_.id;
        EXPECT_EQ(modules::unload(instance_), kernel::kSuccess);
        all().erase(id);
        kron_signal_destroy(&signal_);
    }

    void begin(key_user::Task task, int rounds = 1) {
        // Both in one positive number: task 2 in 3 rounds is 770. The order is set before the
        // signal, as serve reads it once woken.
        order_ = task + 256 * rounds;
        kron_signal_set(&signal_, kWork);
    }
    void wait() { kron_signal_wait(&signal_, kIdle, kSignalClear); }
    void run(key_user::Task task, int rounds = 1) {
        begin(task, rounds);
        wait();
    }

    static void start_service() {
        kron_dxi_register(dxi::kPwmIds, dxi::handler<serve>);
        kron_module_on_end([](std::uint32_t id) { kron_signal_set(&all().at(id)->signal_, kEnd); });
    }

  private:
    enum : std::uint32_t { kIdle = 1, kWork = 2, kEnd = 4 };

    // Runs for the module that calls. A failure is reported and answered at once. A request for
    // work first tells wait() that the last task is done, then blocks; 0 makes the module leave
    // its loop.
    static std::int32_t serve(const dxi::Request& request) {
        if (request.id == key_user::kFailure) {
            ADD_FAILURE_AT("key_user.cpp", request.words[0]);
            return 0;
        }
        Module& self = *all().at(modules::current());
        kron_signal_set(&self.signal_, kIdle);
        const bool ends = (kron_signal_wait(&self.signal_, kWork | kEnd, kSignalClear) & kEnd) != 0;
        return ends ? 0 : self.order_;
    }
    static std::map<std::uint32_t, Module*>& all() {
        static std::map<std::uint32_t, Module*> loaded;
        return loaded;
    }

    modules::Instance instance_{};
    kron_signal_t signal_{};
    std::int32_t order_ = 0;
};

inline void run(const std::function<void()>& body) {
    testing_crypto::run({.starts = {Module::start_service, m2mb_crypto_register,
                                    m2mb_secure_ms_register, m2mb_secure_ms_crypto_register}},
                        [&] {
                            m2mb_secure_ms_init();
                            body();
                        });
}

}  // namespace testing_key_user
