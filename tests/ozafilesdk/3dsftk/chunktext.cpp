/*
 * Turns the bytes of a 3DS file into text by walking its chunks from front to back. AddChunks
 * reads a head, looks up the form of its tag in kForms, has AddContent and AddValues print the
 * values, and calls itself for the chunks inside. They share one read position that moves on with
 * each Read, so values must be read in the order in which the file holds them. A file that is too
 * short, or whose lengths disagree, ends in a std::runtime_error instead of a text.
 */
#include "tests/ozafilesdk/3dsftk/chunktext.h"

#include <bit>
#include <cstdint>
#include <cstring>
#include <iomanip>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string_view>

namespace {

/// What chunks hold: bytes (b), integers of 16 (w) and 32 bits (d), real numbers (f), texts (s), the heads of
/// keys (k), and last other chunks (>). What follows a count of 16 (n) or 32 bits (N) is there as often, and
/// what follows an asterisk goes on to the end.
const std::map<std::uint16_t, std::string_view> kForms = {
    {0x0002, "d"},        {0x0010, "fff"},       {0x0013, "fff"},      {0x1100, "s"},
    {0x1300, "f>"},       {0x0030, "w"},         {0x0031, "f"},        {0x0100, "f"},
    {0x1200, ">"},        {0x1400, "f"},         {0x1420, "w"},        {0x1450, "f"},
    {0x1460, "f"},        {0x1500, "fff"},       {0x2100, ">"},        {0x3D3D, ">"},
    {0x3D3E, "d"},        {0x4000, "s>"},        {0x4100, ">"},        {0x4110, "nfff"},
    {0x4111, "nw"},       {0x4120, "nwwww>"},    {0x4130, "snw"},      {0x4140, "nff"},
    {0x4150, "*d"},       {0x4160, "*f"},        {0x4600, "fff>"},     {0x4610, "fffff>"},
    {0x465B, "f"},        {0x4656, "f"},         {0x4658, "f"},        {0x4659, "f"},
    {0x465A, "f"},        {0x4700, "ffffffff>"}, {0x4720, "ff"},       {0x4D4D, ">"},
    {0xA000, "s"},        {0xA010, ">"},         {0xA020, ">"},        {0xA030, ">"},
    {0xA040, ">"},        {0xA041, ">"},         {0xA050, ">"},        {0xA052, ">"},
    {0xA053, ">"},        {0xA084, ">"},         {0xA087, "f"},        {0xA100, "w"},
    {0xA200, ">"},        {0xA33A, ">"},         {0xA300, "s"},        {0xA351, "w"},
    {0xA353, "f"},        {0xA354, "f"},         {0xA356, "f"},        {0xA358, "f"},
    {0xA35A, "f"},        {0xA35C, "f"},         {0xAFFF, ">"},        {0xB000, ">"},
    {0xB001, ">"},        {0xB002, ">"},         {0xB003, ">"},        {0xB004, ">"},
    {0xB005, ">"},        {0xB006, ">"},         {0xB007, ">"},        {0xB008, "dd"},
    {0xB009, "d"},        {0xB00A, "wsd"},       {0xB010, "swww"},     {0xB011, "s"},
    {0xB013, "fff"},      {0xB014, "ffffff"},    {0xB020, "wddNkfff"}, {0xB021, "wddNkffff"},
    {0xB022, "wddNkfff"}, {0xB023, "wddNkf"},    {0xB024, "wddNkf"},   {0xB025, "wddNkfff"},
    {0xB027, "wddNkf"},   {0xB028, "wddNkf"},    {0xB030, "w"},
};

class ChunkText {
public:
    explicit ChunkText(const std::string& bytes) : mBytes(bytes) { AddChunks(bytes.size(), 0); }

