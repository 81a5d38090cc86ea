// Who is told of a fatal error.
#pragma once

void fatal_notices_install();
