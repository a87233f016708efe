#pragma once

#include "kbaselib/ksets.h"
#include "ozafilesdk/geometryformats/kobjcontent.h"

namespace ozaplugins_200602 {

/// Reads the statements of an OBJ file, and the materials that they name.
class KObjParser {
public:
    /// Materials are made with the manager, and belong to the others: their faces refer to them.
    KObjParser(KObjStatements& statements, KObjMaterials& materials, KObjContent& content)
        : mStatements(statements), mMaterials(materials), mContent(content) {}

    /// False for a file that can't be read; GetError tells where and why.
    bool Read();
    const KString& GetError() const { return mError; }
    /// What was passed over, a line each.
    const KString& GetMessage() const { return mMessage; }

private:
    using Text = std::string_view;
    struct Statement;

    bool ReadStatement();
    bool Fail(const char* reason);
    void Tell(const KString& message);

    // The statements.

    bool ReadVertex(Text text);
    bool ReadTextureCoordinate(Text text);
    bool ReadNormal(Text text);
    bool ReadParameterVertex(Text text);
    bool ReadFace(Text text);
    bool ReadGroup(Text text);
    bool ReadSmoothingGroup(Text text);
    bool ReadMaterialLibrary(Text text);
    bool ReadMaterial(Text text);
    bool ReadCurveType(Text text);
    bool ReadDegree(Text text);
    bool ReadSurface(Text text);
    bool SkipCurve(Text text);
    bool Ignore(Text) { return true; }

    // Their parts.

    bool ParseObjFace(Text text);
    static const char* ParseVertexGroup(const char* text, KIndexGroup& group);
    static int ConvertIndex(int index, std::size_t count);
    void ParseObjSurf(KObjSurf& surface, Text text);
    static void ReadParm(KObjSurf& surface, Text text);

    KObjStatements& mStatements;
    KObjMaterials& mMaterials;
    KObjContent& mContent;
    KString mError;
    KString mMessage;
    ozaplugins_200602_KBaselib::KCharPtrSet mTold;

    // What holds for the faces and surfaces that follow.

    KString mGroupName = "default";
    /// Null until the group has a face.
    KObjMesh* mGroup = nullptr;
    int mSmoothingGroup = 0;
    KObjMaterial* mMaterial = nullptr;
    KObjSurf::ECurveType mCurveType = KObjSurf::eNone;
    bool mIsRational = false;
    int mDegreeU = 0;
    int mDegreeV = 0;
};

} // namespace ozaplugins_200602
