#pragma once

#include "ozafilesdk/3dsftk/3dsreport.h"
#include "tests/kbaselib/scratchdirectory.h"

#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <vector>

/// The bytes of one value, and of a chunk with its content.
template <typename Value> std::string Bytes(Value value) {
    std::string bytes(sizeof(value), '\0');
    std::memcpy(bytes.data(), &value, sizeof(value));
    return bytes;
}

inline std::string MakeChunk(std::uint16_t tag, const std::string& content = "") {
    return Bytes(tag) + Bytes(std::uint32_t(content.size() + 6)) + content;
}

/// A text with its end.
inline std::string Text(const std::string& text) { return text + '\0'; }

/// A mesh file without any settings.
inline std::string MakeMeshFile(const std::string& mdata, const std::string& kfdata = "") {
    return MakeChunk(M3DMAGIC, MakeChunk(M3D_VERSION, Bytes(std::int32_t(3))) + MakeChunk(MDATA, mdata) +
                                   (kfdata.empty() ? "" : MakeChunk(KFDATA, kfdata)));
}

/// One 3DS database of a test, new or read from a file, which stays open as long.
class Database {
public:
    explicit Database(dbtype3ds type = MeshFile3ds) {
        ClearErrList3ds();
        InitDatabase3ds(&mDatabase);
        CreateNewDatabase3ds(mDatabase, type);
    }
    explicit Database(const std::string& path) {
        ClearErrList3ds();
        InitDatabase3ds(&mDatabase);
        mFile = OpenFile3ds(path.c_str(), "rb");
        if (mFile)
            CreateDatabase3ds(mFile, mDatabase);
    }
    ~Database() {
        ReleaseDatabase3ds(&mDatabase);
        CloseFile3ds(mFile);
    }
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    operator database3ds*() const { return mDatabase; }
    database3ds* operator->() const { return mDatabase; }

    /// Whether everything arrived.
    bool Write(const std::string& path) const {
        file3ds* file = OpenFile3ds(path.c_str(), "wb");
        if (file)
            WriteDatabase3ds(file, mDatabase);
        CloseFile3ds(file);
        return !HasFailed3ds();
    }

private:
    database3ds* mDatabase = nullptr;
    file3ds* mFile = nullptr;
};

/// The tags of the children of a chunk that are written.
inline std::vector<std::uint32_t> GetChildTags(const chunk3ds* parent) {
    std::vector<std::uint32_t> tags;
    for (const chunk3ds* child = parent ? parent->children : nullptr; child; child = child->sibling)
        if (child->tag != NULL_CHUNK)
            tags.push_back(child->tag);
    return tags;
}
