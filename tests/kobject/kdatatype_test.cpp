#include "kobject/kdatatype.h"

#include "kbaselib/ktime.h"
#include "kobject/kproperty.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace ozaplugins_200602_KBaselib;

namespace {

TEST(KDataType, EveryTypeIsFoundByItsNameAlone) {
    EXPECT_GE(KDataTypeGetCount(), 46);
    for (int i = 0; i < KDataTypeGetCount(); ++i) {
        KDataType* type = KDataTypeGet(i);
        EXPECT_EQ(KDataTypeGet(type->GetName()), type);
        if (i > 0) {
            EXPECT_LT(std::strcmp(KDataTypeGet(i - 1)->GetName(), type->GetName()), 0);
        }
    }
    EXPECT_EQ(KDataTypeGet("Trigger"), KDataTypeAction::DataType);
    EXPECT_EQ(KDataTypeGet("trigger"), nullptr);
    EXPECT_EQ(KDataTypeGet("Real"), &gKDataTypeReal);
}

TEST(KDataType, DescribesItsValues) {
    const struct {
        const char* Name;
        int Size;
        const char* Member2;
        kPropertyType Type;
        bool Ordinal;
    } cases[] = {
        {"Real", 8, nullptr, kPropertyDouble, false},
        {"Visibility", 8, nullptr, kPropertyDouble, true},
        {"Enum", 8, nullptr, kPropertyEnum, true},
        {"Color", 24, "b", kPropertyColorRGB, false},
        {"Translation UV", 24, "?", kPropertyVector3D, false},
        {"HSB", 24, "B", kPropertyVector3D, false},
        {"ColorAndAlpha", 32, "b", kPropertyColorRGBA, false},
        {"Lcl Quaternion", 32, "z", kPropertyVector4D, false},
        {"Matrix Rotation", 128, nullptr, kPropertyUnknown, false},
        {"Time", 8, "?", kPropertyTime, false},
    };
    for (const auto& row : cases) {
        KDataType* type = KDataTypeGet(row.Name);
        ASSERT_TRUE(type) << row.Name;
        EXPECT_EQ(type->SizeOf(), row.Size) << row.Name;
        EXPECT_STREQ(type->GetMemberName(2), row.Member2) << row.Name;
        EXPECT_EQ(DataTypeToPropertyType(type), row.Type) << row.Name;
        EXPECT_EQ(type->IsOrdinal(), row.Ordinal) << row.Name;
    }
}

TEST(KDataType, ReadsAndWritesText) {
    double vector[3] = {1, 2.5, -3};
    char text[64];
    KDataType* type = KDataTypeVector::DataType;
    EXPECT_TRUE(type->Get(text, sizeof(text), vector));
    EXPECT_STREQ(text, "{1.00,2.50,-3.00}");
    EXPECT_TRUE(KDataTypeReal::DataType->Get(text, 4, vector));
    EXPECT_STREQ(text, "1.0");

    const struct {
        const char* Text;
        bool Accepted;
        double First;
    } cases[] = {{"{4, 5, 6}", true, 4}, {"{4 ,5,6}", false, 4}, {"{4,5,6", false, 4},
                 {"{4,5,6}x", true, 4},  {"4,5,6", false, 1},    {"{4,,6}", false, 4}};
    for (const auto& row : cases) {
        vector[0] = 1;
        EXPECT_EQ(type->Set(row.Text, vector), row.Accepted) << row.Text;
        EXPECT_EQ(vector[0], row.First) << row.Text;
    }

    KTime time(1);
    EXPECT_FALSE(KDataTypeTime::DataType->Set("soon", &time));
    EXPECT_EQ(time.GetTicks(), 1);

    const double near[3] = {vector[0], vector[1] + 0.001, vector[2]};
    EXPECT_TRUE(type->IsEqual(vector, near, 0.01));
    EXPECT_FALSE(type->IsEqual(vector, near, 0.0001));
}

TEST(KDataType, ANewTypeIsRegisteredWhileItLives) {
    const int count = KDataTypeGetCount();
    {
        KDataTypeNumber duplicate("Weight");
        KDataTypeNumber fresh("Aardvark");
        EXPECT_EQ(KDataTypeGet("Aardvark"), &fresh);
        EXPECT_TRUE(KDataTypeGet("Weight"));
        EXPECT_EQ(KDataTypeGetCount(), count + 2);
    }
    EXPECT_EQ(KDataTypeGet("Aardvark"), nullptr);
    EXPECT_EQ(KDataTypeGet("Weight"), &gKDataTypeWeight);
    EXPECT_EQ(KDataTypeGetCount(), count);
}

} // namespace
