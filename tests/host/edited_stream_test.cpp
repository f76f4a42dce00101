// Changes to real streams that must not change their pictures, or must change them in a known way.

#include <functional>

#include "support/byte_stream.h"
#include "support/stream_host.h"

namespace {

// ---- Edits without effect ----

// Every NAL unit preceded by whatever `extra` gives for it.
NalUnits with_extra(const NalUnits& units, const std::function<NalUnits(const NalUnit&)>& extra) {
  NalUnits result;
  for (const NalUnit& unit : units) {
    for (NalUnit& added : extra(unit)) result.push_back(std::move(added));
    result.push_back(unit);
  }
  return result;
}

std::string repeat_sps(const NalUnits& units) {
  NalUnits sps;
  return join(with_extra(units, [&](const NalUnit& unit) {
    if (unit.type() == kNalSps) sps = {unit};
    return unit.starts_picture() ? sps : NalUnits{};
  }));
}

// Reserved and unspecified types; the payload looks like a slice segment's.
std::string add_reserved_types(const NalUnits& units) {
  return join(with_extra(units, [](const NalUnit& unit) {
    NalUnits added;
    for (unsigned type = 10; type < 64; ++type) {
      const bool has_meaning = (type >= 16 && type <= 21) || (type >= 32 && type <= 40);
      if (!has_meaning) added.push_back(nal_unit(type, std::string_view(unit.bytes).substr(2)));
    }
    return added;
  }));
}

// Everything comes in a second layer too, and the parameter sets there are others.
std::string add_layer(const NalUnits& units) {
  return join(with_extra(units, [](const NalUnit& unit) {
    std::string payload = unit.bytes.substr(2);
    if (unit.is_parameter_set()) payload[payload.size() / 2] ^= 0x10;
    return NalUnits{nal_unit(unit.type(), payload, 1), nal_unit(unit.type(), payload, 63)};
  }));
}

std::string add_filler(const NalUnits& units) {
  return std::string(5, '\0') + join(with_extra(units, [](const NalUnit&) {
           return NalUnits{nal_unit(kNalFiller, std::string(100, '\xFF') + '\x80')};
         }));
}

// Some packagers take each slice for a picture.
std::string add_delimiters(const NalUnits& units) {
  return join(with_extra(units, [](const NalUnit& unit) {
    return unit.is_slice() ? NalUnits{nal_unit(kNalAud, "\x50")} : NalUnits{};
  }));
}

std::string add_trailing_zeros(const NalUnits& units) {
  std::string stream;
  for (const NalUnit& unit : units) stream += join({unit}) + std::string(unit.type() + 1, '\0');
  return stream;
}

std::string short_start_codes(const NalUnits& units) {
  std::string stream;
  for (const NalUnit& unit : units) stream += std::string("\0\0\1", 3) + unit.bytes;
  return stream;
}

std::string repeat_slices(const NalUnits& units) {
  return join(with_extra(units, [](const NalUnit& unit) {
    return unit.is_slice() && !unit.starts_picture() ? NalUnits{unit} : NalUnits{};
  }));
}

// All but a picture's first come again before each further one, the latest first. Some are
// dependent segments, and belong to the slice before them.
std::string repeat_slices_backwards(const NalUnits& units) {
  NalUnits earlier;
  return join(with_extra(units, [&](const NalUnit& unit) {
    if (unit.starts_picture()) earlier.clear();
    if (!unit.is_slice() || unit.starts_picture()) return NalUnits{};
    NalUnits added = earlier;
    earlier.insert(earlier.begin(), unit);
    return added;
  }));
}

struct Edit {
  const char* name;
  std::string (*apply)(const NalUnits& units);
};

std::ostream& operator<<(std::ostream& out, const Edit& edit) { return out << edit.name; }

class HarmlessEdit : public testing::TestWithParam<Edit> {};

TEST_P(HarmlessEdit, LeavesThePicturesAsTheyAre) {
  for (const char* name :
       {"ra_gop16_tlayers_cra", "slices4_wpp", "tiles_slices_dependent", "bla_w_lp_midstream",
        "parameter_sets_repeated", "pcm_lfoff", "slices_of_mixed_types_10bit"}) {
    const std::string bytes = test_stream(name);
    const std::vector<OutputPicture> expected = decode(bytes);
    const std::string edited = GetParam().apply(split(bytes));
    for (const Threading& threading : kThreadings) {
      EXPECT_EQ(decode(edited, threading), expected) << name << ", " << threading;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(
    Edits, HarmlessEdit,
    testing::Values(Edit{"RepeatSps", repeat_sps}, Edit{"AddReservedTypes", add_reserved_types},
                    Edit{"AddLayer", add_layer}, Edit{"AddFiller", add_filler},
                    Edit{"AddDelimiters", add_delimiters},
                    Edit{"AddTrailingZeros", add_trailing_zeros},
                    Edit{"ShortStartCodes", short_start_codes}, Edit{"RepeatSlices", repeat_slices},
                    Edit{"RepeatSlicesBackwards", repeat_slices_backwards}),
    [](const testing::TestParamInfo<Edit>& edit) { return std::string(edit.param.name); });

// ---- Other edits ----

// Sizes, bit depths, reorder counts, QP and its offsets, and ways to divide a picture change from
// one to the next; between the last two, the CTB's size and not the picture's.
TEST(JoinedStreams, GiveThePicturesOfEach) {
  std::string bytes;
  std::vector<OutputPicture> expected;
  for (const char* name :
       {"ra_gop16_tlayers_cra", "depth14_420_ra", "qp51", "slices4_wpp", "pic_16x16",
        "depth_luma8_chroma10_420", "tiles3x2_10bit", "ref8_p_only", "chroma_qp_offsets_aq",
        "ra_gop8_idr", "no_output_of_prior_pics", "qp51", "qp51", "ctb16_min8_tu4_16"}) {
    const std::string next = test_stream(name);
    bytes += next;
    const std::vector<OutputPicture> pictures = decode(next);
    expected.insert(expected.end(), pictures.begin(), pictures.end());
  }
  for (const Threading& threading : kThreadings) {
    EXPECT_EQ(decode(bytes, threading), expected) << threading;
  }
}

// A source that has lost its connection sends the last pictures again, and a network may bring a
// packet twice. In the last stream a picture takes some 20 bytes, and none but the first is intra.
TEST(RepeatedPictures, AreRightOnceMore) {
  const struct {
    const char* stream;
    size_t first, end;  // of the pictures that come twice
  } cases[] = {{"ref8_p_only", 3, 5},
               {"wp_p_ldp_flash", 3, 5},
               {"longterm_two", 3, 5},
               {"gradual_refresh", 40, 41}};
  for (const auto& test : cases) {
    const std::vector<NalUnits> pictures = access_units(split(test_stream(test.stream)));
    std::string bytes;
    for (size_t i = 0; i < test.end; ++i) bytes += join(pictures[i]);
    for (size_t i = test.first; i < pictures.size(); ++i) bytes += join(pictures[i]);
    std::vector<OutputPicture> expected = decode(test_stream(test.stream));
    const std::vector<OutputPicture> repeated(expected.begin() + static_cast<ptrdiff_t>(test.first),
                                              expected.begin() + static_cast<ptrdiff_t>(test.end));
    expected.insert(expected.begin() + static_cast<ptrdiff_t>(test.end), repeated.begin(),
                    repeated.end());
    for (const Threading& threading : kThreadings) {
      EXPECT_EQ(decode(bytes, threading), expected) << test.stream << ", " << threading;
    }
  }
}

// The connection was lost in the middle of a slice, and the whole picture is sent again.
TEST(RepeatedPictures, AreRightWhenTheyWereCutOffBefore) {
  const std::vector<NalUnits> pictures = access_units(split(test_stream("still_upper_half")));
  const std::vector<OutputPicture> expected = decode(test_stream("still_upper_half"));
  constexpr size_t kCut = 5, kLastSlice = 1;
  ASSERT_TRUE(pictures[kCut][kLastSlice].is_slice());
  for (size_t size = 10; size < pictures[kCut][kLastSlice].bytes.size(); size += 10) {
    std::string bytes;
    for (size_t i = 0; i < pictures.size(); ++i) {
      if (i == kCut) {
        NalUnits cut(pictures[i].begin(), pictures[i].begin() + kLastSlice + 1);
        cut[kLastSlice].bytes.resize(size);
        bytes += join(cut);
      }
      bytes += join(pictures[i]);
    }
    std::vector<OutputPicture> output = decode(bytes, kThreadings[size / 10 % 3]);
    ASSERT_EQ(output.size(), expected.size() + 1) << size;
    EXPECT_TRUE(output[kCut].damaged) << size;
    output.erase(output.begin() + kCut);
    EXPECT_EQ(output, expected) << size;
  }
}

// Each picture once, in streams that show them in another order than they send them.
TEST(RepeatedPictures, StayInOrder) {
  for (const char* name : {"ra_gop8_idr", "ra_gop16_tlayers_cra", "longterm_ra"}) {
    const std::vector<NalUnits> pictures = access_units(split(test_stream(name)));
    const std::vector<OutputPicture> expected = decode(test_stream(name));
    for (size_t repeated = 0; repeated < pictures.size(); ++repeated) {
      // Two IDR pictures make two sequences, whatever is in them.
      if (std::any_of(pictures[repeated].begin(), pictures[repeated].end(),
                      std::mem_fn(&NalUnit::is_idr))) {
        continue;
      }
      std::string bytes;
      for (size_t i = 0; i < pictures.size(); ++i) {
        bytes += join(pictures[i]);
        if (i == repeated) bytes += join(pictures[i]);
      }
      std::vector<OutputPicture> output = decode(bytes, kThreadings[repeated % 3]);
      EXPECT_EQ(output.size(), expected.size() + 1) << name << ", picture " << repeated;
      output.erase(std::unique(output.begin(), output.end()), output.end());
      EXPECT_EQ(output, expected) << name << ", picture " << repeated;
    }
  }
}

// In a run of them, some aren't references any more, and some need others that are gone.
TEST(RepeatedPictures, AreMarkedOnlyWithoutTheirReferences) {
  const std::string stream = test_stream("longterm_ra");
  const std::vector<NalUnits> pictures = access_units(split(stream));
  const std::vector<OutputPicture> whole = decode(stream);
  for (size_t first = 1; first + 1 < pictures.size(); ++first) {
    std::string bytes;
    for (size_t i = 0; i < pictures.size(); ++i) {
      bytes += join(pictures[i]);
      if (i == first + 1) bytes += join(pictures[first]) + join(pictures[i]);
    }
    for (const OutputPicture& picture : decode(bytes, kThreadings[first % 3])) {
      const bool is_right = std::any_of(whole.begin(), whole.end(), [&](const auto& right) {
        return right.samples == picture.samples;
      });
      EXPECT_NE(picture.damaged, is_right) << picture << ", with " << first << " and the next";
    }
  }
}

// Looped and cut recordings go on with an earlier CRA picture, and say nothing of it.
TEST(GoingBack, StartsAnewWithTheCraPicture) {
  for (const char* name : {"start_at_cra", "ra_gop16_tlayers_cra"}) {
    const NalUnits units = split(test_stream(name));
    NalUnits parameter_sets;
    std::copy_if(units.begin(), units.end(), std::back_inserter(parameter_sets),
                 std::mem_fn(&NalUnit::is_parameter_set));
    for (size_t cra = 0; cra < units.size(); ++cra) {
      if (units[cra].type() != kNalCra) continue;
      const std::string rest = join({units.begin() + static_cast<ptrdiff_t>(cra), units.end()});
      const std::vector<OutputPicture> anew = decode(join(parameter_sets) + rest);
      bool is_alone = true;  // and once more in a row, it is the same picture again
      for (size_t end = cra + 2; end <= units.size(); ++end) {
        if (end < units.size() && !units[end].starts_picture()) continue;
        if (std::exchange(is_alone, false)) continue;
        const std::string before =
            join({units.begin(), units.begin() + static_cast<ptrdiff_t>(end)});
        std::vector<OutputPicture> expected = decode(before);
        expected.insert(expected.end(), anew.begin(), anew.end());
        EXPECT_EQ(decode(before + rest, kThreadings[end % 3]), expected)
            << name << ": from NAL unit " << end << " to " << cra;
      }
    }
  }
}

// How many messages each picture has.
std::vector<uint32_t> message_counts(const std::string& bytes) {
  StreamHost host;
  std::vector<uint32_t> counts;
  host.on_picture = [&](const picture_info_t&) {
    sei_list_t messages = {};
    host.control(CTRL_GET_SEI_MESSAGES, 0, &messages, sizeof messages);
    counts.push_back(messages.count);
  };
  host.start();
  host.feed(bytes);
  host.end();
  return counts;
}

// What a file has in its header comes before the first delimiter, and is for the first picture.
TEST(Messages, WaitForTheNextPictureOverADelimiter) {
  const std::string message = std::string("\x05\x10", 2) + std::string(16, 'x') + '\x80';
  const std::string bytes = test_stream("aud_vps_period");
  const std::vector<uint32_t> counts =
      message_counts(bytes + join({nal_unit(kNalPrefixSei, message)}) + bytes);
  const size_t half = counts.size() / 2;
  ASSERT_GT(half, 0u);
  EXPECT_EQ(counts[half], counts[0] + 1);
  EXPECT_EQ(counts[half + 1], counts[1]);
}

// Those between its slices are a picture's own. Those of a picture that has lost its first slice
// are nobody's: the second stream has delimiters and one slice a picture.
TEST(Messages, StayWithTheirPicture) {
  const struct {
    const char* stream;
    size_t lost;  // the picture whose first slice is left out; 0: none
    std::vector<uint32_t> counts;
  } cases[] = {{"hrd_decoding_unit_sei", 0, {5, 4, 4, 4, 4}},
               {"hrd_decoding_unit_sei", 2, {5, 4, 4, 4}},
               {"many_sei", 2, {8, 3, 2, 2}}};
  for (const auto& test : cases) {
    std::vector<NalUnits> pictures = access_units(split(test_stream(test.stream)));
    if (test.lost) std::erase_if(pictures[test.lost], std::mem_fn(&NalUnit::starts_picture));
    std::string bytes;
    for (const NalUnits& picture : pictures) bytes += join(picture);
    EXPECT_EQ(message_counts(bytes), test.counts) << test.stream << ", without " << test.lost;
  }
}

// The references of a picture that goes on behind the end may be those of another sequence.
TEST(EndOfSequence, MarksPicturesThatNeedEarlierOnes) {
  const std::vector<NalUnits> pictures = access_units(split(test_stream("ref8_p_only")));
  const std::vector<OutputPicture> all = decode(test_stream("ref8_p_only"));
  std::string bytes;
  for (size_t i = 0; i < pictures.size(); ++i) {
    if (i == 3) bytes += join({nal_unit(kNalEos, "")});
    bytes += join(pictures[i]);
  }
  for (const Threading& threading : kThreadings) {
    const std::vector<OutputPicture> output = decode(bytes, threading);
    ASSERT_EQ(output.size(), all.size()) << threading;
    for (size_t i = 0; i < all.size(); ++i) {
      EXPECT_EQ(output[i].samples, all[i].samples) << i << ", " << threading;
      EXPECT_EQ(output[i].damaged, i >= 3) << i << ", " << threading;
    }
  }
}

// The leading pictures that need what was before the end are gone, and so is what still waited for
// output: the CRA picture starts a new sequence, and such a picture says nothing about prior ones.
TEST(EndOfSequence, TakesTheSkippedLeadingPicturesOfTheNextCra) {
  const NalUnits units = split(test_stream("start_at_cra"));
  const std::vector<OutputPicture> all = decode(join(units));
  const struct {
    int cra;
    std::vector<int32_t> missing;
  } cases[] = {{0, {}}, {1, {11, 12, 13, 14, 15}}, {2, {19, 20, 21, 22, 23}}};
  for (const auto& test : cases) {
    std::vector<OutputPicture> expected;
    std::copy_if(
        all.begin(), all.end(), std::back_inserter(expected), [&](const OutputPicture& picture) {
          return std::count(test.missing.begin(), test.missing.end(), picture.PicOrderCntVal) == 0;
        });
    for (const unsigned end : {kNalEos, kNalEob}) {
      NalUnits edited = units;
      int left = test.cra;
      const auto cra = std::find_if(edited.begin(), edited.end(), [&](const NalUnit& unit) {
        return unit.type() == kNalCra && left-- == 0;
      });
      edited.insert(cra, nal_unit(end, ""));
      for (const Threading& threading : kThreadings) {
        EXPECT_EQ(decode(join(edited), threading), expected)
            << "end " << end << " before " << test.cra << ", " << threading;
      }
    }
  }
}

}  // namespace
