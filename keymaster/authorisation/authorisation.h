// Who may use a key's secret, how often and when. An operation on the public key needs none of it.
#pragma once

#include "keymaster/context/context.h"

// Counts as a use of the key.
[[nodiscard]] int user_auth_begin(km::KeyContext& context);
[[nodiscard]] int user_auth_update(km::KeyContext& context);
[[nodiscard]] int user_auth_finish(km::KeyContext& context);
