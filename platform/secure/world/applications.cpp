/*
 * Loads trusted application images and the library they share into this process, and carries
 * object invocations into the applications and back. Application::load checks the digest, opens
 * the image, reads its metadata and starts it; open then asks the started object for a service and
 * wraps the answer in a Border. Invocations of an application's objects go through
 * Application::enter, which lets in one session at a time, tells the library who is running and
 * answers kTrixDefunct after a fatal error. The library must be loaded before the first
 * application and stays until the last is gone.
 */
#include "platform/secure/world/applications.h"

#include <dlfcn.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <optional>

#include "platform/secure/tabase/host.h"
#include "platform/secure/tabase/tabase.h"
#include "platform/secure/trusted/trusted.h"
#include "platform/secure/world/object.h"
#include "platform/secure/world/sessions.h"
#include "platform/secure/world/world.h"

namespace world {
namespace {

constexpr std::uint64_t kCountsPerMs = 19'200;

// Operations of an application's entry, and of the object that its start gives.
constexpr std::uint32_t kStart = 0;
constexpr std::uint32_t kOpenService = 0;
constexpr std::uint32_t kShutDown = 1;

struct Library {
    // RTLD_GLOBAL offers the library's symbols to the applications opened later, which are
    // themselves RTLD_LOCAL and so do not see each other's.
    explicit Library(std::span<const std::uint8_t> bytes) : image(bytes, RTLD_GLOBAL) {}

    Image image;
    decltype(&tabase_attach) attach = image.symbol<decltype(tabase_attach)>("tabase_attach");
    decltype(&tabase_select) select = image.symbol<decltype(tabase_select)>("tabase_select");
    int (*release)() = image.symbol<int()>("tabase_release");
    decltype(&vault_prng_getdata) draw =
        image.symbol<decltype(vault_prng_getdata)>("vault_prng_getdata");
};

std::optional<Library> g_library;
// Owns nothing: load enters an application, and its destructor takes it out.
std::vector<Application*> g_applications;
Application* g_running;
std::uint32_t g_last_id;

void make_running(Application* application) {
    g_running = application;
    g_library->select(application != nullptr ? application->id() : 0);
}

bool ask_for_application(std::uint32_t listener, const void* request, std::uint32_t request_length,
                         void* response, std::uint32_t response_length) {
    // Nobody counts as running during the wait. The local keeps who asked, since another
    // application may be entered before the answer comes.
    Application* asking = std::exchange(g_running, nullptr);
    const bool answered =
        ask_listener(listener, {static_cast<const std::uint8_t*>(request), request_length},
                     {static_cast<std::uint8_t*>(response), response_length});
    make_running(asking);  // others may have run meanwhile
    return answered;
}

// The part of `text` before the separator; `text` keeps what is behind it.
std::string_view take_until(std::string_view& text, char separator) {
    // "n=abc;s=79" cut at ';' gives "n=abc" and leaves "s=79". Without a separator the whole text
    // is taken, and min keeps the removal within its end.
    const std::string_view part = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(text.size(), part.size() + 1));
    return part;
}

// An application that is being shut down is found no more.
template <typename Fits>
Application::Ptr find_application(const Fits& fits) {
    for (Application* application : g_applications) {
        if (!fits(*application)) continue;
        // The lock fails once the last Ptr is gone, even while the destructor, which may wait in
        // enter, has yet to remove the entry.
        if (Application::Ptr held = application->weak_from_this().lock()) return held;
    }
    return nullptr;
}

// What everybody else holds of an application's object.
class Border final : public Object {
  public:
    Border(Application::Ptr application, trix_object inner)
        : application_(std::move(application)), inner_(inner) {}
    // The release is code of the application, so it runs through enter. application_ is destroyed
    // after this body and keeps the image loaded until then.
    ~Border() override { application_->enter(inner_, kTrixRelease, nullptr, 0); }

    // Takes the reference over.
    static trix_object around(const Application::Ptr& application, trix_object inner) {
        return trix_is_null(inner) ? inner : make<Border>(application, inner);
    }

