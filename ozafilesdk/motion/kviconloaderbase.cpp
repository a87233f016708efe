#include "ozafilesdk/motion/kviconloaderbase.h"

#include "kbaselib/kfile.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The highest number of a block or frame.
constexpr int kHighestNumber = 65535;

/// What files say that tell nothing useful: a tenth of a millimetre, and the rate of television.
constexpr float kUsualScaleFactor = 0.1449f;
constexpr float kUsualFrameRate = 30.0f;

/// The largest coordinate that all processors have as a real number.
constexpr double kLargestReal = 1e37;

/// Integer coordinates are cut. What came from such a file and lies just below its step keeps it.
constexpr double kRoundingError = 0.01;

/// Stands in the first word of every file, with four bits that may belong to the block in the other byte.
constexpr int kKey = 0x50;
constexpr int kProcessorKey = 83;

/// Where a block begins; they count from 1.
std::int64_t GetBlockOffset(int block) { return std::int64_t(block - 1) * kViconBlockSize; }

} // namespace

bool KViconLoaderBase::OpenStream(const char* fileName, const char* mode) {
    CloseStream();
    return WideCharFileOpen(&mStream, fileName, mode);
}

bool KViconLoaderBase::CloseStream() {
    if (!mStream)
        return false;
    const bool hasFailed = std::ferror(mStream) != 0;
    const bool isClosed = std::fclose(mStream) == 0;
    mStream = nullptr;
    return isClosed && !hasFailed;
}

// Reading.

bool KViconLoaderBase::ReadAt(std::int64_t offset, char* bytes, std::size_t size) {
    return mStream && fseeko(mStream, offset, SEEK_SET) == 0 && std::fread(bytes, 1, size, mStream) == size;
}

bool KViconLoaderBase::ReadHeader() {
    char block[kViconBlockSize];
    if (!ReadAt(0, block, kViconBlockSize) || (block[1] & 0xF0) != kKey)
        return false;
    mHeader.ParameterBlock = LoadValue<std::uint16_t>(block, false) & 0x0FFF;
    if (!GetFileProcessorType())
        return false;

    KByteCursor words(block + 2, kViconBlockSize - 2, mProcessor == eViconMips);
    mHeader.PointCount = words.Read<std::uint16_t>();
    mHeader.AnalogCount = words.Read<std::uint16_t>();
    mHeader.FirstFrame = words.Read<std::uint16_t>();
    mHeader.LastFrame = words.Read<std::uint16_t>();
    words.Read<std::uint16_t>(); // the longest gap that was filled
    mHeader.ScaleFactor = ReadViconFloat(words, mProcessor);
    mHeader.DataBlock = words.Read<std::uint16_t>();
    words.Read<std::uint16_t>(); // analog samples in each frame
    mHeader.FrameRate = ReadViconFloat(words, mProcessor);
    if (!(mHeader.ScaleFactor < 0.0f || (mHeader.ScaleFactor >= 1e-6f && mHeader.ScaleFactor < 1000.0f)))
        mHeader.ScaleFactor = kUsualScaleFactor;
    if (!(mHeader.FrameRate > 0.001f))
        mHeader.FrameRate = kUsualFrameRate;
    return ReadParameters();
}

/// The parameters begin with it, and all other numbers go by it. False when there are none.
bool KViconLoaderBase::GetFileProcessorType() {
    char section[4];
    if (!ReadAt(GetBlockOffset(mHeader.ParameterBlock), section, sizeof(section)))
        return false;
    const int processor = static_cast<unsigned char>(section[3]) - kProcessorKey;
    mProcessor = processor == eViconDec || processor == eViconMips ? EViconProcessor(processor) : eViconIntel;
    return true;
}

std::int64_t KViconLoaderBase::GetFileSize() {
    return fseeko(mStream, 0, SEEK_END) == 0 ? ftello(mStream) : 0;
}

bool KViconLoaderBase::ReadParameters() {
    mParameters.clear();
    // They end before the frames at the latest: the last size of some files leads there.
    const std::int64_t start = GetBlockOffset(mHeader.ParameterBlock);
    std::int64_t end = std::min(GetFileSize(), start + GetBlockOffset(kHighestNumber));
    if (mHeader.DataBlock > mHeader.ParameterBlock)
        end = std::min(end, GetBlockOffset(mHeader.DataBlock));

    KSdkVector<char> section(std::max<std::int64_t>(end - start, 0));
    if (!ReadAt(start, section.data(), section.size()))
        return false;
    KByteCursor bytes(section.data(), section.size(), mProcessor == eViconMips);
    bytes.Take(4);
    for (KViconParameter parameter; parameter.Read(bytes, mProcessor);)
        mParameters.push_back(parameter);
    return true;
}

const KViconParameter* KViconLoaderBase::FindParameter(const char* name, int group) const {
    const auto found = std::ranges::find_if(mParameters, [&](const KViconParameter& parameter) {
        return parameter.Name == name && (group == 0 || (parameter.Group == group && !parameter.IsGroup));
    });
    return found == mParameters.end() ? nullptr : &*found;
}

std::int64_t KViconLoaderBase::GetStoredFrameCount() {
    return (GetFileSize() - GetBlockOffset(mHeader.DataBlock)) / std::max(mHeader.GetFrameSize(), 1);
}

bool KViconLoaderBase::GoToFrames() {
    mFrame.resize(mHeader.GetFrameSize());
    return mHeader.DataBlock > 0 && fseeko(mStream, GetBlockOffset(mHeader.DataBlock), SEEK_SET) == 0;
}

bool KViconLoaderBase::ReadFrame() {
    const std::size_t pointBytes = mHeader.PointCount * mHeader.GetPointSize();
    return std::fread(mFrame.data(), 1, mFrame.size(), mStream) >= pointBytes;
}

