#include <algorithm>
#include <iterator>

#include "m2m/m2mb/atp/results.h"

namespace atp {
namespace {

// By code.
constexpr struct CmeText {
    std::int32_t code;
    std::string_view text;
} kTexts[] = {
    {0, "phone failure"},
    {1, "no connection to phone"},
    {2, "phone-adaptor link reserved"},
    {3, "operation not allowed"},
    {4, "operation not supported"},
    {5, "PH-SIM PIN required"},
    {6, "PH-FSIM PIN required"},
    {10, "SIM not inserted"},
    {11, "SIM PIN required"},
    {12, "SIM PUK required"},
    {13, "SIM failure"},
    {14, "SIM busy"},
    {15, "SIM wrong"},
    {16, "incorrect password"},
    {17, "SIM PIN2 required"},
    {18, "SIM PUK2 required"},
    {20, "memory full"},
    {21, "invalid index"},
    {22, "not found"},
    {23, "memory failure"},
    {24, "text string too long"},
    {25, "invalid characters in text string"},
    {26, "dial string too long"},
    {27, "invalid characters in dial string"},
    {30, "no network service"},
    {31, "network timeout"},
    {32, "network not allowed - emergency calls only"},
    {40, "network personalisation PIN required"},
    {41, "network personalisation PUK required"},
    {42, "network subset personalisation PIN required"},
    {43, "network subset personalisation PUK required"},
    {44, "service provider personalisation PIN required"},
    {45, "service provider personalisation PUK required"},
    {46, "corporate personalisation PIN required"},
    {47, "corporate personalisation PUK required"},
    {48, "hidden key required"},
    {100, "unknown"},
    {103, "Illegal MS (#3)"},
    {106, "Illegal ME(#6)"},
    {107, "GPRS services not allowed (#7)"},
    {111, "PLMN not allowed (#11)"},
    {112, "Location area not allowed (#12)"},
    {113, "Roaming not allowed in this location area (#13)"},
    {132, "service option not supported(#32)"},
    {133, "requested service option not subscribed (#33)"},
    {134, "service option temporarily out of order (#34)"},
    {148, "unspecified GPRS error"},
    {149, "PDP authentication failure"},
    {150, "invalid mobile class"},
    {556, "context not opened"},
    {608, "FTP already connected"},
    {615, "FTP not connected"},
    {616, "FTP disconnected"},
    {617, "FTP read command closed"},
    {618, "FTP read command error"},
    {619, "FTP write command closed"},
    {620, "FTP write command error"},
    {621, "FTP read data closed"},
    {622, "FTP read data error"},
    {623, "FTP write data closed"},
    {624, "FTP write data error"},
    {625, "FTP host not found"},
    {626, "FTP accept failure"},
    {627, "FTP listen failure"},
    {628, "FTP bind failure"},
    {629, "FTP file create failure"},
    {630, "FTP file get failure"},
    {631, "FTP file put failure"},
    {632, "FTP file not found"},
    {633, "FTP timed out"},
    {634, "FTP login incorrect"},
    {635, "FTP close error"},
    {636, "FTP server not ready"},
    {637, "FTP server shutdown"},
    {638, "FTP unexpected reply"},
    {639, "FTP user ID and password don't match"},
    {640, "FTP user ID and password don't match"},
    {641, "FTP user already logged in"},
    {642, "FTP open channel timeout"},
    {643, "FTP communication timeout"},
    {644, "FTP unknown error"},
    {1000, "SSL not activated"},
    {1001, "SSL certs and keys wrong or not stored"},
    {1002, "SSL generic error"},
    {1003, "SSL already activated"},
    {1004, "SSL error during handshake"},
    {1005, "SSL socket error"},
    {1006, "SSL invalid state"},
    {1007, "SSL cannot activate"},
    {1008, "SSL not connected"},
    {1009, "SSL already connected"},
    {1010, "SSL error enc/dec data"},
    {1011, "SSL disconnected"},
};
static_assert(std::size(kTexts) == 93);
static_assert(std::ranges::is_sorted(kTexts, {}, &CmeText::code));

}  // namespace

std::string_view cme_text(std::int32_t code) {
    const auto* row = std::ranges::lower_bound(kTexts, code, {}, &CmeText::code);
    return row != std::end(kTexts) && row->code == code ? row->text : std::string_view{};
}

}  // namespace atp
