#include "core/storage/dxi_fs/requests.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <type_traits>
#include <vector>

#include "core/kernel/dxi/module_access.h"
#include "core/memory/heap.h"
#include "core/storage/dxi_fs/dxi_fs.h"
#include "core/storage/efs/guard.h"

namespace {

constexpr std::uint32_t kFirstRequest = 65836;
constexpr std::int32_t kUnknownRequest = -1;

using Words = std::uint32_t[12];

// One pointer among a request's words: a path, or a range that the call reads or writes.
struct Pointer {
    enum Kind : std::uint8_t { kNone, kPath, kReads, kWrites } kind = kNone;
    std::uint8_t word = 0;
    std::uint16_t size = 0;  // 0: the word `size_word` tells
    std::uint8_t size_word = 0;
};

enum class Handle : std::uint8_t { kNone, kFile, kIterator };

struct Request {
    int (*call)(const Words& words);
    Pointer pointers[2] = {};
    Handle uses = Handle::kNone;   // word 0
    Handle opens = Handle::kNone;  // what the last pointer gets
    bool closes = false;
    FsAccess access = FsAccess::kOne;
};

template <typename T>
T take(const std::uint32_t*& word) {
    if constexpr (sizeof(T) == 8) {
        word += 2;
        return static_cast<T>(std::uint64_t{word[-1]} << 32 | word[-2]);
    } else if constexpr (std::is_pointer_v<T>) {
        return reinterpret_cast<T>(*word++);
    } else {
        return static_cast<T>(*word++);
    }
}

template <typename... Parameters>
int call_with(int (*function)(Parameters...), const std::uint32_t* word) {
    const std::tuple<Parameters...> arguments{take<Parameters>(word)...};  // in this order
    return std::apply(function, arguments);
}

template <auto Function>
int call(const Words& words) {
    return call_with(Function, words);
}

constexpr Pointer path_at(std::uint8_t word) { return {Pointer::kPath, word}; }
template <typename T>
constexpr Pointer result_at(std::uint8_t word) {
    return {Pointer::kWrites, word, sizeof(T)};
}
constexpr Pointer kCountAt3 = result_at<std::uint32_t>(3);

constexpr Request kRequests[] = {
    {.call = call<dxi_FS_Open_With_Mode>,
     .pointers = {path_at(0), result_at<std::int32_t>(3)},
     .opens = Handle::kFile},
    {.call = call<dxi_FS_Open>,
     .pointers = {path_at(0), result_at<std::int32_t>(2)},
     .opens = Handle::kFile},
    {.call = call<dxi_FS_Read>,
     .pointers = {{Pointer::kWrites, 1, 0, 2}, kCountAt3},
     .uses = Handle::kFile},
    {.call = call<dxi_FS_Write>,
     .pointers = {{Pointer::kReads, 1, 0, 2}, kCountAt3},
     .uses = Handle::kFile},
    {.call = call<dxi_FS_Close>, .uses = Handle::kFile, .closes = true},
    {.call = call<dxi_FS_Seek>, .pointers = {result_at<std::int64_t>(4)}, .uses = Handle::kFile},
    {.call = call<dxi_FS_Stat>, .pointers = {path_at(0), result_at<dxi_fs_stat>(1)}},
    {.call = call<dxi_FS_Stat_With_Handle>,
     .pointers = {result_at<dxi_fs_stat>(1)},
     .uses = Handle::kFile},
    {.call = call<dxi_FS_Statvfs>, .pointers = {path_at(0), result_at<dxi_fs_statvfs>(1)}},
    {.call = call<dxi_FS_Mk_Dir>, .pointers = {path_at(0)}},
    {.call = call<dxi_FS_Rm_Dir>, .pointers = {path_at(0)}},
    {.call = call<dxi_FS_Unlink>, .pointers = {path_at(0)}},
    {.call = call<dxi_FS_Rename>, .pointers = {path_at(0), path_at(1)}, .access = FsAccess::kTree},
    {.call = call<dxi_FS_Iter_Open>,
     .pointers = {path_at(0), result_at<std::uint32_t>(1)},
     .opens = Handle::kIterator},
    {.call = call<dxi_FS_Iter_Next>,
     .pointers = {result_at<dxi_fs_entry>(1)},
     .uses = Handle::kIterator},
    {.call = call<dxi_FS_Iter_Close>, .uses = Handle::kIterator, .closes = true},
};

FsGuard g_files(FsCaller::kModule);
FsGuard g_iterators(FsCaller::kModule);
FsGuard& guard(Handle kind) { return kind == Handle::kIterator ? g_iterators : g_files; }

struct Opened {
    Handle kind;
    std::uint32_t handle;
    std::uint32_t module;
};
std::vector<Opened, heap::Allocator<Opened>>& opened() {
    static auto& all = *new std::vector<Opened, heap::Allocator<Opened>>;
    return all;
}

int check_handle(Handle kind, std::uint32_t handle) {
    const std::uint32_t module = dxi_calling_module();
    const bool own = std::ranges::any_of(opened(), [=](const Opened& open) {
        return open.kind == kind && open.handle == handle && open.module == module;
    });
    return own ? guard(kind).check_handle(handle) : fs_error::kBadDescriptor;
}

void forget(Handle kind, std::uint32_t handle) {
    guard(kind).closed(handle);
    std::erase_if(opened(),
                  [=](const Opened& open) { return open.kind == kind && open.handle == handle; });
}

void close_all_of(std::uint32_t module) {
    const auto all = opened();
    for (const Opened& open : all) {
        if (open.module != module) continue;
        if (open.kind == Handle::kFile) {
            dxi_FS_Close(static_cast<std::int32_t>(open.handle));
        } else {
            dxi_FS_Iter_Close(open.handle);
        }
        forget(open.kind, open.handle);
    }
}

void remember(Handle kind, std::uint32_t handle, const char* path) {
    [[maybe_unused]] static const bool told = (dxi_on_module_end(close_all_of), true);
    guard(kind).opened(handle, path);
    opened().push_back({kind, handle, dxi_calling_module()});
}

// Takes the path out of the module's memory, where another of its threads could still change it.
int take_path(std::uint32_t address, char (&out)[flash::kLongestPath + 2]) {
    for (std::size_t i = 0; i < sizeof out - 1; ++i) {
        if (!dxi_module_may_use(address + i, 1, false)) return fs_error::kBadArgument;
        out[i] = *reinterpret_cast<const char*>(address + i);
        if (out[i] == '\0') return fs_error::kNone;
    }
    return fs_error::kNameTooLong;
}

}  // namespace

