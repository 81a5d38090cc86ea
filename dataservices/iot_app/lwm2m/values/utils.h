// Numbers and texts of the platform's LwM2M client. A text is terminated only where its line says
// so.
#pragma once

#include <cstddef>
#include <cstdint>

#include "dataservices/iot_app/lwm2m/values/values.h"

enum lwm2m_binding : std::uint8_t {
    LWM2M_BINDING_U = 1,
    LWM2M_BINDING_S = 2,
    LWM2M_BINDING_Q = 4,
    LWM2M_BINDING_N = 8,
    LWM2M_BINDING_T = 16,
};

// 1 or 0. A minus may lead; no blank, plus or exponent.
int utils_parseInt(const void* text, std::size_t length, std::int64_t* out);
int utils_textToFloat(const void* text, std::size_t length, double* out);

// The length; 0 when it does not fit. A fraction is cut after seven digits.
int utils_formatInt(std::int64_t value, void* buffer, std::size_t size);
int utils_formatFloat(void* buffer, std::size_t size, double value);
// The same in a new buffer.
int utils_formatIntAlloc(std::int64_t value, std::uint8_t** out);
int utils_formatInt32Alloc(std::int32_t value, std::uint8_t** out);
int utils_floatToTextAlloc(double value, std::uint8_t** out);

// These terminate. The length; -1 when it does not fit.
int utils_formatIntTerminated(char* buffer, std::size_t size, std::int32_t value);
int utils_copyString(char* destination, std::size_t size, const char* source);
void utils_decimalText(char* buffer, std::uint32_t value);  // up to 11 bytes

std::size_t utils_base64Length(std::size_t length);
std::size_t utils_base64Encode(const void* bytes, std::size_t length, void* buffer,
                               std::size_t size);  // 0 when it does not fit

std::uint16_t utils_acceptContentType(std::uint32_t format);  // or `LWM2M_CONTENT_UNSUPPORTED`
std::uint8_t utils_bindingToFlags(const void* text, std::size_t length);  // 0 for a wrong letter
bool utils_sameSession(std::uint32_t a, std::uint32_t b);                 // and not 0
bool utils_checkAltPath(const char* text);
lwm2m_value_type utils_depthToType(int depth);
