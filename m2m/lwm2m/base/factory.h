// The agents' built-in secrets: an INI file from the factory, out of the customer modules' reach.
// No trace may show them.
#pragma once

#include <cstddef>

namespace lwm2m {

inline constexpr char kFactoryFile[] = "/safe/lwm2m_factory.ini";

// Copies the key's text, whatever section it stands in, and answers its length. -1, and an empty
// text, when it is missing, empty or too long.
int factory_secret(const char* key, char* out, std::size_t size);

}  // namespace lwm2m
