#include "token/koza.h"

#include "kbaselib/ksets.h"
#include "kbaselib/ktextfile.h"
#include "token/kbytecursor.h"
#include "token/kchainedfile.h"
#include "token/kencryptedfile.h"

#include <climits>
#include <cstdio>
#include <cstring>
#include <random>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

/// The binary header: this text with its terminator, one byte without meaning, the byte order, the version.
constexpr char kMagic[] = "Quorbel OZA Binary  ";
constexpr int kVersionPosition = sizeof(kMagic) + 2;
constexpr int kBinaryHeaderSize = kVersionPosition + 4;

/// The layout of the header extension, and the first ones that held each of its later parts.
constexpr int kExtensionVersion = 1003;
constexpr int kVersionWithCamera = 1001;
constexpr int kVersionWithCreation = 1002;
constexpr int kVersionWithFlags = 1003;

/// The part of an encrypted file's random block that is its key.
constexpr int kKeyBlockSize = 160;
constexpr int kKeyPosition = 38;

constexpr int kNewestMajorVersion = 6;

} // namespace

// Writing.

bool KOza::ProjectWriteHeader(KOzaFileHeaderInfo* info) {
    mWriting = true;
    if (mBinary)
        BinaryWriteHeader();
    else
        ASCIIWriteHeader();
    ProjectWriteExtendedHeader(info);

    // The header's records end here in an encrypted file; else the main section continues them.
    if (mEncrypted) {
        BinaryCloseFieldList();
        char key[KEncryptedFile::kBlockSize];
        if (!WriteEncryptionKey(key) || !AddEncryptionLayer(key, true))
            mError.SetLastErrorID(kOzaErrorNoSpace);
    }
    BinaryWriteGathered();
    CheckWritten();
    if (IsErrorPending()) {
        mWriting = false;
        return false;
    }

    mCurrentSection = mSections.Add({static_cast<int>(mTopLayer->GetPosition()), mVersion});
    return ProjectWriteSectionHeader();
}

void KOza::BinaryWriteHeader() {
    char header[kBinaryHeaderSize] = {};
    std::memcpy(header, kMagic, sizeof(kMagic));
    header[sizeof(kMagic)] = 0x1A;
    StoreValue<std::int32_t>(header + kVersionPosition, mVersion > 5999 ? mVersion : 3000, false);
    mTopLayer->Write(header, sizeof(header));
    CheckWritten();
}

void KOza::ASCIIWriteHeader() {
    int major, minor, revision;
    ProjectConvertVersionNumber(mVersion, major, minor, revision);
    char title[64];
    std::snprintf(title, sizeof(title), " OZA %d.%d.%d project file", major, minor, revision);
    WriteComments(title);
    WriteComments(" Copyright (C) 2006 the authors of the OZA SDK");
    WriteComments(" All rights reserved.");
    WriteComments(" ----------------------------------------------------");
    WriteComments("");
}

void KOza::ProjectWriteExtendedHeader(const KOzaFileHeaderInfo* info) {
    const WriteBlock header(*this, "OZAHeaderExtension");
    FieldWriteI("OZAHeaderVersion", kExtensionVersion);
    FieldWriteI("OZAVersion", mVersion);
    if (mBinary)
        FieldWriteI("EncryptionType", mEncrypted);
    if (info && info->HasCameraResolution && !info->CameraResolutionMode.IsEmpty())
        WriteCameraResolution(*info);
    WriteCreationTimeStamp();
    WriteCreator();

    const WriteBlock flags(*this, "OtherFlags");
    FieldWriteI("FlagPLE", 0);
}

void KOza::WriteCameraResolution(const KOzaFileHeaderInfo& info) {
    const WriteBlock camera(*this, "CurrentCameraResolution");
    FieldWriteC("CameraName", info.CameraName);
    FieldWriteC("CameraResolutionMode", info.CameraResolutionMode);
    FieldWriteD("CameraResolutionW", info.CameraResolutionW);
    FieldWriteD("CameraResolutionH", info.CameraResolutionH);
}

void KOza::WriteCreationTimeStamp() {
    const WriteBlock stamp(*this, "CreationTimeStamp");
    FieldWriteI("Version", 1000);
    FieldWriteI("Year", mCreationTime.mYear);
    FieldWriteI("Month", mCreationTime.mMonth);
    FieldWriteI("Day", mCreationTime.mDay);
    FieldWriteI("Hour", mCreationTime.mHour);
    FieldWriteI("Minute", mCreationTime.mMinute);
    FieldWriteI("Second", mCreationTime.mSecond);
    FieldWriteI("Millisecond", mCreationTime.mMillisecond);
}

