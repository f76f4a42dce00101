// Streams that arrive damaged: nothing wrong is delivered as good, the next IDR picture ends the
// damage, and time and memory stay within what the stream's pictures need.

#include <random>

#include "support/byte_stream.h"
#include "support/stream_host.h"

namespace {

// ---- Error marks ----

struct Damage {
  const char* name;
  void (*apply)(NalUnits& units, size_t slice, std::minstd_rand& random);
};

std::ostream& operator<<(std::ostream& out, const Damage& damage) { return out << damage.name; }

void lose_slice(NalUnits& units, size_t slice, std::minstd_rand&) {
  units.erase(units.begin() + static_cast<ptrdiff_t>(slice));
}

void cut_slice(NalUnits& units, size_t slice, std::minstd_rand& random) {
  std::string& bytes = units[slice].bytes;
  bytes.resize(2 + random() % (bytes.size() - 2));
}

void overwrite_slice(NalUnits& units, size_t slice, std::minstd_rand& random) {
  std::string& bytes = units[slice].bytes;
  for (size_t i = 2 + random() % (bytes.size() - 2); i < bytes.size(); ++i) {
    bytes[i] = static_cast<char>(1 + random() % 255);
  }
}

class DamagedStream : public testing::TestWithParam<Damage> {};

TEST_P(DamagedStream, MarksWrongPicturesUntilTheNextIdrPicture) {
  // The same damage each time: other bytes at the end of a slice can make a whole one, too.
  std::minstd_rand random(1);
  for (const char* name : {"ra_gop8_idr", "longterm_two", "slices_bytes_dependent_bytes",
                           "slices_midrow_nolf_ctb32", "tiles_slices_dependent",
                           "wpp_dependent_midrow", "depth12_420_wpp_slices", "weightb_fade"}) {
    const std::string bytes = test_stream(name);
    const NalUnits units = split(bytes);
    const std::vector<OutputPicture> whole = decode(bytes);
    for (int round = 0; round < 12; ++round) {
      size_t slice;
      do slice = random() % units.size();
      while (!units[slice].is_slice());
      NalUnits damaged = units;
      GetParam().apply(damaged, slice, random);

      const std::vector<OutputPicture> pictures =
          decode(join(damaged) + bytes, kThreadings[round % 3]);
      ASSERT_GE(pictures.size(), whole.size());
      const auto recovered = pictures.end() - static_cast<ptrdiff_t>(whole.size());
      EXPECT_TRUE(std::equal(recovered, pictures.end(), whole.begin()))
          << name << ", NAL unit " << slice;
      for (auto picture = pictures.begin(); picture != recovered; ++picture) {
        // Not by the hash in the stream, which may have come for a lost picture.
        const bool is_right = std::any_of(whole.begin(), whole.end(), [&](const auto& right) {
          return right == *picture && right.PicOrderCntVal == picture->PicOrderCntVal;
        });
        EXPECT_TRUE(picture->damaged || is_right)
            << *picture << " of " << name << ", NAL unit " << slice;
      }
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Slices, DamagedStream,
                         testing::Values(Damage{"lost", lose_slice}, Damage{"cut", cut_slice},
                                         Damage{"overwritten", overwrite_slice}),
                         [](const auto& damage) { return damage.param.name; });

// Nothing refers to the pictures of the highest temporal layer here: all others stay good.
TEST(DamagedPicture, LeavesPicturesGoodThatDoNotReferToIt) {
  const std::string bytes = test_stream("ra_gop8_idr");
  const NalUnits units = split(bytes);
  const auto temporal_id = [](const NalUnit& unit) { return (unit.bytes[1] & 7) - 1; };
  unsigned damaged_pictures = 0;
  for (size_t slice = 0; slice < units.size(); ++slice) {
    if (!units[slice].is_slice() || temporal_id(units[slice]) < 3) continue;
    NalUnits damaged = units;
    damaged[slice].bytes.resize(units[slice].bytes.size() * 3 / 4);
    const std::vector<OutputPicture> pictures =
        decode(join(damaged), kThreadings[damaged_pictures++ % 3]);
    const auto is_damaged = [](const OutputPicture& picture) { return picture.damaged; };
    EXPECT_EQ(std::count_if(pictures.begin(), pictures.end(), is_damaged), 1) << slice;
  }
  EXPECT_GT(damaged_pictures, 5u);
}

// Exactly those pictures stay without a mark that the damage doesn't reach.
TEST(DamagedPicture, MarksThePicturesThatNeedItAndNoOthers) {
  const struct {
    const char* stream;
    void (*damage)(NalUnits& units);
    std::vector<int32_t> good;
  } cases[] = {
      // The only sign of the damage is that a slice ends before its data does, or behind them.
      {"longterm_two", [](NalUnits& units) { units[13].bytes[350] ^= 8; }, {0, 1, 2, 3, 4}},
      {"wp_bi_ldb_fade", [](NalUnits& units) { units[5].bytes[1148] ^= 4; }, {0}},
      // The good ones keep the lost picture for others, but don't refer to it.
      {"longterm_ra", [](NalUnits& units) { units.erase(units.begin() + 7); }, {0, 8, 16, 24}},
  };
  for (const auto& test : cases) {
    const std::string bytes = test_stream(test.stream);
    const std::vector<OutputPicture> whole = decode(bytes);
    NalUnits units = split(bytes);
    test.damage(units);
    for (const Threading& threading : kThreadings) {
      std::vector<int32_t> good;
      for (const OutputPicture& picture : decode(join(units), threading)) {
        if (picture.damaged) continue;
        good.push_back(picture.PicOrderCntVal);
        EXPECT_EQ(picture, whole.at(static_cast<size_t>(picture.PicOrderCntVal))) << threading;
      }
      EXPECT_EQ(good, test.good) << test.stream << ", " << threading;
    }
  }
}

// An IDR picture is lost. Those behind it have the order counts of the sequence before, whose
// pictures are still there.
TEST(DamagedPicture, DoesNotReferToTheSequenceBeforeALostIdrPicture) {
  const std::string bytes = test_stream("aud_vps_period");
  NalUnits units = split(bytes);
  const auto is_idr = [](const NalUnit& unit) { return unit.type() == 19; };
  const auto first = std::find_if(units.begin(), units.end(), is_idr);
  units.erase(std::find_if(first + 1, units.end(), is_idr));
  std::vector<OutputPicture> expected = decode(bytes);
  expected.erase(expected.begin() + 4);
  for (const Threading& threading : kThreadings) {
    const std::vector<OutputPicture> pictures = decode(join(units), threading);
    ASSERT_EQ(pictures.size(), expected.size()) << threading;
    for (size_t i = 0; i < pictures.size(); ++i) {
      const bool is_behind = i >= 4 && i < 7;
      EXPECT_EQ(pictures[i].damaged, is_behind) << threading;
      EXPECT_TRUE(is_behind || pictures[i] == expected[i]) << threading;
    }
  }
}

// An IDR picture is lost, and little tells of it: hardly anything of the sequence before has come,
// or the next picture begins like one that has.
TEST(DamagedPicture, DoesNotReferToAnotherIdrPicture) {
  const struct {
    const char* stream;
    size_t kept;  // pictures of the first sequence
    bool ends;    // with a NAL unit that says so
    size_t lost;  // pictures of the second one
  } cases[] = {{"aud_vps_period", 1, true, 1},
               {"ra_gop8_idr", 2, false, 1},
               {"still_upper_half", 4, false, 3}};
  for (const auto& test : cases) {
    const std::string bytes = test_stream(test.stream);
    const std::vector<NalUnits> pictures = access_units(split(bytes));
    const auto is_idr = [](const NalUnits& picture) {
      return std::any_of(picture.begin(), picture.end(), std::mem_fn(&NalUnit::is_idr));
    };
    const auto second = std::find_if(pictures.begin() + 1, pictures.end(), is_idr);
    std::string damaged;
    for (size_t i = 0; i < test.kept; ++i) damaged += join(pictures[i]);
    if (test.ends) damaged += join({nal_unit(kNalEos, "")});
    for (auto i = second + test.lost; i != pictures.end(); ++i) damaged += join(*i);

    const std::vector<OutputPicture> whole = decode(bytes);
    for (const Threading& threading : kThreadings) {
      for (const OutputPicture& picture : decode(damaged, threading)) {
        EXPECT_TRUE(picture.damaged || std::count(whole.begin(), whole.end(), picture))
            << picture << " of " << test.stream << ", " << threading;
      }
    }
  }
}

// A picture comes late, behind the next IDR picture. Those that follow have its order count once
// more, and a first slice like its own, but are right.
TEST(LatePicture, MarksNoneOfTheNextSequence) {
  const std::string bytes = test_stream("still_upper_half");
  std::vector<NalUnits> pictures = access_units(split(bytes));
  std::vector<OutputPicture> expected = decode(bytes);
  constexpr int kLate = 3, kItsOrderCount = 1, kSecondIdr = 10;
  ASSERT_TRUE(pictures[kSecondIdr][0].is_idr());
  std::rotate(pictures.begin() + kLate, pictures.begin() + kLate + 1,
              pictures.begin() + kSecondIdr + 1);
  std::string late;
  for (const NalUnits& picture : pictures) late += join(picture);
  expected.erase(expected.begin() + kItsOrderCount);
  for (const Threading& threading : kThreadings) {
    std::vector<OutputPicture> output = decode(late, threading);
    std::erase_if(output, [](const OutputPicture& picture) { return picture.damaged; });
    EXPECT_EQ(output, expected) << threading;
  }
}

// An IDR picture that is refused still lets the pictures before it out first, and those behind it
// count from it.
TEST(RefusedIdrPicture, StartsASequenceAllTheSame) {
  for (const char* name : {"ra_gop8_idr", "poclsb4_wrap"}) {
    const std::string bytes = test_stream(name);
    NalUnits units = split(bytes);
    const auto idr = std::find_if(units.begin(), units.end(),
                                  [](const NalUnit& unit) { return unit.starts_picture(); });
    idr->bytes[2] = '\x84';  // names a PPS that isn't there
    std::vector<int32_t> expected, counts;
    for (const OutputPicture& picture : decode(bytes + bytes)) {
      expected.push_back(picture.PicOrderCntVal);
    }
    expected.erase(expected.begin() + static_cast<ptrdiff_t>(expected.size() / 2));
    for (const Threading& threading : kThreadings) {
      counts.clear();
      for (const OutputPicture& picture : decode(bytes + join(units), threading)) {
        counts.push_back(picture.PicOrderCntVal);
      }
      EXPECT_EQ(counts, expected) << name << ", " << threading;
    }
  }
}

// The second stream's IDR picture is lost, and the first stream's has the order count that the next
// one refers to.
TEST(DamagedPicture, DoesNotReferToOneOfAnotherFormat) {
  NalUnits first = split(test_stream("wp_p_ldp_flash")),
           second = split(test_stream("fmt420_10bit"));
  for (NalUnits* units : {&first, &second}) {
    const auto idr = std::find_if(units->begin(), units->end(),
                                  [](const NalUnit& unit) { return unit.starts_picture(); });
    if (units == &first) {
      units->erase(idr + 1, units->end());
    } else {
      units->erase(idr);
    }
  }
  const std::vector<OutputPicture> expected = decode(join(first) + join(second));
  EXPECT_FALSE(expected[0].damaged);
  for (size_t i = 1; i < expected.size(); ++i) EXPECT_TRUE(expected[i].damaged) << i;
  for (const Threading& threading : kThreadings) {
    EXPECT_EQ(decode(join(first) + join(second), threading), expected) << threading;
  }
}

// The end of one picture and the start of the next are lost: what is left of both makes no picture.
// When the second one starts a sequence, that is lost too. Two IDR pictures in a row have the same
// order count, and only a delimiter between them.
TEST(DamagedPicture, TakesNoSlicesOfTheNext) {
  const NalUnits units = split(test_stream("slices4_wpp"));
  std::vector<size_t> slices;
  for (size_t i = 0; i < units.size(); ++i) {
    if (units[i].is_slice()) slices.push_back(i);
  }
  ASSERT_TRUE(units[slices[4]].starts_picture() && units[slices[8]].starts_picture());
  const auto at = [&](size_t slice) {
    return units.begin() + static_cast<ptrdiff_t>(slices[slice]);
  };
  NalUnits within(units.begin(), at(6)), across(units.begin(), at(8));
  within.insert(within.end(), at(10), units.end());
  across.insert(across.end(), at(1), units.end());
  NalUnits halves(units.begin(), at(2));
  halves.push_back(nal_unit(kNalAud, "\x50"));
  halves.insert(halves.end(), at(2), at(4));
  for (const Threading& threading : kThreadings) {
    const std::vector<OutputPicture> pictures = decode(join(within), threading);
    for (size_t i = 0; i < pictures.size(); ++i) EXPECT_EQ(pictures[i].damaged, i > 0) << i;
    const std::vector<OutputPicture> others = decode(join(across), threading);
    for (size_t i = 0; i < others.size(); ++i) EXPECT_EQ(others[i].damaged, i > 1) << i;
    const std::vector<OutputPicture> joined = decode(join(halves), threading);
    ASSERT_EQ(joined.size(), 1u);
    EXPECT_TRUE(joined[0].damaged);
  }
}

// Pictures that only repeat their reference are the same bytes in every sequence: behind a lost IDR
// picture they show the one before it. A packet that comes twice is no other picture, however
// small.
TEST(StillPictures, ShowThatAnIdrPictureIsLostAndNotThatAPacketCameTwice) {
  const NalUnits units = split(test_stream("still_slides"));
  NalUnits doubled;
  size_t last_idr = 0;
  for (size_t i = 0; i < units.size(); ++i) {
    doubled.push_back(units[i]);
    if (units[i].is_idr()) last_idr = i;
    if (units[i].is_slice() && !units[i].is_idr()) doubled.push_back(units[i]);
  }
  NalUnits damaged = units;
  damaged.erase(damaged.begin() + static_cast<ptrdiff_t>(last_idr));
  for (const Threading& threading : kThreadings) {
    const std::vector<OutputPicture> twice = decode(join(doubled), threading);
    ASSERT_EQ(twice.size(), 3u + 2 + 2 * 4 + 2 * 3);
    for (const OutputPicture& picture : twice) EXPECT_FALSE(picture.differs_from_hash) << picture;
    const std::vector<OutputPicture> pictures = decode(join(damaged), threading);
    ASSERT_EQ(pictures.size(), 3u + 4 + 3);
    for (size_t i = 0; i < pictures.size(); ++i) EXPECT_EQ(pictures[i].damaged, i >= 7) << i;
  }
}

// Dependent segments have no order count of their own. Those behind a lost first segment are no
// part of the picture before, and nor is the hash behind them, though that picture's own is lost.
TEST(DamagedPicture, LeavesItsMessagesToNoOther) {
  const NalUnits units = split(test_stream("wpp_dependent_midrow"));
  size_t losses = 0;
  for (size_t i = 0; i < units.size(); ++i) {
    if (!units[i].starts_picture() || units[i - 1].type() != kNalSuffixSei) continue;
    NalUnits damaged = units;
    const auto first = damaged.begin() + static_cast<ptrdiff_t>(i);
    damaged.erase(first - 1, first + 1);
    for (const OutputPicture& picture : decode(join(damaged), kThreadings[losses++ % 3])) {
      EXPECT_TRUE(picture.damaged || !picture.differs_from_hash) << i;
    }
  }
}

// A row of a wavefront whose last CTB isn't followed by the bit that ends the row: that CTB can't
// be right.
TEST(DamagedPicture, ConcealsTheCtbWhereARowFailsToEnd) {
  NalUnits units = split(test_stream("fmt420_10bit"));
  const auto first = std::find_if(units.begin(), units.end(),
                                  [](const NalUnit& unit) { return unit.starts_picture(); });
  first->bytes[77] ^= 0x10;  // in the upper row
  units.erase(first + 1, units.end());
  for (const Threading& threading : kThreadings) {
    unsigned sample = 0;
    StreamHost host(threading);
    host.on_picture = [&](const picture_info_t& picture) {
      const uint8_t* const place = picture.plane[0] + 30 * picture.stride[0] + 2 * 204;
      sample = place[0] | place[1] << 8;
    };
    host.start();
    host.feed(join(units));
    host.end();
    EXPECT_EQ(sample, 512u) << threading;
  }
}

// Three CTBs a slice; the second slice is lost. No filter reaches across.
TEST(DamagedPicture, KeepsTheCtbsBeforeALostSlice) {
  NalUnits units = split(test_stream("slices_midrow_nolf_ctb64"));
  const auto luma_of_third_ctb = [&](const Threading& threading) {
    std::vector<uint8_t> luma;
    StreamHost host(threading);
    host.on_picture = [&](const picture_info_t& picture) {
      for (int y = 0; y < 64 && luma.size() < 64 * 64; ++y) {
        const uint8_t* const row = picture.plane[0] + y * picture.stride[0] + 2 * 64;
        luma.insert(luma.end(), row, row + 64);
      }
    };
    host.start();
    host.feed(join(units));
    host.end();
    return luma;
  };
  const std::vector<uint8_t> expected = luma_of_third_ctb({0});
  const auto first = std::find_if(units.begin(), units.end(),
                                  [](const NalUnit& unit) { return unit.starts_picture(); });
  units.erase(first + 1);
  for (const Threading& threading : kThreadings) {
    EXPECT_EQ(luma_of_third_ctb(threading), expected) << threading;
  }
}

// ---- Memory ----

// The memory that the library has now, and the most that it had at once.
std::atomic<size_t> bytes_in_use, most_bytes;

void* measured_malloc(uint64_t size) {
  auto* const block = static_cast<uint64_t*>(std::malloc(size + 16));
  *block = size;
  const size_t now = bytes_in_use += size;
  if (now > most_bytes) most_bytes = now;
  return block + 2;
}
void measured_free(void* data) {
  if (data == nullptr) return;
  uint64_t* const block = static_cast<uint64_t*>(data) - 2;
  bytes_in_use -= *block;
  std::free(block);
}
void* measured_resources(const char* name) {
  const std::string_view asked = name;
  if (asked == "malloc") return reinterpret_cast<void*>(measured_malloc);
  if (asked == "free") return reinterpret_cast<void*>(measured_free);
  return StreamHost::resources(name);
}

std::string repeat(const NalUnits& units, unsigned times) {
  std::string all;
  for (const std::string once = join(units); times > 0; --times) all += once;
  return all;
}

// Each case feeds tens of megabytes to a decoder of small pictures.
TEST(DamagedStreamMemory, DoesNotGrowWithTheStream) {
  const NalUnits units = split(test_stream("pic_16x16"));
  const auto first_slice =
      std::find_if(units.begin(), units.end(), [](const NalUnit& unit) { return unit.is_slice(); });
  NalUnits huge_slices = split(test_stream("slices_bytes_dependent_bytes"));
  huge_slices.resize(12);
  for (NalUnit& unit : huge_slices) {
    if (unit.is_slice()) unit.bytes.append(3'000'000, 'x');
  }
  const std::string small_sei = std::string("\x05\x10", 2) + std::string(16, 'x') + '\x80';
  const struct {
    const char* name;
    std::string bytes;
  } cases[] = {
      {"messages for a picture that never starts",
       repeat({nal_unit(kNalPrefixSei, small_sei)}, 1'000'000)},
      {"slices larger than their pictures", join(huge_slices)},
      {"parameter sets", repeat({units.begin(), first_slice}, 100'000)},
      {"slice headers", repeat({{first_slice->bytes.substr(0, 4)}}, 2'000'000)},
  };
  for (const auto& test : cases) {
    bytes_in_use = most_bytes = 0;
    StreamHost host({0}, measured_resources);
    host.start();
    host.feed(join(units));
    host.feed(test.bytes);
    host.end();
    host.close();
    EXPECT_LT(most_bytes, 16'000'000u) << test.name;
    EXPECT_EQ(bytes_in_use, 0u) << test.name;
  }
}

}  // namespace
