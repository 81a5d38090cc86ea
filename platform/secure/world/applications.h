// Trusted applications and their library. All but the library's calls run in a session.
#pragma once

#include <csetjmp>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/secure/objects/objects.h"

namespace world {

// Results of the loader.
inline constexpr int kNotFound = 10;
inline constexpr int kNotTrusted = 11;
inline constexpr int kNoApplication = 12;  // it does not link, or lacks a symbol
inline constexpr int kLoadedAlready = 13;
inline constexpr int kStartFailed = 14;

bool library_load(std::span<const std::uint8_t> image);
bool library_unload();  // false while there are applications

// A shared object that was opened from memory.
class Image {
  public:
    Image(std::span<const std::uint8_t> bytes, int scope);
    ~Image();
    Image(const Image&) = delete;
    Image& operator=(const Image&) = delete;

    template <typename T>
    T* symbol(const char* name) const {
        return reinterpret_cast<T*>(find(name));
    }

  private:
    void* find(const char* name) const;  // null too when the image could not be opened
    std::string path() const;

    int file_;
    void* handle_ = nullptr;
};

// It is shut down when nobody holds it or one of its objects any more.
class Application : public std::enable_shared_from_this<Application> {
  public:
    using Ptr = std::shared_ptr<Application>;

    static int load(std::span<const std::uint8_t> image, Ptr* out);
    static Ptr named(std::string_view name);
    static Ptr serving(std::uint32_t service);

    explicit Application(std::span<const std::uint8_t> image);
    ~Application();

    std::uint32_t id() const { return id_; }

    // Service 0 is the application's main object.
    int open(std::uint32_t service, trix_object credentials, trix_object* out);

    // Invokes an object that lives in this application, as soon as no other session is in it.
    int enter(trix_object object, std::uint32_t op, trix_arg* args, trix_counts counts);

  private:
    friend bool library_load(std::span<const std::uint8_t> image);
    [[noreturn]] static void end_running();

    bool read_metadata();
    int start(trix_invoke_fn entry);
    int run(trix_object object, std::uint32_t op, trix_arg* args, trix_counts counts);

    const std::uint32_t id_;
    const Image image_;
    std::string name_;
    std::vector<std::uint32_t> services_;
    trix_object started_{};
    std::uint32_t session_ = 0;  // the one that is in it
    std::jmp_buf* way_out_ = nullptr;
    bool ended_ = false;
};

}  // namespace world
