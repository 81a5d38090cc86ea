#pragma once

namespace fota {

bool is_busy();  // a download or a check runs

// Keeps the module from switching itself off to save power: as long as a download or a check runs,
// and for `seconds` after each call. By the end of the usual ones a package that has come is being
// checked, and one that is to be installed has had its restart. A checked one may wait for days.
void stay_awake(int seconds = 120);

}  // namespace fota
