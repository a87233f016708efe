#include "token/koza.h"

#include <algorithm>
#include <iterator>

namespace ozaplugins_200602 {

namespace {

// These values are part of the file format. The mask's top bit keeps every character of an ASCII password
// from becoming 0, which a text cannot hold.
constexpr char kScramblingKey[] = {'q', '7', 'R', 'v', '2'};
constexpr char kFirstMask = static_cast<char>(0xB5);

/// Mixes each character with the scrambled one before it, which stands in the result when scrambling and in
/// the source when going back. An empty text counts as one zero character, and zero characters are left out.
KString Mix(const KString& text, bool scrambling) {
    KString mixed('\0', std::max(1, text.GetLen()));
    char* characters = mixed.Buffer();
    int length = 0;
    for (int i = 0; i < mixed.GetLen(); ++i) {
        char mask = kFirstMask;
        if (i > 0) {
            const char previous = scrambling ? characters[i - 1] : text[i - 1];
            mask = static_cast<char>(kScramblingKey[i % std::size(kScramblingKey)] ^ previous);
        }
        const char character = static_cast<char>(text[i] ^ mask);
        if (character != 0)
            characters[length++] = character;
    }
    return mixed.Left(length);
}

} // namespace

void KOza::EncryptPasswordV1(const KString& in, KString& out) { out = Mix(in, true); }

void KOza::DecryptPasswordV1(const KString& in, KString& out) { out = Mix(in, false); }

bool KOza::WritePassword(const char* password) {
    // Readers look for it beside the section's own fields only.
    if (!CanWrite() || !password || !mBinary || mNesting != 0 || mPasswordPresent)
        return false;

    // Without every character, no reader could ever answer it.
    KString scrambled, restored;
    EncryptPasswordV1(password, scrambled);
    DecryptPasswordV1(scrambled, restored);
    if (restored != password) {
        mError.SetLastError(kOzaErrorInvalidData, "The password has characters that cannot be stored");
        return false;
    }
    FieldWriteC("NodeId", scrambled);
    mPasswordPresent = !IsErrorPending();
    return mPasswordPresent;
}

bool KOza::CheckPassword(const char* password) {
    if (!mPasswordPresent)
        return true;
    KString stored;
    DecryptPasswordV1(mPassword, stored);
    mPasswordPresent = stored != password;
    return !mPasswordPresent;
}

} // namespace ozaplugins_200602
