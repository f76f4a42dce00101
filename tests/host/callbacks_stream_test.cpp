// What a host is told, and may ask, while real streams run.

#include <map>
#include <thread>

#include "support/byte_stream.h"
#include "support/stream_host.h"

namespace {

// ---- Callbacks ----

// Keeps what every callback says.
class ListeningHost : public StreamHost {
 public:
  // The base class gets the lookup below, which puts the logging callbacks in place of its own.
  explicit ListeningHost(const Threading& threading = {}) : StreamHost(threading, functions) {}

  std::vector<std::string> parsed;   // on the host's thread, as the bytes are read
  std::vector<std::string> leaving;  // likewise, as pictures are output or skipped
  std::vector<std::string> decoded;  // on any thread, but one at a time

 protected:
  // Lets a derived host bring its own lookup and still use the logs.
  ListeningHost(const Threading& threading, kq_resource_function_t others)
      : StreamHost(threading, others) {}

  using Log = std::vector<std::string> ListeningHost::*;
  // Joins the name and the values with spaces and appends the line to the chosen log, so a skipped
  // picture with order count 5 and no error gives "skipped 5 0". The context is a StreamHost
  // pointer, so it is cast back to that type before the step down to ListeningHost. The 0 returned
  // here is the answer of the callback.
  template <class... Values>
  static uint8_t add(void* context, Log log, const char* name, Values... values) {
    std::string line = name;
    ((line += ' ' + std::to_string(values)), ...);
    (static_cast<ListeningHost*>(static_cast<StreamHost*>(context))->*log).push_back(line);
    return 0;
  }
  // The cast is unchecked: the type must be the one that belongs to the callback's name.
  template <class Record>
  static const Record& as(const void* record) {
    return *static_cast<const Record*>(record);
  }

