/*
 * Tests the block kernels of inter prediction in two steps. The plain kernels have to agree with
 * the formulas of support/inter_reference.h, and the kernels of the vector levels then have to
 * agree with the plain ones, bit for bit. for_all_cases() walks through block sizes, fractions and
 * bit depths and hands each case_t to a check, which sizes its guarded_rows, fills the source and
 * runs the kernels. Because the rows lie against unreadable pages, a kernel that reads or writes
 * too far faults, or leaves traces in the watched bytes beside the block. The random generators
 * have fixed seeds, so a failure comes back in the next run.
 */
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "inter/inter_kernels.h"
#include "support/inter_reference.h"
#include "support/kernel_test.h"

namespace dec_hevc_core {
namespace {

const int kLumaWidths[] = {4, 8, 12, 16, 24, 32, 48, 64};
const int kChromaWidths[] = {2, 4, 6, 8, 12, 16, 24, 32};

template <class S>
inter_kernels_t<S> kernels_of(const simd_level_t& level) {
  // The level has to be chosen before the table is read. The set is returned by value, so a caller
  // can keep the plain one while it asks for another level.
  use_level(level);
  return inter_pred_kernel_table.of<S>();
}

// Rows of samples, each on a page of its own between unreadable ones, touching its page's left or
// right end. What lies above the first and below the last row can't be read either.
template <class S>
class guarded_rows {
 public:
  // The highest block has 64 rows, and a vertical luma filter with its 8 taps needs 7 more.
  static constexpr int kMaxRows = 64 + 7;

