// The client's files. What writes here makes the client's folder when it is missing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/bytes/bytes.h"

namespace lwm2m_client {

// Stands while accounts and their keys are stored or forgotten. A start that finds it begins with
// the factory's.
inline constexpr char kUnfinishedFile[] = "/datatx/lwm2m/accounts_unfinished";
// An application's wish for a new bootstrap, until that has finished.
inline constexpr char kRebootstrapFile[] = "/datatx/lwm2m/application_rebootstrap_pr";

void make_folder();  // "/datatx/lwm2m"
bool file_exists(const char* path);
// In one step, so that a power cut leaves the old content or the new.
[[nodiscard]] bool replace_file(const char* path, std::span<const std::uint8_t> content);
// For a file that tells who observes. On a full flash the registrations make room for it: servers
// observe anew behind those of the next start, but never within one that has outlasted it.
[[nodiscard]] bool replace_observers(const char* path, std::span<const std::uint8_t> content);

// Closes itself.
class File {
  public:
    File(const char* path, std::uint32_t efs_flags);
    ~File();
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    bool is_open() const { return descriptor_ > 0; }
    int descriptor() const { return descriptor_; }

    enum class Read { kWhole, kEnd, kFailed };  // a short last record counts as the end
    Read read(std::span<std::uint8_t> record);

    [[nodiscard]] bool write(std::span<const std::uint8_t> bytes);
    [[nodiscard]] bool write_record(std::uint32_t index, std::span<const std::uint8_t> record);

  private:
    int descriptor_;
};

inline constexpr std::size_t kTaggedHeaderSize = 5;

}  // namespace lwm2m_client

// What the client has learnt and stored. Its configuration, credentials, bootstrap status and the
// files of applications stay.
void lwm2m_remove_persistence_files();

// A tagged value is a tag of four bytes, a length of one, and the bytes. Its file is put together
// in memory, for `replace_file`. 1, or 0 when it does not fit.
int write_stringTlv_to_file(ByteWriter* file, std::uint32_t tag, const void* value,
                            std::size_t length);
// 1 with a terminated value for `lwm2m_free`, 0 at the end, -1 for a damaged file or without
// memory.
int read_stringTlv_from_file(int descriptor, std::uint32_t* tag, std::uint8_t* length,
                             char** value);
