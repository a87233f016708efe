#pragma once

#include "kbaselib/kerror.h"
#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/geometry/kozageometrybase.h"
#include "ozafilesdk/nodes/kozatakenode.h"

namespace ozaplugins_200602 {

class KOzaLink;
class KOzaShape;

/// What meshes, NURBS and patches share: links to the nodes that deform them, shapes that they blend into,
/// and a pivot.
///
/// Each shape has a name, and on the node that carries the geometry an animated property and a channel of
/// that name in every take. Its values are percentages.
class KOzaGeometry : public KOzaGeometryBase {
public:
    explicit KOzaGeometry(KOzaSdkManager& manager);
    /// Destroys its links and shapes.
    ~KOzaGeometry() override;
    /// Copies everything; links and shapes become new ones.
    KOzaGeometry& operator=(const KOzaGeometry& source);

    // Links. Out of range is error 0.

    int GetLinkCount() const { return mLinks.GetCount(); }
    KOzaLink* GetLink(int index);
    int AddLink(KOzaLink* link);
    /// These two only forget links.
    KOzaLink* RemoveLink(int index);
    void ClearLink() { mLinks.Clear(); }
    void CopyLinks(const KOzaGeometry* source);

    // The pivot, which writers and the pivot conversion apply to points and normals.

    void PivotInit() { mPivot.SetIdentity(); }
    KOzaXMatrix& GetPivot(KOzaXMatrix& matrix) const { return matrix = mPivot; }
    void SetPivot(const KOzaXMatrix& matrix) { mPivot = matrix; }
    void CopyPivot(const KOzaGeometry* source) { mPivot = source->mPivot; }
    /// Moves the points and turns the normals, those of the shapes too. The pivot stays as it is.
    void ApplyPivot();

    // Shapes.

    int GetShapeCount() const { return mShapes.GetCount(); }
    KOzaShape* GetShape(int index);
    const char* GetShapeName(int index);
    /// The index, or -1. The name must be new.
    int AddShape(KOzaShape* shape, const char* name);
    void ClearShape();
    void CopyShapes(const KOzaGeometry* source);

    KFCurveNode* GetShapeCurveNode(const KOzaTakeNode* takeNode, int index);
    KFCurve* GetShapeChannel(const KOzaTakeNode* takeNode, int index);
    bool AddShapeChannel(KOzaTakeNode* takeNode, int index);
    bool RemoveShapeChannel(KOzaTakeNode* takeNode, int index);
    /// In the default take of the node.
    void SetDefaultShape(int index, double percent);
    double GetDefaultShape(int index);
    void CreateShapeChannelProperties(const KString& name);

    // Older files name shapes and their channels in a way of their own.

    static KString CreateShapeChannelName(int index);
    static KString CreateShapeChannelName(const KString& name);
    void CleanShapeChannels(KOzaTakeNode* takeNode);
    void CleanShapeChannel(KOzaTakeNode* takeNode, int index);
    void ConvertShapeNamesToV5Format(KOzaTakeNode* takeNode);
    void ConvertShapeNamesToV5Format(KOzaTakeNode* takeNode, int index);
    void RevertShapeNamesToV6Format(KOzaTakeNode* takeNode);
    void RevertShapeNamesToV6Format(KOzaTakeNode* takeNode, int index);
    void ClearTemporaryShapeNames();

    void SetNode(KOzaNode& node) override;
    void UnsetNode() override;
    /// The shapes too.
    void SetEntity(KOzaEntity* entity) override;
    void AddChannels(KOzaTakeNode* takeNode) override;
    void RemoveChannels(KOzaTakeNode* takeNode) override;

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    KArrayTemplate<KOzaLink*> mLinks;
    KArrayTemplate<KOzaShape*> mShapes;
    KArrayTemplate<KString*> mShapeNames;
    KArrayTemplate<KString*> mShapeNamesBeforeConversion;
    KArrayTemplate<KString*> mShapeNamesV5;
    KArrayTemplate<KString*> mChannelNamesV5;
    KOzaXMatrix mPivot;
    KError mError;
};

} // namespace ozaplugins_200602
