// The file services on a folder of the host: the path "/a" is that folder's "a".
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <vector>

#include "m2m/fota/installer/device.h"

namespace testing_delta {

// An attribute has the kind 'm' and a mode in octal digits.
class FolderDevice : public installer::FileDevice {
  public:
    using Result = installer::Result;
    using Handle = installer::FileHandle;
    using Process = installer::ProcessHandle;

    explicit FolderDevice(std::filesystem::path folder) : root_(std::move(folder)) {}

    // The power fails before the `count`th changing call from now on: it and all later ones fail.
    // With 0 it is back.
    void cut_at(unsigned count) { until_cut_ = count, is_off = false; }

    Result open(Path path, installer::Access access, Handle* file) override;
    Result close(Handle file) override;
    Result sync(Handle) override { return sync_all(nullptr); }
    Result read(Handle file, std::uint64_t at, void* out, std::uint32_t size) override;
    Result write(Handle file, std::uint64_t at, const void* data, std::uint32_t size) override;
    Result resize(Handle file, std::uint64_t size) override;
    Result size(Handle file, std::uint64_t* size) override;
    Result copy(Path from, Path to) override;
    Result move(Path from, Path to) override;
    Result remove(Path path) override { return erase(path, Kind::regular); }
    Result unlink(Path path) override { return erase(path, Kind::symlink); }
    Result link(Path path, Path target) override;
    Result make_folder(Path path) override;
    Result remove_folder(Path path) override { return erase(path, Kind::directory); }
    Result set_attributes(Path path, std::uint8_t kind, const char* text) override;
    Result free_space(Path path, std::uint64_t* bytes) override;
    Result sync_all(Path) override { return is_off ? installer::kFailure : installer::kOk; }

    std::uint32_t max_workers() override { return workers; }
    std::uint32_t worker_ram() override { return 16 << 20; }
    Result run_process(std::span<const char* const> arguments, Process* process) override;
    Result wait_for_process(std::span<const Process> among, Process* process,
                            Result* result) override;
    std::span<std::uint8_t> memory(std::uint32_t size) override;

    std::uint64_t room = 1 << 30;  // for each new file, unless its path begins with "/temp"
    std::uint32_t workers = 0;
    installer::Device for_workers;

    bool is_off = false;
    unsigned changes = 0, started_workers = 0;
    std::uint64_t bytes_written = 0, largest_temporary = 0;

  private:
    using Kind = std::filesystem::file_type;

    // Nothing when the way there leads through anything but folders.
    std::optional<std::filesystem::path> place_of(Path path) const;
    Kind kind_of(Path path) const;
    Result erase(Path path, Kind kind);
    bool may_change();

    std::filesystem::path root_;
    unsigned until_cut_ = 0;
    Handle temporary_ = installer::kNoFile;
    std::vector<std::uint8_t> memory_;
};

}  // namespace testing_delta
