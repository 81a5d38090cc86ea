// The short messages that concern the agents. Each one that arrives is decoded (`pdu.h`) and looked
// at in a task of its own:
//
//     "BRN:F01," and a cipher text   enables the module maker's agent (`cipher.h`)
//     "BRN:FA1," and a cipher text   starts a firmware update
//     from a server's number         goes to that agent's CoAP layer (`m2m/lwm2m/push`)
//
// These are deleted, whatever comes of them. All others stay in the store.
//
// What came while the module was off waits there, too. At the first start of all it is only
// deleted: older firmware left everything unread, also what it had carried out. What a host has
// read by then stays, but for an F01 of the last week, or of any age while the clock is not set.
#pragma once

// Once, at start. `ini_path`, which may be null, names the settings with the APN class. -1: no
// messages come yet, since the modem is late; it is asked again until they do.
int lwm2m_sms_manager_init(const char* ini_path);
// Somebody can act on messages now, so those that came before are looked at.
void lwm2m_sms_take_unread();

// Enables the agent, as soon as the data context of its class is up.
void lwm2m_sms_activate_pdp();
void lwm2m_sms_enable_agent();  // at once
