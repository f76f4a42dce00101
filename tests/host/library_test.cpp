// The library as hosts load it: by name at run time.

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <set>
#include <string>

#include "kq_dec_hevc.h"

namespace {

TEST(Library, ExportsFourFunctionsAndNothingElse) {
  // Undefined symbols have no address column in nm's output, so --defined-only also keeps the name
  // third in each line, where the scan looks for it.
  FILE* symbols = popen("nm -D --defined-only " KQ_LIBRARY, "r");
  ASSERT_NE(symbols, nullptr);
  std::set<std::string> names;
  char name[256];
  while (std::fscanf(symbols, "%*s %*s %255s", name) == 1) names.insert(name);
  // The shell's exit status: nonzero if nm itself failed.
  EXPECT_EQ(pclose(symbols), 0);
  EXPECT_EQ(names,
            (std::set<std::string>{"convert_image", "hevcin_Video_GetAPIExt",
                                   "open_hevcin_Video_stream", "open_hevcin_Video_stream_ex"}));
}

class LoadedLibrary : public testing::Test {
 protected:
  void SetUp() override {
    // RTLD_NOW resolves every function reference here, so a missing one fails in SetUp and not in
    // the middle of a test.
    library = dlopen(KQ_LIBRARY, RTLD_NOW | RTLD_LOCAL);
    ASSERT_NE(library, nullptr) << dlerror();
  }
  // Runs even after a fatal failure in SetUp, hence the check for null.
  void TearDown() override {
    if (library) dlclose(library);
  }
  template <class Function>
  Function* find(const char* name) {
    return reinterpret_cast<Function*>(dlsym(library, name));
  }
  void* library = nullptr;
};

TEST_F(LoadedLibrary, TellsItsVersion) {
  const auto get_api = find<decltype(hevcin_Video_GetAPIExt)>("hevcin_Video_GetAPIExt");
  EXPECT_EQ(get_api(0), nullptr);
  EXPECT_EQ(get_api(2), nullptr);
  const kq_information_function_t information = get_api(1);
  ASSERT_NE(information, nullptr);

  const struct {
    uint32_t id, result;
    // The length is explicit because the zero bytes would otherwise end the string after one byte.
    std::string bytes;
  } cases[] = {{3, 0, std::string("\1\0\0\0", 4)},
               {4, 0, "6.0.14.2170"},
               {5, 0, "KQPLATFORM_X64"},
               {1, 1, ""},
               {6, 1, ""}};
  for (const auto& test : cases) {
    char buffer[32];
    std::memset(buffer, '#', sizeof buffer);
    EXPECT_EQ(information(test.id, buffer), test.result) << test.id;
    // For id 4, 11 bytes of text and then 21 untouched '#': no terminating zero is written.
    // Refused ids leave all 32 bytes alone.
    EXPECT_EQ(std::string(buffer, sizeof buffer),
              test.bytes + std::string(sizeof buffer - test.bytes.size(), '#'));
    EXPECT_EQ(information(test.id, nullptr), 1u) << test.id;
  }
}

TEST_F(LoadedLibrary, OpensStreamsAndRefusesToConvertNothing) {
  const auto open = find<decltype(open_hevcin_Video_stream)>("open_hevcin_Video_stream");
  const auto convert = find<decltype(convert_image)>("convert_image");
  input_stream_t* stream = open();
  ASSERT_NE(stream, nullptr);
  image_buffer_t image = {};
  const picture_info_t picture = {};
  EXPECT_EQ(convert(stream, &image, &picture), KQ_CONVERT_INVALID);
  EXPECT_EQ(convert(stream, nullptr, nullptr), KQ_CONVERT_INVALID);
  // Must come before TearDown unloads the library that holds the code of close.
  stream->close(stream);
}

}  // namespace
