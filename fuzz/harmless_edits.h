#pragma once
// What a source may do to streams without losing anything: join, cut, loop, thin out and repeat
// them, and put in what means nothing.

#include "loss_judge.h"

// The NAL units of two streams, and behind them those that harmless edits put in.
whole_stream_t joined(const whole_stream_t& one, const whole_stream_t& other);

loss_script_t make_harmless_script(const whole_stream_t& whole, random_t& random);

void apply_harmless(const edit_t& edit, const NalUnits& units,
                    const std::vector<unit_facts_t>& facts, std::vector<item_t>& items);
