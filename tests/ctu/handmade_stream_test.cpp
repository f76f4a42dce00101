// Whole streams with slice data written bin by bin, for what encoders don't write. Each is a single
// picture: a row of four undivided CTUs of 16x16, the fewest that get several threads.

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <initializer_list>
#include <utility>
#include <vector>

#include "support/header_writer.h"
#include "support/residual_encoder.h"
#include "support/stream_host.h"

namespace dec_hevc_core {
namespace {

using bytes_t = std::vector<uint8_t>;

sps_syntax small_sps() {
  sps_syntax sps;
  sps.pic_width_in_luma_samples = 64;
  sps.pic_height_in_luma_samples = 16;
  sps.log2_min_luma_coding_block_size_minus3 = 1;
  sps.log2_diff_max_min_luma_coding_block_size = 0;
  sps.log2_diff_max_min_luma_transform_block_size = 2;
  return sps;
}

// With PCM units of 16x16 and 8 bits, which the loop filters change like all others.
sps_syntax pcm_sps() {
  sps_syntax sps = small_sps();
  sps.pcm = bit_writer_t().u(1, 1).u(4, 7).u(4, 7).ue(1).ue(0).u(1, 0);
  return sps;
}

bytes_t parameter_sets(const sps_syntax& sps, const pps_syntax& pps = {}) {
  bytes_t stream;
  append_nal_unit(stream, vps_syntax().nal_unit());
  append_nal_unit(stream, sps.nal_unit());
  append_nal_unit(stream, pps.nal_unit());
  return stream;
}

slice_syntax idr_slice(int SliceQpY, const bytes_t& slice_data) {
  slice_syntax slice;
  slice.nal_unit_type = 19;
  slice.slice_qp_delta = SliceQpY - 26;
  slice.slice_data = slice_data;
  return slice;
}

cabac_encoder start_slice_data(int SliceQpY) {
  constexpr unsigned kIntraTable = 2;
  cabac_t initial;
  cabac_init_contexts(initial, kIntraTable, SliceQpY);
  cabac_encoder cabac;
  cabac.contexts = initial.contexts;
  return cabac;
}

void write_pcm_unit(cabac_encoder& cabac, uint8_t luma, uint8_t chroma) {
  cabac.encode_decision(kCtxPartMode, 1);
  cabac.encode_terminate(1);  // pcm_flag
  for (unsigned i = 0; i < 16 * 16; ++i) cabac.write_byte(luma);
  for (unsigned i = 0; i < 2 * 8 * 8; ++i) cabac.write_byte(chroma);
}

// One band offset for each chroma plane.
void write_chroma_sao(cabac_encoder& cabac, unsigned band, int cb_offset, int cr_offset) {
  cabac.encode_decision(kCtxSaoTypeIdx, 1);
  cabac.encode_bypass(0);
  for (const int offset : {cb_offset, cr_offset}) {
    for (int i = 0; i < std::abs(offset); ++i) cabac.encode_bypass(1);
    cabac.encode_bypass_bins(0, 4);  // ends the first offset; the other three are 0
    cabac.encode_bypass(offset < 0);
    cabac.encode_bypass_bins(band, 5);
  }
}

// Planar prediction, and a luma residual that is the same everywhere.
void write_flat_residual_unit(cabac_encoder& cabac, unsigned cu_qp_delta, int dc_level) {
  cabac.encode_decision(kCtxPartMode, 1);
  cabac.encode_decision(kCtxPrevIntraLumaPredFlag, 1);
  cabac.encode_bypass(0);  // mpm_idx
  cabac.encode_decision(kCtxIntraChromaPredMode, 0);
  cabac.encode_decision(kCtxCbfChroma, 0);
  cabac.encode_decision(kCtxCbfChroma, 0);
  cabac.encode_decision(kCtxCbfLuma + 1, 1);
  ASSERT_LT(cu_qp_delta, 5u);  // else it has a suffix
  for (unsigned i = 0; i <= cu_qp_delta; ++i) {
    cabac.encode_decision(kCtxCuQpDeltaAbs + (i > 0), i < cu_qp_delta);
  }
  if (cu_qp_delta > 0) cabac.encode_bypass(0);
  transform_block_t block = {};
  block.log2_size = 4;
  block.scan = kScanDiagonal;
  std::vector<int> levels(16 * 16);
  levels[0] = dc_level;
  residual_encoder::encode(cabac, block, {}, levels);
}

bytes_t runs(std::initializer_list<std::pair<unsigned, uint8_t>> runs) {
  bytes_t samples;
  for (const auto& [length, sample] : runs) samples.insert(samples.end(), length, sample);
  return samples;
}

// Every row of a plane has the same samples.
void expect_rows(const bytes_t& stream, const std::array<bytes_t, 3>& expected) {
  for (const Threading& threading : kThreadings) {
    SCOPED_TRACE(threading);
    StreamHost host(threading);
    host.on_picture = [&](const picture_info_t& picture) {
      for (unsigned i = 0; i < 3; ++i) {
        const Plane plane = coded_planes(picture)[i];
        for (unsigned y = 0; y < plane.height; ++y) {
          const uint8_t* const row = plane.samples + y * plane.stride;
          ASSERT_EQ(bytes_t(row, row + plane.width), expected[i]) << "plane " << i << ", " << y;
        }
      }
    };
    host.start();
    host.feed({reinterpret_cast<const char*>(stream.data()), stream.size()});
    host.end();
    ASSERT_EQ(host.pictures.size(), 1u);
    EXPECT_FALSE(host.pictures[0].damaged);
  }
}

// With two slices several threads work in whole planes, and a single one in its window.
TEST(HandmadeStream, SaoChangesChromaAlone) {
  sps_syntax sps = pcm_sps();
  sps.sample_adaptive_offset_enabled_flag = true;
  bytes_t stream = parameter_sets(sps);
  for (const unsigned address : {0, 2}) {
    cabac_encoder cabac = start_slice_data(26);
    write_chroma_sao(cabac, 100 / 8, 5, -3);
    write_pcm_unit(cabac, 100, 100);
    cabac.encode_terminate(0);
    cabac.encode_decision(kCtxSaoMergeFlag, 1);
    write_pcm_unit(cabac, 100, 100);
    cabac.encode_terminate(1);

    slice_syntax slice = idr_slice(26, cabac.bytes);
    slice.first_slice_segment_in_pic_flag = address == 0;
    if (address > 0) slice.address.u(2, address);
    slice.prediction.u(1, 0).u(1, 1);  // slice_sao_luma_flag, slice_sao_chroma_flag
    append_nal_unit(stream, slice.nal_unit());
  }
  expect_rows(stream, {runs({{64, 100}}), runs({{32, 105}}), runs({{32, 97}})});
}

// At this QP the luma step in the middle is low enough for the strong filter, which makes a ramp of
// it: next to the edge (5 * 100 + 3 * 108 + 4) >> 3 = 103. Chroma moves by
// (4 * (68 - 60) + 60 - 68 + 4) >> 3 = 3.
TEST(HandmadeStream, EdgesBetweenPcmUnitsAreDeblocked) {
  bytes_t stream = parameter_sets(pcm_sps());
  cabac_encoder cabac = start_slice_data(37);
  for (unsigned ctu = 0; ctu < 4; ++ctu) {
    write_pcm_unit(cabac, ctu < 2 ? 100 : 108, ctu < 2 ? 60 : 68);
    cabac.encode_terminate(ctu == 3);
  }
  append_nal_unit(stream, idr_slice(37, cabac.bytes).nal_unit());

  const bytes_t chroma = runs({{15, 60}, {1, 63}, {1, 65}, {15, 68}});
  expect_rows(
      stream,
      {runs({{29, 100}, {1, 101}, {1, 102}, {1, 103}, {1, 105}, {1, 106}, {1, 107}, {29, 108}}),
       chroma, chroma});
}

// The first CTU raises the QP from 24 to 28, where a DC level of 16 adds 16 to every sample; at 24
// it would add 10. Each CTU is predicted from the one before it.
TEST(HandmadeStream, DependentSliceSegmentsGoOnWithTheQp) {
  pps_syntax pps;
  pps.dependent_slice_segments_enabled_flag = true;
  pps.cu_qp_delta = bit_writer_t().u(1, 1).ue(0);
  pps.deblocking = bit_writer_t().u(1, 1).u(1, 0).u(1, 1);  // off
  bytes_t stream = parameter_sets(small_sps(), pps);

  cabac_encoder cabac = start_slice_data(24);
  write_flat_residual_unit(cabac, 4, 16);
  cabac.encode_terminate(0);
  write_flat_residual_unit(cabac, 0, 16);
  cabac.encode_terminate(1);
  append_nal_unit(stream, idr_slice(24, std::exchange(cabac.bytes, {})).nal_unit());

  write_flat_residual_unit(cabac, 0, 16);
  cabac.encode_terminate(0);
  write_flat_residual_unit(cabac, 0, 16);
  cabac.encode_terminate(1);
  bytes_t dependent =
      nal_unit_header(19).u(2, 0).ue(0).u(1, 1).u(2, 2).trailing_bits().bytes();  // from CTU 2 on
  dependent.insert(dependent.end(), cabac.bytes.begin(), cabac.bytes.end());
  append_nal_unit(stream, dependent);

  const bytes_t chroma = runs({{32, 128}});
  expect_rows(stream, {runs({{16, 144}, {16, 160}, {16, 176}, {16, 192}}), chroma, chroma});
}

}  // namespace
}  // namespace dec_hevc_core
