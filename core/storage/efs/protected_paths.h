// The registry of protected paths. Who keeps files that tools and customer modules must not touch
// registers a checker here. The diagnostic service and the file requests of customer modules ask
// the registry before every access; firmware code does not.
#pragma once

enum class FsCaller { kDiagnostics, kModule };

// Gets the clean path, with a leading slash. 0 refuses the access.
using fs_path_checker = int (*)(const char* path, FsCaller caller);

// The checker is asked about every path at or below one of the prefixes, and about every path when
// there are none. Registering it again replaces its list, which must live on. There is room for
// 15 checkers: false when one finds none.
bool fs_protected_paths_register(const char* const* prefixes, unsigned count,
                                 fs_path_checker checker);

enum class FsAccess {
    kOne,   // the file or directory itself
    kTree,  // all that is below, too: a directory that gets another name
};

// 0, or the error number: `fs_error::kRefused`, or what is wrong with the path.
int fs_protected_paths_check(const char* path, FsCaller caller, FsAccess access = FsAccess::kOne);

// A file that the firmware has brought itself: customer modules and the host may read it, but not
// change it. A service tool may bring it back when it is not whole; without `is_whole` it always
// is.
void fs_firmware_file_register(const char* path, bool (*is_whole)(const char* path) = nullptr);
// Before a change on their behalf. 0, or `fs_error::kRefused` for such a file and every directory
// above one.
int fs_change_check(const char* path);
int fs_repair_check(const char* path);  // the same for a service tool, and one file
