#include "network_services/http/content_decoder.h"

#include <optional>

#include <gtest/gtest.h>

#include "oxu/runtime/trace/boundary.h"
#include "support/compress.h"

namespace network_services::http_client {
namespace {

using namespace oxu;

TEST(ContentDecoder, IsMadeForOneAllowedCodingOnly) {
  const struct {
    const char* coding;
    std::uint32_t allowed;
    bool made;
  } cases[] = {{"GZip", 1, true},     {"deflate", 2, true}, {"gzip", 2, false},
               {"deflate", 1, false}, {"x-gzip", 3, false}, {"gzip, deflate", 3, false}};
  for (const auto& [coding, allowed, made] : cases) {
    EXPECT_EQ(ContentDecoder::Create(nullptr, allowed, coding, 1) != nullptr, made) << coding;
  }
}

TEST(ContentDecoder, GivesTheSameHoweverTheInputIsCut) {
  constexpr std::size_t kPiece = 100;
  const std::string text = std::string(50'000, 'a') + "end";
  const std::string packed = Compress(text);
  std::string damaged = packed;
  damaged[damaged.size() - 6] ^= 1;  // the checksum
  const std::string wrapped = Compress(text, Wrapper::kZlib);
  const std::string bare = Compress(text, Wrapper::kNone);
  const struct {
    const char *name, *coding;
    std::string input;
    std::optional<std::string> output;
  } cases[] = {
      {"gzip", "gzip", packed, text},
      {"deflate", "deflate", wrapped + packed, text},
      {"bare deflate", "deflate", bare, text},
      {"nothing, deflated", "deflate", std::string("\3\0", 2), ""},
      {"one byte", "deflate", "x", {}},
      {"two members", "gzip", packed + Compress("more"), text + "more"},
      {"a tail", "gzip", packed + "\x1Ftail" + packed, text},
      {"nothing", "gzip", "", ""},
      {"cut", "gzip", packed.substr(0, packed.size() - 1), {}},
      {"second member cut", "gzip", packed + packed.substr(0, 2), {}},
      {"damaged", "gzip", damaged, {}},
      {"not encoded", "deflate", text, {}},
  };
  for (const auto& test : cases) {
    for (const std::size_t step : {1, 7, 100'000}) {
      SCOPED_TRACE(std::string(test.name) + " by " + std::to_string(step));
      const auto decoder = ContentDecoder::Create(nullptr, 3, test.coding, kPiece);
      std::string output;
      const result_t result = Guarded([&] {
        for (std::size_t at = 0; at < test.input.size(); at += step) {
          const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&test.input[at]);
          byte_range_t input(bytes, bytes + std::min(step, test.input.size() - at));
          for (byte_range_t piece; !(piece = decoder->Decode(input)).empty();) {
            EXPECT_LE(piece.size(), kPiece);
            output.append(piece.begin(), piece.end());
          }
        }
        decoder->Finish();
      });
      EXPECT_EQ(result, test.output ? sOk : eUnexpected);
      EXPECT_TRUE(!test.output || output == *test.output);
    }
  }
}

}  // namespace
}  // namespace network_services::http_client