void KOza::WriteCreator() { FieldWriteC("Creator", "OZA SDK/OZA Plugins build 28/02/2006"); }

// Reading.

bool KOza::ProjectReadHeader(bool strict, bool checkCRC, bool openMainSection, KOzaFileHeaderInfo* info) {
    if (info) {
        // The record may still hold what another file had.
        KOzaFileHeaderInfo unknown;
        unknown.FileVersion = info->FileVersion;
        *info = unknown;
    }

    mBinary = BinaryReadHeader();
    if (!mBinary && !ASCIIReadHeader()) {
        if (strict) {
            SetError(kOzaErrorCorrupted, "File is corrupted %s", mOpenedPath);
            return false;
        }
        mVersion = 1000;
    }
    mNewFormat = mVersion > 1999;

    int position = static_cast<int>(mTopLayer->GetPosition());
    if (!ProjectReadExtendedHeader(position, info))
        return false;
    mTopLayer->SetPosition(position);

    int major, minor, revision;
    ProjectConvertVersionNumber(mVersion, major, minor, revision);
    if (major > kNewestMajorVersion) {
        char message[128];
        std::snprintf(message, sizeof(message), "OZA file version %d.%d.%d is not supported in this product",
                      major, minor, revision);
        mError.SetLastError(kOzaErrorVersionNotSupportedYet, message);
        ASCIIReadSectionPosition();
        return false;
    }

    if (mEncrypted) {
        if (checkCRC && !CheckCRC())
            return false;
        mTopLayer->SetPosition(position);
        char key[KEncryptedFile::kBlockSize];
        if (!ReadEncryptionKey(key) || !AddEncryptionLayer(key, false)) {
            SetCorrupted(position);
            return false;
        }
    }
    if (mBinary)
        BinaryReadSectionPosition();
    else
        ASCIIReadSectionPosition();
    return !openMainSection || ProjectOpenSection(0);
}

bool KOza::BinaryReadHeader() {
    const long start = mTopLayer->GetPosition();
    char header[kBinaryHeaderSize];
    if (mTopLayer->Read(header, sizeof(header)) == sizeof(header) && header[sizeof(kMagic) - 1] == 0 &&
        kCompareNoCase(header, kMagic) == 0) {
        mSwapped = header[sizeof(kMagic) + 1] != 0;
        mVersion = LoadValue<std::int32_t>(header + kVersionPosition, mSwapped);
        return true;
    }
    mTopLayer->SetPosition(start);
    return false;
}

bool KOza::ASCIIReadHeader() {
    long start = mTopLayer->GetPosition();
    char mark[kUtf8Mark.size()];
    if (std::string_view(mark, mTopLayer->Read(mark, sizeof(mark))) == kUtf8Mark)
        start += sizeof(mark);
    mTopLayer->SetPosition(start);

    char line[64] = "";
    mTopLayer->ReadString(line, sizeof(line));
    mTopLayer->SetPosition(start);

    // "; OZA 6.0.0 project file"; older files have no revision.
    char comment = 0, firstDot = 0, secondDot = '.';
    char product[64] = "", project[64] = "", file[64] = "";
    int major = 0, minor = 0, revision = 0;
    const bool hasRevision = std::sscanf(line, "%c %63s %d%c%d%c%d %63s %63s", &comment, product, &major,
                                         &firstDot, &minor, &secondDot, &revision, project, file) == 9;
    if (!hasRevision) {
        revision = 0;
        secondDot = '.';
        if (std::sscanf(line, "%c %63s %d%c%d %63s %63s", &comment, product, &major, &firstDot, &minor,
                        project, file) != 7)
            return false;
    }
    if (comment != ';' || firstDot != '.' || secondDot != '.' || kCompareNoCase(project, "project") != 0 ||
        kCompareNoCase(file, "file") != 0)
        return false;

    struct OldVersion {
        int Major, Minor, Version;
    };
    static constexpr OldVersion kOldVersions[] = {{1, 5, 1000}, {2, 7, 2001}, {3, 0, 3000},
                                                  {4, 0, 4000}, {4, 1, 4001}, {4, 5, 4050}};
    if (!hasRevision && std::strcmp(product, "Tarnsel") == 0)
        for (const OldVersion& old : kOldVersions)
            if (old.Major == major && old.Minor == minor) {
                mVersion = old.Version;
                return true;
            }
    const unsigned int version = static_cast<unsigned int>(major) % 4294966 * 1000 +
                                 static_cast<unsigned int>(minor) % 10 * 100 +
                                 static_cast<unsigned int>(revision) % 100;
    mVersion = version > INT_MAX ? INT_MAX : static_cast<int>(version);
    return true;
}

