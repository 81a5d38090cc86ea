/*
 * Gives the rings of recent timer events storage that starts out zeroed.
 */
#include "core/services/timer/history.h"

TimerHistory timer_history;
