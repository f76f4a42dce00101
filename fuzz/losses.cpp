// Loses, cuts, repeats and moves NAL units of streams at random, as a network does, jumps now and
// then, and holds every picture that comes out without an error mark against the whole stream's.
// In other rounds it joins and rearranges streams without losing anything, and then wants every
// picture right, without a mark, once and in order. Each round has a number of its own, its seed,
// and can be repeated alone.

#include <malloc.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <sstream>
#include <thread>

#include "apart.h"
#include "harmless_edits.h"
#include "loss_judge.h"
#include "true_recovery_points.h"

namespace {

namespace fs = std::filesystem;

// The defaults in brackets are set in options_t; both have to change together.
constexpr char kUsage[] =
    "losses [OPTION VALUE]... [STREAM or FOLDER]...\n"
    "  --seed       of the first round (1)\n"
    "  --rounds     how many (no end)\n"
    "  --seconds    how long (no end)\n"
    "  --processes  at the same time (one for each processor)\n"
    "  --with       a stream that the others are joined with (any of the others)\n"
    "  --largest    bytes of a stream that is taken from a folder (1000000)\n"
    "  --save       a folder for what was left of streams with a finding\n";

// Reads up to the first character that is no digit; text without a leading number gives 0.
unsigned number(const std::string& text) {
  return static_cast<unsigned>(std::strtoul(text.c_str(), nullptr, 10));
}

struct options_t {
  unsigned seed = 1;
  unsigned rounds = UINT_MAX;
  unsigned seconds = UINT_MAX;
  // May be 0 where the number of processors isn't known; run makes it 1 then.
  unsigned processes = std::thread::hardware_concurrency();
  uintmax_t largest = 1'000'000;  // streams beyond are left out
  std::string with;               // in place of another one of them
  std::string save;               // where damaged streams go
  std::vector<std::string> streams;
};

// ---- One round ----

std::string play(const whole_stream_t& whole, const loss_script_t& script, unsigned seed) {
  // The host and the judge must get the same list, so it is made once. The result is empty when
  // all is well.
  const std::vector<item_t> items = items_of(script, whole.units, whole.facts);
  return judge(whole, script, items, watch(whole.units, whole.facts, script, items, seed));
}

// Drops whatever a finding doesn't need.
void shrink(apart_t& apart, const whole_stream_t& whole, loss_script_t& script, unsigned seed,
            std::string& findings) {
  // Keeps the smaller script and its findings if it fails as well, and otherwise leaves both as
  // they were, so callers may ignore the result. Any finding will do: the last one may differ from
  // that which started the search.
  const auto still_fails = [&](const loss_script_t& smaller) {
    // Threads don't always meet in the same way.
    for (int tries = smaller.threading_mode == 0 ? 1 : 5; tries > 0; --tries) {
      std::string found = apart.run([&] { return play(whole, smaller, seed); });
      if (found.empty()) continue;
      findings = std::move(found);
      script = smaller;
      return true;
    }
    return false;
  };
  const auto drop_some = [&](auto member) {
    // From the last to the first: when an entry is dropped for good, the places of those not yet
    // tried stay the same. Of four edits, after 3 is gone, 2 is still the next one to try.
    for (size_t i = (script.*member).size(); i-- > 0;) {
      loss_script_t smaller = script;
      (smaller.*member).erase((smaller.*member).begin() + static_cast<std::ptrdiff_t>(i));
      still_fails(smaller);
    }
  };
  // Tried first because it pays off in all later steps: without threads one try is enough, with
  // them a script that no longer fails takes five.
  loss_script_t plain = script;
  plain.threading_mode = plain.input_mode = 0;
  still_fails(plain);
  drop_some(&loss_script_t::requests);
  drop_some(&loss_script_t::edits);
  while (script.parts.size() > 1) {
    loss_script_t smaller = script;
    smaller.parts.pop_back();
    // Edits of the part that went must go too, or they would name a part that isn't there. The
    // other indices stay right, as it was the last part.
    std::erase_if(smaller.edits,
                  [&](const edit_t& edit) { return edit.part >= smaller.parts.size(); });
    if (!still_fails(smaller)) break;
  }
  while (script.parts.size() > 1) {
    loss_script_t smaller = script;
    smaller.parts.erase(smaller.parts.begin());
    // The new first part has nothing before it to jump from.
    smaller.parts[0].jump = jump_t::none;
    // These have to be gone before the indices are lowered, as 0 would wrap around to the largest
    // unsigned. Edits of parts 0, 1 and 2 become none, 0 and 1.
    std::erase_if(smaller.edits, [](const edit_t& edit) { return edit.part == 0; });
    for (edit_t& edit : smaller.edits) --edit.part;
    if (!still_fails(smaller)) break;
  }
}

// ---- Rounds ----

std::string read_file(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) {
    std::fprintf(stderr, "%s can't be read.\n", path.c_str());
    // Nothing is flushed by _exit, but stderr isn't buffered, so the message is out.
    _exit(2);
  }
  std::ostringstream content;
  content << file.rdbuf();
  return std::move(content).str();
}

