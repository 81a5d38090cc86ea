// Finding a value in a blob, apart from the chip at hand.
#pragma once

#include "core/systemdrivers/properties/properties.h"

// The last record of `chips` with that id, or null.
const DALPROP_PropsInfo* dal_props_of(const DalPropChip* chips, std::uint32_t chip_id);

// What `DalSys_GetPropertyValue` does, on a chip of that version.
int dal_property_value(const DalPropHandle& handle, std::uint32_t chip_version, const char* name,
                       std::uint32_t id, DalPropVar* value);

// Offset of the block of a numbered device, 0 when there is none.
std::uint32_t dal_property_block(const DALPROP_PropsInfo& info, std::uint32_t device);

[[gnu::format(printf, 1, 2)]] void dal_property_failed(const char* format, ...);