/// Reads the block behind the header, if there is one; position then becomes that of what follows it.
bool KOza::ProjectReadExtendedHeader(int& position, KOzaFileHeaderInfo* info) {
    KOzaFieldList list(mTopLayer, position, GetFileEnd(), mBinary, mSwapped);
    if (!list.SetPositionToFirstBlock("OZAHeaderExtension", position))
        return true;
    if (!list.Parse()) {
        SetCorrupted(position, &list);
        return false;
    }
    mCurrentList = &list;
    const int blockVersion = FieldReadI("OZAHeaderVersion", 0);
    mVersion = FieldReadI("OZAVersion", 0);
    const bool supported = !mBinary || ReadEncryptionType();
    if (info)
        ReadHeaderInfo(blockVersion, *info);
    mCurrentList = nullptr;
    return supported;
}

bool KOza::ReadEncryptionType() {
    const int type = FieldReadI("EncryptionType", 0);
    mEncrypted = type == 1;
    if (type == 0 || type == 1)
        return true;
    mError.SetLastError(kOzaErrorVersionNotSupportedYet, "Encryption type is not supported");
    return false;
}

void KOza::ReadHeaderInfo(int blockVersion, KOzaFileHeaderInfo& info) {
    if (blockVersion >= kVersionWithCamera) {
        if (const ReadBlock camera{*this, "CurrentCameraResolution"}) {
            info.CameraName = FieldReadC("CameraName", "");
            info.CameraResolutionMode = FieldReadC("CameraResolutionMode", "");
            info.CameraResolutionW = FieldReadD("CameraResolutionW", 0);
            info.CameraResolutionH = FieldReadD("CameraResolutionH", 0);
            info.HasCameraResolution = true;
        }
    }
    if (blockVersion >= kVersionWithCreation) {
        info.Creator = FieldReadC("Creator", "");
        const ReadBlock stamp(*this, "CreationTimeStamp");
        if (stamp && FieldReadI("Version", 0) > 999) {
            info.CreationTime.mYear = FieldReadI("Year", 0);
            info.CreationTime.mMonth = FieldReadI("Month", 0);
            info.CreationTime.mDay = FieldReadI("Day", 0);
            info.CreationTime.mHour = FieldReadI("Hour", 0);
            info.CreationTime.mMinute = FieldReadI("Minute", 0);
            info.CreationTime.mSecond = FieldReadI("Second", 0);
            info.CreationTime.mMillisecond = FieldReadI("Millisecond", 0);
            info.HasCreationTime = true;
        }
    }
    if (blockVersion >= kVersionWithFlags) {
        if (const ReadBlock flags{*this, "OtherFlags"})
            info.FlagPLE = FieldReadI("FlagPLE", 0) == 1;
    }
}

// Encryption.

/// Writes a block of random bytes, of which 16 are the key.
bool KOza::WriteEncryptionKey(char* key) {
    char block[kKeyBlockSize];
    std::random_device random;
    for (char& byte : block)
        byte = static_cast<char>(random());
    std::memcpy(key, block + kKeyPosition, KEncryptedFile::kBlockSize);
    return mTopLayer->Write(block, sizeof(block)) == sizeof(block);
}

bool KOza::ReadEncryptionKey(char* key) {
    char block[kKeyBlockSize];
    if (mTopLayer->Read(block, sizeof(block)) != sizeof(block))
        return false;
    std::memcpy(key, block + kKeyPosition, KEncryptedFile::kBlockSize);
    return true;
}

/// From the current position on, everything passes through the new layer.
bool KOza::AddEncryptionLayer(const char* key, bool write) {
    const auto mode = write ? KChainedFile::eWrite : KChainedFile::eRead;
    auto* layer = new KEncryptedFile(key, static_cast<int>(mTopLayer->GetPosition()), mTopLayer, mode, true);
    if (layer)
        mTopLayer = layer;
    return layer != nullptr;
}

} // namespace ozaplugins_200602
