/*
 * Checks the interface through which code that doesn't know the element type sizes, reads and
 * resizes a vector. Calls take the vector as an untyped pointer, write results through out
 * pointers and answer with status codes, also for null arguments and sizes that can't be had.
 */
#include <memory>

#include <gtest/gtest.h>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {
namespace {

TEST(VectorAccess, SizesAndReadsVectorsOfUnknownElements) {
  static constinit const VectorAccess<string_t> access;
  const IVectorAccess& unknown = access;
  vector_t<string_t> vector{string_t("a"), string_t("b")};
  std::uint32_t number = 0;
  void* element = nullptr;

  EXPECT_EQ(unknown.Size(&vector, &number), sOk);
  EXPECT_EQ(number, 2u);
  EXPECT_EQ(unknown.At(&vector, 1, &element), sOk);
  EXPECT_EQ(element, &vector[1]);
  EXPECT_EQ(unknown.ElementSize(&number), sOk);
  EXPECT_EQ(number, sizeof(string_t));
  EXPECT_EQ(unknown.Resize(&vector, 4), sOk);
  EXPECT_EQ(vector[3], "");
  EXPECT_EQ(unknown.Resize(&vector, 1), sOk);
  EXPECT_EQ(vector, (vector_t<string_t>{string_t("a")}));

  // The vector has one element left, so index 1 is just past the end.
  EXPECT_EQ(unknown.At(&vector, 1, &element), eInvalidArgument);
  // The failure must come back as a code; an exception must not leave the interface.
  EXPECT_EQ(unknown.Resize(&vector, 0xFFFFFFFF), eOutOfMemory);
  EXPECT_EQ(unknown.Resize(nullptr, 0), eInvalidArgument);
  EXPECT_EQ(unknown.Size(nullptr, &number), eInvalidArgument);
  EXPECT_EQ(unknown.Size(&vector, nullptr), eInvalidArgument);
  EXPECT_EQ(unknown.At(nullptr, 0, &element), eInvalidArgument);
  EXPECT_EQ(unknown.At(&vector, 0, nullptr), eInvalidArgument);
  EXPECT_EQ(unknown.ElementSize(nullptr), eInvalidArgument);
}

TEST(VectorAccess, KnowsTheElementsDescriptorOnceItIsThere) {
  static const int stand_in = 0;
  const StructureDescriptor* cell = nullptr;
  // Keeps the address of the cell, not its content. A descriptor filled in later is therefore
  // found, while before that the answer is eNotFound, as it is without a cell.
  const VectorAccess<string_t> access(&cell);
  const StructureDescriptor* descriptor = nullptr;
  EXPECT_EQ(access.ElementDescriptor(&descriptor), eNotFound);
  EXPECT_EQ(VectorAccess<int>().ElementDescriptor(&descriptor), eNotFound);
  // Only the address is compared; nothing reads a descriptor through it.
  cell = reinterpret_cast<const StructureDescriptor*>(&stand_in);
  EXPECT_EQ(access.ElementDescriptor(&descriptor), sOk);
  EXPECT_EQ(descriptor, cell);
  EXPECT_EQ(access.ElementDescriptor(nullptr), eInvalidArgument);
}

}  // namespace
}  // namespace oxu
