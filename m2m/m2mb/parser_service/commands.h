// Between the sources of this component. A command is false for a failure; its row has the error.
#pragma once

#include <cstdint>

#include "m2m/m2mb/crypto/crypto.h"
#include "platform/modem/idl/at_parser.h"

using pcx_at_parser_req = at_parser_command_req;
using pcx_at_parser_resp = at_parser_command_resp;

namespace at_parser {

inline constexpr char kTestFile[] = "./sect_data";

bool read_item(const pcx_at_parser_req& in, pcx_at_parser_resp& out);
bool write_item(const pcx_at_parser_req& in, pcx_at_parser_resp& out);
bool write_deciphered_item(const pcx_at_parser_req& in, pcx_at_parser_resp& out);
bool delete_item(const pcx_at_parser_req& in, pcx_at_parser_resp& out);

bool agree_on_key(const pcx_at_parser_req& in, pcx_at_parser_resp& out);
bool check_digest(const pcx_at_parser_req& in, pcx_at_parser_resp& out);
bool check_sealed_file(const pcx_at_parser_req& in, pcx_at_parser_resp& out);  // sets the error

M2MB_CRYPTO_AES_T* agreed_key();  // null before the first agreement

}  // namespace at_parser
