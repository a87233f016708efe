#include "token/ktwofish.h"

#include <gtest/gtest.h>

#include <string>

using namespace ozaplugins_200602;

namespace {

/// The published chain of known answers: each step takes the text before it as its key, and the result
/// before it as its text.
TEST(Twofish, GivesThePublishedAnswers) {
    std::string key(16, 0), text(16, 0);
    for (int step = 1; step <= 49; ++step) {
        const KTwofish cipher(key.data());
        std::string enciphered(16, 0), deciphered(16, 0);
        cipher.Encrypt(text.data(), enciphered.data());
        cipher.Decrypt(enciphered.data(), deciphered.data());
        ASSERT_EQ(deciphered, text);
        key = text;
        text = enciphered;
    }
    EXPECT_EQ(text, "\x5D\x9D\x4E\xEF\xFA\x91\x51\x57\x55\x24\xF1\x15\x81\x5A\x12\xE0");
}

} // namespace
