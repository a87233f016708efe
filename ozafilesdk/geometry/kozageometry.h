#pragma once

#include "kbaselib/kerror.h"
#include "kbaselib/ksets.h"
#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/geometry/kozageometrybase.h"
#include "ozafilesdk/nodes/kozatakenode.h"

namespace ozaplugins_200602 {

class KOzaLink;
class KOzaShape;

/// What meshes, NURBS and patches share: links to the nodes that deform them, shapes that they blend into,
/// and a pivot.
///
/// Each shape has a name, and on the node that carries the geometry an animated property and a channel in
/// every take. Its values are percentages. Property and channel are called like the shape, or otherwise where
/// the node has something of that name. The geometry remembers the channel's name, and files tell it.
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
    KOzaLink* GetLink(int index) const;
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
    KOzaShape* GetShape(int index) const;
    const char* GetShapeName(int index);
    /// What the shape's channel is called.
    const char* GetShapeChannelName(int index);
    /// The index, or -1. The name must be new. A copy asks for the channel name of its source, and gets it
    /// where it is free.
    int AddShape(KOzaShape* shape, const char* name, const char* channelName = nullptr);
    /// Forgets the shapes, which are the caller's then, and removes their channels.
    void ClearShape();
    void CopyShapes(const KOzaGeometry* source);

    KFCurveNode* GetShapeCurveNode(const KOzaTakeNode* takeNode, int index);
    KFCurve* GetShapeChannel(const KOzaTakeNode* takeNode, int index);
    bool AddShapeChannel(KOzaTakeNode* takeNode, int index);
    bool RemoveShapeChannel(KOzaTakeNode* takeNode, int index);
    /// In the default take of the node, and in the current one.
    void SetDefaultShape(int index, double percent);
    double GetDefaultShape(int index);
    /// The property for a shape's channel of that name, which may be there already. Null when the node has
    /// another one in its place.
    KProperty* CreateShapeChannelProperties(const KString& channelName);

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
    void ClearTemporaryShapeNames();

    void UnsetNode() override;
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
    struct ShapeNames {
        K_SDK_ALLOCATED
        ShapeNames(const char* name, const char* channel) : Name(name), Channel(channel) {}
        ~ShapeNames() { ReleaseProperty(); }
        void ReleaseProperty();

        KString Name;
        KString Channel;
        /// Null until the shape has got its channel name on this node.
        ozaplugins_200602_KBaselib::HdlKObjectTemplate<KProperty> Property;

        // During a conversion, and empty without one.
        KString FormerName;
        KString FormerChannel;
        KString StoredChannel;
    };

    bool IsChannelNameFree(const KString& name) const;
    KProperty* GetShapeProperty(int index);
    bool MoveShapeChannel(KOzaTakeNode& takeNode, int index);
    void ConvertShapeNames(KOzaTakeNode* takeNode, int first, int end);
    void RevertShapeNames(KOzaTakeNode* takeNode, int first, int end);
    /// Takes all shapes off the list.
    KArrayTemplate<KOzaShape*> ForgetShapes();

    KArrayTemplate<KOzaLink*> mLinks;
    KArrayTemplate<KOzaShape*> mShapes;
    /// One for each shape.
    KArrayTemplate<ShapeNames*> mShapeNames;
    /// Their names, and those of their channels on the node, as text files have them.
    ozaplugins_200602_KBaselib::KCharPtrSet mTakenShapeNames;
    ozaplugins_200602_KBaselib::KCharPtrSet mTakenChannelNames;
    KOzaXMatrix mPivot;
    mutable KError mError;
};

} // namespace ozaplugins_200602