  guarded_rows() : page_(static_cast<size_t>(sysconf(_SC_PAGESIZE))) {
    // The whole range starts out unreadable and only the pages of rows are opened afterwards. With
    // 71 rows these are 143 pages: row y takes page 2y + 1, and the even pages between them stay
    // closed.
    block_ = static_cast<uint8_t*>(
        mmap(nullptr, kBlockPages * page_, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    if (block_ == MAP_FAILED) throw std::bad_alloc();
    for (int y = 0; y < kMaxRows; ++y) protect(y, PROT_READ | PROT_WRITE);
  }
  ~guarded_rows() { munmap(block_, kBlockPages * page_); }
  // The destructor unmaps the block, so a copy would unmap it a second time.
  guarded_rows(const guarded_rows&) = delete;

  void resize(int width, int height, bool at_right_end) {
    // Opens the row that the previous call closed. At first height_ is kMaxRows, as no row has
    // been closed yet.
    if (height_ < kMaxRows) protect(height_, PROT_READ | PROT_WRITE);
    width_ = width;
    height_ = height;
    // The page two pages below the last row would otherwise still be open, and a kernel that takes
    // one row too many would go unnoticed.
    if (height_ < kMaxRows) protect(height_, PROT_NONE);
    first_ = reinterpret_cast<S*>(row(0) + (at_right_end ? page_ - width * sizeof(S) : 0));
    // Space beside the rows, to see what was written there.
    seen_ = row(0) + (at_right_end ? page_ - width * sizeof(S) - kBeside : 0);
    // Example with pages of 4096 bytes and 8 samples of 16 bits at the right end: the samples
    // start at byte 4080, the watched bytes at 4016, and both end with the page. At the left end
    // the 64 extra bytes follow the samples instead. This overwrites the samples too, so fill()
    // has to come after resize().
    for (int y = 0; y < height; ++y) std::memset(seen_ + y * 2 * page_, 0x55, seen_bytes());
  }

  // Counted in samples, not bytes: rows are two pages apart, which makes 4096 samples of 16 bits
  // for pages of 4096 bytes.
  ptrdiff_t stride() const { return static_cast<ptrdiff_t>(2 * page_ / sizeof(S)); }
  S* at(int x, int y) const { return first_ + y * stride() + x; }
  template <class Value>
  void fill(Value value) {
    for (int y = 0; y < height_; ++y) {
      for (int x = 0; x < width_; ++x) *at(x, y) = static_cast<S>(value(x, y));
    }
  }
  // Compares the bytes beside the samples as well, so a write outside the block counts as a
  // difference. Both sides must have been resized to the same width, height and end.
  bool operator==(const guarded_rows& other) const {
    for (int y = 0; y < height_; ++y) {
      if (std::memcmp(seen_ + y * 2 * page_, other.seen_ + y * 2 * page_, seen_bytes())) {
        return false;
      }
    }
    return true;
  }

 private:
  static constexpr size_t kBlockPages = 2 * kMaxRows + 1;
  static constexpr size_t kBeside = 64;

  uint8_t* row(int y) const { return block_ + static_cast<size_t>(2 * y + 1) * page_; }
  size_t seen_bytes() const { return width_ * sizeof(S) + kBeside; }
  void protect(int y, int protection) {
    if (mprotect(row(y), page_, protection)) throw std::bad_alloc();
  }

  size_t page_;
  uint8_t* block_;
  int width_ = 0, height_ = kMaxRows;
  S* first_ = nullptr;
  uint8_t* seen_ = nullptr;
};

// Samples that drive the sums of a filter to their ends: the highest value where both taps have the
// same sign, 0 elsewhere, or the reverse.
enum content_t { kRandom, kHighestSums, kLowestSums, kContents };

// One combination of filter, fractions, size and depth. It also works out how much source the
// filter needs around the block; a direction without a fraction needs nothing extra.
struct case_t {
  inter_filter filter;
  inter_pred_mode mode;
  int fraction_x, fraction_y;
  int width, height;
  int bit_depth;

  int taps() const { return filter == kInterLuma ? 8 : 4; }
  // The taps left of or above the sample itself: 3 of 8 for luma, 1 of 4 for chroma.
  int before() const { return taps() / 2 - 1; }
  const int8_t* coefficients(int fraction) const {
    return filter == kInterLuma ? luma_filter_coeffs[fraction] : chroma_filter_coeffs[fraction];
  }
  // Samples that the filter needs beside the block.
  int left() const { return fraction_x ? before() : 0; }
  int above() const { return fraction_y ? before() : 0; }
  // A luma block 8 wide with a horizontal fraction needs 8 + 7 = 15 columns, 3 before and 4 after
  // it.
  int source_width() const { return width + (fraction_x ? taps() - 1 : 0); }
  int source_height() const { return height + (fraction_y ? taps() - 1 : 0); }

  template <class S>
  inter_block_t<S> block(guarded_rows<S>& dst, guarded_rows<S>& source,
                         pred_intermediate_t* values) const {
    // The source pointer stands on the block's first sample, not on the buffer's, so that the
    // kernel can reach back by left() and above(). The stride is the same for all guarded_rows of
    // one sample type, which is why the source's also serves for dst.
    return {dst.at(0, 0),
            source.at(left(), above()),
            source.stride(),
            source.stride(),
            width,
            height,
            bit_depth,
            coefficients(fraction_x),
            coefficients(fraction_y),
            values};
  }
};

// The mode isn't printed, since it follows from which fractions are 0.
std::ostream& operator<<(std::ostream& out, const case_t& c) {
  return out << (c.filter == kInterLuma ? "luma" : "chroma") << " fraction " << c.fraction_x << ","
             << c.fraction_y << " size " << c.width << "x" << c.height << " depth " << c.bit_depth;
}

template <class S>
void fill(guarded_rows<S>& source, const case_t& c, content_t content, std::mt19937& random) {
  const int max = (1 << c.bit_depth) - 1;
  const int8_t* const taps_x = c.coefficients(c.fraction_x);
  const int8_t* const taps_y = c.coefficients(c.fraction_y);
  source.fill([&](int x, int y) {
    if (content == kRandom) return static_cast<int>(random()) & max;
    // The product of two taps is positive where their signs agree. The pattern repeats with the
    // length of the filter, so with both fractions set it lines up with the taps for the block's
    // first sample and for those whole filter lengths away from it. A tap of 0 counts as negative.
    const bool same = (taps_x[x % c.taps()] > 0) == (taps_y[y % c.taps()] > 0);
    return same == (content == kHighestSums) ? max : 0;
  });
}

template <class Check>
void for_all_cases(std::initializer_list<int> bit_depths, Check check) {
  for (int depth : bit_depths) {
    for (inter_filter filter : {kInterLuma, kInterChroma}) {
      const int fractions = filter == kInterLuma ? 4 : 8;
      for (int width : filter == kInterLuma ? kLumaWidths : kChromaWidths) {
        // One width tries all eighths of a chroma sample.
        const int step = filter == kInterLuma || width == 8 ? 1 : 3;
        for (int fx = 0; fx < fractions; fx += step) {
          for (int fy = 0; fy < fractions; fy += step) {
            // A fraction of 0 leaves out the filter of that direction, so 0,0 gives the mode
            // without either bit.
            const auto mode = static_cast<inter_pred_mode>((fy ? kInterV : 0) | (fx ? kInterH : 0));
            for (int height : {2, 8, 64}) {
              // Luma blocks are at least 4 high; only chroma gets down to 2.
              if (filter == kInterLuma && height == 2) height = 4;
              // The full height is kept for the widths 32 and 64, which limits the time; the
              // others take 12 rows instead.
              if (height == 64 && width != 64 && width != 32) height = 12;
              check(case_t{filter, mode, fx, fy, width, height, depth});
            }
          }
        }
      }
    }
  }
}

// ---- The plain kernels against the standard's formulas ----

template <class S>
void check_plain_kernels(std::initializer_list<int> bit_depths) {
  const inter_kernels_t<S> plain = kernels_of<S>(kPlain);
  std::mt19937 random(1);
  guarded_rows<S> source, uni, average;
  pred_intermediate_t other, values;
  for_all_cases(bit_depths, [&](const case_t& c) {
    const int depth = c.bit_depth;
    source.resize(c.source_width(), c.source_height(), true);
    uni.resize(c.width, c.height, true);
    average.resize(c.width, c.height, true);
    for (int content = 0; content < kContents; ++content) {
      fill(source, c, static_cast<content_t>(content), random);
      // Stands in for the prediction from the other list, with values from -25000 to 24999.
      for (int16_t& value : other.value) {
        value = static_cast<int16_t>(static_cast<int>(random() % 50000) - 25000);
      }
      inter_block_t<S> block = c.block(uni, source, &values);
      // Two of the three kinds share one block: the first writes samples to uni, the second 16-bit
      // values to `values`. For the average, the block is then pointed at another destination and
      // at `other`, which that kernel takes as its second input.
      const auto& predict = plain.predict[c.filter];
      predict[kInterUni][c.mode](block);
      predict[kInterIntermediate][c.mode](block);
      block.dst = average.at(0, 0);
      block.intermediate = &other;
      predict[kInterAverage][c.mode](block);

      for (int y = 0; y < c.height; ++y) {
        for (int x = 0; x < c.width; ++x) {
          const int value = predSample(
              c.filter == kInterLuma, c.fraction_x, c.fraction_y, depth,
              [&](int dx, int dy) { return *source.at(x + dx + c.left(), y + dy + c.above()); });
          // Intermediate values are stored less 8192 to fit into 16 bits: a prediction of 10000 is
          // kept as 1808. The formulas want the offset back.
          const int first = other.value[y * kIntermediatePitch + x] + 8192;
          ASSERT_EQ(values.value[y * kIntermediatePitch + x], value - 8192) << c;
          ASSERT_EQ(*average.at(x, y), default_weighted(first, value, depth)) << c;
          // At 14 bits the kernels round what the standard truncates.
          const bool rounds_up = depth == 14 && *uni.at(x, y) == Clip1(value + 1, depth);
          ASSERT_TRUE(rounds_up || *uni.at(x, y) == default_weighted(value, depth)) << c;
        }
      }
    }
  });
}

TEST(InterKernels, PlainFollowsTheStandardAt8Bits) { check_plain_kernels<uint8_t>({8}); }
TEST(InterKernels, PlainFollowsTheStandardAbove8Bits) {
  check_plain_kernels<uint16_t>({9, 10, 11, 12, 13, 14});
}

// With a stride of 1 the four values form a column. The block starts at the second, so the taps
// meet 0, 1, 0, 0 and only the 58 counts. Rounding gives (58 + 32) >> 6 = 1, truncating would give
// 0.
TEST(InterKernels, FourteenBitUniPredictionRounds) {
  const uint16_t source[4] = {0, 1, 0, 0};
  uint16_t sample = 0;
  pred_intermediate_t unused;
  const inter_block_t<uint16_t> block = {
      &sample, source + 1, 1, 1, 1, 1, 14, chroma_filter_coeffs[0], chroma_filter_coeffs[1],
      &unused};
  kernels_of<uint16_t>(kPlain).predict[kInterChroma][kInterUni][kInterV](block);
  EXPECT_EQ(sample, 1);  // of 58 / 64
}

// ---- Each instruction set against the plain kernels ----

template <class S>
void check_level(const simd_level_t& level, std::initializer_list<int> bit_depths) {
  const inter_kernels_t<S> plain = kernels_of<S>(kPlain), tested = kernels_of<S>(level);
  std::mt19937 random(2);
  guarded_rows<S> source, expected, actual;
  for_all_cases(bit_depths, [&](const case_t& c) {
    // At the right end a read past the last needed column faults, at the left end one before the
    // first.
    for (bool at_right_end : {false, true}) {
      source.resize(c.source_width(), c.source_height(), at_right_end);
      for (int kind = 0; kind < kInterKinds; ++kind) {
        // Repaints both destinations alike, so that bytes which neither kernel writes compare
        // equal.
        expected.resize(c.width, c.height, at_right_end);
        actual.resize(c.width, c.height, at_right_end);
        for (int content = 0; content < kContents; ++content) {
          fill(source, c, static_cast<content_t>(content), random);
          pred_intermediate_t expected_values;
          for (int16_t& value : expected_values.value) {
            // Goes in the same direction as the sums of the source, which drives the average
            // furthest towards its limits.
            const int extreme = content == kHighestSums ? 25085 : -25088;
            value = static_cast<int16_t>(
                content == kRandom ? static_cast<int>(random() % 50000) - 25000 : extreme);
          }
          // Copied before the plain kernel runs, because some kinds write these values and both
          // kernels have to start from the same.
          pred_intermediate_t actual_values = expected_values;
          inter_block_t<S> block = c.block(expected, source, &expected_values);
          plain.predict[c.filter][kind][c.mode](block);
          block.dst = actual.at(0, 0);
          block.intermediate = &actual_values;
          tested.predict[c.filter][kind][c.mode](block);
          ASSERT_TRUE(actual == expected) << level.name << " kind " << kind << " " << c;
          // Takes in the whole array, so a kernel that writes beyond its columns or rows is
          // noticed here too.
          ASSERT_FALSE(std::memcmp(&actual_values, &expected_values, sizeof actual_values))
              << level.name << " kind " << kind << " " << c;
        }
      }
    }
  });
}

template <class S>
void check_weights(const simd_level_t& level, std::initializer_list<int> bit_depths) {
  const inter_kernels_t<S> plain = kernels_of<S>(kPlain), tested = kernels_of<S>(level);
  std::mt19937 random(3);
  guarded_rows<S> expected, actual;
  pred_intermediate_t a, b;
  // Both ends are included.
  const auto any = [&](int low, int high) {
    return low + static_cast<int>(random() % static_cast<unsigned>(high - low + 1));
  };
  for (int depth : bit_depths) {
    for (int width : {2, 4, 6, 8, 12, 16, 24, 32, 48, 64}) {
      for (int i = 0; i < 40; ++i) {
        expected.resize(width, 8, i & 1);
        actual.resize(width, 8, i & 1);
        for (int j = 0; j < 64 * kIntermediatePitch; ++j) {
          a.value[j] = static_cast<int16_t>(any(-25088, 25085));
          b.value[j] = static_cast<int16_t>(any(-25088, 25085));
        }
        // The last ones are weights that no sound stream has.
        const int limit = i < 30 ? 255 : 32767;
        // Calls within braces run from left to right, so the seed leads to the same weights with
        // every compiler. The shifted 32-bit number is anything from full size down to the range
        // of 16 bits.
        weighted_block_t<S> block = {
            expected.at(0, 0),
            expected.stride(),
            width,
            8,
            depth,
            {&a, &b},
            {static_cast<int16_t>(any(-limit, limit)), static_cast<int16_t>(any(-limit, limit))},
            static_cast<int32_t>(random()) >> any(0, 16),
            any(0, 14)};
        plain.weight(block);
        block.dst = actual.at(0, 0);
        tested.weight(block);
        ASSERT_TRUE(actual == expected) << level.name << " width " << width << " depth " << depth;
      }
    }
  }
}

using InterKernelLevels = KernelTest;
TEST_P(InterKernelLevels, EqualPlainAt8Bits) { check_level<uint8_t>(GetParam(), {8}); }
TEST_P(InterKernelLevels, EqualPlainAbove8Bits) {
  check_level<uint16_t>(GetParam(), {9, 10, 12, 14});
}
TEST_P(InterKernelLevels, WeightLikePlain) {
  check_weights<uint8_t>(GetParam(), {8});
  check_weights<uint16_t>(GetParam(), {10, 14});
}
// The printed level becomes part of the test's name, so it may hold only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(Levels, InterKernelLevels, vector_levels(),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace dec_hevc_core
