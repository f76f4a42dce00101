#pragma once

#include "loss_judge.h"

// Where a stream refreshes its pictures bit by bit, gives it recovery point messages, whose counts
// are found by trying. Any other stream comes back as it is.
NalUnits with_true_recovery_points(const whole_stream_t& whole);
