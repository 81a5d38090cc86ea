#include "platform/hw/board.h"
#include "platform/hw/words.h"

namespace hw {

// Who comes first on a bus makes no difference here: the settings are kept for whoever reads them.
void claim_buses() {
    claim_words(kMemoryBus, kBusSize);
    claim_words(kNetworkBus, kBusSize);
    claim_words(kBusErrors, 4);
}

}  // namespace hw
