/*
 * Keeps the registered commands in a linked list and writes the names that are not hidden to a
 * file. Names are stored in upper case, so registering and removing ignore case, while
 * find_command() compares exactly. A command is counted by its users: removal takes it out of the
 * list at once, but its memory stays until the last user calls let_go().
 */
#include "m2m/m2mb/atp/commands.h"

#include <algorithm>
#include <cstring>

#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_atp", TC_ATI);

namespace {

constexpr char kListFile[] = "./clac.txt";
constexpr char kLineEnd[] = "\r\n";

M2MB_ATP_CMD_T* commands;

// Names are kept in upper case, whatever the caller writes.
M2MB_ATP_CMD_T* find_any_case(const char* name) {
    const auto is_same = [name](const char* upper) {
        std::size_t i = 0;
        while (name[i] != '\0' && atp::to_upper(name[i]) == upper[i]) ++i;
        // The loop stops at the end of `name` or at the first difference, and only two ends
        // together are a match. "+IF" stops at the 'C' of "+IFC" and fails.
        return name[i] == upper[i];
    };
    M2MB_ATP_CMD_T* command = commands;
    while (command != nullptr && !is_same(command->name)) command = command->next;
    return command;
}

m2mb::Ptr<char> copy_in_upper_case(const char* name) {
    // The size includes the closing null, which to_upper() leaves unchanged.
    const std::size_t size = std::strlen(name) + 1;
    m2mb::Ptr<char> copy(static_cast<char*>(m2mb_os_malloc(size)));
    if (copy != nullptr) std::transform(name, name + size, copy.get(), atp::to_upper);
    return copy;
}

// Calls `use(name)` for all that the list shows.
template <typename Use>
void for_each_shown(Use use) {
    for (const M2MB_ATP_CMD_T* command = commands; command != nullptr; command = command->next) {
        if ((command->flags & M2MB_ATP_HIDDEN) == 0) use(command->name);
    }
}

std::uint32_t size_of_names() {
    std::uint32_t size = 0;
    // Has to count just what shown_names() writes: "+IFC" takes 4 and 2 for its line end.
    for_each_shown([&](const char* name) { size += std::strlen(name) + std::strlen(kLineEnd); });
    return size;
}

// All names, each with a line end. Other tasks may register more while memory is found.
m2mb::Ptr<char> shown_names(std::uint32_t* size) {
    m2mb::Ptr<char> names;
    do {
        *size = size_of_names();
        // The extra byte is for the null that stpcpy() writes last. It is not part of `size` and
        // never reaches the file.
        names.reset(static_cast<char*>(m2mb_os_malloc(*size + 1)));
    } while (names != nullptr && size_of_names() != *size);
    if (names == nullptr) return names;
    char* end = names.get();
    for_each_shown([&](const char* name) { end = stpcpy(stpcpy(end, name), kLineEnd); });
    return names;
}

bool write_list() {
    std::uint32_t size;
    const auto names = shown_names(&size);
    // Checked before the old file is touched, so a lack of memory leaves the last list in place.
    if (names == nullptr) return false;
    M2MB_FS_STAT_T status;
    // Opening does not cut the file, and a shorter list would keep the tail of a longer one.
    if (m2mb_fs_stat(kListFile, &status) == 0) m2mb_fs_unlink(kListFile);
    const int file = m2mb_fs_open(kListFile, M2MB_O_CREAT | M2MB_O_WRONLY, 0660);
    if (file < 0) return false;
    const bool is_written = m2mb_fs_write(file, names.get(), size) == static_cast<int>(size);
    // Closes first, so the file does not stay open after a failed write.
    return m2mb_fs_close(file) == 0 && is_written;
}

int _m2mb_atp_command_add(M2MB_ATP_T* handle, const char* name, std::uint32_t flags,
                          M2MB_ATP_CALLBACK callback, void* user_data) {
    if (name == nullptr || find_any_case(name) != nullptr) return m2mb::kInvalid;
    if (callback == nullptr) return m2mb::kFailed;
    auto command = m2mb::make<M2MB_ATP_CMD_T>();
    auto own_name = copy_in_upper_case(name);
    if (command == nullptr || own_name == nullptr) return m2mb::kFailed;
    // Another task may have registered the name while memory was found.
    if (find_any_case(name) != nullptr) return m2mb::kInvalid;
    *command = {.owner = handle,
                .name = own_name.release(),
                .flags = static_cast<std::uint16_t>(flags),
                .callback = callback,
                .user_data = user_data,
                .next = commands,
                .users = 1};
    // The command enters the list only when it is complete, and the list is its first user.
    commands = command.release();
    return m2mb::kDone;
}

int _m2mb_atp_command_remove(const M2MB_ATP_T* handle, const char* name) {
    M2MB_ATP_CMD_T* command = name == nullptr ? nullptr : find_any_case(name);
    // Only the handle that registered a command can remove it.
    if (command == nullptr || command->owner != handle) return m2mb::kInvalid;
    // `place` is the link that leads to the command, so the first one needs no case of its own.
    // The search ends because find_any_case() has just found the command in this list.
    M2MB_ATP_CMD_T** place = &commands;
    while (*place != command) place = &(*place)->next;
    *place = command->next;
    // Gives up the list's share. An instance that runs the command can still reach its callback.
    atp::let_go(command);
    return m2mb::kDone;
}

}  // namespace

namespace atp {

M2MB_ATP_CMD_T* find_command(std::string_view name) {
    M2MB_ATP_CMD_T* command = commands;
    while (command != nullptr && command->name != name) command = command->next;
    return command;
}

void let_go(M2MB_ATP_CMD_T* command) {
    if (command == nullptr || --command->users != 0) return;
    m2mb_os_free(command->name);
    m2mb_os_free(command);
}

}  // namespace atp

int m2mb_atp_register(M2MB_ATP_T* handle, const char* name, std::uint32_t flags,
                      M2MB_ATP_CALLBACK callback, void* user_data) {
    return _m2mb_atp_command_add(handle, name, flags, callback, user_data);
}

int m2mb_atp_deregister(M2MB_ATP_T* handle, const char* name) {
    const int result = _m2mb_atp_command_remove(handle, name);
    m2mb_atp_clac_list_init();
    return result;
}

// Registering does not write the file, so a caller does this after its last registration. Removing
// does it by itself.
void m2mb_atp_clac_list_init() {
    if (commands == nullptr || write_list()) return;
    TRACE(ERROR, "the list of commands was not written");
}
