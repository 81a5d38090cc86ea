// The script's step `follow PIPE`: whoever writes lines into that named pipe tells the modem what
// happens to it now.
#pragma once

#include "platform/modem/script/script.h"

namespace modem {

Action read_follow(Words& words);

}  // namespace modem
