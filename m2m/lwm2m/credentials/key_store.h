// The keys of the agents' accounts in the credential store, whose files nobody else can read.
#pragma once

namespace lwm2m {

// Gives the core this store. Once, before an agent runs; without it the accounts' files have the
// keys.
void register_key_store();

}  // namespace lwm2m
