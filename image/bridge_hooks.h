// What the serial bridge and the AT forwarding daemon call in the layers above them.
#pragma once

void bridge_hooks_install();  // before the start-up groups
