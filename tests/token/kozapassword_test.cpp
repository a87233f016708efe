#include "token/koza.h"

#include "projectfolder.h"

using namespace ozaplugins_200602;

namespace {

using Password = ProjectFolder;

TEST_F(Password, OpensAFileOnlyToThoseWhoKnowIt) {
    for (const std::string password :
         {"", "a", "Secret 42", "::", "a password that is longer than the key"}) {
        KOza file;
        ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
        EXPECT_TRUE(file.WritePassword(password.c_str()));
        EXPECT_FALSE(file.WritePassword("another"));
        ASSERT_TRUE(file.ProjectClose());
        if (password.size() > 2) {
            EXPECT_EQ(ReadFile("scene.oza").find(password), std::string::npos);
        }

        ASSERT_TRUE(file.ProjectOpen(GetPath("scene").c_str(), false, true));
        EXPECT_TRUE(file.IsPasswordPresent());
        EXPECT_FALSE(file.CheckPassword((password + "x").c_str()));
        EXPECT_FALSE(file.CheckPassword("secret 42"));
        EXPECT_TRUE(file.CheckPassword(password.c_str())) << password;
        EXPECT_TRUE(file.CheckPassword("anything, from now on"));
    }
}

TEST_F(Password, IsNeverSilentlyLeftOut) {
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), false));
    EXPECT_FALSE(file.WritePassword("ASCII files have none"));
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
    EXPECT_FALSE(file.WritePassword(nullptr));

    // Readers would not find it inside a block.
    file.FieldWriteObjectBegin("Model", "Model::Cube", nullptr);
    EXPECT_FALSE(file.WritePassword("a"));
    file.FieldWriteObjectEnd();

    // Each character is mixed with the one before it: some that are not ASCII cannot be stored.
    int refused = 0;
    for (int last = 1; last < 256; ++last) {
        const char password[] = {'a', static_cast<char>(last), 0};
        ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
        const bool written = file.WritePassword(password);
        EXPECT_TRUE(written || last > 127);
        EXPECT_EQ(file.ProjectClose(), written);
        refused += !written;
    }
    EXPECT_EQ(refused, 1);
}

TEST_F(Password, IsFoundUnderItsOlderName) {
    KOza file;
    ASSERT_TRUE(file.ProjectCreate(GetPath("scene").c_str(), true));
    file.FieldWriteC("Param2a", "\xD4");
    ASSERT_TRUE(file.ProjectClose());
    ASSERT_TRUE(file.ProjectOpen(GetPath("scene").c_str(), false, true));
    EXPECT_FALSE(file.CheckPassword("A"));
    EXPECT_TRUE(file.CheckPassword("a"));
}

} // namespace
