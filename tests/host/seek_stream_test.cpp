// From every random access point on, however the host got there, the pictures are those of an
// uninterrupted run.

#include <thread>

#include "support/byte_stream.h"
#include "support/stream_host.h"

namespace {

struct WayToSeek {
  const char* name;
  void (*leave)(StreamHost& host);
  bool keeps_parameter_sets;
};

std::ostream& operator<<(std::ostream& out, const WayToSeek& way) { return out << way.name; }

class Seek : public testing::TestWithParam<WayToSeek> {};

TEST_P(Seek, GivesThePicturesOfAnUninterruptedRun) {
  for (const char* name : {"ra_gop16_tlayers_cra", "ra_gop8_idr", "start_at_cra", "eos_eob",
                           "bla_w_lp_midstream", "pcm_lfon_intra"}) {
    const NalUnits units = split(test_stream(name));
    const std::vector<OutputPicture> all = decode(join(units));
    for (const Threading& threading : kThreadings) {
      StreamHost host(threading);
      host.start();
      bool is_first = true;
      for (size_t i = 0; i < units.size(); ++i) {
        if (!units[i].is_random_access_point()) continue;
        const auto start = units.begin() + access_unit_start(units, i);
        const auto next = std::find_if(units.begin() + i + 1, units.end(), [](const NalUnit& unit) {
          return unit.is_random_access_point();
        });
        // What an uninterrupted run gives before, and leading pictures that need it.
        size_t skipped = decode(join({units.begin(), start})).size();
        if (units[i].type() == kNalCra && !is_first) {
          skipped += std::count_if(units.begin() + i, next, [](const NalUnit& unit) {
            return unit.is_rasl() && unit.starts_picture();
          });
        }
        is_first = false;

        // Some of the stream before, so that pictures are in every stage.
        host.feed(join({units.begin(), units.begin() + units.size() * 2 / 3}));
        GetParam().leave(host);
        host.pictures.clear();
        NalUnits rest(start, units.end());
        if (!GetParam().keeps_parameter_sets) {
          std::copy_if(units.begin(), start, std::inserter(rest, rest.begin()),
                       [](const NalUnit& unit) { return unit.is_parameter_set(); });
        }
        host.feed(join(rest));
        host.end();
        EXPECT_EQ(host.pictures, std::vector(all.begin() + skipped, all.end()))
            << name << " from NAL unit " << i << ", " << threading;
      }
      EXPECT_EQ(host.errors, 0u);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(
    Ways, Seek,
    testing::Values(
        WayToSeek{"Discard", [](StreamHost& host) { EXPECT_EQ(host.control(CTRL_DISCARD), 0u); },
                  true},
        WayToSeek{"ResetCode",
                  [](StreamHost& host) {
                    EXPECT_EQ(host.control(CTRL_RESET), 0u);
                    EXPECT_EQ(host.control(CTRL_START_DECODING), 0u);
                  },
                  false},
        WayToSeek{"ResetSlot", [](StreamHost& host) { host.stream->reset(host.stream); }, false},
        WayToSeek{"End", [](StreamHost& host) { host.end(); }, true}),
    [](const testing::TestParamInfo<WayToSeek>& way) { return std::string(way.param.name); });

// A player that steps through a video wants each picture at once, and then goes on.
TEST(End, LeavesAStreamThatGoesOnAsItIs) {
  const std::string bytes = test_stream("aud_vps_period");
  for (const Threading& threading : kThreadings) {
    StreamHost host(threading);
    host.start();
    for (const NalUnits& picture : access_units(split(bytes))) {
      host.feed(join(picture));
      host.end();
    }
    EXPECT_EQ(host.pictures, decode(bytes)) << threading;
  }
}

// In one file slices follow each other, in the next one each has a delimiter before it.
TEST(End, ForgetsHowAStreamDividesItsPictures) {
  const std::string bytes = test_stream("slices4_wpp");
  NalUnits divided;
  for (const NalUnit& unit : split(bytes)) {
    if (unit.is_slice()) divided.push_back(nal_unit(kNalAud, "\x50"));
    divided.push_back(unit);
  }
  for (const Threading& threading : kThreadings) {
    StreamHost host(threading);
    host.start();
    host.feed(bytes);
    host.end();
    host.pictures.clear();
    host.feed(join(divided));
    host.end();
    EXPECT_EQ(host.pictures, decode(bytes)) << threading;
  }
}

// Many encoders send a recovery point with each CRA picture. Its leading pictures lack references
// all the same.
TEST(Discard, SkipsThePicturesThatNeedDroppedOnes) {
  const NalUnits plain = split(test_stream("start_at_cra"));
  NalUnits with_recovery_points;
  for (const NalUnit& unit : plain) {
    if (unit.type() == kNalCra) {
      with_recovery_points.push_back(nal_unit(kNalPrefixSei, "\x06\x01\xd0\x80"));
    }
    with_recovery_points.push_back(unit);
  }
  const std::vector<OutputPicture> all = decode(join(plain));
  for (const NalUnits& units : {plain, with_recovery_points}) {
    auto cut = units.begin();
    for (int pictures = 0; pictures < 6; ++cut) pictures += cut->starts_picture();
    for (const Threading& threading : {Threading{0}, Threading{1, 3}}) {
      StreamHost host(threading);
      host.start();
      host.feed(join({units.begin(), cut}));
      host.control(CTRL_DISCARD);
      host.pictures.clear();
      host.feed(join({cut, units.end()}));
      host.end();
      // The stream has the order counts 8 to 31, and its next CRA picture 16.
      EXPECT_EQ(host.pictures, std::vector(all.begin() + 8, all.end())) << threading;
      EXPECT_EQ(host.errors, 0u);
    }
  }
}

// The pictures before the first CRA picture behind the start are harmless to miss, and so are those
// of its leading pictures that need them. What gets lost later isn't.
TEST(Discard, DoesNotExcuseLaterLosses) {
  const NalUnits units = split(test_stream("start_at_cra"));
  std::vector<size_t> pictures;  // in decoding order: those with the order counts
  for (size_t i = 0; i < units.size(); ++i) {
    if (units[i].starts_picture()) pictures.push_back(i);
  }
  const size_t b10 = pictures[5], p20 = pictures[12];
  NalUnits damaged(units.begin() + static_cast<ptrdiff_t>(b10), units.end());
  damaged.erase(damaged.begin() + static_cast<ptrdiff_t>(p20 - b10));
  for (const Threading& threading : {Threading{0}, Threading{1, 3}}) {
    StreamHost host(threading);
    host.start();
    for (int seek = 0; seek < 2; ++seek) {
      host.feed(join(units));
      host.control(CTRL_DISCARD);
    }
    host.pictures.clear();
    host.feed(join(damaged));
    host.end();
    std::vector<int32_t> marked;
    for (const OutputPicture& picture : host.pictures) {
      if (picture.damaged) marked.push_back(picture.PicOrderCntVal);
    }
    EXPECT_EQ(host.pictures.size(), 15u) << threading;
    EXPECT_EQ(marked, (std::vector<int32_t>{17, 18, 19, 21, 22, 23})) << threading;
  }
}

// After a change of channel the order counts of the first pictures may not fit those behind them:
// skipped as they are, they must not keep the next ones from their order.
TEST(Discard, KeepsTheOrderOfPicturesBehindSkippedOnes) {
  const std::vector<NalUnits> channel = access_units(split(test_stream("gradual_refresh")));
  const std::vector<NalUnits> next = access_units(split(test_stream("ra_gop8_recovery_point")));
  std::string bytes;
  for (const NalUnit& unit : next[0]) bytes += unit.is_parameter_set() ? join({unit}) : "";
  for (size_t i = 3; i < next.size(); ++i) bytes += join(next[i]);
  for (size_t watched = 130; watched < 136; ++watched) {
    StreamHost host(kThreadings[watched % 3]);
    host.start();
    for (size_t i = 0; i < watched; ++i) host.feed(join(channel[i]));
    host.control(CTRL_DISCARD);
    host.pictures.clear();
    host.feed(bytes);
    host.end();
    std::vector<int32_t> order_counts;
    for (const OutputPicture& picture : host.pictures) {
      order_counts.push_back(picture.PicOrderCntVal);
    }
    EXPECT_EQ(order_counts, (std::vector<int32_t>{9, 10, 11, 12, 13, 14, 15, 16})) << watched;
  }
}

// A stream may be joined at a picture from which no other counts. With few bits of order count, the
// next ones would otherwise seem to come long before it.
TEST(Start, InTheMiddleKeepsTheOrder) {
  const NalUnits units = split(test_stream("poclsb4_wrap"));
  for (size_t first = 3; first < units.size(); ++first) {
    if (!units[first].starts_picture()) continue;
    NalUnits joined(units.begin(), units.begin() + 3);
    ASSERT_TRUE(std::all_of(joined.begin(), joined.end(), std::mem_fn(&NalUnit::is_parameter_set)));
    joined.insert(joined.end(), units.begin() + static_cast<ptrdiff_t>(first), units.end());
    const std::vector<OutputPicture> pictures = decode(join(joined), kThreadings[first % 3]);
    EXPECT_TRUE(std::is_sorted(pictures.begin(), pictures.end(), [](const auto& a, const auto& b) {
      return a.PicOrderCntVal < b.PicOrderCntVal;
    })) << first;
  }
}

// Keeps the only worker busy after the first picture, until the host drops the others.
class BusyHost : public StreamHost {
 public:
  BusyHost() : StreamHost({1, 1}, functions) {}

  std::vector<int32_t> decoded;  // the order counts of pic_decoded, and which of them weren't
  std::vector<bool> dropped;
  std::atomic<unsigned> started = 0;  // pictures that came to pic_callback
  std::atomic<bool> is_busy = false;
  unsigned skipped = 0;    // pictures
  unsigned unwritten = 0;  // and of those, with samples that nobody has written
  // With one worker pictures_at_once (src/api/decoder_pictures.cpp) is 3, and the engine takes one
  // more that waits for its turn.
  static constexpr unsigned kInFlight = 4;
  static constexpr uint8_t kFresh = 1;  // what new memory holds; no sample there has that value

 private:
  static BusyHost& of(void* context) {
    return *static_cast<BusyHost*>(static_cast<StreamHost*>(context));
  }
  static void* functions(const char* name) {
    const kq_callback_t start = [](const void*, void* context) {
      ++of(context).started;
      return uint8_t{1};
    };
    const kq_callback_t finish = [](const void* record, void* context) {
      BusyHost& host = of(context);
      const auto& picture = *static_cast<const picture_info_t*>(record);
      EXPECT_FALSE(picture.decoding_error);
      host.decoded.push_back(picture.PicOrderCntVal);
      host.dropped.push_back(picture.not_output);
      host.is_busy = true;
      // A discard hands over the picture in hand last; resetting and closing give no such sign.
      for (int i = 0; host.decoded.size() == 1 && host.started <= kInFlight && i < 500; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
      return uint8_t{1};
    };
    const kq_callback_t skip = [](const void* record, void* context) {
      const auto& picture = *static_cast<const picture_info_t*>(record);
      ++of(context).skipped;
      of(context).unwritten += picture.plane[0][0] == kFresh;
      return uint8_t{1};
    };
    const auto take = [](uint64_t size) {
      void* const block = counting_host::take(size);
      // Planes are smaller here; some larger blocks are only asked for.
      return block ? std::memset(block, kFresh, std::min<uint64_t>(size, 1 << 20)) : nullptr;
    };
    if (std::string_view(name) == "malloc") return reinterpret_cast<void*>(+take);
    if (std::string_view(name) == "pic_skipped_callback") return reinterpret_cast<void*>(skip);
    if (std::string_view(name) == "pic_callback") return reinterpret_cast<void*>(start);
    if (std::string_view(name) == "pic_decoded_callback") return reinterpret_cast<void*>(finish);
    return resources(name);
  }
};

TEST(DroppedPictures, AreReportedInOrderAndNeverSeen) {
  const std::string bytes = test_stream("ra_gop8_idr");
  const NalUnits units = split(bytes);
  auto end = units.begin();
  for (unsigned pictures = 0; pictures <= BusyHost::kInFlight; ++end) {
    pictures += end->starts_picture();
  }
  ++end;  // the last slice is whole when something follows
  const struct {
    const char* name;
    void (*leave)(StreamHost& host);
    std::vector<int32_t> decoded;
  } ways[] = {{"discard", [](StreamHost& host) { host.control(CTRL_DISCARD); }, {0, 8, 4, 2, 1}},
              {"reset", [](StreamHost& host) { host.stream->reset(host.stream); }, {0, 8, 4, 2}},
              {"close", [](StreamHost& host) { host.close(); }, {0, 8, 4, 2}}};
  for (const auto& way : ways) {
    SCOPED_TRACE(way.name);
    BusyHost host;
    host.start();
    host.feed(join({units.begin(), end}));
    while (!host.is_busy) std::this_thread::yield();
    way.leave(host);
    EXPECT_EQ(host.decoded, way.decoded);
    std::vector<bool> all_but_first(way.decoded.size(), true);
    all_but_first[0] = false;
    EXPECT_EQ(host.dropped, all_but_first);
    EXPECT_TRUE(host.pictures.empty());
    if (!host.stream) continue;
    // The memory of dropped pictures goes to the next ones.
    host.start(KQ_SKIP_ALL);
    host.feed(bytes);
    host.end();
    EXPECT_GT(host.skipped, 0u);
    EXPECT_EQ(host.unwritten, 0u);
    host.start();
    host.feed(bytes);
    host.end();
    EXPECT_EQ(host.pictures, decode(bytes));
    EXPECT_EQ(host.errors, 0u);
  }
}

}  // namespace
