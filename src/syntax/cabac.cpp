/*
 * Builds at compile time the tables that the inline arithmetic decoder in the header works from,
 * and holds its two out-of-line parts: the set-up of the contexts and the reading of the last
 * input bytes. The range and transition tables are packed into self-contained context variables,
 * whose successors stand in pairs, so decoding a bin only replaces one variable by another.
 * Contexts have to be set up before the first context-coded bin. Starting the engine is a separate
 * step that leaves them alone.
 */
#include "syntax/cabac.h"

#include <algorithm>
#include <cstddef>

#include "syntax/syntax_error.h"

namespace dec_hevc_core {
namespace {

// Rows go by pStateIdx, columns by bits 6 and 7 of the range. In state 0 a range of 300 takes
// column 300 >> 6 & 3 = 0, so the less probable bin gets 128 and the other keeps 172. Every entry
// has to fit a byte, as make_variable packs a row into four of them.
constexpr uint8_t cabac_range_lps_table[64][4] = {
    {128, 176, 208, 240}, {128, 167, 197, 227}, {128, 158, 187, 216}, {123, 150, 178, 205},
    {116, 142, 169, 195}, {111, 135, 160, 185}, {105, 128, 152, 175}, {100, 122, 144, 166},
    {95, 116, 137, 158},  {90, 110, 130, 150},  {85, 104, 123, 142},  {81, 99, 117, 135},
    {77, 94, 111, 128},   {73, 89, 105, 122},   {69, 85, 100, 116},   {66, 80, 95, 110},
    {62, 76, 90, 104},    {59, 72, 86, 99},     {56, 69, 81, 94},     {53, 65, 77, 89},
    {51, 62, 73, 85},     {48, 59, 69, 80},     {46, 56, 66, 76},     {43, 53, 63, 72},
    {41, 50, 59, 69},     {39, 48, 56, 65},     {37, 45, 54, 62},     {35, 43, 51, 59},
    {33, 41, 48, 56},     {32, 39, 46, 53},     {30, 37, 43, 50},     {29, 35, 41, 48},
    {27, 33, 39, 45},     {26, 31, 37, 43},     {24, 30, 35, 41},     {23, 28, 33, 39},
    {22, 27, 32, 37},     {21, 26, 30, 35},     {20, 24, 29, 33},     {19, 23, 27, 31},
    {18, 22, 26, 30},     {17, 21, 25, 28},     {16, 20, 23, 27},     {15, 19, 22, 25},
    {14, 18, 21, 24},     {14, 17, 20, 23},     {13, 16, 19, 22},     {12, 15, 18, 21},
    {12, 14, 17, 20},     {11, 14, 16, 19},     {11, 13, 15, 18},     {10, 12, 15, 17},
    {10, 12, 14, 16},     {9, 11, 13, 15},      {9, 11, 12, 14},      {8, 10, 12, 14},
    {8, 9, 11, 13},       {7, 9, 11, 12},       {7, 9, 10, 12},       {7, 8, 10, 11},
    {6, 8, 9, 11},        {6, 7, 9, 10},        {6, 7, 8, 9},         {2, 2, 2, 2}};

// The state after the less probable bin. State 0 stays at 0, and make_successors flips valMps
// there instead.
constexpr uint8_t cabac_next_state_lps[64] = {
    0,  0,  1,  2,  2,  4,  4,  5,  6,  7,  8,  9,  9,  11, 11, 12, 13, 13, 15, 15, 16, 16,
    18, 18, 19, 19, 21, 21, 22, 22, 23, 24, 24, 25, 26, 26, 27, 27, 28, 29, 29, 30, 30, 30,
    31, 32, 32, 33, 33, 33, 34, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38, 63};

// Bit 0 stays clear, so the low byte is an even number and indexes a pair of successors directly.
constexpr context_variable_t make_variable(unsigned pStateIdx, unsigned valMps, unsigned last_bin) {
  uint64_t bits = uint64_t{last_bin} << 63 | pStateIdx << 2 | valMps << 1;
  for (unsigned i = 0; i < 4; ++i) {
    // Column 0 lands at kCabacShift and each later one 8 bits lower, so a left shift by 8 *
    // qRangeIdx lines the wanted byte up with the range.
    bits |= uint64_t{cabac_range_lps_table[pStateIdx][i]} << (kCabacShift - 8 * i);
  }
  return {bits};
}

constexpr std::array<context_variable_t, 256> make_successors() {
  std::array<context_variable_t, 256> successors = {};
  for (unsigned i = 0; i < 256; i += 2) {
    const unsigned pStateIdx = i >> 2, valMps = i >> 1 & 1;
    successors[i] = make_variable(pStateIdx < 62 ? pStateIdx + 1 : pStateIdx, valMps, valMps);
    // The odd entry follows the less probable bin. For i = 0 (state 0, valMps 0) the pair is state
    // 1 with valMps 0 and bin 0, then state 0 with valMps 1 and bin 1.
    successors[i + 1] =
        make_variable(cabac_next_state_lps[pStateIdx], valMps ^ (pStateIdx == 0), !valMps);
  }
  return successors;
}

// initValue of the contexts of a syntax element for B, P and I slices (cabac_init_flag exchanges
// the first two). What isn't listed stands at 154.
struct init_values_t {
  cabac_context first;
  uint8_t values[3][42];  // up to the first 0
};
// A 0 ends a row, so it can't serve as an initValue. An absent or short row leaves the remaining
// contexts at 154.
constexpr init_values_t kInitValues[] = {
    {kCtxSplitCuFlag, {{107, 139, 126}, {107, 139, 126}, {139, 141, 157}}},
    {kCtxCuSkipFlag, {{197, 185, 201}, {197, 185, 201}}},
    {kCtxPredModeFlag, {{134}, {149}}},
    {kCtxPartMode, {{154, 139, 154, 154}, {154, 139, 154, 154}, {184}}},
    {kCtxPrevIntraLumaPredFlag, {{183}, {154}, {184}}},
    {kCtxIntraChromaPredMode, {{152}, {152}, {63}}},
    {kCtxSplitTransformFlag, {{224, 167, 122}, {124, 138, 94}, {153, 138, 138}}},
    {kCtxCbfLuma, {{153, 111}, {153, 111}, {111, 141}}},
    {kCtxCbfChroma, {{149, 92, 167}, {149, 107, 167}, {94, 138, 182}}},
    {kCtxRqtRootCbf, {{79}, {79}}},
    {kCtxTransformSkipFlag, {{139, 139}, {139, 139}, {139, 139}}},
    {kCtxLastSigCoeffXPrefix,
     {{125, 110, 124, 110, 95, 94, 125, 111, 111, 79, 125, 126, 111, 111, 79, 108, 123, 93},
      {125, 110, 94, 110, 95, 79, 125, 111, 110, 78, 110, 111, 111, 95, 94, 108, 123, 108},
      {110, 110, 124, 125, 140, 153, 125, 127, 140, 109, 111, 143, 127, 111, 79, 108, 123, 63}}},
    {kCtxCodedSubBlockFlag, {{121, 140, 61, 154}, {121, 140, 61, 154}, {91, 171, 134, 141}}},
    {kCtxSigCoeffFlag,
     {{170, 154, 139, 153, 139, 123, 123, 63,  124, 166, 183, 140, 136, 153,
       154, 166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154, 170,
       153, 138, 138, 122, 121, 122, 121, 167, 151, 183, 140, 151, 183, 140},
      {155, 154, 139, 153, 139, 123, 123, 63,  153, 166, 183, 140, 136, 153,
       154, 166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154, 170,
       153, 123, 123, 107, 121, 107, 121, 167, 151, 183, 140, 151, 183, 140},
      {111, 111, 125, 110, 110, 94,  124, 108, 124, 107, 125, 141, 179, 153,
       125, 107, 125, 141, 179, 153, 125, 107, 125, 141, 179, 153, 125, 140,
       139, 182, 182, 152, 136, 152, 136, 153, 136, 139, 111, 136, 139, 111}}},
    {kCtxCoeffAbsLevelGreater1Flag,
     {{154, 196, 167, 167, 154, 152, 167, 182, 182, 134, 149, 136,
       153, 121, 136, 122, 169, 208, 166, 167, 154, 152, 167, 182},
      {154, 196, 196, 167, 154, 152, 167, 182, 182, 134, 149, 136,
       153, 121, 136, 137, 169, 194, 166, 167, 154, 167, 137, 182},
      {140, 92,  137, 138, 140, 152, 138, 139, 153, 74,  149, 92,
       139, 107, 122, 152, 140, 179, 166, 182, 140, 227, 122, 197}}},
    {kCtxCoeffAbsLevelGreater2Flag,
     {{107, 167, 91, 107, 107, 167},
      {107, 167, 91, 122, 107, 167},
      {138, 153, 136, 167, 152, 152}}},
    {kCtxSaoMergeFlag, {{153}, {153}, {153}}},
    {kCtxSaoTypeIdx, {{160}, {185}, {200}}},
    {kCtxMergeFlag, {{154}, {110}}},
    {kCtxMergeIdx, {{137}, {122}}},
    {kCtxInterPredIdc, {{95, 79, 63, 31, 31}, {95, 79, 63, 31, 31}}},
    {kCtxAbsMvdGreater0Flag, {{169}, {140}}},
    {kCtxAbsMvdGreater1Flag, {{198}, {198}}},
    {kCtxRefIdx, {{153, 153}, {153, 153}}},
    {kCtxMvpFlag, {{168}, {168}}},
};

using init_table_t = std::array<uint8_t, kCtxCount>;

constexpr std::array<init_table_t, 3> make_init_tables() {
  std::array<init_table_t, 3> tables = {};
  for (unsigned type = 0; type < 3; ++type) {
    init_table_t& table = tables[type];
    table.fill(154);
    for (const init_values_t& element : kInitValues) {
      // The bound matters for kCtxSigCoeffFlag, whose rows fill all 42 places and have no 0 to
      // stop at.
      for (unsigned i = 0; i < 42 && element.values[type][i] != 0; ++i)
        table[element.first + i] = element.values[type][i];
    }
    // The y prefix starts from the same values as the x prefix, so it is copied once the loop
    // above has filled those in.
    for (unsigned i = 0; i < 18; ++i)
      table[kCtxLastSigCoeffYPrefix + i] = table[kCtxLastSigCoeffXPrefix + i];
  }
  return tables;
}
constexpr std::array<init_table_t, 3> kInitTables = make_init_tables();

// Rounding up keeps exact multiples exact: for a range of 384 the entry is 1431655766, and 384
// times it reaches 2^39, where 1431655765 would fall short and give 0 instead of 1. The excess
// stays below v / 2^39 for a dividend v under 2^30, less than 1 / 512, so it never lifts a
// quotient in peek_bypass to the next integer. The largest entry, 2^31 at i = 0, fits 32 bits.
constexpr std::array<uint32_t, 256> make_reciprocals() {
  std::array<uint32_t, 256> reciprocals = {};
  for (unsigned i = 0; i < 256; ++i)
    reciprocals[i] = static_cast<uint32_t>(((uint64_t{1} << 39) + 255 + i) / (256 + i));
  return reciprocals;
}

}  // namespace

// constinit guarantees that both tables exist before any code runs, whatever the order of static
// initialisation.
constinit const std::array<context_variable_t, 256> cabac_successors = make_successors();
constinit const std::array<uint32_t, 256> cabac_range_reciprocals = make_reciprocals();

// Overwrites every context and leaves the engine as it is. table_index must be 0 to 2, in the
// order B, P, I.
void cabac_init_contexts(cabac_t& cabac, unsigned table_index, int SliceQpY) {
  const int qp = std::clamp(SliceQpY, 0, 51);
  for (unsigned i = 0; i < kCtxCount; ++i) {
    const int initValue = kInitTables[table_index][i];
    // The high four bits give a slope over the QP, the low four an offset. 154 gives m = 0 and n =
    // 64, hence state 0 with valMps 1 at any QP. 63 gives m = -30 and n = 104; at QP 26 that is
    // -49 + 104 = 55, hence state 8 with valMps 0.
    const int m = (initValue >> 4) * 5 - 45;
    const int n = ((initValue & 15) << 3) - 16;
    // The clamp keeps pStateIdx within 0 to 62, so state 63 is never entered from here.
    const int preCtxState = std::clamp(((m * qp) >> 4) + n, 1, 126);
    cabac.contexts[i] = preCtxState > 63 ? make_variable(preCtxState - 64, 1, 0)
                                         : make_variable(63 - preCtxState, 0, 0);
  }
}

// Called by refill when fewer than four bytes are left. Missing bytes become zeros: with AB CD
// left the word is ABCD0000.
uint32_t cabac_engine_t::read_tail(const uint8_t* next, const uint8_t* end) {
  constexpr ptrdiff_t kSlack = 16;  // more than an engine reads ahead
  // refill moves next on by 4 even past the end, so the distance grows with each call. Starting
  // exactly at the end, four zero words are handed out and the fifth call raises the error, which
  // keeps damaged data from feeding a loop forever.
  if (next - end >= kSlack) raise_syntax_error();
  uint32_t word = 0;
  for (int i = 0; i < 4; ++i) word = word << 8 | (next + i < end ? next[i] : 0);
  return word;
}

}  // namespace dec_hevc_core
