/*
 * Runs security descriptor strings through ReadAccessText and compares the resulting access list
 * with a compact text made by TextOf. One table holds strings that must be accepted, the other
 * strings that must be refused with a given error. The last test carries the list on to a real
 * file with WriteAccessList and reads it back with ReadAccessList.
 */
#include "platform/files/access_text.h"

#include <string>
#include <string_view>

#include <gtest/gtest.h>

#include "support/temporary_folder.h"

namespace oxu::platform {
namespace {

// As getfacl has it, without the owner, who may always read and write.
std::string TextOf(const AccessList& list) {
  std::string text;
  // Entries are printed in the order in which the list is walked, and the expected texts below
  // rely on that order.
  for (const auto& [who, rights] : list) {
    if (who == acl::kOwner) continue;
    const char* const kind = who.first == ACL_USER    ? "u"
                             : who.first == ACL_MASK  ? "m"
                             : who.first == ACL_OTHER ? "o"
                                                      : "g";
    // The owning group and a named group share the letter g, so the id tells them apart: "g:0" is
    // the former, "g8:6" is group 8 with rights 6.
    const bool is_named = who.second != acl::kNobodyNamed;
    text +=
        kind + (is_named ? std::to_string(who.second) : "") + ":" + std::to_string(rights) + " ";
  }
  return text;
}

// Rights are 4 for reading plus 2 for writing. Two entries for user 7, FR and FW, add up to u7:6,
// and the mask m:6 is the union of what users and groups hold. A denial counts against what
// follows it: GW denied before GA leaves 4 of 6.
TEST(AccessText, BecomesAnAccessList) {
  constexpr struct {
    std::string_view text;
    std::string_view list;
  } kCases[] = {
      {"D:(A;;FA;;;SY)(A;;FA;;;BA)", "g:0 o:0 "},
      {"D:(A;;FR;;;WD)", "g:4 o:4 "},
      {"O:BAG:SYD:PAI(A;;GA;;;BU)(A;OICI;0x1;;;S-1-1-0)", "g:6 o:4 "},
      {"D:(D;;GW;;;WD)(A;;GA;;;WD)", "g:4 o:4 "},
      {"D:(A;;GRGW;;;S-1-1-0)S:(ML;;NW;;;LW)", "g:6 o:6 "},
      {"D:", "g:0 o:0 "},
      {"D:NO_ACCESS_CONTROL", "g:6 o:6 "},
      {"O:SY", "g:0 o:0 "},
      {"D:(A;IO;FA;;;WD)", "g:0 o:0 "},

      {"D:(A;;FR;;;S-1-22-1-7)", "u7:4 g:0 m:4 o:0 "},
      {"D:(A;;FR;;;S-1-22-1-7)(A;;FA;;;S-1-22-2-8)(A;;FW;;;S-1-22-1-7)", "u7:6 g:0 g8:6 m:6 o:0 "},
      {"D:(D;;FA;;;S-1-22-1-7)(A;;FR;;;WD)", "u7:0 g:4 m:4 o:4 "},
      {"D:(A;;FW;;;S-1-22-1-7)(A;;FR;;;WD)", "u7:6 g:4 m:6 o:4 "},
      {"D:(A;;FR;;;S-1-22-1-0)(D;;FA;;;AN)", "g:0 o:0 "},
  };
  for (const auto& [text, list] : kCases) {
    AccessList read;
    EXPECT_EQ(ReadAccessText(text, &read), kNoError) << text;
    EXPECT_EQ(TextOf(read), list) << text;
  }
}

// The first group is malformed and gives kInvalidParameter. The second is well formed but says
// something the list cannot express, which must be told apart as kNotSupported.
TEST(AccessText, IsRefusedWhenItCannotBeKept) {
  constexpr struct {
    std::string_view text;
    Error error;
  } kCases[] = {
      {"", kInvalidParameter},
      {"everyone", kInvalidParameter},
      {"X:SY", kInvalidParameter},
      {"D:(A;;FR;;;WD", kInvalidParameter},
      {"D:(A;;FR;WD)", kInvalidParameter},
      {"D:(A;;ZZ;;;WD)", kInvalidParameter},
      {"D:(A;;0xZ;;;WD)", kInvalidParameter},
      {"D:(A;;FR;;;everyone)", kInvalidParameter},

      {"D:(A;;FR;;;S-1-5-21-1-2-3-1001)", kNotSupported},             // who is that?
      {"D:(A;;FR;;;S-1-22-1-4294967295)", kNotSupported},             // the same
      {"D:(D;;FR;;;SY)", kNotSupported},                              // root may all
      {"D:(D;;FR;;;BU)(A;;FR;;;WD)", kNotSupported},                  // users can be others
      {"D:(D;;FR;;;S-1-22-2-8)(A;;FR;;;WD)", kNotSupported},          // members of two groups
      {"D:(A;;FR;;;S-1-22-1-7)(A;;FA;;;S-1-22-2-8)", kNotSupported},  // a member with his own entry
      {"D:(A;;FR;;;S-1-22-2-8)(D;;FR;;;S-1-22-1-7)", kNotSupported},  // a member is allowed first
      {"D:(A;;FR;;;WD)S:(AU;SA;FA;;;WD)", kNotSupported},
      {"O:S-1-22-1-7D:(A;;FR;;;WD)", kNotSupported},
  };
  for (const auto& [text, error] : kCases) {
    AccessList read;
    EXPECT_EQ(ReadAccessText(text, &read), error) << text;
  }
}

// The kernel takes the list, and what the folder said of new files is gone.
TEST(AccessText, IsKeptByTheFile) {
  const TemporaryFolder folder;
  File file;
  ASSERT_EQ(file.Open(folder.Name("file"), kAccessWrite, kCreateNew), kNoError);
  // The first text yields an entry for user 7 and a mask, the second neither. Writing the second
  // over the first therefore shows that old entries are removed.
  for (const std::string_view text : {"D:(A;;FA;;;S-1-22-1-7)(A;;FR;;;WD)", "D:(A;;FR;;;WD)"}) {
    AccessList list;
    ASSERT_EQ(ReadAccessText(text, &list), kNoError);
    const Error error = WriteAccessList(file, list);
    if (error == kNotSupported) GTEST_SKIP() << "the temporary folder keeps no access lists";
    ASSERT_EQ(error, kNoError);
    AccessList kept;
    EXPECT_EQ(ReadAccessList(file, &kept), kNoError);
    EXPECT_EQ(kept, list);
  }
}

}  // namespace
}  // namespace oxu::platform
