// What the host's settings do to the pictures of real streams.

#include "support/byte_stream.h"
#include "support/stream_host.h"

namespace {

using OrderCounts = std::vector<int32_t>;

bool all_good(const std::vector<OutputPicture>& pictures) {
  return std::all_of(pictures.begin(), pictures.end(),
                     [](const OutputPicture& picture) { return picture.good(); });
}

OrderCounts order_counts(const std::vector<OutputPicture>& pictures) {
  OrderCounts counts;
  for (const OutputPicture& picture : pictures) counts.push_back(picture.PicOrderCntVal);
  return counts;
}

// ---- Loop filters and vectors ----

struct Setting {
  uint32_t code;
  uint32_t value;
};

// The order counts of pictures that are not what the stream wants them to be.
OrderCounts changed_pictures(const std::string& bytes, std::initializer_list<Setting> settings,
                             const Threading& threading = {}) {
  StreamHost host(threading);
  for (const Setting& setting : settings) host.control(setting.code, setting.value);
  host.start();
  host.feed(bytes);
  host.end();
  std::erase_if(host.pictures, [](const OutputPicture& picture) { return picture.good(); });
  return order_counts(host.pictures);
}

// A filter that is off changes all pictures of the streams that use it, or those that no other
// refers to. Coarser vectors change those with vectors.
TEST(Settings, SwitchLoopFilters) {
  const OrderCounts none = {};
  const struct {
    const char* stream;
    OrderCounts non_reference;
    bool deblocks, has_sao;
  } cases[] = {{"fmt420_10bit", {1}, true, true},
               {"deblock_m3_p4", {1, 2}, true, false},
               {"nodeblock_sao_edge", {}, false, true},
               {"nodeblock_nosao", {}, false, false},
               {"ra_gop8_recovery_point", {}, true, true}};  // higher temporal layers refer to all
  for (const auto& test : cases) {
    SCOPED_TRACE(test.stream);
    const std::string bytes = test_stream(test.stream);
    const OrderCounts all = order_counts(decode(bytes));
    const OrderCounts& some = test.non_reference;
    const bool filters = test.deblocks || test.has_sao;
    for (const Threading& threading : kThreadings) {
      const auto changed = [&](uint32_t code, uint32_t value) {
        return changed_pictures(bytes, {{code, value}}, threading);
      };
      EXPECT_EQ(changed(CTRL_SET_DEBLOCKING_MODE, 0), test.deblocks ? all : none);
      EXPECT_EQ(changed(CTRL_SET_DEBLOCKING_MODE, 2), test.deblocks ? some : none);
      EXPECT_EQ(changed(CTRL_SET_SAO_MODE, 0), test.has_sao ? all : none);
      EXPECT_EQ(changed(CTRL_SET_SAO_MODE, 2), test.has_sao ? some : none);
      EXPECT_EQ(changed(CTRL_SET_LOOP_FILTER_MODE, 0), filters ? all : none);
      EXPECT_EQ(changed(CTRL_SET_LOOP_FILTER_MODE, 1), none);
      EXPECT_EQ(changed(CTRL_SET_DECODING_PRESET, 1), filters ? some : none);
      EXPECT_EQ(changed(CTRL_SET_DECODING_PRESET, 2), filters ? all : none);
    }
  }
}

TEST(Settings, PresetsMakeVectorsCoarser) {
  const std::string bytes = test_stream("nodeblock_nosao");
  const OrderCounts inter = {1, 2, 3, 4, 5};
  std::vector<std::vector<OutputPicture>> results;
  for (uint32_t preset = 0; preset < 6; ++preset) {
    StreamHost host;
    host.control(CTRL_SET_DECODING_PRESET, 4);
    host.control(CTRL_SET_DECODING_PRESET, preset);
    host.start();
    host.feed(bytes);
    host.end();
    EXPECT_EQ(all_good(host.pictures), preset != 3 && preset != 4) << preset;
    results.push_back(host.pictures);
  }
  EXPECT_NE(results[3], results[4]);
  EXPECT_EQ(changed_pictures(bytes, {{CTRL_SET_MV_PRECISION_MODE, 1}}), inter);
  EXPECT_EQ(changed_pictures(bytes, {{CTRL_SET_MV_PRECISION_MODE, 2}}), inter);
  EXPECT_EQ(changed_pictures(bytes, {{CTRL_SET_MV_PRECISION_MODE, 3}}), OrderCounts{});
}

// ---- Skipped pictures ----

// The pictures of the stream in decoding order: I8 b6 b5 b7 P12 B10 b9 b11 I16 B14 b13 b15 P20 B18
// b17 b19 I24 B22 b21 b23 P28 B26 b25 b27 P31 B30 b29, where b stands for those that no other
// refers to. The first three b need what came before I8.
TEST(Settings, SkipPictures) {
  const struct {
    uint32_t mode;
    uint32_t interval;
    OrderCounts output;
  } cases[] = {
      {1, 0, {8, 12, 16, 20, 24, 28}},  // P31 refers to a B picture
      {2, 0, {8, 16, 24}},
      {3, 0, {}},
      {4, 0, {8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30, 31}},
      {5, 3, {16}},  // the I pictures are the first, the ninth and the 17th
      {5, 17, {24}},
  };
  const std::string bytes = test_stream("start_at_cra");
  for (const auto& test : cases) {
    for (const Threading& threading : kThreadings) {
      StreamHost host(threading);
      uint32_t interval = test.interval;
      host.control(CTRL_START_DECODING, test.mode, &interval, sizeof interval);
      host.feed(bytes);
      host.end();
      EXPECT_EQ(order_counts(host.pictures), test.output) << test.mode << ", " << threading;
      EXPECT_TRUE(all_good(host.pictures)) << test.mode << ", " << threading;
      EXPECT_EQ(host.errors, 0u);
    }
  }
}

// The second sequence drops what still waits for output, and skipped pictures don't make others
// wait.
TEST(Settings, SkippedPicturesKeepTheirPlace) {
  const std::string bytes = test_stream("no_output_of_prior_pics");
  for (const uint32_t mode : {2, 4}) {
    StreamHost host;
    host.start(mode);
    host.feed(bytes);
    host.end();
    const OrderCounts counts = order_counts(host.pictures);
    ASSERT_GE(counts.size(), 2u) << mode;
    EXPECT_EQ(OrderCounts(counts.begin(), counts.begin() + 2), (OrderCounts{0, mode == 2 ? 0 : 2}))
        << mode;
  }
}

// The stream with a message for each picture, of unregistered user data and one byte.
NalUnits with_messages(const char* name) {
  NalUnits units;
  for (const NalUnit& unit : split(test_stream(name))) {
    if (unit.starts_picture()) units.push_back(nal_unit(kNalPrefixSei, "\x05\x01\x2a\x80"));
    units.push_back(unit);
  }
  return units;
}

// How many SEI messages the picture has that was output last.
unsigned count_messages(StreamHost& host) {
  sei_list_t messages = {};
  host.control(CTRL_GET_SEI_MESSAGES, 0, &messages, sizeof messages);
  const auto* next = reinterpret_cast<const uint8_t*>(messages.first);
  unsigned found = 0;
  for (uint32_t i = 0; i < messages.count; ++i) {
    const auto& message = *reinterpret_cast<const sei_message_t*>(next);
    found += message.payloadType == 5 && message.payloadSize == 1;
    next += sizeof message + message.payloadSize;
  }
  return found;
}

// In live video no picture is in hand when the rest of the damaged one comes.
TEST(Settings, LostPicturesOfLiveVideoTakeTheirMessagesAlong) {
  StreamHost host({KQ_THREADING_OFF, 1});
  host.control(CTRL_SET_INPUT_MODE, KQ_INPUT_ACCESS_UNITS);
  host.on_picture = [&](const picture_info_t&) { EXPECT_EQ(count_messages(host), 1u); };
  host.start();
  std::string access_unit;
  unsigned pictures = 0;
  for (const NalUnit& unit : with_messages("slice_header_extras")) {
    if (unit.type() == kNalPrefixSei && pictures > 0) {
      host.feed(access_unit);
      access_unit.clear();
    }
    const bool is_lost = unit.starts_picture() && pictures++ == 2;
    if (!is_lost) access_unit += join({unit});
  }
  host.feed(access_unit);
  host.end();
  EXPECT_EQ(host.pictures.size(), pictures - 1);
}

// Each picture takes its messages along, even those that name no layer.
TEST(Settings, LeaveOutTemporalLayers) {
  for (const char* name : {"ra_gop16_tlayers_cra", "ra_gop8_idr"}) {
    const NalUnits units = with_messages(name);
    const std::string bytes = join(units);
    for (const Threading& threading : kThreadings) {
      for (int layers = 1; layers <= 5; ++layers) {
        StreamHost host(threading);
        host.control(CTRL_SET_TEMPORAL_LAYERS, layers);
        host.on_picture = [&](const picture_info_t&) {
          EXPECT_EQ(count_messages(host), 1u) << name << ", " << layers << ", " << threading;
        };
        host.start();
        host.feed(bytes);
        host.end();
        const auto expected = std::count_if(units.begin(), units.end(), [&](const NalUnit& unit) {
          return unit.starts_picture() && (unit.bytes[1] & 7) <= layers;
        });
        EXPECT_EQ(host.pictures.size(), expected) << name << ", " << layers << ", " << threading;
        EXPECT_TRUE(all_good(host.pictures)) << name << ", " << layers << ", " << threading;
      }
    }
  }
}

// ---- Order and buffers ----

TEST(Settings, GivePicturesInDecodingOrder) {
  for (const Threading& threading : kThreadings) {
    StreamHost host(threading);
    host.control(CTRL_SET_OPTIONS, 0);
    host.start();
    host.feed(test_stream("start_at_cra"));
    host.end();
    EXPECT_EQ(order_counts(host.pictures),
              (OrderCounts{8,  12, 10, 9,  11, 16, 14, 13, 15, 20, 18, 17,
                           19, 24, 22, 21, 23, 28, 26, 25, 27, 31, 30, 29}));
  }
}

// Holds for streams without reordering.
TEST(Settings, GiveEachPictureWithItsOwnBuffer) {
  for (const char* name : {"wp_p_ldp_flash", "slices_bytes_dependent_bytes", "listmod_ldb"}) {
    const std::vector<NalUnits> pictures = access_units(split(test_stream(name)));
    for (const Threading& threading : {Threading{0}, Threading{2, 3}}) {
      StreamHost host(threading);
      host.control(CTRL_SET_INPUT_MODE, 2);
      host.start();
      for (size_t i = 0; i < pictures.size(); ++i) {
        host.feed(join(pictures[i]));
        EXPECT_EQ(host.pictures.size(), i + 1) << name << ", " << threading;
      }
      host.end();
      EXPECT_EQ(host.pictures.size(), pictures.size()) << name << ", " << threading;
      EXPECT_TRUE(all_good(host.pictures)) << name << ", " << threading;
    }
  }
}

// In this input mode no NAL unit needs a start code.
TEST(Settings, TakeEachBufferAsANalUnit) {
  for (const char* name : {"ra_gop8_idr", "tiles_slices_dependent"}) {
    const NalUnits units = split(test_stream(name));
    for (const Threading& threading : kThreadings) {
      StreamHost host(threading);
      host.control(CTRL_SET_INPUT_MODE, 1);
      host.start();
      for (const NalUnit& unit : units) host.feed(unit.bytes);
      host.end();
      EXPECT_EQ(host.pictures.size(), access_units(units).size()) << name << ", " << threading;
      EXPECT_TRUE(all_good(host.pictures)) << name << ", " << threading;
    }
  }
}

TEST(Settings, MayChangeAtEveryPicture) {
  const std::vector<NalUnits> pictures = access_units(split(test_stream("ra_gop8_idr")));
  StreamHost host;
  host.start();
  for (uint32_t i = 0; i < pictures.size(); ++i) {
    host.control(CTRL_SET_THREADING_MODE, i % 3);
    host.control(CTRL_SET_THREAD_COUNT, i % 4);
    host.control(CTRL_SET_PICTURE_POOL_SIZE, i * 10);
    host.control(CTRL_SET_INPUT_MODE, i / 3 % 3);
    host.feed(join(pictures[i]));
  }
  host.end();
  EXPECT_EQ(host.pictures, decode(test_stream("ra_gop8_idr")));
}

}  // namespace
