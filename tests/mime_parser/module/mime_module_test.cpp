/*
 * Runs the mime parser through the host, on a real file on a small disk, and checks what a flush
 * does when the disk is full. The file must keep its old content, and the message must keep the
 * change, so that a second flush succeeds once there is room.
 */
#include <gtest/gtest.h>

#include <oxu/host/host.h>
#include <oxu/mime_parser/mime_message.h>

#include "support/small_disk.h"
#include "support/temporary_folder.h"

namespace mime {
namespace {

TEST(MimeMessageFactory, WritesAFileBackOnlyWhenTheDiskHasRoom) {
  const TemporaryFolder folder;
  const oxu::SmallDisk disk(folder.path());
  // Without the right to mount there is no disk to fill, so the test is skipped and not failed.
  if (!disk.mounted()) GTEST_SKIP() << "Takes the right to mount";
  const std::string mail = "From: a\n\ntext";
  const std::u16string path = folder.Write("mail", mail);
  disk.Fill();

  const oxu::host::Host host;
  oxu::ObjectPtr<oxu::IIO> file;
  ASSERT_EQ(host.Make<oxu::IFileIoFactory>(oxu::CLSID_FileIoFactory)
                ->CreateFileA(path.c_str(), oxu::kFileRead | oxu::kFileWrite, oxu::kFileShareRead,
                              oxu::kFileOpenExisting, 0, file.Ref()),
            oxu::sOk);
  const auto source = oxu::QueryInterfaceOrThrow<oxu::IRandomAccessIO>(file.get());
  oxu::ObjectPtr<IMimeContainer> message;
  ASSERT_EQ(host.Make<IMimeMessageFactory>(CLSID_MimeMessageFactory)
                ->BuildMessage(source.get(), 0, 0, message.Ref()),
            oxu::sOk);
  oxu::ObjectPtr<IMimePartEnumerator> parts;
  oxu::ObjectPtr<oxu::IRandomAccessIO> body;
  ASSERT_EQ(message->EnumerateParts(0, parts.Ref()), oxu::sOk);
  parts->MoveNext();
  ASSERT_EQ(parts->GetCurrent(body.Ref()), oxu::sOk);
  // The body "text" has 4 bytes and grows by 300,000 zeros, which the full disk cannot take.
  ASSERT_EQ(body->SetSize(300'004), oxu::sOk);

  const auto root = oxu::QueryInterfaceOrThrow<oxu::IRandomAccessIO>(message.get());
  EXPECT_EQ(root->Flush(), oxu::eOutOfSpace);
  EXPECT_EQ(folder.Read("mail"), mail);
  disk.Free();
  EXPECT_EQ(root->Flush(), oxu::sOk);
  EXPECT_TRUE(folder.Read("mail") == mail + std::string(300'000, '\0'));
}

}  // namespace
}  // namespace mime
