#include "platform/files/access_text.h"

#include <gtest/gtest.h>

namespace oxu::platform {
namespace {

TEST(AccessTextTest, BecomesPermissions) {
  constexpr struct {
    std::string_view text;
    Permissions permissions;  // 0 for a text that is refused
  } kCases[] = {
      {"D:(A;;FA;;;SY)(A;;FA;;;BA)", 0600},
      {"D:(A;;FR;;;WD)", 0644},
      {"O:BAG:SYD:PAI(A;;GA;;;BU)(A;OICI;0x1;;;S-1-1-0)", 0664},
      {"D:(D;;GW;;;WD)(A;;GA;;;WD)", 0644},
      {"D:(A;;GRGW;;;S-1-1-0)S:(ML;;NW;;;LW)", 0666},
      {"D:", 0600},
      {"D:NO_ACCESS_CONTROL", 0666},
      {"O:SY", 0600},
      {"", 0},
      {"everyone", 0},
      {"X:SY", 0},
      {"D:(A;;FR;;;WD", 0},
      {"D:(A;;FR;WD)", 0},
      {"D:(A;;ZZ;;;WD)", 0},
      {"D:(A;;0xZ;;;WD)", 0},
      {"D:(A;;FR;;;everyone)", 0},
  };
  for (const auto& [text, permissions] : kCases) {
    Permissions read = 0;
    EXPECT_EQ(ReadAccessText(text, &read), permissions ? kNoError : kInvalidParameter) << text;
    EXPECT_EQ(read, permissions) << text;
  }
}

}  // namespace
}  // namespace oxu::platform