  // Answers a lookup by name. Names that aren't in the table go on to StreamHost::resources. The
  // lambdas capture nothing, since they have to convert to plain function pointers, and reach the
  // host through the context.
  static void* functions(const char* name) {
    static const std::map<std::string_view, kq_callback_t> callbacks = {
        {"nalu_callback",
         [](const void* record, void* context) {
           return add(context, &ListeningHost::parsed, "nalu",
                      as<nal_header_t>(record).nal_unit_type);
         }},
        {"vps_callback",
         [](const void* record, void* context) {
           return add(context, &ListeningHost::parsed, "vps", as<vps_t>(record).vps_max_sub_layers);
         }},
        {"sps_callback",
         [](const void* record, void* context) {
           return add(context, &ListeningHost::parsed, "sps",
                      as<sps_t>(record).pic_width_in_luma_samples);
         }},
        {"pps_callback",
         [](const void* record, void* context) {
           return add(context, &ListeningHost::parsed, "pps", as<pps_t>(record).init_qp);
         }},
        {"sei_callback",
         [](const void* record, void* context) {
           const auto& message = as<sei_message_t>(record);
           // The payload must start right behind the message record in memory.
           EXPECT_EQ(static_cast<const void*>(message.payload), &message + 1);
           return add(context, &ListeningHost::parsed, "sei", message.payloadType,
                      message.payloadSize, message.payload[0]);
         }},
        {"slice_header_callback",
         [](const void* record, void* context) {
           const auto& header = as<slice_segment_header_t>(record);
           EXPECT_NE(header.rps_in_force, nullptr);
           return add(context, &ListeningHost::parsed, "slice", header.PicOrderCntVal,
                      header.slice_segment_address);
         }},
        {"pic_callback",
         [](const void* record, void* context) {
           const auto& picture = as<picture_info_t>(record);
           return add(context, &ListeningHost::parsed, "picture", picture.PicOrderCntVal,
                      picture.num_slice_segments, picture.not_output);
         }},
        {"pic_decoded_callback",
         [](const void* record, void* context) {
           const auto& picture = as<picture_info_t>(record);
           return add(context, &ListeningHost::decoded, "decoded", picture.PicOrderCntVal,
                      picture.decoding_error);
         }},
        {"pic_skipped_callback",
         [](const void* record, void* context) {
           const auto& picture = as<picture_info_t>(record);
           return add(context, &ListeningHost::leaving, "skipped", picture.PicOrderCntVal,
                      picture.decoding_error);
         }},
        {"pic_output_callback",
         [](const void* record, void* context) {
           // The base class's callback runs first so that the host still collects its pictures.
           // Its answer is dropped, and the 0 from add goes back instead.
           reinterpret_cast<kq_callback_t>(resources("pic_output_callback"))(record, context);
           return add(context, &ListeningHost::leaving, "output",
                      as<picture_info_t>(record).PicOrderCntVal);
         }},
    };
    // Each error raises the counter, but a decoding error gets no line in the parsed log. Other
    // codes do, as in "error 3".
    const kq_error_callback_t error = [](uint32_t code, void* context) {
      ++static_cast<StreamHost*>(context)->errors;
      return code == KQ_ERROR_DECODING ? uint8_t{0}
                                       : add(context, &ListeningHost::parsed, "error", code);
    };
    if (std::string_view(name) == "error_callback") return reinterpret_cast<void*>(error);
    const auto found = callbacks.find(name);
    return found != callbacks.end() ? reinterpret_cast<void*>(found->second) : resources(name);
  }
};

// A host with default threading, fed in one go, sets the expected logs. Hosts with other
// threadings get the same bytes in pieces and must log the same lines in the same order.
TEST(Callbacks, ComeInTheSameOrderFromEveryMode) {
  for (const char* name : {"start_at_cra", "bla_w_lp_midstream", "many_sei", "pic_output_flag",
                           "no_output_of_prior_pics", "slices4_wpp"}) {
    SCOPED_TRACE(name);
    std::string bytes = test_stream(name);
    // One flipped bit two thirds into the stream brings damaged data into the comparison; of 900
    // bytes it hits the one at index 600.
    bytes[bytes.size() * 2 / 3] ^= 1;
    ListeningHost expected;
    expected.start();
    expected.feed(bytes);
    expected.end();
    for (const Threading& threading : {Threading{1, 2}, Threading{1, 8}, Threading{2, 3}}) {
      ListeningHost host(threading);
      host.start();
      host.feed_in_pieces(bytes);
      host.end();
      EXPECT_EQ(host.parsed, expected.parsed) << threading;
      EXPECT_EQ(host.decoded, expected.decoded) << threading;
      EXPECT_EQ(host.leaving, expected.leaving) << threading;
      EXPECT_EQ(host.errors, expected.errors) << threading;
    }
  }
}

// Works on its own copy of the log, so the caller's log keeps its lines.
std::vector<std::string> lines_of(std::vector<std::string> log, std::string_view start) {
  std::erase_if(log, [&](const std::string& line) { return !line.starts_with(start); });
  return log;
}

// A host whose callbacks all answer 0, and that looks for its pictures between the calls.
class HostWithoutOutput : public ListeningHost {
 public:
  // The lookup gives no function for the output callback and passes other names on, so this host
  // is never handed a picture and has to ask for the state.
  explicit HostWithoutOutput(const Threading& threading)
      : ListeningHost(threading, [](const char* name) {
          return std::string_view(name) == "pic_output_callback" ? nullptr : functions(name);
        }) {}
};

TEST(Callbacks, ThatAnswer0LetOneCallTakeAllBytesAndLoseNoPicture) {
  std::string bytes;
  for (int i = 0; i < 4; ++i) bytes += test_stream("ra_gop8_idr");
  const auto* const data = reinterpret_cast<const uint8_t*>(bytes.data());
  const auto size = static_cast<uint32_t>(bytes.size());
  for (const Threading& threading : kThreadings) {
    ListeningHost host(threading);
    host.start();
    // The whole of the four joined streams must go in with a single call.
    EXPECT_EQ(host.stream->copy_bytes(host.stream, data, size), size) << threading;
    host.end();
    EXPECT_EQ(host.pictures, decode(bytes)) << threading;

    HostWithoutOutput other(threading);
    other.start();
    unsigned pictures = 0;
    // Reading the state also clears it, so a picture is counted once. That works only if the host
    // looks after each call, before a further picture can set the same flag.
    const auto look = [&] {
      pictures += (other.control(CTRL_GET_AND_CLEAR_STATE) & KQ_STATE_PICTURE) != 0;
    };
    // A call may take fewer bytes than offered, so the rest is offered again after a look at the
    // state. Calls without data then drain the stream until nothing is pending.
    for (uint32_t taken = 0; taken < size; look()) {
      taken += other.stream->copy_bytes(other.stream, data + taken, size - taken);
    }
    while (other.stream->copy_bytes(other.stream, nullptr, 0) != 0) look();
    EXPECT_EQ(pictures, host.pictures.size()) << threading;
  }
}

// ---- Skipped pictures ----

TEST(SkippedPictures, IncludeThoseWhoseFirstSegmentIsRefused) {
  // Each case names a stream, an input mode, the index of the picture to spoil and the number of
  // skipped pictures expected. Spoiling picture 0 gives no skipped picture.
  const struct {
    const char* stream;
    uint32_t input_mode;
    int refused;
    size_t skipped;
  } cases[] = {{"wp_p_ldp_flash", 0, 3, 1},
               {"wp_p_ldp_flash", 2, 3, 1},
               {"wp_p_ldp_flash", 0, 0, 0},  // nothing has started yet
               {"slices4_wpp", 0, 1, 1},
               {"ra_gop8_idr", 0, 2, 1}};
  for (const auto& test : cases) {
    NalUnits units = split(test_stream(test.stream));
    int pictures = 0;
    for (NalUnit& unit : units) {
      // It names a PPS that isn't there.
      if (unit.starts_picture() && pictures++ == test.refused) unit.bytes[2] = '\x84';
    }
    for (const Threading& threading : kThreadings) {
      SCOPED_TRACE(testing::Message() << test.stream << ", " << test.refused << ", " << threading);
      ListeningHost host(threading);
      host.control(CTRL_SET_INPUT_MODE, test.input_mode);
      host.start();
      for (const NalUnit& unit : units) host.feed(join({unit}));
      host.end();
      // One refused picture gives these two errors in this order, whatever the threading.
      EXPECT_EQ(lines_of(host.parsed, "error"), (std::vector<std::string>{"error 3", "error 2"}));
      // Only the spoilt picture may be missing from the output.
      EXPECT_EQ(host.pictures.size(), pictures - 1u);
      const std::vector<std::string> skipped = lines_of(host.leaving, "skipped");
      EXPECT_EQ(skipped.size(), test.skipped);
      // The error mark is the last number of a "skipped" line.
      for (const std::string& line : skipped) EXPECT_TRUE(line.ends_with(" 1")) << "no error mark";
    }
  }
}

TEST(SkippedPictures, OfASoundStreamHaveNoErrorMark) {
  ListeningHost host;
  host.start();
  host.feed(test_stream("start_at_cra"));
  host.end();
  // The stream starts at a picture with order count 8. These three follow it in decoding order but
  // precede it in output order, and they are reported in output order without an error.
  EXPECT_EQ(lines_of(host.leaving, "skipped"),
            (std::vector<std::string>{"skipped 5 0", "skipped 6 0", "skipped 7 0"}));
}

// The host is never started, so its pictures are all skipped and none is decoded.
TEST(SkippedPictures, HaveBlankPlanes) {
  // Static because the callback has to be a plain function pointer and so can't capture a local
  // variable.
  static std::string samples;
  const kq_resource_function_t functions = [](const char* name) {
    const kq_callback_t keep = [](const void* record, void*) {
      samples += displayed_samples(*static_cast<const picture_info_t*>(record));
      return uint8_t{1};
    };
    return std::string_view(name) == "pic_skipped_callback" ? reinterpret_cast<void*>(keep)
                                                            : StreamHost::resources(name);
  };
  StreamHost host({}, functions);
  host.feed(test_stream("wp_p_ldp_flash"));
  host.end();
  // Eight pictures of 208x120 in 4:2:0 with one byte per sample: 208 * 120 * 3 / 2 is 37440 bytes
  // each, all at the middle value 0x80. Comparing inside EXPECT_TRUE keeps a failure from printing
  // both strings.
  EXPECT_TRUE(samples == std::string(8 * 208 * 120 * 3 / 2, '\x80'));
}

// ---- Headers only ----

TEST(HeaderReader, SeesEverythingAndGetsNoPicture) {
  const std::string bytes = test_stream("ra_gop8_idr");
  // The reader is never told to start decoding; apart from that both hosts get the same calls.
  ListeningHost reader, decoder;
  reader.feed(bytes);
  reader.end();
  decoder.start();
  decoder.feed(bytes);
  decoder.end();
  EXPECT_TRUE(reader.pictures.empty());
  // What the decoder outputs the reader skips, so the two logs are equally long though their lines
  // differ.
  EXPECT_EQ(reader.leaving.size(), decoder.leaving.size());
  const auto is_picture = [](const std::string& line) { return line.starts_with("picture"); };
  // The "picture" lines also carry not_output, so they are taken out of both logs before the
  // comparison.
  std::erase_if(reader.parsed, is_picture);
  std::erase_if(decoder.parsed, is_picture);
  EXPECT_EQ(reader.parsed, decoder.parsed);
}

// A host looks at the headers, goes back and decodes. Some containers have the parameter sets only
// once. They go when a picture was handed over, even if only to be skipped.
TEST(HeaderReader, KeepsParameterSetsWhenItResets) {
  const std::string bytes = test_stream("wp_p_ldp_flash");
  const NalUnits units = split(bytes);
  // The first three units of this stream are its parameter sets.
  const NalUnits sets(units.begin(), units.begin() + 3), pictures(units.begin() + 3, units.end());
  for (const size_t pictures_seen : {1, 2, 5}) {
    StreamHost host;
    host.feed(join(sets));
    host.feed(join({pictures.begin(), pictures.begin() + pictures_seen}));
    EXPECT_EQ(host.control(CTRL_RESET), 0u);
    host.start();
    host.feed(join(pictures));
    host.end();
    // With one or two units seen, the sets survive the reset and the eight pictures decode without
    // an error. After five a picture has been handed over, so the sets are gone and the same bytes
    // give errors and no picture.
    const bool handed_over = pictures_seen == 5;
    EXPECT_EQ(host.pictures.size(), handed_over ? 0u : 8u) << pictures_seen;
    EXPECT_EQ(host.errors != 0, handed_over) << pictures_seen;
  }
}

TEST(HeaderReader, GetsTheDerivedFieldsOnceASliceHasUsedTheParameterSets) {
  StreamHost host;
  host.feed(test_stream("scalinglist_file_420"));
  const sps_t* sps = nullptr;
  const pps_t* pps = nullptr;
  ASSERT_EQ(host.control(CTRL_GET_SPS, 0, &sps, sizeof sps), 0u);
  ASSERT_EQ(host.control(CTRL_GET_PPS, 0, &pps, sizeof pps), 0u);
  // The overhang is the part of the last CTB column beyond the picture. With CTBs of 64 samples, a
  // width of 208 would take 4 columns, or 256 samples, and leave an overhang of 48.
  EXPECT_EQ(sps->PicWidthInCtbsY * sps->CtbSizeY - sps->width_overhang,
            sps->pic_width_in_luma_samples);
  // The first tile column is as wide as the picture, so there is just one.
  EXPECT_EQ(pps->column_width[0], sps->PicWidthInCtbsY);
  // The PPS uses scaling lists but brings none itself, so they come from the SPS. Without this the
  // steps below would test nothing.
  ASSERT_TRUE(pps->scaling_lists_in_use && !pps->pps_scaling_list_data_present_flag);

  // The PPS's lists outlive the SPS that they come from.
  const scaling_list_t lists = sps->scaling_list;
  host.control(CTRL_RESET);
  // Unit 1 is the SPS of the other stream. In a byte stream a unit ends where the next start code
  // begins, so a filler unit follows it.
  host.feed(join({split(test_stream("wp_p_ldp_flash"))[1], nal_unit(kNalFiller, "\x80")}));
  // The old pointer now shows the new SPS, which proves that the earlier one was replaced.
  ASSERT_FALSE(sps->scaling_list_enabled_flag);
  EXPECT_EQ(std::memcmp(pps->scaling_factor, lists.list, sizeof lists.list), 0);
}

TEST(Reset, ForgetsParameterSetsAfterDecoding) {
  const std::string bytes = test_stream("wp_p_ldp_flash");
  const NalUnits units = split(bytes);
  StreamHost host;
  host.start();
  host.feed(bytes);
  host.control(CTRL_RESET);
  // What the host has been told of can still be asked for.
  const sps_t* sps = nullptr;
  EXPECT_EQ(host.control(CTRL_GET_SPS, 0, &sps, sizeof sps), 0u);
  EXPECT_EQ(sps->pic_width_in_luma_samples, 208);
  host.pictures.clear();
  host.start();
  // Leaves out the three parameter sets, so the slices refer to sets that the reset has dropped.
  host.feed(join({units.begin() + 3, units.end()}));
  host.end();
  EXPECT_TRUE(host.pictures.empty());
  EXPECT_NE(host.errors, 0u);
  // With its parameter sets the stream decodes again, without another start after the failed
  // attempt.
  host.feed(bytes);
  host.end();
  EXPECT_EQ(host.pictures.size(), 8u);
}

// The stream isn't ended before the reset, so its last picture is still unfinished. The reset must
// drop it without a further callback.
TEST(Reset, SaysNothingOfThePictureInHand) {
  ListeningHost host;
  host.start();
  host.feed(test_stream("wp_p_ldp_flash"));
  const size_t parsed = host.parsed.size(), decoded = host.decoded.size();
  host.control(CTRL_RESET);
  EXPECT_EQ(host.parsed.size(), parsed);
  EXPECT_EQ(host.decoded.size(), decoded);
}

// ---- Questions about the output picture ----

class AskingHost : public StreamHost {
 public:
  explicit AskingHost(const Threading& threading) : StreamHost(threading, functions) {}
  std::vector<std::string> answers;

