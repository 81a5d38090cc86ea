// Where the items come from.
#pragma once

#include <array>
#include <cstddef>
#include <string_view>

#include "m2m/m2mb/modem/modem.h"

namespace info {

struct Clients {
    m2mb::ModemClient device, sim, nv;
};

// As long as the modem's longest.
class Text {
  public:
    void add(char character) {
        if (size_ < characters_.size()) characters_[size_++] = character;
    }
    void add(std::string_view text) {
        for (const char character : text) add(character);
    }
    std::string_view view() const { return {characters_.data(), size_}; }

  private:
    std::array<char, 256> characters_;
    std::size_t size_ = 0;
};

inline constexpr std::size_t kImeiDigits = 15;

// Each adds its item to an empty text. False: it failed.
bool getSerialNum(Clients& clients, Text& out);
bool getFwVersion(Clients& clients, Text& out);
bool getSwVersion(Clients& clients, Text& out);
bool getManufacturer(Clients& clients, Text& out);
bool getModel(Clients& clients, Text& out);
bool getHwRev(Clients& clients, Text& out);
bool getMSISDN(Clients& clients, Text& out);
bool getIMSI(Clients& clients, Text& out);
bool getSVN(Clients& clients, Text& out);
bool getVqlRev(Clients& clients, Text& out);
bool getSmsSent(Clients& clients, Text& out);
bool getICCID(Clients& clients, Text& out);
// In identity.cpp.
bool getTidAndType(Clients& clients, Text& out);
bool getSerialNumFactory(Clients& clients, Text& out);

}  // namespace info
