// Mutates inputs as what they are: a host's script and a row of NAL units. Random changes of single
// bytes would mostly end up in slice data, and rarely leave a header that is still accepted.

#include <algorithm>
#include <random>
#include <vector>

#include "input.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t max_size);

namespace {

using bytes_t = std::vector<uint8_t>;
using random_t = std::minstd_rand;

// A limit of 0 gives 0 rather than a division by zero, but that is no valid index: callers rule
// out an empty container themselves.
size_t below(random_t& random, size_t limit) { return limit ? random() % limit : 0; }

// The NAL units without their start codes.
std::vector<bytes_t> split(std::span<const uint8_t> stream) {
  static constexpr uint8_t kStartCode[] = {0, 0, 1};
  std::vector<bytes_t> units;
  // Bytes ahead of the first start code belong to no unit and are dropped. The extra zero of a
  // four-byte start code stays with the unit before: 0 0 1 A 0 0 0 1 B becomes {A, 0} and {B}.
  auto start = std::search(stream.begin(), stream.end(), kStartCode, kStartCode + 3);
  while (start != stream.end()) {
    start += 3;
    const auto next = std::search(start, stream.end(), kStartCode, kStartCode + 3);
    units.emplace_back(start, next);
    start = next;
  }
  return units;
}

size_t write(std::span<const uint8_t> script, const std::vector<bytes_t>& units, uint8_t* data,
             size_t max_size) {
  bytes_t result(script.begin(), script.end());
  for (const bytes_t& unit : units) {
    // The first unit that doesn't fit ends the row, even if a shorter one behind it would fit:
    // units are written whole or left out.
    if (result.size() + 3 + unit.size() > max_size) break;
    result.insert(result.end(), {0, 0, 1});
    result.insert(result.end(), unit.begin(), unit.end());
  }
  std::copy(result.begin(), result.end(), data);
  return result.size();
}

// ---- Inside a NAL unit ----

void flip_bits(bytes_t& unit, size_t first, size_t end, random_t& random) {
  // The range may reach past the unit: 2 to 24 in a unit of 10 bytes means bytes 2 to 9.
  end = std::min(end, unit.size());
  if (first >= end) return;
  for (size_t count = 1 + below(random, 3); count > 0; --count) {
    unit[first + below(random, end - first)] ^= 1 << below(random, 8);
  }
}

// Everything behind moves by a bit, as it does when a header gets another element.
void insert_or_remove_bit(bytes_t& unit, random_t& random) {
  constexpr size_t kHeaderBytes = 40;
  if (unit.size() < 4) return;
  // The two bytes of the NAL header keep their place. In a unit of 100 bytes the position is 16 to
  // 319, so in bytes 2 to 39.
  const size_t position = 16 + below(random, 8 * (std::min(unit.size(), kHeaderBytes) - 2));
  const bool inserts = random() % 2;
  std::vector<bool> bits;
  for (size_t i = 0; i < 8 * unit.size(); ++i) {
    if (i == position && inserts) bits.push_back(random() % 2);
    if (i != position || inserts) bits.push_back(unit[i / 8] >> (7 - i % 8) & 1);
  }
  // The unit keeps its length: an inserted bit pushes the last one out, a removed one leaves a
  // zero at the end.
  bits.resize(8 * unit.size());
  for (size_t i = 0; i < unit.size(); ++i) {
    unit[i] = 0;
    for (size_t bit = 0; bit < 8; ++bit) unit[i] = unit[i] << 1 | bits[8 * i + bit];
  }
}

void mutate_freely(bytes_t& unit) {
  const size_t size = unit.size();
  // The 64 spare bytes let libFuzzer's mutator grow the unit; its result is the new size.
  unit.resize(size + 64);
  unit.resize(LLVMFuzzerMutate(unit.data(), size, unit.size()));
}

void mutate_unit(bytes_t& unit, random_t& random) {
  switch (random() % 8) {
    case 0:
      return flip_bits(unit, 0, 2, random);
    case 1:
    case 2:
      return flip_bits(unit, 2, 24, random);
    case 3:
      return flip_bits(unit, 2, unit.size(), random);
    case 4:
    case 5:
      return insert_or_remove_bit(unit, random);
    case 6:
      return unit.resize(below(random, unit.size()));
    default:
      return mutate_freely(unit);
  }
}

// ---- Rows of NAL units ----

void mutate_row(std::vector<bytes_t>& units, random_t& random) {
  if (units.empty()) return;
  const size_t from = below(random, units.size());
  const size_t to = below(random, units.size());
  switch (random() % 4) {
    case 0:
      units.erase(units.begin() + from);
      break;
    case 1:
      // The copy goes in front of the unit at to, so the last unit stays the last.
      units.insert(units.begin() + to, bytes_t(units[from]));
      break;
    case 2:
      std::swap(units[from], units[to]);
      break;
    case 3: {  // the head of one and the tail of another
      const bytes_t& source = units[from];
      bytes_t& target = units[to];
      // Both are cut at the same offset, so with two different units the target takes on the
      // source's length: 4 bytes of a 10-byte target and the last 26 of a 30-byte source make 30.
      const size_t cut = below(random, std::min(source.size(), target.size()));
      target = bytes_t(target.begin(), target.begin() + cut);
      target.insert(target.end(), source.begin() + cut, source.end());
      break;
    }
  }
}

host_script_t mutate_script(host_script_t script, random_t& random) {
  if (script.marker != kScriptMarker) {
    // An input without a script gets one with random settings, and that is the whole change.
    script = {.marker = kScriptMarker,
              .threading_mode = static_cast<uint8_t>(random()),
              .thread_count = static_cast<uint8_t>(random()),
              .image_seed = {static_cast<uint8_t>(random()), static_cast<uint8_t>(random())}};
    return script;
  }
  if (random() % 2) {
    host_action_t& action = script.actions[below(random, std::size(script.actions))];
    // Half of the draws are limited to 0 to 31, so about 9 in 16 events end up there.
    action.event = static_cast<uint8_t>(random() % (random() % 2 ? 32 : 256));
    action.kind = static_cast<uint8_t>(random());
    action.value = static_cast<uint8_t>(random());
    action.size = static_cast<uint8_t>(random());
  } else {
    // Offsets run from 1 to the last byte before the actions. Byte 0 is left alone, since a
    // damaged marker would make as_bytes drop the whole script.
    constexpr size_t kSettings = offsetof(host_script_t, actions) - 1;
    reinterpret_cast<uint8_t*>(&script)[1 + below(random, kSettings)] =
        random() % 3 ? static_cast<uint8_t>(random()) : 0;
  }
  return script;
}

std::span<const uint8_t> as_bytes(const host_script_t& script) {
  // Without the marker write gets no script bytes, and the output is NAL units alone. Otherwise
  // the span points into the caller's record, which has to outlive it.
  if (script.marker != kScriptMarker) return {};
  return {reinterpret_cast<const uint8_t*>(&script), sizeof script};
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size,
                                          unsigned seed) {
  random_t random(seed);
  const std::span<const uint8_t> input(data, size);
  // The script and the units are copies, so write may put the result over the input in data. All
  // choices come from the seed: the same call gives the same result.
  host_script_t script = script_of(input);
  std::vector<bytes_t> units = split(stream_of(input));
  if (random() % 6 == 0) script = mutate_script(script, random);
  for (size_t count = below(random, 3); count > 0; --count) {
    // Checked in each round, as the one before may have erased the last unit.
    if (units.empty() || random() % 4 == 0) {
      mutate_row(units, random);
    } else {
      mutate_unit(units[below(random, units.size())], random);
    }
  }
  return write(as_bytes(script), units, data, max_size);
}

// Joins two streams, or puts some NAL units of one among those of the other.
extern "C" size_t LLVMFuzzerCustomCrossOver(const uint8_t* data1, size_t size1,
                                            const uint8_t* data2, size_t size2, uint8_t* out,
                                            size_t max_size, unsigned seed) {
  random_t random(seed);
  const std::span<const uint8_t> input(data1, size1);
  const host_script_t script = script_of(input);
  std::vector<bytes_t> units = split(stream_of(input));
  const std::vector<bytes_t> others = split(stream_of({data2, size2}));
  const size_t first = below(random, others.size());
  // The run stays within the other input: with 5 units and first at 3, count is 1 or 2. With none
  // it would still be 1, hence the check before the insertion.
  const size_t count = 1 + below(random, others.size() - first);
  const size_t place = random() % 2 ? units.size() : below(random, units.size());
  if (!others.empty()) {
    units.insert(units.begin() + place, others.begin() + first, others.begin() + first + count);
  }
  return write(as_bytes(script), units, out, max_size);
}