 private:
  static void* functions(const char* name) {
    if (std::string_view(name) != "pic_output_callback") return resources(name);
    return reinterpret_cast<void*>(ask);
  }
  // Asks its questions from inside the output callback, while the picture is being handed over,
  // and writes the answers into one line. That the answers fit the picture is checked against the
  // record that came with it.
  static uint8_t ask(const void* record, void* context) {
    auto& host = *static_cast<AskingHost*>(static_cast<StreamHost*>(context));
    const picture_geometry_t* geometry = nullptr;
    const picture_coding_info_t* info = nullptr;
    const sps_t* sps = nullptr;
    image_buffer_t image = {};
    host.control(CTRL_GET_PICTURE_GEOMETRY_EX, 0, &geometry, sizeof geometry);
    host.control(CTRL_GET_PICTURE_INFO_EX, 0, &info, sizeof info);
    host.control(CTRL_GET_SPS, 0, &sps, sizeof sps);
    host.control(CTRL_GET_PICTURE, 0, &image, sizeof image);
    const auto& picture = *static_cast<const picture_info_t*>(record);
    // The query must give the very SPS that the picture refers to, not just an equal one.
    EXPECT_EQ(sps, picture.sps);
    // These streams have no sets in the SPS.
    const slice_segment_header_t& slice = *picture.slice_segment[0];
    EXPECT_EQ(slice.rps_in_force, &slice.rps);
    EXPECT_EQ(image.width, geometry->width);
    std::ostringstream answer;
    answer << geometry->width << 'x' << geometry->height << ' '
           << geometry->display_aspect_horizontal << ':' << geometry->display_aspect_vertical
           << ", picture " << info->PicOrderCntVal << ", field " << info->picture_structure << ", "
           << std::string_view(reinterpret_cast<const char*>(&image.fourcc), 4);
    host.answers.push_back(answer.str());
    return 1;
  }
};

// The aspect ratios are reduced: 208x120 with square samples is 26:15, and 210x122 is 105:61. In
// the second stream 104:55 follows from samples of 12:11, as 208 * 12 to 120 * 11 is 2496 to 1320.
// The field number alternates between 1 and 2 in the interlaced stream and is 0 in the others.
TEST(Queries, AreAboutTheOutputPicture) {
  const struct {
    const char* stream;
    const char* third_picture;
    const char* fourth_picture;
  } cases[] = {
      {"interlace_tff_sei", "208x120 26:15, picture 2, field 1, I420",
       "208x120 26:15, picture 3, field 2, I420"},
      {"vui_fullrange_sar_dispwin", "208x120 104:55, picture 2, field 0, I420",
       "208x120 104:55, picture 3, field 0, I420"},
      {"crop_210x122_10bit", "210x122 105:61, picture 2, field 0, X010",
       "210x122 105:61, picture 3, field 0, X010"},
  };
  for (const auto& test : cases) {
    for (const Threading& threading : kThreadings) {
      AskingHost host(threading);
      host.start();
      host.feed(test_stream(test.stream));
      host.end();
      // Stops the test here if there are too few answers for the indices below.
      ASSERT_GE(host.answers.size(), 4u);
      EXPECT_EQ(host.answers[2], test.third_picture) << threading;
      EXPECT_EQ(host.answers[3], test.fourth_picture) << threading;
    }
  }
}

// ---- User data ----

class TaggingHost : public StreamHost {
 public:
  explicit TaggingHost(const Threading& threading) : StreamHost(threading, functions) {}
  std::vector<std::string> tags[2];  // of the output pictures, for both ways to attach data