KViconDataRecord KViconLoaderBase::GetPoint(int index) const {
    const int size = mHeader.GetPointSize();
    KByteCursor bytes(mFrame.data() + index * size, size, mProcessor == eViconMips);
    KViconDataRecord point;
    if (mHeader.HasRealNumbers()) {
        for (int i = 0; i < 3; ++i)
            point.Place[i] = ReadViconFloat(bytes, mProcessor);
        // This is an integer: the cameras that saw the point, and how well they agree.
        const float residual = ReadViconFloat(bytes, mProcessor);
        point.IsValid = residual > -1.0f && residual < 32768.0f;
    } else {
        for (int i = 0; i < 3; ++i)
            point.Place[i] = bytes.Read<std::int16_t>() * double(mHeader.ScaleFactor);
        point.IsValid = bytes.Read<std::int16_t>() >= 0;
    }
    return point;
}

// Writing.

void KViconLoaderBase::WriteFrame(const KSdkVector<KViconDataRecord>& points) {
    for (const KViconDataRecord& point : points)
        PutPoint(point);
    Flush();
}

void KViconLoaderBase::WriteHeader(const KSdkVector<KString>& names, int frameCount) {
    // The parameters tell where they end, and the header, which comes before, does too.
    PutParameters(names, frameCount);
    mHeader.DataBlock =
        mHeader.ParameterBlock + static_cast<int>(mOutput.GetBytes().size() / kViconBlockSize);
    mOutput.Clear();
    PutHeader();
    Flush();
    PutParameters(names, frameCount);
    Flush();
}

void KViconLoaderBase::PutHeader() {
    mOutput.PutChar(mHeader.ParameterBlock);
    mOutput.PutChar(kKey);
    for (const int word : {mHeader.PointCount, 0, mHeader.FirstFrame, mHeader.LastFrame, 0})
        mOutput.PutShort(word);
    mOutput.PutFloat(mHeader.ScaleFactor);
    mOutput.PutShort(mHeader.DataBlock);
    mOutput.PutShort(1);
    mOutput.PutFloat(mHeader.FrameRate);

    // The names of events, of which there are none, have four letters.
    constexpr int kReservedBytes = 274, kHasFourLetters = 12345;
    for (int i = 0; i < kReservedBytes; ++i)
        mOutput.PutChar(0);
    mOutput.PutShort(kHasFourLetters);
    mOutput.FillBlock();
}

void KViconLoaderBase::PutParameters(const KSdkVector<KString>& names, int frameCount) {
    mOutput.PutChar(1);
    mOutput.PutChar(kKey);
    mOutput.PutChar(std::clamp(mHeader.DataBlock - mHeader.ParameterBlock, 0, 255));
    mOutput.PutChar(kProcessorKey + eViconDec);

    mOutput.PutGroup("POINT");
    mOutput.PutInteger("USED", mHeader.PointCount);
    mOutput.PutInteger("FRAMES", std::min(frameCount, kHighestNumber));
    mOutput.PutInteger("DATA_START", mHeader.DataBlock);
    mOutput.PutReal("SCALE", mHeader.ScaleFactor);
    mOutput.PutReal("RATE", mHeader.FrameRate);
    mOutput.PutString("X_SCREEN", "+X");
    mOutput.PutString("Y_SCREEN", "+Z");
    mOutput.PutString("UNITS", "mm  ");
    if (frameCount > kHighestNumber)
        mOutput.PutReal("LONG_FRAMES", static_cast<float>(frameCount));
    PutNames(names);
    // Without these, a section that just fills its blocks has no end.
    mOutput.PutShort(0);
    mOutput.FillBlock();
}

/// Names and empty descriptions: LABELS and DESCRIPTIONS, then LABELS2 and so on.
void KViconLoaderBase::PutNames(const KSdkVector<KString>& names) {
    constexpr int kDescriptionLength = 32;
    const KSdkVector<KString> descriptions(std::min<std::size_t>(names.size(), kMostViconTexts));
    std::size_t first = 0;
    int part = 1;
    do {
        const int count = static_cast<int>(std::min<std::size_t>(names.size() - first, kMostViconTexts));
        const KString* labels = names.data() + first;
        int length = 0;
        for (const KString* label = labels; label != labels + count; ++label)
            length = std::max(length, label->GetLen());

        const KString number = part > 1 ? KString(part) : KString();
        mOutput.PutStrings("LABELS" + number, labels, count, std::min(length + 1, 255));
        mOutput.PutStrings("DESCRIPTIONS" + number, descriptions.data(), count, kDescriptionLength);
        first += count;
        ++part;
    } while (first < names.size());
}

void KViconLoaderBase::PutPoint(const KViconDataRecord& point) {
    const bool isReal = mHeader.HasRealNumbers();
    const double limit = isReal ? kLargestReal : INT16_MAX;
    bool isValid = point.IsValid;
    for (int i = 0; i < 3; ++i) {
        const double value = isReal ? point.Place[i] : point.Place[i] / mHeader.ScaleFactor;
        const double stored = value >= -limit ? std::min(value, limit) : -limit; // also for NaN
        isValid = isValid && stored == value;
        if (isReal)
            mOutput.PutFloat(static_cast<float>(stored));
        else
            mOutput.PutShort(static_cast<int>(stored + std::copysign(kRoundingError, stored)));
    }
    if (isReal)
        mOutput.PutFloat(isValid ? 0.0f : -1.0f);
    else
        mOutput.PutShort(isValid ? 0 : 0x8000);
}

void KViconLoaderBase::Flush() {
    if (mStream)
        std::fwrite(mOutput.GetBytes().data(), 1, mOutput.GetBytes().size(), mStream);
    mOutput.Clear();
}

} // namespace ozaplugins_200602
