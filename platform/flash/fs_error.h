// The file system's error numbers. Tools, customer modules and the modem know them by value.
#pragma once

namespace fs_error {

enum Number : int {
    kNone = 0,
    kBadArgument = 5,
    kNoMemory = 6,
    kSizeMismatch = 305,
    kNotFound = 1002,
    kHostFault = 1005,  // the flash could not be read or written
    kExists = 1006,
    kBadDescriptor = 1009,
    kRefused = 1013,
    kBusy = 1016,
    kNotDirectory = 1020,
    kIsDirectory = 1021,
    kTooManyOpen = 1024,
    kNoSpace = 1028,
    kNameTooLong = 1036,
    kNotEmpty = 1039,
    kStale = 1116,  // the open file is no longer where it was
};

}  // namespace fs_error
