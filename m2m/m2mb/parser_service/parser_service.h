// Commands that the modem parses but this side runs, since their data or keys are here: those for
// the LwM2M agent, the remote SIM and secure data. Each arrives as a request of the AT-parser
// service, and one thread serves them in turn.
//
//     parser_service.cpp   the thread, the table of commands, and those that only hand something on
//     items.cpp            items of secure storage, to and from files
//     keys.cpp             the key agreement, and checks of files
#pragma once

#include <cstdint>
#include <span>

void pcx_at_parser_service_start();  // for `pcx_fw_add_service`

namespace at_parser {

// Requests wait until this is called: once the module layer's heap and secure storage are there.
void open();

struct Resource {
    std::uint16_t object, instance, resource, resource_instance;
};

// The LwM2M agent's side. While they are null, its commands fail.
struct Agent {
    bool (*status)(std::span<std::uint8_t> answer);
    bool (*write)(const Resource& resource, std::span<const std::uint8_t> value);
};
inline Agent agent;

}  // namespace at_parser
