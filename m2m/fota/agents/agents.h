// Each agent installs one image of the stored package, and answers 0 or a negative number. After a
// power cut it is simply called again.
#pragma once

#include "m2m/fota/package/package.h"

// -1 no header, -2 no payload, -3 no such partition for an image, -4 no memory, -5 the package
// cannot be read, -6 the partition cannot be written.
int fota_agent_start_raw(const upd_pkg_image_header* image);

// A packed payload. -1 the library, -2 and -3 the magic (unreadable, wrong), -4 a chunk's header,
// -5 and -6 no memory, -7 a chunk cannot be read, -8 or unpacked, -9 or written.
int fota_agent_start_type1(const upd_pkg_image_header* image);

// Erases profiles of the Kcf store, unless `keep_kcf` is set. -1 for any failure.
int fota_agent_special_cases(const upd_pkg_image_header* image);
