// Where the device offers them, files are made by worker processes, several at a time.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/fota/installer/file_update.h"
#include "m2m/fota/installer/tree_tables.h"

namespace installer {

enum class WorkerMode : std::uint32_t {
    kPlain = 0,
    kRecover = 2,
    kRecoverCritical = 3,
    kCheck = 4
};

// What a worker does, in the calling task. `buffer` is for `kv_file_verify`.
[[nodiscard]] bool carry_out(const FileTask& task, WorkerMode mode, Bytes buffer, bool fail_safe);

// How many the device offers. Operation 5 needs one.
[[nodiscard]] bool kv_fs_max_workers(std::uint32_t* count, std::uint32_t operation);

class Workers {
  public:
    static constexpr std::uint32_t kMost = 32;

    Workers(const char* root, std::uint32_t count) : root_(root), count_(count) {}

    std::uint32_t count() const { return count_; }
    std::uint32_t most_at_once() const { return most_at_once_; }

    // Waits until a worker, memory and room are free, and starts it.
    [[nodiscard]] bool start(const FileTask& task, WorkerMode mode, Entry& entry);
    // A worker's failure becomes the last error.
    bool kv_fs_wait_workers();
    // Less what the workers are going to write.
    [[nodiscard]] bool kv_fs_free_space(std::uint64_t* bytes) const;

  private:
    struct Running {
        Entry* entry;
        std::uint64_t memory, room;
    };

    bool make_way(const FileTask& task, const Running& wanted);
    bool kv_worker_wait();

    const char* root_;
    std::uint32_t count_;
    ProcessHandle handles_[kMost] = {};
    Running running_[kMost] = {};
    std::uint32_t busy_ = 0, most_at_once_ = 0;
};

std::int64_t text_to_number(const char* text);  // 0 when it begins with none

}  // namespace installer