std::int32_t dxi_fs_request(std::uint32_t id, std::uint32_t p0, std::uint32_t p1, std::uint32_t w0,
                            std::uint32_t w1, std::uint32_t w2, std::uint32_t w3, std::uint32_t w4,
                            std::uint32_t w5, std::uint32_t w6, std::uint32_t w7, std::uint32_t w8,
                            std::uint32_t w9) {
    const std::uint32_t row = id - kFirstRequest;
    if (row >= std::size(kRequests)) return kUnknownRequest;
    const Request& request = kRequests[row];
    Words words = {p0, p1, w0, w1, w2, w3, w4, w5, w6, w7, w8, w9};

    char paths[2][flash::kLongestPath + 2];
    int error = request.uses == Handle::kNone ? 0 : check_handle(request.uses, words[0]);
    for (std::size_t i = 0; i < 2 && error == 0; ++i) {
        const Pointer& pointer = request.pointers[i];
        std::uint32_t& word = words[pointer.word];
        if (pointer.kind == Pointer::kPath) {
            error = take_path(word, paths[i]);
            if (error == 0) error = guard(request.opens).check(paths[i], request.access);
            word = reinterpret_cast<std::uint32_t>(paths[i]);
        } else if (pointer.kind != Pointer::kNone) {
            const std::uint32_t size = pointer.size != 0 ? pointer.size : words[pointer.size_word];
            const bool writes = pointer.kind == Pointer::kWrites;
            if (!dxi_module_may_use(word, size, writes)) error = fs_error::kBadArgument;
        }
    }
    if (error != 0) return dxi_fs_failure(error);

    const int result = request.call(words);
    if (result != 0) return result;
    if (request.opens != Handle::kNone) {
        const std::uint32_t handle =
            *reinterpret_cast<const std::uint32_t*>(words[request.pointers[1].word]);
        remember(request.opens, handle, paths[0]);
    }
    if (request.closes) forget(request.uses, words[0]);
    return result;
}