  private:
    std::int32_t invoke(std::uint32_t op, trix_arg* args, trix_counts counts) override {
        const trix::Positions at(counts);
        std::vector<trix_arg> inside(args, args + at.end);
        // An application gets its own objects back bare. Those of others stay wrapped, so that
        // calls to them pass through their own application's enter.
        for (std::uint32_t i = at.objects_in; i < at.objects_out; ++i) {
            const Border* own = as<Border>(args[i].o);
            if (own != nullptr && own->application_ == application_) inside[i].o = own->inner_;
        }
        const int result = application_->enter(inner_, op, inside.data(), counts);
        // The copied arguments point to the caller's own buffers, so only the sizes have to be
        // brought back.
        for (std::uint32_t i = at.buffers_out; i < at.objects_in; ++i) {
            args[i].b.size = inside[i].b.size;
        }
        for (std::uint32_t i = at.objects_out; i < at.end && result == kTrixOk; ++i) {
            args[i].o = around(application_, inside[i].o);
        }
        return result;
    }

    const Application::Ptr application_;
    const trix_object inner_;
};

}  // namespace

bool library_load(std::span<const std::uint8_t> image) {
    if (!is_trusted(secure::digest_of(image))) return false;
    if (g_library) return true;
    const Library& library = g_library.emplace(image);
    if (library.attach == nullptr || library.select == nullptr || library.release == nullptr ||
        library.draw == nullptr) {
        g_library.reset();
        return false;
    }
    const tabase_host host{.store = state().store.c_str(),
                           .uptime_ms = [] { return state().counter / kCountsPerMs; },
                           .log = log_text,
                           .end_application = Application::end_running,
                           .ask_listener = ask_for_application};
    library.attach(&host);
    return true;
}

bool library_unload() {
    // Applications are linked against the library, and their destructor still calls it.
    if (!g_applications.empty()) return false;
    g_library.reset();
    return true;
}

Image::Image(std::span<const std::uint8_t> bytes, int scope)
    : file_(::memfd_create("image", MFD_CLOEXEC)) {
    if (::write(file_, bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size())) return;
    handle_ = ::dlopen(path().c_str(), RTLD_NOW | scope);
    if (handle_ == nullptr) log_text((std::string(::dlerror()) + '\n').c_str());
}

// The host's loader knows an image by its path, so the file's number must not be used again while
// the loader keeps the image.
Image::~Image() {
    if (handle_ != nullptr) ::dlclose(handle_);
    // RTLD_NOLOAD loads nothing: it gives a handle only when the image is still there after
    // dlclose, and then the file stays open.
    if (::dlopen(path().c_str(), RTLD_LAZY | RTLD_NOLOAD) == nullptr) ::close(file_);
}

void* Image::find(const char* name) const {
    return handle_ != nullptr ? ::dlsym(handle_, name) : nullptr;
}

std::string Image::path() const { return "/proc/self/fd/" + std::to_string(file_); }

int Application::load(std::span<const std::uint8_t> image, Ptr* out) {
    if (!is_trusted(secure::digest_of(image))) return kNotTrusted;
    if (!g_library) return kNoApplication;
    Ptr application = std::make_shared<Application>(image);
    const auto entry =
        application->image_.symbol<std::remove_pointer_t<trix_invoke_fn>>("CElfFile_invoke");
    if (entry == nullptr || !application->read_metadata()) return kNoApplication;
    // Must come before the entry in the list, or the application would find itself.
    if (named(application->name_) != nullptr) return kLoadedAlready;

    // Listed before its start, so that it can be found meanwhile; open waits until the start is
    // over. If the start fails, the destructor takes the entry out again.
    g_applications.push_back(application.get());
    if (application->start(entry) != kTrixOk) return kStartFailed;
    *out = std::move(application);
    return kTrixOk;
}

Application::Ptr Application::named(std::string_view name) {
    return find_application([=](const Application& one) { return one.name_ == name; });
}

Application::Ptr Application::serving(std::uint32_t service) {
    return find_application(
        [=](const Application& one) { return std::ranges::count(one.services_, service) != 0; });
}

Application::Application(std::span<const std::uint8_t> image)
    : id_(++g_last_id), image_(image, RTLD_LOCAL) {}

