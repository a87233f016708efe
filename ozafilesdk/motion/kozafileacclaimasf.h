#pragma once

#include "kbaselib/knamemap.h"
#include "kbaselib/ktextfile.h"
#include "ozafilesdk/motion/kozaasfscene.h"

namespace ozaplugins_200602 {

/// An ASF file: the bones of a skeleton, how they lie at rest and what they can do.
class KOzaFileAcclaimAsf : public ozaplugins_200602_KBaselib::KTextFile {
public:
    explicit KOzaFileAcclaimAsf(bool messages = false);

    /// Fills an empty skeleton. One that was refused is of no use.
    bool Read(KOzaAsfScene* scene, bool removeDummies);
    void Write(KOzaAsfScene* scene);

    /// What no name may have, and what none may begin with.
    static constexpr const char* kSeparators = "(),";
    static constexpr const char* kSigns = "#:";

private:
    // Each reads a section, from behind its keyword to the line with the next one.

    bool ReadVersion();
    bool ReadName();
    bool ReadUnits();
    bool ReadRoot();
    bool ReadBoneData();
    bool ReadHierarchy();
    bool SkipSection();

    bool ReadSection(int section);
    /// False, and no change, at the next section and at the end of the file.
    bool NextLineOfSection();
    bool ReadBone();
    bool ReadBoneValue(int keyword, KOzaAsfNode& bone);
    bool ReadAxisOrder(KOzaAsfNode& bone);
    /// False when there are more than a bone can have.
    bool ReadDofs(KOzaAsfNode& bone);
    bool ReadLimits(const KOzaAsfNode& bone);
    bool ReadFamily();
    /// Brings lengths and angles into the units of the scene.
    void ConvertUnits();

    void WriteRoot();
    void WriteBone(const KOzaAsfNode& bone);
    void WriteDofs(const KOzaAsfNode& bone);
    void WriteFamily(const KOzaAsfNode& bone);

    /// While a file is read or written.
    KOzaAsfScene* mScene = nullptr;
    /// The bones known so far.
    ozaplugins_200602_KBaselib::KNameMap<KOzaAsfNode> mBones{true};
};

} // namespace ozaplugins_200602
