#include <unordered_map>

#include "platform/hw/board.h"
#include "platform/hw/registers.h"

namespace hw {
namespace {

// Who comes first on a bus makes no difference here: the settings are kept for whoever reads them.
class Settings : public Device {
  public:
    std::uint32_t read(std::uint32_t offset) override { return words_[offset]; }
    void write(std::uint32_t offset, std::uint32_t value) override { words_[offset] = value; }

  private:
    std::unordered_map<std::uint32_t, std::uint32_t> words_;
};

}  // namespace

void claim_buses() {
    static Settings memory, network, errors;
    claim(kMemoryBus, kBusSize, memory);
    claim(kNetworkBus, kBusSize, network);
    claim(kBusErrors, 4, errors);
}

}  // namespace hw
