#pragma once

#include "kbaselib/ktextfile.h"
#include "ozafilesdk/motion/kozafilemotionbase.h"

namespace ozaplugins_200602 {

/// What marker files in text formats have in common. There is nothing behind their frames.
class KOzaMarkerTextFile : public ozaplugins_200602_KBaselib::KTextFile, public IOzaFileMotionBase {
public:
    using KTextFile::KTextFile;

    void* IQuery(unsigned long interfaceId, int request = 0) override;
    void Destroy(bool = false) override { delete this; }

    bool Open(const char* fileName, const char* mode) override { return KTextFile::Open(fileName, mode); }
    bool Close() override { return KTextFile::Close(); }

    bool ReadFooter() override { return true; }
    void PrintFooter() override {}

protected:
    /// Whether the line goes on with this word, in any case.
    bool ReadWord(const char* word);
};

} // namespace ozaplugins_200602
