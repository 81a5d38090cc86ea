// The blobs of the image, made by the build.
#pragma once

#include "core/systemdrivers/properties/properties.h"

extern const DalPropChip dal_property_chips[];
