// A host whose memory runs out at some point of a run: it learns of it, gets no wrong picture as a
// good one, can go on with another stream, and gets everything back in the end.

#include "support/byte_stream.h"
#include "support/stream_host.h"

namespace {

struct Failure {
  const char* stream;
  Threading threading;
  bool only_one;  // allocation fails, else all from there on
};

std::ostream& operator<<(std::ostream& out, const Failure& failure) {
  return out << failure.stream << ", " << failure.threading;
}

class OutOfMemory : public testing::TestWithParam<Failure> {};

// Decodes another stream, whose pictures take the places of the first one's, but are wider and have
// no SAO.
std::vector<OutputPicture> go_on(StreamHost& host) {
  static const std::string bytes = test_stream("pic_wide_1024x32");
  host.pictures.clear();
  host.control(CTRL_SET_SAO_MODE, 0);
  host.feed(bytes + bytes);
  host.end();
  return host.pictures;
}

TEST_P(OutOfMemory, EndsInAnErrorOrAMissingPicture) {
  const std::string bytes = test_stream(GetParam().stream);
  size_t pictures = 0;
  std::vector<OutputPicture> sequel;
  int allocations = 1;
  for (int failing = -1; failing < allocations; ++failing) {
    counting_host::start(failing, GetParam().only_one || failing < 0);
    StreamHost host(GetParam().threading);
    if (host.stream != nullptr) {
      host.start();
      host.feed(bytes);
      host.end();
      if (failing < 0) {
        allocations = counting_host::allocations;
        pictures = host.pictures.size();
      }
      const auto good = [](const OutputPicture& picture) { return picture.good(); };
      if (host.errors == 0) {
        EXPECT_EQ(host.pictures.size(), pictures) << failing;
        EXPECT_TRUE(std::all_of(host.pictures.begin(), host.pictures.end(), good)) << failing;
      }
      for (const OutputPicture& picture : host.pictures) {
        EXPECT_TRUE(picture.damaged || picture.good()) << picture << ", allocation " << failing;
      }
      EXPECT_EQ(host.error_codes & 1 << KQ_ERROR_MEMORY, host.errors ? 1u << KQ_ERROR_MEMORY : 0)
          << failing;
      EXPECT_EQ((host.states & KQ_STATE_ERROR) != 0, host.errors != 0) << failing;

      counting_host::fail_from = 1e9;
      if (failing < 0) sequel = go_on(host);
      EXPECT_EQ(go_on(host), sequel) << failing;
      host.close();
    }
    EXPECT_EQ(counting_host::blocks, 0) << failing;
  }
  EXPECT_GT(allocations, 20);
}

INSTANTIATE_TEST_SUITE_P(Runs, OutOfMemory,
                         testing::Values(Failure{"ra_gop8_idr", {0}, true},
                                         Failure{"ra_gop8_idr", {0}, false},
                                         Failure{"pic_16x240_ctb16_wpp", {0}, true},
                                         Failure{"qp_minus12_10bit_noise", {0}, true},
                                         Failure{"ra_gop8_idr", {1, 3}, true},
                                         Failure{"ra_gop8_idr", {1, 3}, false},
                                         Failure{"wpp_dependent_midrow", {2, 3}, true},
                                         Failure{"tiles_narrow", {1, 3}, true},
                                         Failure{"slice_header_extras", {2, 3}, true}));

// What one picture at a time needs, and little more, is enough for all modes: they then decode
// fewer at once.
TEST(LimitedMemory, LosesNoPicture) {
  for (const char* name : {"base_medium", "ra_gop8_idr", "tiles3x2_10bit"}) {
    const std::string bytes = test_stream(name);
    counting_host::start();
    const std::vector<OutputPicture> expected = decode(bytes);
    const size_t needed = counting_host::most_bytes;
    for (const Threading& threading : {Threading{0}, Threading{1, 1}, Threading{2, 1}}) {
      for (const int percent : {105, 115, 130, 160, 200}) {
        counting_host::start();
        counting_host::limit = needed * percent / 100;
        EXPECT_EQ(decode(bytes, threading), expected)
            << name << ", " << threading << ", " << percent << " %";
      }
    }
  }
  counting_host::start();
}

// Counts the good pictures, and no more: so it feeds as fast as they are decoded.
struct FastHost {
  static inline int good = 0;

