/*
 * Checks conversions, assignment and ownership of Variant, and the lock that SafeArray holds on
 * the array of a variant.
 */
#include "system/objects/variant.h"

#include <gtest/gtest.h>

#include <cmath>

#include "include/system/safe_array.h"
#include "system/objects/memory_blob_stream.h"

namespace tabrinx {
namespace {

TEST(Variant, Converts) {
  const struct {
    Variant source;
    VARTYPE through;
    const char* text;
  } cases[] = {
      {Variant(2.5), VT_I4, "2"},
      {Variant(3.5), VT_I2, "4"},
      {Variant(-2147483648.5), VT_I4, "-2147483648"},
      {Variant(u" 1.5e2 "), VT_I4, "150"},
      {Variant(0.1), VT_R4, "0.1"},
      {Variant(u"3.4028235e38"), VT_R4, "3.402823E+38"},
      {Variant(0.1 + 0.2), VT_R8, "0.3"},
      {Variant(1e20), VT_R8, "1E+20"},
      {Variant(u"2000-01-01 18:00"), VT_DATE, "1/1/2000 6:00:00 PM"},
      {Variant(u"True"), VT_BOOL, "-1"},
      {Variant(), VT_I4, "0"},
      {Variant(), VT_BSTR, ""},
  };
  // Each source passes through the given type before it becomes text, so the text shows what that
  // step did. Halves round to even: 2.5 gives 2 and 3.5 gives 4, and -2147483648.5 rounds back
  // into range.
  for (const auto& [source, through, text] : cases) {
    Variant value;
    value.ChangeType(through, &source);
    EXPECT_EQ(ToUtf8(value.ToText()), text);
  }
}

TEST(Variant, AFailedConversionChangesNothing) {
  const struct {
    Variant source;
    VARTYPE type;
    HRESULT failure;
  } cases[] = {
      {Variant(32767.5), VT_I2, DISP_E_OVERFLOW},      {Variant(u"1e999"), VT_R8, DISP_E_OVERFLOW},
      {Variant(1e39), VT_R4, DISP_E_OVERFLOW},         {Variant(3e6), VT_DATE, DISP_E_OVERFLOW},
      {Variant(u"1,5"), VT_R8, DISP_E_TYPEMISMATCH},   {Variant(u""), VT_I4, DISP_E_TYPEMISMATCH},
      {Variant::Null(), VT_BSTR, DISP_E_TYPEMISMATCH},
  };
  for (const auto& [source, type, failure] : cases) {
    Variant value = source;
    // Source and target are the same variant, so the old value may be released only after the
    // conversion has succeeded. 32767.5 rounds to 32768, one too many for VT_I2.
    EXPECT_EQ(VariantChangeType(&value, &value, 0, type), failure);
    EXPECT_TRUE(value == source);
  }
  EXPECT_THROW(Variant(std::nan("")).ToInt32(), HRESULT);
  EXPECT_THROW(Variant(1, VT_R8), HRESULT);
}

TEST(Variant, AssignmentKeepsACompatibleTag) {
  Variant truth(0, VT_BOOL);
  EXPECT_EQ((truth = 5).boolVal, VARIANT_TRUE);
  Variant date(1.0, VT_DATE);
  EXPECT_EQ((date = 2.0).vt, VT_DATE);
  Variant text(u"freed");
  EXPECT_TRUE((text = 7) == Variant(7));
}

TEST(Variant, TakesWhatItOwnsAsASource) {
  Variant text(u"some text");
  text = static_cast<const VARIANT&>(text);
  // Points into the string that the variant itself owns, past the five characters of "some ", so
  // it must be copied before the old string is freed.
  text = text.bstrVal + 5;
  EXPECT_EQ(ToUtf8(text.Text()), "text");

  Variant object(MakeObject<MemoryBlobStream>().Get());
  object = object.punkVal;
  // Two after this AddRef means one before it: the assignment neither leaked a reference nor lost
  // the last one.
  EXPECT_EQ(object.punkVal->AddRef(), 2u);
  object.punkVal->Release();
}

TEST(SafeArray, LocksTheArrayWhileItLives) {
  const uint8_t bytes[] = {1, 2, 3};
  Variant value;
  value.SetBytes(bytes);
  {
    SafeArray array(value);
    EXPECT_EQ(array.GetCount(), 3u);
    EXPECT_EQ(static_cast<uint8_t*>(array.AccessData())[2], 3);
    array.UnaccessData();
    // The lock belongs to the SafeArray object, not to AccessData, so it outlasts UnaccessData and
    // ends with the scope. Copying and comparing still work meanwhile.
    EXPECT_EQ(VariantClear(&value), DISP_E_ARRAYISLOCKED);
    EXPECT_TRUE(Variant(value) == value);
  }
  EXPECT_EQ(VariantClear(&value), S_OK);
  EXPECT_EQ(SafeArray(value).AccessData(), nullptr);
}

}  // namespace
}  // namespace tabrinx
