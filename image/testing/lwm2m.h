// The settings with which the module's two LwM2M clients register at servers on this computer. The
// tests are built with the path of the agent's example, AGENT_EXAMPLE.
#pragma once

#include <cstdint>

#include "image/testing/module.h"
#include "image/testing/trays.h"

namespace testing_image {

// The LwM2M agent, with the example's files; with a key over DTLS, as "module".
inline void install_agent(const Folder& folder, std::uint16_t port, int lifetime_s,
                          std::string_view key = "secret") {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string digits;
    for (const char one : key) digits += {kDigits[one >> 4], kDigits[one & 15]};
    const std::filesystem::path files = folder.path / "flash/files";
    std::filesystem::create_directories(files);
    std::filesystem::copy(AGENT_EXAMPLE, files / "lwm2m", std::filesystem::copy_options::recursive);
    put(folder, "lwm2m/BRN/lwm2m_BRN.ini",
        "[GENERAL]\nOPERATOR=CUSTOM\nDTLS_ENABLED=1\nAPN_CLASS=1\nEP_NAME=module\nEP_ID=1\n"
        "[SERVER_OBJECT]\nDM_ATTEMPT_TIMEOUT=1\n");
    put(folder, "lwm2m/BRN/DEF/1_1", "0_0=101\n1_0=" + std::to_string(lifetime_s) + "\n7_0=U\n");
    put(folder, "lwm2m/BRN/DEF/0_1",
        (key.empty() ? "2_0=3\n0_0=coap" : "2_0=0\n5_0=" + digits + "\n0_0=coaps") +
            "://10.0.0.2:" + std::to_string(port) + "\n1_0=0\n10_0=101\n");
}

// Then makes it a product's agent, with the same key and the files of its kind: it waits until it
// is enabled, and serves the objects that are described.
inline void make_products_agent(const Folder& folder, std::uint16_t port) {
    put(folder, "lwm2m/BRN/lwm2m_BRN.ini",
        "[GENERAL]\nOPERATOR=BRANT\nDTLS_ENABLED=1\nAPN_CLASS=1\nEP_NAME=module\nEP_ID=1\n"
        "EP_ID_NAME=1\nIDENTITY=module\n[SERVER_OBJECT]\nDM_ATTEMPT_TIMEOUT=1\n");
    // "module" and "0123456789abcdef", enciphered with the first text.
    put(folder, "safe/lwm2m_factory.ini",
        "[LWM2M]\nSTORAGE_CIPHER=AAD0123456789abcdefVECTOR6789unused\n");
    put(folder, "lwm2m/BRN/DEF/0_1",
        "2_0=0\n5_0=1FA6A1EDE54415EB906D4D264FABE245492DB79152041E493F1C4B6BF9D27966\n"
        "0_0=coaps://10.0.0.2:" +
            std::to_string(port) + "\n1_0=0\n10_0=101\n");
}

// Describes an object of trays to the agent.
inline void describe(const Folder& folder, int object) {
    std::string text =
        "<LWM2M><Object "
        "ObjectType=\"MODefinition\"><Name>Tray</Name><Description1/><ObjectID>" +
        std::to_string(object) +
        "</ObjectID><ObjectURN/><MultipleInstances>Multiple</MultipleInstances>"
        "<Mandatory>Optional</Mandatory><Resources>";
    for (int item = 0; item <= kItems; ++item) {
        const char* operations = item < kFirstOrdered ? "R" : item < kItems ? "RW" : "E";
        text += "<Item ID=\"" + std::to_string(item) + "\"><Name>Item</Name><Operations>" +
                operations +
                "</Operations><MultipleInstances>Single</MultipleInstances>"
                "<Mandatory>Mandatory</Mandatory><Type>" +
                (item < kItems ? "Integer" : "") +
                "</Type><RangeEnumeration/><Units/><Description/></Item>";
    }
    put(folder, "lwm2m/BRN/XML/" + std::to_string(object) + ".xml",
        text + "</Resources><Description2/></Object></LWM2M>");
}

// The platform's client; with a key over DTLS, as "me". `config` has more items of its lwm2m_cfg.
inline void install_client(const Folder& folder, std::uint16_t port, int lifetime_s,
                           const std::string& key = "", const std::string& config = "") {
    const std::string scheme = key.empty() ? "coap" : "coaps";
    const std::string security =
        key.empty() ? R"({"n":"2","v":3})"
                    : R"({"n":"2","v":0},{"n":"3","sv":"me"},{"n":"5","sv":")" + key + R"("})";
    put(folder, "datatx/lwm2m_app_autostart", "");
    put(folder, "datatx/lwm2m_cfg", "{ACK_TIMEOUT=300;PER_REGSTATUS_FEAT=0;" + config + "}");
    put(folder, "datatx/bootstrap.ini",
        R"({"bn":"/0/0/","e":[{"n":"0","sv":")" + scheme + "://10.0.0.2:" + std::to_string(port) +
            R"("},{"n":"1","bv":false},)" + security +
            R"(,{"n":"10","v":101}]})"
            "\n"
            R"({"bn":"/1/0/","e":[{"n":"0","v":101},{"n":"1","v":)" +
            std::to_string(lifetime_s) + R"(},{"n":"6","bv":true},{"n":"7","sv":"UQ"}]})");
}

}  // namespace testing_image