  static uint8_t count(const void* record, void*) {
    good += static_cast<const picture_info_t*>(record)->decoding_error == 0;
    return 1;
  }
  static void* resources(const char* name) {
    return std::string_view(name) == "pic_output_callback" ? reinterpret_cast<void*>(count)
                                                           : StreamHost::resources(name);
  }
};

struct Join {
  const char* before;
  uint32_t sao_before;  // the host's mode
  const char* after;
};

// What comes first has filled the memory when larger pictures, more slices or SAO begin. Each mode
// gets by with less than it takes without a limit.
TEST(LimitedMemory, LosesNoPictureBehindAJoin) {
  const auto several = [](const char* name) {
    std::string result;
    for (int i = 0; i < 8; ++i) result += test_stream(name);
    return result;
  };
  for (const Join& join : {Join{"tiles3x2_10bit", KQ_FILTER_OFF, "tiles3x2_10bit"},
                           Join{"ra_gop8_idr", KQ_FILTER_ON, "tiles3x2_10bit"},
                           Join{"base_medium", KQ_FILTER_ON, "slices_midrow_nolf_ctb64"}}) {
    const std::string before = several(join.before), after = several(join.after);
    for (const Threading& threading : {Threading{0}, Threading{1, 8}}) {
      const auto count_good = [&](size_t limit) {
        counting_host::start();
        counting_host::limit = limit;
        FastHost::good = 0;
        StreamHost host(threading, FastHost::resources);
        host.start();
        host.control(CTRL_SET_SAO_MODE, join.sao_before);
        host.feed(before);
        host.control(CTRL_SET_SAO_MODE, KQ_FILTER_ON);
        host.feed(after);
        host.end();
        return FastHost::good;
      };
      const int expected = count_good(SIZE_MAX);
      const size_t taken = counting_host::most_bytes;
      for (const int percent : {85, 95}) {
        EXPECT_EQ(count_good(taken * percent / 100), expected)
            << join.before << ", " << join.after << ", " << threading << ", " << percent << " %";
      }
    }
  }
  counting_host::start();
}

// The host has less to give than before. What is left of other pictures, and of the tasks that
// decoded them, makes room for larger ones and for more slices.
TEST(LimitedMemory, TakesBackWhatIsLeftOver) {
  const std::pair<const char*, const char*> kPairs[] = {
      {"tiles_narrow", "tiles3x2_10bit"}, {"base_medium", "slices_bytes_dependent_bytes"}};
  for (const auto& [before, after] : kPairs) {
    const std::string earlier = test_stream(before), bytes = test_stream(after);
    counting_host::start();
    const std::vector<OutputPicture> expected = decode(bytes);
    const size_t needed = counting_host::most_bytes + (1 << 20);  // with a task for each worker
    for (const Threading& threading : {Threading{0}, Threading{1, 8}, Threading{2, 8}}) {
      counting_host::start();
      StreamHost host(threading);
      host.start();
      for (int i = 0; i < 12; ++i) host.feed(earlier);
      host.end();
      host.pictures.clear();
      for (const NalUnits& unit : access_units(split(bytes))) {
        host.feed(join(unit));
        counting_host::limit = needed;
      }
      host.end();
      EXPECT_EQ(host.pictures, expected) << before << ", " << after << ", " << threading;
    }
  }
  counting_host::start();
}

// Memory runs out when the pictures' size changes, and their old memory has gone by then. The next
// stream has the old size again.
TEST(OutOfMemoryAtAChangeOfSize, HurtsNoLaterStream) {
  const auto first_picture = [](const char* name) {
    return join(access_units(split(test_stream(name)))[0]);
  };
  const std::string bytes = first_picture("tiles_narrow");
  const std::string other = first_picture("tiles_slices_dependent");
  const std::vector<OutputPicture> expected = decode(bytes);
  for (const Threading& threading : kThreadings) {
    int allocations = 0;
    for (int failing = 0; failing <= allocations; ++failing) {
      counting_host::start();
      StreamHost host(threading);
      host.start();
      host.feed(bytes);
      host.end();
      counting_host::start(failing, false);
      host.feed(other);
      host.end();
      allocations = counting_host::allocations;
      counting_host::start();
      host.pictures.clear();
      host.feed(bytes);
      host.end();
      EXPECT_EQ(host.pictures, expected) << threading << ", allocation " << failing;
    }
    EXPECT_GT(allocations, 20) << threading;
  }
}

}  // namespace
