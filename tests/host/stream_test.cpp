// Decodes whole streams through the public interface, in every threading mode, and holds the
// pictures against known results.
//
// The streams are those of tests/streams, and those that index.json and real/index.json list in the
// folder that the environment variable KQ_STREAMS names (tests/streams/README.md says how).

#include <cstdlib>
#include <iostream>
#include <span>

#include "support/hex.h"
#include "support/stream_host.h"

namespace {

struct Stream {
  std::string name;
  std::string path;
  unsigned pictures;  // 0: the stream has to be refused
  std::string md5;    // of all output pictures
  bool is_large = false;
};

std::ostream& operator<<(std::ostream& out, const Stream& stream) { return out << stream.name; }

// ---- The streams ----

void add_listed_streams(const std::string& folder, std::vector<Stream>& streams) {
  std::ifstream list(folder + "/list.txt");
  Stream stream;
  while (list >> stream.name >> stream.pictures >> stream.md5) {
    stream.path = folder + '/' + stream.name;
    streams.push_back(stream);
  }
}

// The text between `key` and the next quote or comma.
std::string json_value(const std::string& entry, const std::string& key) {
  const size_t start = entry.find(key);
  if (start == std::string::npos) return {};
  return entry.substr(start + key.size(),
                      entry.find_first_of("\",", start + key.size()) - (start + key.size()));
}

// The index is an array of flat records, each of which begins with its file.
void add_indexed_streams(const std::string& folder, const std::string& part,
                         std::vector<Stream>& streams) {
  const std::string index = read_file(folder + '/' + part + "index.json");
  const std::string first_key = "\"file\": \"";
  for (size_t start = index.find(first_key); start != std::string::npos;) {
    const size_t end = index.find(first_key, start + 1);
    const std::string entry = index.substr(start, end - start);
    start = end;

    Stream stream;
    stream.name = part + json_value(entry, first_key);
    stream.path = folder + '/' + stream.name;
    const auto number = [&](const std::string& key) {
      return std::strtoul(json_value(entry, '"' + key + "\": ").c_str(), nullptr, 10);
    };
    stream.pictures = number("pictures");
    stream.is_large = number("width") * number("height") * stream.pictures > 10'000'000;
    stream.md5 = json_value(entry, "\"md5\": \"");
    const std::string expected = json_value(entry, "\"expect\": \"");
    if (expected.starts_with("refuse in part")) continue;
    if (expected != "decode") {
      stream.pictures = 0;
      stream.md5 = hex(Md5().finish());
    }
    streams.push_back(stream);
  }
}

std::vector<Stream> all_streams(bool large) {
  std::vector<Stream> streams;
  add_listed_streams(KQ_TEST_STREAMS, streams);
  const char* const folder = std::getenv("KQ_STREAMS");
  if (folder != nullptr && *folder != '\0') {
    const size_t own = streams.size();
    for (const char* part : {"", "real/"}) add_indexed_streams(folder, part, streams);
    // A folder without streams has to fail: it stands in the list as one that can't be read.
    if (streams.size() == own) {
      streams.push_back(
          {"KQ_STREAMS", std::string(folder) + "/index.json lists no streams", 0, ""});
    }
  }
  std::erase_if(streams, [&](const Stream& stream) { return stream.is_large != large; });
  return streams;
}

// ---- The test ----

struct Configuration {
  Threading threading;
  bool in_pieces;
};

// Large streams take only the first ones, one for each mode.
constexpr size_t kConfigurationsOfLarge = 3;
constexpr Configuration kConfigurations[] = {
    {{0, 1}, false},  {{1, 0}, false}, {{2, 3}, true},           {{0, 1}, true},  {{1, 3}, true},
    {{1, 32}, false}, {{2, 0}, false}, {{0xFFFFFFFF, 0}, false}, {{1, 1}, false}, {{1, 2}, false},
    {{2, 1}, true},   {{2, 2}, false}, {{2, 32}, true},
};

class StreamTest : public testing::TestWithParam<Stream> {};

TEST_P(StreamTest, GivesTheKnownPictures) {
  const Stream& expected = GetParam();
  const std::string bytes = read_file(expected.path);
  ASSERT_FALSE(bytes.empty()) << expected.path;

  const size_t count = expected.is_large ? kConfigurationsOfLarge : std::size(kConfigurations);
  for (const Configuration& configuration : std::span(kConfigurations, count)) {
    // Tells where it stood when the test runs into its time limit.
    std::cout << configuration.threading << ", fed "
              << (configuration.in_pieces ? "in pieces" : "whole") << std::endl;
    counting_host::start();
    StreamHost host(configuration.threading);
    ASSERT_NE(host.stream, nullptr);
    host.start();
    configuration.in_pieces ? host.feed_in_pieces(bytes) : host.feed(bytes);
    host.end();
    host.close();
    EXPECT_EQ(host.pictures.size(), expected.pictures);
    EXPECT_TRUE(std::all_of(host.pictures.begin(), host.pictures.end(),
                            [](const OutputPicture& picture) { return picture.good(); }));
    EXPECT_EQ(hex(host.md5.finish()), expected.md5);
    EXPECT_EQ(host.errors != 0, expected.pictures == 0);
    EXPECT_EQ(counting_host::blocks, 0) << "memory that the library didn't give back";
  }
}

std::string test_name(const testing::TestParamInfo<Stream>& stream) {
  std::string name = stream.param.name.substr(0, stream.param.name.rfind('.'));
  std::replace_if(
      name.begin(), name.end(), [](unsigned char letter) { return !std::isalnum(letter); }, '_');
  return name;
}

INSTANTIATE_TEST_SUITE_P(Streams, StreamTest, testing::ValuesIn(all_streams(false)), test_name);
INSTANTIATE_TEST_SUITE_P(LargeStreams, StreamTest, testing::ValuesIn(all_streams(true)), test_name);

}  // namespace
