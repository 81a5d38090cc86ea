// Connects the platform's LwM2M client with its service for applications, and the daemon `atfwd`
// with the +M2M commands.
#pragma once

void lwm2m_hooks_install();
