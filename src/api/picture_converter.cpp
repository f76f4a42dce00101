/*
 * Converts decoded pictures into the host's images, or lends the host the decoder's own planes.
 * describe_images() turns picture and destination into two descriptions with the same signal data;
 * convert() first refuses destinations that are lent planes or reach into decoder memory, then
 * runs the converter and, if asked, draws the overlay. lend() records its answers in lent_, which
 * convert() and asks_for_planes() search.
 */
#include "api/picture_converter.h"

#include <algorithm>

#include "api/picture_queries.h"
#include "convert/fourcc.h"

namespace dec_hevc_core {
namespace {

static_assert(KQ_CONVERT_OUT_OF_MEMORY == static_cast<int>(conv_result::out_of_memory) &&
              KQ_CONVERT_INVALID == static_cast<int>(conv_result::invalid));

conv_primaries primaries_of(uint8_t colour_primaries) {
  using enum conv_primaries;
  // Indexed by the code in the VUI; codes without an entry of their own, and those past the end,
  // count as BT.709.
  static constexpr conv_primaries kTable[] = {bt709,   bt709,     bt709,     bt709, bt470m,
                                              bt470bg, smpte170m, smpte170m, bt709, bt2020};
  return colour_primaries < std::size(kTable) ? kTable[colour_primaries] : bt709;
}

conv_matrix matrix_of(uint8_t matrix_coeffs) {
  using enum conv_matrix;
  static constexpr conv_matrix kTable[] = {
      bt709, bt709, bt709, bt709, fcc, bt601, bt601, smpte240m, bt709, bt2020, bt2020_constant};
  return matrix_coeffs < std::size(kTable) ? kTable[matrix_coeffs] : bt709;
}

// Both images get the same description, so that colours and range stay as the video has them. The
// transfer curve matters only where two descriptions differ. A picture is progressive in any case:
// with field_seq_flag it is one field, not two.
void describe_signal(conv_image_kind_t& image, const sps_t& sps, bool follows_range) {
  const vui_parameters_t& vui = sps.vui;
  const bool has_signal = sps.vui_parameters_present_flag && vui.video_signal_type_present_flag;
  // If the destination format does not follow the video's range, both images are called full range
  // and so agree. Otherwise a missing signal description means limited range.
  image.full_range = !follows_range || (has_signal && vui.video_full_range_flag);
  if (has_signal && vui.colour_description_present_flag) {
    image.colour.primaries = primaries_of(vui.colour_primaries);
    image.colour.matrix = matrix_of(vui.matrix_coeffs);
  }
}

bool is_convertible(const picture_info_t& picture) {
  const auto is_depth = [](uint8_t bits) { return bits >= 8 && bits <= 14; };
  // The SPS is tested first, as the other tests read it; every plane pointer must be set, even for
  // monochrome.
  return picture.sps && picture.sps->chroma_format_idc <= 3 && is_depth(picture.sps->BitDepthY) &&
         is_depth(picture.sps->BitDepthC) && std::ranges::count(picture.plane, nullptr) == 0;
}

// Waking a worker takes about as long as converting this number of pixels.
constexpr uint64_t kLeastPixelsAThread = 1 << 17;

int32_t useful_threads(const conv_images_t& images, const SharedThreadPool* pool) {
  const auto pixels = [](const conv_image_kind_t& image) {
    return uint64_t{image.width} * image.height;
  };
  const uint64_t work = std::max(pixels(images.source), pixels(images.destination));
  const uint64_t threads = pool ? pool->thread_count() : 1;
  // 1920x1080 has 2073600 pixels, enough for 15 threads, so a pool of 8 is used whole; 320x240
  // gives 0, which is raised to 1.
  return static_cast<int32_t>(std::max<uint64_t>(std::min(work / kLeastPixelsAThread, threads), 1));
}

bool reaches_into_pictures(const conv_image_desc_t& image, const i_dec_hevc& decoder) {
  if (!is_format(image.format)) return false;
  const conv_format_info_t info = image.info();
  for (unsigned plane = 0; plane < info.plane_count(); ++plane) {
    const auto top = reinterpret_cast<uintptr_t>(image.planes[plane]);
    // The last row can lie below the first in memory, so the range starts at the lower of the two.
    // 1080 rows of 1920 bytes at stride 2048 span 1079 * 2048 + 1920 = 2211712 bytes.
    const uintptr_t bottom = top + (info.rows(plane, image.height) - 1) * image.strides[plane];
    const uintptr_t first = std::min(top, bottom);
    const size_t size = std::max(top, bottom) - first + info.line_bytes(plane, image.width);
    if (decoder.owns({reinterpret_cast<const uint8_t*>(first), size})) return true;
  }
  return false;
}

// Leaves out the fourcc, so that convert() refuses lent planes even under another format.
bool has_same_planes(const image_buffer_t& a, const image_buffer_t& b) {
  return std::ranges::equal(a.plane, b.plane) && std::ranges::equal(a.stride, b.stride);
}

bool is_same_answer(const image_buffer_t& a, const image_buffer_t& b) {
  return a.fourcc == b.fourcc && has_same_planes(a, b);
}

unsigned first_slice_type(const picture_info_t& picture) {
  // Without a slice header the type comes from picture_type, which counts the other way; a
  // difference below zero wraps to a large unsigned value and is cut to KQ_SLICE_I.
  const slice_segment_header_t* const first = picture.slice_segment[0];
  return std::min<unsigned>(first ? first->slice_type : KQ_SLICE_I - picture.picture_type,
                            KQ_SLICE_I);
}

}  // namespace

conv_images_t describe_images(const image_buffer_t& image, const picture_info_t& picture) {
  if (!is_convertible(picture)) return {};
  const sps_t& sps = *picture.sps;
  image_buffer_t displayed = {};
  set_image_geometry(picture, displayed);
  // A format has one depth, and none has 13 bits.
  const uint8_t deeper = std::max(sps.BitDepthY, sps.BitDepthC);
  displayed.fourcc = native_fourcc(sps.chroma_format_idc, deeper == 13 ? 14 : deeper);

  conv_images_t images = {image_desc_from_fourcc(image), image_desc_from_fourcc(displayed)};
  // Luma of 8 bits with chroma of 10 uses the 10-bit format, and these depths tell the converter
  // what each plane really holds.
  images.source.stored_depths = {sps.BitDepthY, sps.BitDepthC, sps.BitDepthC};
  const bool follows_range = follows_video_range(image.fourcc);
  describe_signal(images.source, sps, follows_range);
  describe_signal(images.destination, sps, follows_range);
  return images;
}

conv_result picture_converter::convert(const image_buffer_t& image, const picture_info_t& picture,
                                       i_dec_hevc& decoder) noexcept {
  const conv_images_t images = describe_images(image, picture);
  const auto is_lent = [&](const image_buffer_t& lent) { return has_same_planes(lent, image); };
  if (std::ranges::any_of(lent_, is_lent) || reaches_into_pictures(images.destination, decoder)) {
    return conv_result::invalid;
  }
  SharedThreadPool* const pool = decoder.get_thread_pool();
  conv_options_t options;
  options.external_pool = pool;
  options.thread_count = useful_threads(images, pool);
  const conv_result result =
      converter_.converter_convert(images.destination, images.source, options);
  if (result == conv_result::converted && draws_overlay) {
    overlay_.draw(images.destination, images.source, first_slice_type(picture),
                  picture.PicOrderCntVal);
  }
  return result;
}

bool picture_converter::asks_for_planes(const image_buffer_t& image) const {
  // A host that passes the same structure again still has an earlier answer in it, and that counts
  // as a request too.
  return image.fourcc == 0 || std::ranges::any_of(lent_, [&](const image_buffer_t& lent) {
           return is_same_answer(lent, image);
         });
}

bool picture_converter::lend(const picture_info_t& picture, image_buffer_t& image) {
  if (!lend_planes(picture, image)) return false;
  // Pictures take turns with their planes: an answer that was given before leaves its place.
  const auto place = std::find_if(lent_.begin(), lent_.end() - 1, [&](const image_buffer_t& lent) {
    return is_same_answer(lent, image);
  });
  // Moves the answers before place back by one: if A B C D are held, lending C again gives C A B
  // D, and a new E gives E A B C. The search stops before the last entry, so that one is dropped
  // when nothing matches.
  std::move_backward(lent_.begin(), place, place + 1);
  lent_.front() = image;
  return true;
}

}  // namespace dec_hevc_core
