// Joins each virtual serial device to the modem's AT channel of its number, for an image without
// the serial bridge, which does this by the device mapper's choice.
#pragma once

void m2m_vsd_join_modem();  // once; the ports of both sides are registered