// Writes the units in the order in which the host gets them, cut ones with the bytes that are
// left. Jumps have no bytes and are left out, so the file alone doesn't repeat a discard or a
// reset.
void save(const std::string& path, const whole_stream_t& whole, const loss_script_t& script) {
  NalUnits units;
  for (const item_t& item : items_of(script, whole.units, whole.facts)) {
    if (item.jump == jump_t::none) {
      units.push_back({whole.units[item.unit].bytes.substr(0, item.size)});
    }
  }
  std::ofstream(path, std::ios::binary) << join(units);
}

// Each process takes every nth round.
class player_t {
 public:
  player_t(const options_t& options, unsigned process)
      : options_(options),
        process_(process),
        end_(std::chrono::steady_clock::now() + std::chrono::seconds(options.seconds)) {}

  // Whether all was well.
  bool run() {
    // run_rounds stops at a finding, and the loop goes on with this process's next round. Process
    // 3 of 8 plays 3, 11, 19 and so on; after a finding in 11 it continues with 19.
    unsigned with_findings = 0;
    unsigned round = process_;
    for (;; round = apart_.round() + options_.processes) {
      std::string findings = apart_.run([&] { return run_rounds(round); });
      if (findings.empty()) break;
      report(options_.seed + apart_.round(), findings);
      ++with_findings;
    }
    // The last round that was noted is the one that wasn't played any more. When process 3 of 8
    // stops at 27, (27 - 3) / 8 gives the three rounds 3, 11 and 19.
    std::printf("process %u: %u rounds, %u with findings\n", process_,
                (apart_.round() - process_) / options_.processes, with_findings);
    std::fflush(stdout);
    return with_findings == 0;
  }

 private:
  // Plays rounds until one has findings, which it returns.
  std::string run_rounds(unsigned round) {
    for (;; round += options_.processes) {
      // Noted before the limits are checked: run takes the number from here, both to name a
      // finding's seed and to count the rounds at the end.
      apart_.start_round(round);
      if (round >= options_.rounds || std::chrono::steady_clock::now() >= end_) return {};
      const unsigned seed = options_.seed + round;
      const whole_stream_t& whole = stream(path_of(seed));
      if (whole.pictures.empty()) continue;  // refused
      // Such a stream can't be judged with losses, so this is a finding by itself. report doesn't
      // try to shrink it.
      if (!whole.is_sound) return "  MARKED AS A WHOLE\n";
      const round_t made = make_round(seed);
      std::string findings = play(made.whole, made.script, seed);
      if (!findings.empty()) return findings;
    }
  }

  // `whole` refers to an entry of streams_ or to joined_. In the second case it is good only until
  // the next call of make_round.
  struct round_t {
    const whole_stream_t& whole;
    loss_script_t script;
  };
  // Depends on nothing but the seed and the options. report relies on that: it gets only text from
  // the failed round and makes the script a second time.
  round_t make_round(unsigned seed) {
    random_t random(seed);
    const whole_stream_t& whole = stream(path_of(seed));
    // Three rounds in five lose something, the other two join and rearrange. A stream that isn't
    // sound goes the first way without a draw.
    if (!whole.is_sound || random() % 5 > 1) {
      return {whole, make_script(whole.units, whole.facts, random)};
    }
    const whole_stream_t& other = stream(other_path_of(seed));
    // When the other stream has marked pictures of its own, the first one is joined with itself,
    // as a harmless round needs every picture unmarked.
    joined_ = joined(whole, other.is_sound ? other : whole);
    return {*joined_, make_harmless_script(*joined_, random)};
  }

  void report(unsigned seed, std::string findings) {
    // `whole` stays a reference, while `smallest` is a script of its own that shrink may change.
    auto [whole, smallest] = make_round(seed);
    if (whole.is_sound) shrink(apart_, whole, smallest, seed, findings);
    std::string path = path_of(seed);
    std::printf("%s\n", path.c_str());
    if (smallest.is_harmless) {
      // The other stream's units come behind those of the first, so a part that begins at this
      // number or later plays the other one.
      const size_t units = stream(path).units.size();
      if (std::any_of(smallest.parts.begin(), smallest.parts.end(),
                      [&](const part_t& part) { return part.first >= units; })) {
        std::printf("  NAL units from %zu on: %s\n", units, other_path_of(seed).c_str());
      }
      path = "--with " + other_path_of(seed) + " " + path;
    }
    // The line repeats the round: with one round, the round number is 0 and the seed is the given
    // one, and with one stream every seed picks it. For joined streams `path` already holds the
    // --with option.
    std::printf("%s%s  again: losses --seed %u --rounds 1 %s\n\n",
                describe(smallest, whole.units).c_str(), findings.c_str(), seed, path.c_str());
    std::fflush(stdout);
    if (!options_.save.empty()) {
      save(options_.save + "/" + std::to_string(seed) + ".265", whole, smallest);
    }
  }

