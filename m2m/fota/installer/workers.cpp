#include "m2m/fota/installer/workers.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/files.h"
#include "m2m/fota/installer/installer.h"
#include "m2m/fota/installer/progress.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

constexpr char kRequest[] = "build_file", kNoAttribute[] = "null";
constexpr int kMostWaits = 20;

enum Argument {
    kCommand,
    kSourcePath,
    kTargetPath,
    kTemporaryPath,
    kAttribute,
    kKind,
    kMode,
    kDeltaBase,
    kPosition,
    kLength,
    kSize,
    kSignatures,  // the source's in the high half
    kChunkSize,
    kIsLittleEndian,
    kRunFlags,
    kDeltaFlags,
    kArgumentCount,
};

bool KV_RunProcess(const FileTask& task, WorkerMode mode, ProcessHandle* handle) {
    const char* arguments[kArgumentCount] = {
        kRequest, task.source_path, task.target_path, task.temporary_path,
        task.attribute != nullptr ? task.attribute : kNoAttribute};
    const std::uint64_t numbers[kArgumentCount - kKind] = {
        task.kind,
        static_cast<std::uint32_t>(mode),
        delta_base,
        task.position,
        task.length,
        task.size,
        std::uint64_t{task.source_sig} << 32 | task.sig,
        vcmG.sector_size,
        is_set(kLittleEndian),
        vcmG.run_flags,
        vcmG.delta_flags};
    char texts[std::size(numbers)][24];
    for (std::size_t i = 0; i < std::size(numbers); ++i) {
        std::snprintf(texts[i], sizeof texts[i], "%lld", static_cast<long long>(numbers[i]));
        arguments[kKind + i] = texts[i];
    }
    if (const Result failed = file_device().run_process(arguments, handle)) {
        return fail(failed, "KV_RunProcess failed for file %s\n", task.target_path);
    }
    trace_if(kTraceWorkers, "KV_RunProcess for file %s returned handle=0x%x\n", task.target_path,
             *handle);
    return true;
}

// A worker is not told that size; the file's own delta has it.
bool read_source_size(FileTask* task) {
    std::uint8_t word[4];
    if (!read_delta(task->position + 2 + offsetof(kv_delta_header, oldSize), word)) return false;
    task->source_size = ByteReader(word, sizeof word).le32();
    return true;
}

bool work(std::span<const char* const> arguments) {
    const auto number = [&](Argument which) -> std::uint64_t {
        return text_to_number(arguments[which]);
    };
    const char* const attribute = arguments[kAttribute];
    const bool has_attribute = attribute[0] != '\0' && std::strcmp(attribute, kNoAttribute) != 0;
    FileTask task{
        .kind = static_cast<FileTask::Kind>(number(kKind)),
        .source_path = arguments[kSourcePath],
        .target_path = arguments[kTargetPath],
        .temporary_path = arguments[kTemporaryPath],
        .attribute = has_attribute ? attribute : nullptr,
        .position = number(kPosition),
        .length = static_cast<std::uint32_t>(number(kLength)),
        .size = number(kSize),
        .source_sig = static_cast<std::uint32_t>(number(kSignatures) >> 32),
        .sig = static_cast<std::uint32_t>(number(kSignatures)),
    };
    delta_base = number(kDeltaBase);
    vcmG.operation = kUpdate;
    vcmG.sector_size = number(kChunkSize);
    vcmG.run_flags = number(kRunFlags) | kNoProgress;
    vcmG.delta_flags = number(kDeltaFlags);
    kv_progress_reset_all();
    if (number(kIsLittleEndian) == 0) return fail(kWrongByteOrder);

    std::uint64_t need;
    if (!read_ram_need(task, &need)) return false;
    if (task.kind == task.kUpdateFile && !read_source_size(&task)) return false;
    const Bytes ram = need <= UINT32_MAX ? file_device().memory(need) : Bytes{};
    if (ram.empty()) return fail(kNoMemory);
    mal_create(ram.data(), ram.size());
    // A file is verified only while the arena is empty.
    return carry_out(task, static_cast<WorkerMode>(number(kMode)), ram.first(kRamUnit), false);
}

}  // namespace

bool carry_out(const FileTask& task, WorkerMode mode, Bytes buffer, bool fail_safe) {
    if (mode == WorkerMode::kCheck) return rehearse(task, buffer);
    const bool is_done = task.kind == task.kUpdateFile   ? kv_file_update(task, fail_safe)
                         : task.kind == task.kInsertFile ? kv_file_install(task, fail_safe)
                                                         : move_file(task, buffer);
    return is_done && set_attributes(task.target_path, task.attribute);
}

