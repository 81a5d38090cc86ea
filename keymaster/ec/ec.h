// EC keys on P-224, P-256, P-384 and P-521. A signature is r and s, each as long as a coordinate.
#pragma once

#include "keymaster/context/context.h"

namespace km {

extern const AlgorithmRow kEcRow;

}  // namespace km
