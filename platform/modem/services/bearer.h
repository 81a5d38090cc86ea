// The radio technology as the data services number it.
#pragma once

#include <cstdint>

namespace modem {

struct Bearer {
    std::uint32_t rat = 0;  // 1 WCDMA, 2 GSM, 3 LTE
    std::uint64_t so_mask = 0;
};

Bearer bearer();

}  // namespace modem
