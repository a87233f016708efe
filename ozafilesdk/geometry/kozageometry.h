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
/// that name in every take. Its values are percentages. A shape that is called like something that the node
/// itself animates ("Visibility", "Transform") has no channel.
class KOzaGeometry : public KOzaGeometryBase {
public:
    /// How a surface is shown. Files store the number; nothing here depends on it.
    enum ESurfaceMode : int { eSurfaceModeDefault = 4 };

    explicit KOzaGeometry(KOzaSdkManager& manager);
    /// Destroys its links and shapes.
    ~KOzaGeometry() override;
    /// Copies everything; links and shapes become new ones.
    KOzaGeometry& operator=(const KOzaGeometry& source);

    // Links. Out of range is error 0.

    int GetLinkCount() const { return mLinks.GetCount(); }
    KOzaLink* GetLink(int index);
    /// The index; -1 for null.
    int AddLink(KOzaLink* link);
    /// These two only forget links.
    KOzaLink* RemoveLink(int index);
    void ClearLink();
    void CopyLinks(const KOzaGeometry* source);

    // The pivot, which writers and the pivot conversion apply to points and normals.

    void PivotInit() { mPivot.SetIdentity(); }
    KOzaXMatrix& GetPivot(KOzaXMatrix& matrix) const { return matrix = mPivot; }
    void SetPivot(const KOzaXMatrix& matrix) { mPivot = matrix; }
    void CopyPivot(const KOzaGeometry* source) { mPivot = source->mPivot; }
    /// Moves the points and turns the normals, those of the shapes too. The pivot stays as it is.
    void ApplyPivot();

    /// Shapes and links follow.
    void RenumberControlPoints(const KArrayTemplate<int>& sources) override;

    // Shapes.

    int GetShapeCount() const { return mShapes.GetCount(); }
    KOzaShape* GetShape(int index);
    const char* GetShapeName(int index);
    /// The index, or -1. The name must be new.
    int AddShape(KOzaShape* shape, const char* name);
    /// Forgets the shapes, which are the caller's then, and removes their channels.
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

    // Older files name shapes and their channels in a way of their own. A writer clears the temporary names,
    // converts every take of the node, writes, reverts every take, and clears the names again.

    static KString CreateShapeChannelName(int index);
    static KString CreateShapeChannelName(const KString& name);
    /// After reading: brings channels with such names under the names of the shapes.
    void CleanShapeChannels(KOzaTakeNode* takeNode);
    void CleanShapeChannel(KOzaTakeNode* takeNode, int index);
    void ConvertShapeNamesToV5Format(KOzaTakeNode* takeNode);
    void ConvertShapeNamesToV5Format(KOzaTakeNode* takeNode, int index);
    void RevertShapeNamesToV6Format(KOzaTakeNode* takeNode);
    void RevertShapeNamesToV6Format(KOzaTakeNode* takeNode, int index);
    void ClearTemporaryShapeNames() { DeleteAndClear(mTemporaryNames); }

    /// The shapes too.
    void SetEntity(KOzaEntity* entity) override;
    void AddChannels(KOzaTakeNode* takeNode) override;
    void RemoveChannels(KOzaTakeNode* takeNode) override;

    enum EError : int {
        eOutOfRange = 0,
        eIsNull = 1,
        eShapeAlreadyAdded = 6,
        eShapeNameInvalid = 7,
        eShapeNameUsed = 8,
        eNoShapeCurve = 9,
    };
    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    void ObjectDestroyed(KOzaManaged& object) override;

private:
    /// The names of a shape and of its channel during a conversion.
    struct TemporaryNames {
        K_SDK_ALLOCATED
        KString Original;
        KString Converted;
        /// Empty for a shape without channel.
        KString Channel;
        KString ConvertedChannel;
    };

    KProperty* FindProperty(const char* shapeName) const;
    bool HasEarlierShapeInOtherCase(const KString& name) const;
    KFCurveNode* FindShapeChannel(const KOzaTakeNode& takeNode, const char* name) const;
    bool MoveShapeChannel(KOzaTakeNode& takeNode, int index);
    void ConvertShapeNames(KOzaTakeNode* takeNode, int first, int end);
    void RevertShapeNames(KOzaTakeNode* takeNode, int first, int end);
    /// Takes all shapes off the list.
    KArrayTemplate<KOzaShape*> ForgetShapes();

    KArrayTemplate<KOzaLink*> mLinks;
    KArrayTemplate<KOzaShape*> mShapes;
    /// One for each shape.
    KArrayTemplate<KString*> mShapeNames;
    /// The same, as far as shapes have been converted.
    KArrayTemplate<TemporaryNames*> mTemporaryNames;
    KOzaXMatrix mPivot;
    KError mError;
};

} // namespace ozaplugins_200602