Application::~Application() {
    if (!trix_is_null(started_)) enter(started_, kShutDown, nullptr, 0);
    // Selects without touching g_running, so that the heap released is this application's;
    // make_running then gives the library back whoever was running.
    g_library->select(id_);
    g_library->release();  // what a failed start or a fatal error has left
    make_running(g_running);
    std::erase(g_applications, this);
}

// "n=NAME;s=79,7a", among other fields.
bool Application::read_metadata() {
    const char* metadata = image_.symbol<const char>("TA_METADATA");
    if (metadata == nullptr) return false;
    // For "n=NAME;s=79,7a" the first round sets the name, and the second adds the services 0x79
    // and 0x7a. Fields with other keys are passed over.
    for (std::string_view fields = metadata; !fields.empty();) {
        std::string_view value = take_until(fields, ';');
        const std::string_view key = take_until(value, '=');
        if (key == "n") name_ = value;
        while (key == "s" && !value.empty()) {
            const std::string_view digits = take_until(value, ',');
            std::uint32_t service;
            const auto [end, error] = std::from_chars(digits.begin(), digits.end(), service, 16);
            if (error != std::errc() || end != digits.end() || service == 0) return false;
            services_.push_back(service);
        }
    }
    return !name_.empty();
}

// The start object and the memory space have no operations in this world.
int Application::start(trix_invoke_fn entry) {
    // Set before the first invocation: a function that is running while the guard changes would
    // fail its check on return.
    if (auto* guard = image_.symbol<std::uint32_t>("__stack_chk_guard")) {
        g_library->draw(guard, sizeof *guard);
    }
    const trix::Ref start_object(Object::make<Object>());
    const trix::Ref memory_space(Object::make<Object>());
    trix_arg args[] = {{.o = start_object.get()}, {.o = memory_space.get()}, {}};
    const int result = enter({entry, nullptr}, kStart, args, trix_counts_pack(0, 0, 2, 1));
    if (result == kTrixOk) started_ = args[2].o;
    return result;
}

int Application::open(std::uint32_t service, trix_object credentials, trix_object* out) {
    while (session_ != 0 && trix_is_null(started_)) wait_behind(session_);  // it is still starting
    trix_arg args[] = {trix_in(&service, sizeof service), {.o = credentials}, {}};
    const int result = enter(started_, kOpenService, args, trix_counts_pack(1, 0, 1, 1));
    if (result == kTrixOk) *out = Border::around(shared_from_this(), args[2].o);
    return result;
}

int Application::enter(trix_object object, std::uint32_t op, trix_arg* args, trix_counts counts) {
    // Kept in a local, because other applications may run and change g_running during the wait.
    Application* const caller = std::exchange(g_running, nullptr);
    while (session_ != 0 && session_ != session_id()) wait_behind(session_);

    int result = kTrixDefunct;
    // Asked only after the wait, in which another session may have ended the application.
    if (!ended_) {
        // Both are set when the session comes back in through an object of another application.
        const std::uint32_t outer_session = std::exchange(session_, session_id());
        // If session 5 comes back in, outer_session is 5 and this is the outer run's buffer.
        // Restoring both keeps other sessions out, and gives a fatal error its way, until the
        // outer call is over too.
        std::jmp_buf* const outer_way = way_out_;
        make_running(this);
        result = run(object, op, args, counts);
        way_out_ = outer_way;
        session_ = outer_session;
    }
    make_running(caller);
    // A fatal error in a nested call makes the outer one defunct as well, whatever it answered.
    return ended_ ? kTrixDefunct : result;
}

int Application::run(trix_object object, std::uint32_t op, trix_arg* args, trix_counts counts) {
    std::jmp_buf way_out;
    way_out_ = &way_out;
    // The buffer is valid only while this function has not returned, so the invocation must be
    // made from here. The locals of enter lie outside the jump and keep their values.
    if (setjmp(way_out) != 0) return kTrixDefunct;
    return trix_invoke(object, op, args, counts);
}

void Application::end_running() {
    log_text((g_running->name_ + " has ended with a fatal error\n").c_str());
    // Must be set before the jump, which leaves the application's calls where they stand; from
    // then on enter refuses it. What they held on the heap is freed by the destructor.
    g_running->ended_ = true;
    std::longjmp(*g_running->way_out_, 1);
}

}  // namespace world
