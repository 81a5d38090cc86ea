// The MQTT client's start. Its users find the calls in dxi_mqtt.h.
//
// The way through this folder: requests.cpp checks what a module asks, and service.cpp keeps the
// clients and calls them back. Below them lies the engine (engine.h): connect.cpp begins and ends
// connections, transmit.cpp and receive.cpp move their packets, subscriptions.cpp and persist.cpp
// keep what is subscribed, and task.cpp serves them all in rounds.
#pragma once

#include "core/kernel/dxi/dxi.h"

int mqtt_init();                  // start-up row; 0 or -1
void mqtt_task(void (*ready)());  // the task "mqtt"; does not return

extern const kron_dxi_handler mqtt_dxi_dispatch;  // for both of its blocks
