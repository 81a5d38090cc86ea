// One handler for each operation of the service. A handler builds a key context from the caller's
// credentials, the parameter list (parameters.cpp) and the blob, lets the algorithm's row work on
// it, and writes the response (responses.cpp). Results are those of ikeyrix.h.
//
// A blob is changed while it is checked, and put back.
#pragma once

#include <cstdint>

#include "keymaster/context/context.h"
#include "platform/secure/objects/objects.h"

const km::AlgorithmRow* km_algo_lookup(std::uint32_t algorithm);  // null: there is none

int genKeyHandler(trix_object credentials, km::Bytes parameters, km::Output& blob);
int importKeyHandler(trix_object credentials, km::Bytes parameters, std::uint32_t format,
                     km::Bytes key, km::Output& blob);
int exportKeyHandler(trix_object credentials, km::MutableBytes blob, std::uint32_t format,
                     km::Output& key);
int getKeyCharacteristics(trix_object credentials, km::MutableBytes blob, km::Output& map);

// `output` may be null. An operation ends with its finish, its abort or a failed update.
int operation_begin_handler(trix_object credentials, std::uint32_t purpose, km::MutableBytes blob,
                            km::Bytes parameters, km::Output* output, std::uint64_t* handle);
int operation_update_handler(std::uint64_t handle, km::Bytes input, km::Bytes parameters,
                             km::Output* output, std::uint32_t* consumed);
int operation_finish_handler(std::uint64_t handle, km::Bytes input, km::Bytes parameters,
                             km::Bytes signature, km::Output* output);
int operation_abort_handler(std::uint64_t handle);
