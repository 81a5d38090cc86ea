// Between the sources of this folder.
#pragma once

namespace hsu {

bool events_are_free();

}  // namespace hsu
