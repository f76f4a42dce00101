// Pictures don't depend on where the host's "malloc" puts blocks, nor on what it left in them.

#include <memory>

#include "support/stream_host.h"

namespace {

// Blocks lie in a row, the large ones `gap` further on.
struct arena {
  static constexpr size_t kSize = 4 << 20, kLarge = 1 << 16;
  static inline std::unique_ptr<char[]> memory;
  static inline size_t used, gap;

  static void* take(uint64_t size) {
    const size_t start = (used + 63) / 64 * 64 + (size >= kLarge ? gap : 0);
    used = start + size;
    return used <= kSize ? &memory[start] : nullptr;
  }
  static void give_back(void*) {}
  static void* resources(const char* name) {
    const std::string_view asked = name;
    if (asked == "malloc") return reinterpret_cast<void*>(take);
    if (asked == "free") return reinterpret_cast<void*>(give_back);
    return StreamHost::resources(name);
  }
};

TEST(MemoryPlacement, LeavesPicturesAsTheyAre) {
  const std::string bytes = test_stream("pic_16x240_ctb16_wpp");
  const std::vector<OutputPicture> expected = decode(bytes);
  for (arena::gap = 0; arena::gap < 16 << 10; arena::gap += 64) {
    arena::used = 0;
    arena::memory.reset();
    arena::memory = std::make_unique_for_overwrite<char[]>(arena::kSize);
    StreamHost host({}, arena::resources);
    ASSERT_NE(host.stream, nullptr);
    host.start();
    host.feed(bytes);
    host.end();
    ASSERT_EQ(host.pictures, expected) << arena::gap;
  }
}

}  // namespace