bool kv_fs_max_workers(std::uint32_t* count, std::uint32_t operation) {
    const std::uint32_t least = operation == kFinishBackground ? 1 : 0;
    *count = file_device().max_workers();
    trace_if(kTraceFiles, "Kivra: KV_GetMaxNumProcess returned %d\n", *count);
    return (least <= *count && *count <= Workers::kMost) ||
           fail(
               kGeneralFailure,
               "Kivra: Error: Maximum number of processes must be between %d and %d for this run\n",
               least, Workers::kMost);
}

bool Workers::start(const FileTask& task, WorkerMode mode, Entry& entry) {
    const bool writes = task.kind != task.kCopyFile && mode != WorkerMode::kCheck;
    Running wanted{&entry, 0, writes ? task.size : 0};
    if (!read_ram_need(task, &wanted.memory) || !make_way(task, wanted) ||
        !KV_RunProcess(task, mode, &handles_[busy_])) {
        return false;
    }
    entry.state = Entry::kInProgress;
    running_[busy_++] = wanted;
    most_at_once_ = std::max(most_at_once_, busy_);
    return true;
}

bool Workers::make_way(const FileTask& task, const Running& wanted) {
    for (;;) {
        std::uint64_t room, memory = wanted.memory;
        for (const Running& each : std::span(running_, busy_)) memory += each.memory;
        if (!ok() || !kv_fs_free_space(&room)) return false;
        const bool has_memory = memory <= file_device().worker_ram();
        if (busy_ < count_ && has_memory && wanted.room <= room) return true;
        if (busy_ == 0 && !has_memory) return fail(kNoRam);
        if (busy_ == 0) {
            return fail(kNoRoom,
                        "Kivra: Error, not enough space to update %s, needed 0x%x have 0x%x\n",
                        task.target_path, std::uint32_t(wanted.room), std::uint32_t(room));
        }
        if (!kv_worker_wait()) return false;
    }
}

// False when none could be waited for.
bool Workers::kv_worker_wait() {
    for (int round = 0; round < kMostWaits; ++round) {
        ProcessHandle handle = 0;
        Result result = kOk;
        const Result waited = file_device().wait_for_process({handles_, busy_}, &handle, &result);
        trace_if(kTraceWorkers,
                 "after KV_WaitForProcess. proc_handle=0x%x, num_proc=0x%x, proc_ret=0x%x", handle,
                 busy_, result);
        if (waited != kOk) continue;
        const std::uint32_t which = std::find(handles_, handles_ + busy_, handle) - handles_;
        if (which == busy_) {
            trace("process for 0x%x does not exist yet\n", handle);
            continue;
        }
        Entry& entry = *running_[which].entry;
        entry.state = result == kOk ? Entry::kDoneSuccess : Entry::kDoneFailure;
        entry.result = result;
        progress.now.bytes_done += entry.size;
        handles_[which] = handles_[--busy_];
        running_[which] = running_[busy_];
        trace_if(kTraceWorkers, "done with process 0x%x", handle);
        if (check(result)) kv_progress_update();
        return true;
    }
    return fail(kGeneralFailure, "Error in waiting for process\n");
}

bool Workers::kv_fs_wait_workers() {
    if (busy_ != 0) trace("Waiting for all processes to exit...\n");
    while (busy_ != 0 && kv_worker_wait()) continue;
    return ok();
}

bool Workers::kv_fs_free_space(std::uint64_t* bytes) const {
    if (!check(KV_GetAvailableFreeSpace(root_, bytes))) return false;
    for (std::uint32_t i = 0; i < busy_; ++i) {
        if (running_[i].room > *bytes) {
            trace_if(kTraceFiles,
                     "overflow calculating free disk space, proc %d mem_size %lu cur_free_space "
                     "%llu\n",
                     i, static_cast<unsigned long>(running_[i].room), *bytes);
        }
        *bytes -= std::min(*bytes, running_[i].room);
    }
    return true;
}

std::int64_t text_to_number(const char* text) {
    text += std::strspn(text, " \t\r\n");
    const bool is_negative = *text == '-';
    if (is_negative || *text == '+') ++text;
    std::uint64_t value = 0;
    for (; *text >= '0' && *text <= '9'; ++text) value = value * 10 + (*text - '0');
    return is_negative ? -value : value;
}

}  // namespace installer

installer::Result kv_fs_worker_request(const installer::Device& device,
                                       std::span<const char* const> arguments) {
    using namespace installer;
    vcmG = {};
    vcmG.device = device;
    const auto lower = [](unsigned char letter) { return std::tolower(letter); };
    if (arguments.size() != kArgumentCount ||
        !std::ranges::equal(std::string_view(arguments[kCommand]), std::string_view(kRequest), {},
                            lower)) {
        fail(kGeneralFailure, "Kivra: Error: Illegal call for handle process request");
    } else {
        work(arguments);
    }
    return vcmG.last_error;
}