  const std::string& path_of(unsigned seed) const {
    return options_.streams[seed % options_.streams.size()];
  }
  const std::string& other_path_of(unsigned seed) const {
    // The first number of a fresh generator picks the stream, so the choice doesn't depend on how
    // many draws make_round has made. It may be the same stream again.
    return options_.with.empty() ? path_of(random_t(seed)()) : options_.with;
  }
  // Reads and decodes a stream at its first use and keeps it. References that were handed out stay
  // good when others are added, as a map doesn't move its entries and an object is replaced only
  // before its first return.
  const whole_stream_t& stream(const std::string& path) {
    std::unique_ptr<whole_stream_t>& stream = streams_[path];
    if (stream) return *stream;
    stream = std::make_unique<whole_stream_t>(split(read_file(path)));
    if (!stream->is_sound) return *stream;
    NalUnits units = with_true_recovery_points(*stream);
    // Another number of units means that some came or went. Facts and pictures go by unit number,
    // so the stream has to be looked at anew.
    if (units.size() != stream->units.size()) {
      stream = std::make_unique<whole_stream_t>(std::move(units));
    }
    return *stream;
  }

  const options_t& options_;
  const unsigned process_;
  // No limit means UINT_MAX seconds, some 136 years, which still fits a clock that counts
  // nanoseconds in 64 bits.
  const std::chrono::steady_clock::time_point end_;
  apart_t apart_;
  std::map<std::string, std::unique_ptr<whole_stream_t>> streams_;
  std::optional<whole_stream_t> joined_;  // two of them, for this round
};

int run(options_t& options) {
  // A seed picks its stream by place, and folders are listed in no certain order. Sorting gives
  // the same seed the same stream in each run.
  std::sort(options.streams.begin(), options.streams.end());
  if (options.streams.empty()) {
    std::fputs("There is no stream.\n", stderr);
    return 2;
  }
  // A process beyond the number of rounds would have nothing to play: 16 processors and 3 rounds
  // make 3 processes.
  options.processes = std::clamp(options.processes, 1u, options.rounds);
  std::vector<pid_t> children;
  for (unsigned i = 0; i < options.processes; ++i) {
    const pid_t child = fork();
    // The child must not come back into this loop, where it would start children of its own.
    if (child == 0) _exit(player_t(options, i).run() ? 0 : 1);
    if (child > 0) children.push_back(child);
  }
  // A fork that failed isn't in the list, so too few children already mean that not all is well.
  bool is_well = children.size() == options.processes;
  for (const pid_t child : children) {
    int status = 0;
    waitpid(child, &status, 0);
    // The status is 0 only for a child that ended by itself with 0; findings and signals both make
    // it something else.
    is_well = is_well && status == 0;
    if (WIFSIGNALED(status)) std::printf("a process died: %s\n", strsignal(WTERMSIG(status)));
  }
  return is_well ? 0 : 1;
}

void add_streams(options_t& options, const fs::path& path) {
  if (!fs::is_directory(path)) {
    // A file that is named itself is taken whatever its ending or size; both count only for what
    // is found in folders.
    options.streams.push_back(path);
    return;
  }
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(path)) {
    const fs::path ending = entry.path().extension();
    if ((ending == ".265" || ending == ".bit") && entry.file_size() <= options.largest) {
      options.streams.push_back(entry.path());
    }
  }
}

}  // namespace

int main(int count, char** arguments) {
  const rlimit no_core = {};  // a crash is known by its round
  setrlimit(RLIMIT_CORE, &no_core);
  // Rounds take the same memory again and again: to map it anew would take most of the time.
  mallopt(M_MMAP_THRESHOLD, INT_MAX);
  // The heap isn't given back when a round ends, and the next line makes it grow by 64 MiB more
  // than is needed, so that it seldom has to grow.
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  mallopt(M_TOP_PAD, 64 << 20);
  options_t options;
  const std::map<std::string, std::function<void(const std::string&)>> kOptions = {
      {"--seed", [&](const std::string& value) { options.seed = number(value); }},
      {"--rounds", [&](const std::string& value) { options.rounds = number(value); }},
      {"--seconds", [&](const std::string& value) { options.seconds = number(value); }},
      {"--processes", [&](const std::string& value) { options.processes = number(value); }},
      {"--largest", [&](const std::string& value) { options.largest = number(value); }},
      {"--with", [&](const std::string& value) { options.with = value; }},
      {"--save", [&](const std::string& value) { options.save = value; }}};
  std::vector<std::string> paths;
  for (int i = 1; i < count; ++i) {
    const std::string argument = arguments[i];
    // Whatever doesn't begin with a dash is a path, and may stand before, between or behind the
    // options.
    if (argument[0] != '-') {
      paths.push_back(argument);
      continue;
    }
    const auto option = kOptions.find(argument);
    // Every option takes a value, so one at the very end is refused like an unknown one.
    if (option == kOptions.end() || i + 1 == count) {
      std::fputs(kUsage, stderr);
      return 2;
    }
    option->second(arguments[++i]);
  }
  if (paths.empty()) paths.push_back(KQ_TEST_STREAMS);
  // Folders are searched only now, so --largest also holds for those that were named before it.
  for (const std::string& path : paths) add_streams(options, path);
  return run(options);
}
