#include "platform/modules/modules.h"

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "platform/flash/files.h"
#include "platform/log/log.h"
#include "platform/modules/module.h"
#include "platform/modules/services.h"

namespace modules {
namespace {

constexpr std::uint32_t kLargestFile = 16 << 20;

std::vector<std::unique_ptr<Module>>& all() {
    static auto& modules = *new std::vector<std::unique_ptr<Module>>;
    return modules;
}

template <typename Hook>
std::vector<Hook>& hooks() {
    static auto& registered = *new std::vector<Hook>;
    return registered;
}
using EndHook = void (*)(std::uint32_t id);
using UnloadHook = void (*)(const Instance& instance);

bool read_file(const char* name, std::vector<std::uint8_t>& out) {
    flash::Path path;
    flash::FilePtr file;
    flash::Status status;
    if (flash::Path::parse(name, &path) != fs_error::kNone ||
        flash::open(path, {}, &file) != fs_error::kNone ||
        flash::status(*file, &status) != fs_error::kNone || status.size > kLargestFile) {
        return false;
    }
    out.resize(status.size);
    std::uint32_t done = 0;
    return flash::read(*file, 0, out.data(), status.size, &done) == fs_error::kNone &&
           done == status.size;
}

bool is_elf(std::span<const std::uint8_t> file) {
    return file.size() >= 4 && std::memcmp(file.data(),
                                           "\x7F"
                                           "ELF",
                                           4) == 0;
}

kernel::Status refuse(const char* path, kernel::Status status, const char* reason) {
    log_line("module file %s: %s", path, reason);
    return status;
}

kernel::Status prepare(Module& module, const char* path) {
    if (!read_file(path, module.file)) {
        return refuse(path, kernel::kBadObject, "not found, or it cannot be read");
    }
    module.approved = !is_elf(module.file);
    const auto image = module.approved ? check_image(module.file) : Image{{}, module.file};
    if (!image) return refuse(path, kernel::kBadOption, "not a module's image, or damaged");
    auto object = read_object(image->object);
    if (!object) return refuse(path, kernel::kBadOption, "its object cannot be loaded");
    module.settings = image->settings;
    module.object = std::move(*object);

    module.window = Window::take();
    const std::uint32_t memory =
        module.window != nullptr ? module.window->allocate(module.object.size, Page::kData) : 0;
    if (memory == 0) return refuse(path, kernel::kNoMemory, "no memory for it");
    module.instance->memory = memory;
    module.instance->memory_size = module.object.size;
    lay_out(module.object, *module.window, memory);
    return kernel::kSuccess;
}

void forget(Module& module) {
    if (module.window != nullptr) module.window->give();
    *module.instance = {};
    std::erase_if(all(), [&](const auto& known) { return known.get() == &module; });
}

// Runs the object from its entry.
void start_body(Thread& thread) {
    const Module& module = thread.module;
    const std::uint32_t base = module.instance->memory;
    const StartRecord record{sizeof(StartRecord),
                             reinterpret_cast<KernelCall>(kernel_call_address()),
                             reinterpret_cast<void (*const*)()>(base + module.object.initialisers),
                             module.object.initialiser_count};
    // On the module's own stack, where it can be read.
    const std::uint32_t place = thread.stack + thread.stack_size - sizeof record;
    std::memcpy(reinterpret_cast<void*>(place), &record, sizeof record);
    static_cast<Side&>(thread).module_sp = place;
    run(thread, base + module.object.entry, std::span(&place, 1));
}

kernel::Status create_threads(Module& module) {
    const auto create = [&](std::unique_ptr<Thread>& thread, const char* name,
                            const ThreadSettings& settings, void (*body)(Thread&)) {
        thread = std::make_unique<Thread>(module);
        return create_thread(*thread, {name, settings, settings.priority, 0, body});
    };
    const kernel::Status status = create(module.callback_thread, "Module Callback Thread",
                                         module.settings.callbacks, callback_body);
    if (status != kernel::kSuccess) return status;
    return create(module.start_thread, "Module Start Thread", module.settings.start, start_body);
}

void remove_thread(std::unique_ptr<Thread>& thread) {
    if (thread == nullptr) return;
    kernel::thread_terminate(&thread->control);
    kernel::thread_delete(&thread->control);
    thread.reset();
}

void tell_services(const Module& module) {
    // A hook may wait, and a service register its own meanwhile.
    for (std::size_t i = 0; i < hooks<EndHook>().size(); ++i) hooks<EndHook>()[i](module.id);
}

// Ends those of its threads that are not in the firmware, all at once: none makes another one
// meanwhile. The others are left.
std::vector<Thread*> end_idle_threads(const Module& module) {
    const kernel::InterruptLock masked;
    std::vector<Thread*> threads = threads_of(module);
    std::erase_if(threads, [](Thread* thread) {
        ask_to_end(*thread);
        if (thread->requests == 0) kernel::thread_terminate(&thread->control);
        return has_ended(*thread);
    });
    return threads;
}

void remove_all(Module& module) {
    remove_thread(module.start_thread);
    remove_thread(module.callback_thread);
    end_calls(module);
    delete_items(module);
    kernel::semaphore_delete(&module.calls_waiting);
    module.window->release_all_but(module.instance->memory);
    module.ticks_ahead = 0;
    module.state = Module::State::kLoaded;
}

// ---- Modules that end late

kernel::Thread g_undertaker;
kernel::Semaphore g_late;

Module* find_late(bool has_ended_now) {
    const kernel::InterruptLock masked;  // nobody loads another one meanwhile
    const auto fits = [=](const auto& module) {
        return module->ends_late &&
               (!has_ended_now || std::ranges::all_of(threads_of(*module), [](Thread* thread) {
                   return has_ended(*thread);
               }));
    };
    const auto found = std::ranges::find_if(all(), fits);
    return found != all().end() ? found->get() : nullptr;
}

void end_late_modules(std::uint32_t) {
    constexpr kernel::Ticks kPause = 10;
    for (;;) {
        if (Module* module = find_late(true)) {
            tell_services(*module);
            remove_all(*module);
            module->ends_late = false;
            log_line("module %s: has stopped now", module->file_name.c_str());
        } else if (find_late(false) != nullptr) {
            kernel::thread_sleep(kPause);
        } else {
            kernel::semaphore_get(&g_late, kernel::kForever);
        }
    }
}

// Whoever waits for the module does not wait for that thread.
void end_late(Module& module) {
    give_up_calls(module);
    delete_all_but_threads(module);
    module.ends_late = true;
    if (g_undertaker.kernel[0] == 0) {
        static std::uint32_t stack[256];  // reported only
        kernel::ThreadSetup setup;
        setup.name = "late modules";
        setup.entry = end_late_modules;
        setup.stack = stack;
        setup.stack_size = sizeof stack;
        setup.priority = setup.threshold = 200;
        kernel::semaphore_create(&g_late, setup.name, 0, sizeof g_late);
        kernel::thread_create(&g_undertaker, setup, sizeof g_undertaker);
    }
    kernel::semaphore_put(&g_late);
}

Module* module_of(const Instance& instance) {
    Module* module = find_module(instance.id);
    return module != nullptr && module->instance == &instance ? module : nullptr;
}

}  // namespace

Module* find_module(std::uint32_t id) {
    const auto found = std::ranges::find_if(all(), [=](const auto& m) { return m->id == id; });
    return found != all().end() ? found->get() : nullptr;
}

Module* running_module(std::uint32_t id) {
    Module* module = find_module(id);
    return module != nullptr && module->state != Module::State::kLoaded ? module : nullptr;
}

std::span<const std::unique_ptr<Module>> all_modules() { return all(); }

std::vector<Thread*> threads_of(const Module& module) {
    std::vector<Thread*> threads{module.start_thread.get(), module.callback_thread.get()};
    const auto add = [&](Item& item) {
        if (item.kind == Kind::kThread) threads.push_back(static_cast<Thread*>(&item));
    };
    for (const auto& [block, item] : module.items) add(*item);
    for (const auto& item : module.leaving) add(*item);
    return threads;
}

kernel::Status load(Instance& instance, const char* name, const char* path) {
    if (name == nullptr || path == nullptr) return kernel::kNullArgument;
    if (module_of(instance) != nullptr) return kernel::kNotDone;
    [[maybe_unused]] static const bool catching = (catch_module_signals(), true);

    static std::uint32_t last_id;
    all().push_back(std::make_unique<Module>());
    Module& module = *all().back();
    module.id = ++last_id;
    module.instance = &instance;
    module.file_name = std::filesystem::path(path).filename();
    instance = {};
    std::strncpy(instance.name, name, sizeof instance.name - 1);

    const kernel::Status status = prepare(module, path);
    if (status != kernel::kSuccess) {
        forget(module);
        return status;
    }
    instance.id = module.id;
    instance.protects_memory = (module.settings.flags & kProtectsMemory) != 0;
    return kernel::kSuccess;
}

bool needs_approval(const Instance& instance) {
    const Module* module = module_of(instance);
    return module != nullptr && !module->approved;
}

void approve(Instance& instance) {
    if (Module* module = module_of(instance)) module->approved = true;
}

std::span<const std::uint8_t> loaded_file(const Instance& instance) {
    const Module* module = module_of(instance);
    if (module == nullptr) return {};
    return module->file;
}

kernel::Status start(Instance& instance) {
    Module* module = module_of(instance);
    if (module == nullptr) return kernel::kBadObject;
    if (!module->approved) {
        return refuse(module->file_name.c_str(), kernel::kNotAvailable,
                      "a bare object that nobody has vouched for");
    }
    if (module->state != Module::State::kLoaded) return kernel::kNotDone;

    lay_out(module->object, *module->window, instance.memory);
    kernel::semaphore_create(&module->calls_waiting, "module calls", 0,
                             sizeof module->calls_waiting);
    const kernel::Status status = create_threads(*module);
    if (status != kernel::kSuccess) {
        remove_all(*module);
        return status;
    }
    module->state = Module::State::kRunning;
    log_line("module %s: started, add-symbol-file with -o 0x%08x", module->file_name.c_str(),
             instance.memory);
    tell_debugger(*module);
    kernel::thread_resume(&module->callback_thread->control);
    kernel::thread_resume(&module->start_thread->control);
    return kernel::kSuccess;
}

kernel::Status stop(Instance& instance) {
    Module* module = module_of(instance);
    if (module == nullptr) return kernel::kBadObject;
    if (module->state == Module::State::kLoaded) return kernel::kSuccess;
    if (module->state == Module::State::kEnding) return kernel::kNotDone;
    if (current() == module->id) return kernel::kBadCaller;

    module->state = Module::State::kEnding;
    const std::vector<Thread*> threads = end_idle_threads(*module);
    tell_services(*module);
    // All were asked at once: when one does not come back, the others have had its time, too.
    constexpr kernel::Ticks kForTheOthers = 5;
    kernel::Ticks patience = kRequestPatience;
    bool is_late = false;
    for (Thread* thread : threads) {
        if (end_thread(*thread, patience)) continue;
        is_late = true;
        patience = kForTheOthers;
        log_line("module %s: cannot stop yet, thread %s is still in request 0x%x (0x%x)",
                 module->file_name.c_str(), thread->name.c_str(), unsigned(thread->request),
                 unsigned(thread->detail));
    }
    if (is_late) {
        end_late(*module);
        return kernel::kNotDone;
    }
    if (!threads.empty()) tell_services(*module);
    remove_all(*module);
    return kernel::kSuccess;
}

bool is_running(const Instance& instance) {
    const Module* module = module_of(instance);
    return module != nullptr && module->state != Module::State::kLoaded;
}

bool is_late(const Instance& instance) {
    const Module* module = module_of(instance);
    return module != nullptr && module->ends_late;
}

kernel::Status unload(Instance& instance) {
    Module* module = module_of(instance);
    if (module == nullptr) return kernel::kBadObject;
    const kernel::Status status = stop(instance);
    if (status != kernel::kSuccess) return status;
    for (const UnloadHook unloaded : hooks<UnloadHook>()) unloaded(instance);
    forget(*module);
    return kernel::kSuccess;
}

void on_end(void (*ended)(std::uint32_t id)) { hooks<EndHook>().push_back(ended); }
void on_unload(void (*unloaded)(const Instance& instance)) {
    hooks<UnloadHook>().push_back(unloaded);
}

std::uint32_t current() {
    const Thread* thread = thread_of(kernel::current());
    return thread != nullptr ? thread->module.id : 0;
}

void range_of(std::uint32_t id, std::uint32_t* start, std::uint32_t* size) {
    const Module* module = find_module(id);
    *start = module != nullptr ? module->window->base() : 0;
    *size = module != nullptr ? Window::kSize : 0;
}

std::uint32_t kernel_call_page() { return kernel_call_address() & ~(Window::kPageSize - 1); }

bool may_access(const Module& module, std::uint32_t address, std::uint32_t size, Access access) {
    return module.window->all(address, size, [=](Page page) {
        switch (access) {
            case Access::kExecute:
                return page == Page::kCode;
            case Access::kWrite:
                return page == Page::kData;
            default:
                return page != Page::kNone;
        }
    });
}

bool may_access(std::uint32_t id, std::uint32_t address, std::uint32_t size, Access access) {
    const Module* module = running_module(id);
    return module != nullptr && may_access(*module, address, size, access);
}

bool is_module_memory(std::uint32_t address) { return window_at(address) != nullptr; }

}  // namespace modules