    std::string Get() const { return mText.str(); }

private:
    void AddChunks(std::size_t end, int level) {
        while (mPosition < end) {
            // The length of a chunk includes the six bytes of its own tag and length, so its end
            // is counted from here and not from behind the head: 10 bytes at 16 end at 26.
            const std::size_t start = mPosition;
            const auto tag = Read<std::uint16_t>();
            const std::size_t chunkEnd = start + Read<std::uint32_t>();
            if (chunkEnd > end)
                throw std::runtime_error("a chunk ends outside of its parent");
            mText << std::string(2 * level, ' ') << std::hex << std::uppercase << std::setw(4)
                  << std::setfill('0') << tag << std::dec;
            // A tag without a form is no error; its content is printed as single bytes up to its
            // end.
            const auto known = kForms.find(tag);
            const std::string_view form = known == kForms.end() ? "*b" : known->second;
            // The form is cut before '>', which stands for chunks and not for a value. Where there
            // is none, find returns npos and substr keeps the whole form.
            AddContent(form.substr(0, form.find('>')), chunkEnd);
            mText << '\n';
            if (form.ends_with('>'))
                AddChunks(chunkEnd, level + 1);
            // Catches content that does not match its form, such as six bytes under "*d", where
            // the second value reads two bytes past the end.
            if (mPosition != chunkEnd)
                throw std::runtime_error("a chunk is not as long as it says");
        }
    }

    void AddContent(std::string_view form, std::size_t end) {
        // With "snw", the text box and a count of 2 before 0 and 1 come out as "box | 0 | 1". The
        // count itself is not printed; the bars show where a round starts.
        const std::size_t counter = form.find_first_of("nN*");
        AddValues(form.substr(0, counter));
        if (counter == std::string_view::npos)
            return;
        const char type = form[counter];
        std::uint32_t count = type == 'n' ? Read<std::uint16_t>() : type == 'N' ? Read<std::uint32_t>() : 0;
        while (type == '*' ? mPosition < end : count-- > 0) {
            mText << (type == '*' ? "" : " |");
            AddValues(form.substr(counter + 1));
        }
    }

    void AddValues(std::string_view form) {
        for (const char type : form) {
            mText << ' ';
            switch (type) {
            case 'b':
                mText << int(Read<std::uint8_t>());
                break;
            case 'w':
                mText << Read<std::uint16_t>();
                break;
            case 'd':
                mText << Read<std::uint32_t>();
                break;
            case 'f':
                mText << ReadReal();
                break;
            case 's':
                // The zero that ends the text is consumed but not printed.
                for (char letter; (letter = Read<char>());)
                    mText << letter;
                break;
            case 'k':
                AddKeyHead();
                break;
            }
        }
    }

    /// The time, and how the key is reached and left: a number for each of the lowest bits that are set.
    void AddKeyHead() {
        mText << Read<std::uint32_t>() << ':';
        const int flags = Read<std::uint16_t>();
        // At time 10, flags of 5 with the numbers 1 and 0.5 give "10: t1 b0.5". Bits above the
        // fifth are passed over.
        for (int bit = 0; bit < 5; ++bit)
            if (flags >> bit & 1)
                mText << ' ' << "tcbio"[bit] << ReadReal();
    }

    /// Zero is the same with either sign.
    double ReadReal() { return std::bit_cast<float>(Read<std::uint32_t>()) + 0.0F; }

    template <typename T> T Read() {
        T value;
        if (mPosition + sizeof(T) > mBytes.size())
            throw std::runtime_error("the file is too short");
        // Values may stand at odd offsets, so they are copied instead of read through a cast
        // pointer. The bytes keep their order, which fits the little-endian file on a
        // little-endian machine.
        std::memcpy(&value, mBytes.data() + mPosition, sizeof(T));
        mPosition += sizeof(T);
        return value;
    }

    // Refers to the caller's bytes, which must outlive this object.
    const std::string& mBytes;
    std::size_t mPosition = 0;
    std::ostringstream mText;
};

} // namespace

std::string Describe3ds(const std::string& bytes) { return ChunkText(bytes).Get(); }