 private:
  static void* functions(const char* name) {
    if (std::string_view(name) != "pic_output_callback") return resources(name);
    return reinterpret_cast<void*>(read_tags);
  }
  // Asks for the user data of the output picture in both ways and logs the text, or "none" if the
  // query fails. The data is read as a C string, so the tags must be stored with their final zero.
  static uint8_t read_tags(const void*, void* context) {
    auto& host = *static_cast<TaggingHost*>(static_cast<StreamHost*>(context));
    for (const bool extended : {false, true}) {
      const uint32_t code = extended ? CTRL_GET_USER_DATA_EX : CTRL_GET_USER_DATA;
      const char* data = nullptr;
      const bool found = host.control(code, 0, &data, sizeof data) == 0;
      host.tags[extended].push_back(found ? data : "none");
    }
    return 1;
  }
};

TEST(UserData, ComesBackWithItsPicture) {
  const NalUnits units = split(test_stream("start_at_cra"));
  std::vector<std::string> expected;
  // The 24 output pictures have the order counts 8 to 31. Picture 20 gets no tag, to show that its
  // neighbours' tags don't slip onto it.
  for (int order_count = 8; order_count < 32; ++order_count) {
    expected.push_back(order_count == 20 ? "none" : std::to_string(order_count));
  }
  for (const Threading& threading : kThreadings) {
    TaggingHost host(threading);
    host.start();
    // The order counts in decoding order.
    const int counts[] = {8,  6,  5,  7,  12, 10, 9,  11, 16, 14, 13, 15, 20, 18,
                          17, 19, 24, 22, 21, 23, 28, 26, 25, 27, 31, 30, 29};
    // Index of the first unit that hasn't been fed yet.
    size_t fed = 0;
    const int* count = counts;
    for (size_t i = 0; i < units.size(); ++i) {
      if (!units[i].starts_picture()) continue;
      // Feeds what comes before this picture and holds back its first unit, so that the tag is
      // attached ahead of the picture it belongs to.
      host.feed(join({units.begin() + fed, units.begin() + i}));
      fed = i;
      // The zero becomes part of the string and is counted in its size. The string is gone before
      // the picture is fed, so the tag comes back only if the stream has kept a copy.
      std::string tag = std::to_string(*count) + '\0';
      // The count moves on even for the picture without a tag, which keeps the list in step with
      // the units.
      if (*count++ == 20) continue;
      EXPECT_EQ(host.control(CTRL_PUT_USER_DATA, 0, tag.data(), tag.size()), 0u);
      EXPECT_EQ(host.control(CTRL_PUT_USER_DATA_EX, 0, tag.data(), tag.size()), 0u);
    }
    host.feed(join({units.begin() + fed, units.end()}));
    host.end();
    EXPECT_EQ(host.tags[0], expected) << threading;
    EXPECT_EQ(host.tags[1], expected) << threading;
  }
}

// Bare NAL units, as they come from packets and containers.
TEST(UserData, StaysInStepWhenPicturesAreLostOrLeftOut) {
  const NalUnits units = split(test_stream("ra_gop16_tlayers_cra"));
  // The tags count pictures in decoding order.
  const auto tags = [&](uint32_t layers, int lost) {
    TaggingHost host({});
    host.control(CTRL_SET_INPUT_MODE, 1);
    host.control(CTRL_SET_TEMPORAL_LAYERS, layers);
    host.start();
    int picture = 0;
    for (const NalUnit& unit : units) {
      if (unit.starts_picture()) {
        std::string tag = std::to_string(picture) + '\0';
        // Three a picture are too many for the queues in a run of pictures that are left out.
        for (int i = 0; i < 3; ++i) {
          EXPECT_EQ(host.control(CTRL_PUT_USER_DATA, 0, tag.data(), tag.size()), 0u);
          EXPECT_EQ(host.control(CTRL_PUT_USER_DATA_EX, 0, tag.data(), tag.size()), 0u);
        }
        // The tags are already attached at this point, so they must vanish with the lost picture
        // and not pass to the next one.
        if (picture++ == lost) continue;
      }
      host.feed(unit.bytes);
    }
    host.end();
    EXPECT_EQ(host.tags[0], host.tags[1]);
    return host.tags[0];
  };
  const std::vector<std::string> all = tags(7, -1);
  std::vector<std::string> others = all;
  // Losing picture 3 may remove its own tag but must leave the others as they were.
  std::erase(others, "3");
  EXPECT_EQ(tags(7, 3), others);

  std::vector<int> layers;
  for (const NalUnit& unit : units) {
    // The low three bits of the second header byte hold the temporal layer plus 1, so a byte of
    // 0x03 means layer 2.
    if (unit.starts_picture()) layers.push_back((unit.bytes[1] & 7) - 1);
  }
  std::vector<std::string> lowest_layer = all;
  // A tag is the picture's index in decoding order, so it also finds the layer of that picture.
  std::erase_if(lowest_layer, [&](const std::string& tag) { return layers[std::stoi(tag)] > 0; });
  // Makes sure that the stream has higher layers to leave out, or the next comparison would say
  // nothing.
  EXPECT_LT(lowest_layer.size(), all.size());
  EXPECT_EQ(tags(1, -1), lowest_layer);
}

// The tags are attached after the stream's last byte, so no picture has claimed them when the
// discard comes. The second run, whose log starts empty, must then show eight pictures without
// data.
TEST(UserData, GoesWithADiscard) {
  const std::string bytes = test_stream("wp_p_ldp_flash");
  TaggingHost host({});
  host.start();
  host.feed(bytes);
  char tag[] = "for a picture that never comes";
  host.control(CTRL_PUT_USER_DATA, 0, tag, sizeof tag);
  host.control(CTRL_PUT_USER_DATA_EX, 0, tag, sizeof tag);
  host.control(CTRL_DISCARD);
  host.tags[0].clear();
  host.tags[1].clear();
  host.feed(bytes);
  host.end();
  for (const auto& tags : host.tags) EXPECT_EQ(tags, std::vector<std::string>(8, "none"));
}

TEST(UserData, IsLostWithARefusedPicture) {
  NalUnits units = split(test_stream("wp_p_ldp_flash"));
  TaggingHost host({});
  host.start();
  char tag[] = "for picture 3";
  int picture = 0;
  for (NalUnit& unit : units) {
    // The tag goes in just before the spoilt unit, so it belongs to the refused picture. The seven
    // pictures that remain must come out without it.
    if (unit.starts_picture() && picture++ == 3) {
      host.control(CTRL_PUT_USER_DATA, 0, tag, sizeof tag);
      unit.bytes[2] = '\x90';  // names a PPS that isn't there
    }
    host.feed(join({unit}));
  }
  host.end();
  EXPECT_EQ(host.tags[0], std::vector<std::string>(7, "none"));
}

// ---- Several streams ----

TEST(SeveralStreams, RunSideBySide) {
  // Twelve threads share six streams, so two threads decode the same one. Over its three rounds
  // each thread uses three different threadings.
  const char* const names[] = {"ra_gop8_idr",  "tiles3x2_10bit", "slices4_wpp",
                               "start_at_cra", "depth14_420_ra", "pcm_lfoff"};
  std::vector<std::thread> threads;
  for (unsigned i = 0; i < 12; ++i) {
    // The index is captured by value because the loop changes it while the threads run.
    threads.emplace_back([&, i] {
      for (unsigned round = 0; round < 3; ++round) {
        StreamHost host(kThreadings[(i + round) % 3]);
        host.start();
        host.feed(test_stream(names[i % std::size(names)]));
        host.end();
        EXPECT_FALSE(host.pictures.empty());
        for (const OutputPicture& picture : host.pictures) EXPECT_TRUE(picture.good());
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

// Streams on one thread, fed in turns; each opens when the one before is half through.
TEST(SeveralStreams, TakeTurns) {
  const std::string bytes = test_stream("ra_gop8_idr");
  const size_t half = bytes.size() / 2;
  // Neighbouring hosts differ in threading: this one uses entry 2, and those in the loop 0, 1, 2
  // and so on.
  auto previous = std::make_unique<StreamHost>(kThreadings[2]);
  previous->start();
  previous->feed(bytes.substr(0, half));
  for (unsigned i = 0; i < 9; ++i) {
    auto next = std::make_unique<StreamHost>(kThreadings[i % 3]);
    next->start();
    next->feed(bytes.substr(0, half));
    // The older stream gets its second half while the newer one is open and half fed, so state
    // shared between them would spoil its pictures.
    previous->feed(bytes.substr(half));
    previous->end();
    EXPECT_EQ(previous->pictures.size(), 25u);
    for (const OutputPicture& picture : previous->pictures) EXPECT_TRUE(picture.good());
    // This destroys the finished host and keeps the half-fed one for the next turn. The last host
    // is destroyed half fed, without an end.
    previous = std::move(next);
  }
}

}  // namespace
