// For tests of request blocks: a loaded module, in whose start thread the test's own code runs. The
// test's build file says `TEST_MODULES guest`.
//
//     testing_module::start({{dxi::kPinIds, dxi_tlmm_request}});
//     Guest guest;
//     guest.run([&] { EXPECT_EQ(guest.request(65936, guest.put(5), guest.put(0)), 0); });
#pragma once

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <sstream>
#include <utility>
#include <vector>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/module/module.h"
#include "core/kernel/module/testing_guest.h"
#include "core/kernel/signals.h"
#include "core/kernel/testing.h"
#include "platform/flash/files.h"
#include "platform/hw/reset.h"

namespace testing_module {

class Guest {
  public:
    Guest() {
        kron_signal_init(&signal_);
        if (modules::load(instance_, "guest", "/guest.bin") != kernel::kSuccess) std::abort();
        all()[instance_.id] = this;
        start();
    }
    ~Guest() {
        stop();
        all().erase(instance_.id);
        modules::unload(instance_);
        kron_signal_destroy(&signal_);
    }
    Guest(const Guest&) = delete;
    Guest& operator=(const Guest&) = delete;

    void start() {
        used_ = 0;
        kron_signal_clear(&signal_, ~0u);
        modules::start(instance_);
        kron_signal_wait(&signal_, kIdle, kSignalClear);
    }
    void stop() { modules::stop(instance_); }

    // In the start thread, which is less urgent than the callback thread.
    void begin(std::function<void()> body) {
        body_ = std::move(body);
        kron_signal_set(&signal_, kWork);
    }
    void run(std::function<void()> body) {
        begin(std::move(body));
        kron_signal_wait(&signal_, kIdle, kSignalClear);
    }

    // In one of the module's threads.
    template <typename... Arguments>
    std::int32_t request(std::uint32_t id, Arguments... arguments) {
        const dxi::Words words = dxi::to_words(arguments...);
        std::memcpy(memory->further, &words[2], sizeof memory->further);
        return kron_dxi_dispatch(id - 0x10000, words[0], words[1], dxi::to_word(memory->further));
    }
    // The same from the test's thread.
    template <typename... Arguments>
    std::int32_t ask(std::uint32_t id, Arguments... arguments) {
        std::int32_t result = 0;
        run([&] { result = request(id, arguments...); });
        return result;
    }

    // A copy in the module's memory. The room goes round.
    template <typename T>
    T* put(const T& value) {
        if (used_ + sizeof value > sizeof memory->room) used_ = 0;
        void* place = memory->room + std::exchange(used_, used_ + (sizeof value + 7) / 8 * 8);
        return static_cast<T*>(std::memcpy(place, &value, sizeof value));
    }

    std::uint32_t id() const { return instance_.id; }

    guest::Memory* memory = nullptr;
    std::vector<dxi::Words> calls;  // of its routines
    std::function<void()> on_call;  // runs in the routine

    static std::int32_t serve(const dxi::Request& request) {
        Guest& self = *all().at(modules::current());
        if (request.id == guest::kCalled) {
            self.calls.push_back(request.words);
            if (self.on_call) self.on_call();
            return 0;
        }
        self.memory = reinterpret_cast<guest::Memory*>(request.words[0]);
        kron_signal_set(&self.signal_, kIdle);
        if ((kron_signal_wait(&self.signal_, kWork | kEnd, kSignalClear) & kEnd) == 0) self.body_();
        return 0;
    }
    static void on_end(std::uint32_t module) { kron_signal_set(&all().at(module)->signal_, kEnd); }

  private:
    enum : std::uint32_t { kIdle = 1, kWork = 2, kEnd = 4 };

    static std::map<std::uint32_t, Guest*>& all() {
        static std::map<std::uint32_t, Guest*> guests;
        return guests;
    }

    modules::Instance instance_{};
    kron_signal_t signal_{};
    std::function<void()> body_;
    std::uint32_t used_ = 0;
};

// For a test that has its flash folder and its registry of requests already; once.
inline void admit() {
    const std::string image = (std::ostringstream() << std::ifstream(GUEST_IMAGE).rdbuf()).str();
    const flash::Path path("/guest.bin");
    if (flash::replace(path, image.data(), image.size(), {.missing = true}) != 0) std::abort();
    kron_dxi_register(dxi::kPwmIds, dxi::handler<Guest::serve>);
    modules::set_request_hook(kron_dxi_dispatch);
    kron_txm_module_manager();
    kron_module_on_end(Guest::on_end);
}

// Inside `testing_kernel::run`, once.
inline void start(std::vector<kron_dxi_block> blocks) {
    namespace fs = std::filesystem;
    hw::flash_folder(::mkdtemp((fs::temp_directory_path() / "guest-XXXXXX").string().data()));
    std::atexit([] { fs::remove_all(hw::flash_folder()); });
    blocks.push_back({});
    kron_dxi_init(blocks.data());
    admit();
}

}  // namespace testing_module
