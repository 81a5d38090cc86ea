// Values of LwM2M resources from the texts of AT commands.
#pragma once

#include <cstdint>

enum atlwm2m_type : std::uint32_t {
    ATLWM2M_STRING = 2,
    ATLWM2M_INTEGER = 3,  // 32 bits, signed
    ATLWM2M_FLOAT = 4,    // 64 bits; the text has a "."
    ATLWM2M_BOOLEAN = 5,
    ATLWM2M_OPAQUE = 6,  // hexadecimal digits
    ATLWM2M_TIME = 7,    // seconds, 64 bits
};

// The size of the text's value, or -1. Longer texts than `limit` are refused.
int atlwm2m_getDataSizeForType(std::uint32_t type, const char* text, std::int32_t limit);
// 1: written; -1: the text is refused; 0: nothing of this type can be written.
int atlwm2m_convertDataForWrite(std::uint32_t type, const char* text, void* output,
                                std::int32_t size);
