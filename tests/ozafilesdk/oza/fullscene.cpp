/*
 * Fills a scene with many kinds of objects and turns a scene into text, so that two scenes can be
 * compared as strings. FillScene() has SceneFiller build nodes first and then whatever refers to
 * them: constraints, characters, takes and settings. DescribeScene() has SceneDescriber walk
 * through a scene in a fixed order and append lines to one string, in which objects are shown by
 * name and content, not by address. Values that aren't printed there can differ without being
 * noticed.
 */
#include "tests/ozafilesdk/oza/fullscene.h"

#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/attributes/kozacameraswitcher.h"
#include "ozafilesdk/attributes/kozalight.h"
#include "ozafilesdk/attributes/kozamarker.h"
#include "ozafilesdk/attributes/kozanull.h"
#include "ozafilesdk/attributes/kozaskeleton.h"
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/constraints/kozaconstraintparent.h"
#include "ozafilesdk/constraints/kozaconstraintposition.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozanurb.h"
#include "ozafilesdk/geometry/kozapatch.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"
#include "ozafilesdk/scene/kozacharacterpose.h"
#include "ozafilesdk/scene/kozaglobalcamerasettings.h"
#include "ozafilesdk/scene/kozagloballightsettings.h"
#include "ozafilesdk/scene/kozaglobaltimesettings.h"
#include "ozafilesdk/scene/kozapose.h"

#include <cstdarg>
#include <cstdio>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// Keeps references only, so the scene and its manager must outlive it. Each call of Fill() adds a
// whole new set of objects.
class SceneFiller {
public:
    explicit SceneFiller(KOzaScene& scene) : mScene(scene), mManager(scene.GetSdkManager()) {}

    void Fill() {
        KOzaNode* root = mScene.GetRootNode();
        KOzaNode* hips = AddNode(root, "Arm", mManager.CreateKOzaSkeleton());
        KOzaNode* knee = AddNode(hips, "Elbow", CreateLimb());
        // The bones get their transforms before AddMesh(), which records their global matrices for
        // the skin and the bind pose. Changing a bone after that would leave the recorded matrices
        // behind.
        hips->SetDefaultT({0, 10, 0, 1});
        knee->SetDefaultT({0, -4, 1, 1});
        knee->SetDefaultR({20, 0, 5, 1});
        hips->SetDefaultS({1, 2, 1, 1});
        knee->GetLimits().SetRotationLimitActive(true);
        // Only the lower limit around x is active, and DescribeNode() prints only that component.
        knee->GetLimits().mRotationLimits.SetLimitMinActive(true, false, false);
        knee->GetLimits().mRotationLimits.SetLimitMin({-30, 0, 0, 0});

        KOzaNode* body = AddMesh(root, hips, knee);
        AddNurb(root);
        AddPatch(root);
        KOzaNode* eye = AddNode(root, "Eye", mManager.CreateKOzaCamera());
        eye->GetCamera()->SetDefaultFieldOfView(35);
        eye->GetCamera()->SetShowName(false);
        eye->SetDefaultT({0, 5, 50, 1});
        KOzaNode* lamp = AddNode(root, "Lamp", mManager.CreateKOzaLight());
        lamp->GetLight()->SetDefaultIntensity(55);
        lamp->GetLight()->SetDefaultColor({1, 0.5, 0.25, 1});
        // A target has to exist already, so the lamp comes after the mesh node.
        lamp->SetTarget(body);
        KOzaNode* goal = AddNode(root, "Mark", mManager.CreateKOzaMarker());
        goal->GetMarker()->SetSize(7);
        goal->SetVisibility(false);
        AddNode(root, "Null", mManager.CreateKOzaNull())->GetNull()->SetSize(3);
        // This node has no attribute at all. DescribeNode() prints it as a null of size 100, while
        // the node before it shows its own size of 3.
        AddNode(root, "Plain", nullptr);
        mScene.AddGenericNode(mManager.CreateKOzaGenericNode("Reference"));

        KOzaUserProperty* size = mManager.CreateKOzaUserProperty("Size", "Real", "Size of \"it\"");
        // The label contains quotation marks, which a text format has to keep apart from the ones
        // around a string. The description shows just the name and value.
        size->ModifyFlag(KOzaUserProperty::eUser, true);
        // Without this flag DescribeNode() would pass over the property.
        size->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        body->AddProperty(size);
        size->SetDefaultValue(12.5);

        AddConstraints(*goal, *eye, *lamp);
        AddCharacter(*hips, *knee);
        AddTakes(*hips, *knee);
        SetSettings();
    }

private:
    // The attribute may be null, as it is for "Plain". The parent must not be null.
    KOzaNode* AddNode(KOzaNode* parent, const char* name, KOzaNodeAttribute* attribute) {
        KOzaNode* node = mManager.CreateKOzaNode(name);
        node->SetNodeAttribute(attribute);
        parent->AddChild(node);
        return node;
    }

    KOzaNodeAttribute* CreateLimb() {
        KOzaSkeleton* limb = mManager.CreateKOzaSkeleton();
        limb->SetSkeletonType(KOzaSkeleton::eLimb);
        limb->SetLimbLength(4);
        return limb;
    }

    // Red is the one component that differs between the two materials, and it is the one
    // DescribeMedia() prints.
    KOzaMaterial* CreateMaterial(const char* name, double red) {
        KOzaMaterial* material = mManager.CreateKOzaMaterial(name);
        material->SetDiffuse({red, 0.5, 0, 1});
        material->SetShininess(0.5);
        return material;
    }

    KOzaTexture* CreateTexture(const char* name, const char* fileName) {
        KOzaTexture* texture = mManager.CreateKOzaTexture(name);
        texture->SetFileName(fileName);
        texture->SetUVTranslation(KOzaVector2(0.25, 0.75));
        texture->SetCropping(1, 2, 3, 4);
        return texture;
    }

    /// Two quads with two materials, a texture, UVs, a shape, and a skin of two bones.
    KOzaNode* AddMesh(KOzaNode* root, KOzaNode* hips, KOzaNode* knee) {
        KOzaMesh* mesh = mManager.CreateKOzaMesh();
        mesh->InitControlPoints(6);
        // A grid three points wide and two high, tilted in depth: point 4 is at (1, 1, 2).
        for (int i = 0; i < 6; ++i)
            mesh->GetControlPoints()[i].Set(i % 3, i / 3, 0.5 * i, 1);
        mesh->AM(CreateMaterial("Skin", 1));
        mesh->AM(CreateMaterial("Cloth", 0.25));
        mesh->AT(CreateTexture("Freckles", "/images/freckles.tif"));
        // Materials and textures are given per quad and UVs per corner. The describer looks them
        // up accordingly, with a polygon number for the first two and a polygon vertex index for
        // the UVs.
        mesh->InitMaterialIndices(KOzaLayerElement::eByPolygon);
        mesh->InitTextureIndices(KOzaLayerElement::eByPolygon);
        mesh->InitTextureUVIndices(KOzaLayerElement::eByPolygonVertex);
        for (int i = 0; i < 4; ++i)
            mesh->AddTextureUV(KOzaVector2(i % 2, i / 2));
        for (int quad = 0; quad < 2; ++quad) {
            mesh->BeginPolygon(quad, 0, quad);
            // Goes around the quad: 0, 1, 4, 3 for the first and 1, 2, 5, 4 for the second, so the
            // two share the edge from 1 to 4. Both use the same four UVs.
            const int corners[] = {quad, quad + 1, quad + 4, quad + 3};
            for (int i = 0; i < 4; ++i)
                mesh->AddPolygon(corners[i], i);
        }
        // Normals depend on the polygons, so this waits until both are complete.
        mesh->ComputeVertexNormals();
        KOzaNode* body = AddNode(root, "Body", mesh);

        KOzaShape* shape = mManager.CreateKOzaShape();
        // The shape starts as a copy of the finished mesh, so it holds whole positions, not
        // differences. Only point 2 then moves, from (2, 0, 1) to (2, 3, 1).
        shape->Copy(*mesh);
        shape->GetControlPoints()[2][1] += 3;
        mesh->AddShape(shape, "Smile");
        mesh->SetDefaultShape(0, 40);

        // Both bones hold all six points, and the weights 0.25 and 0.75 add up to 1 for each
        // point.
        for (KOzaNode* bone : {hips, knee}) {
            KOzaLink* link = mManager.CreateKOzaLink();
            link->SetLink(bone);
            for (int i = 0; i < 6; ++i)
                link->AddControlPointIndex(i, bone == hips ? 0.25 : 0.75);
            // The two matrices record where the mesh and the bone are at the moment of binding,
            // taken from the default values and not from a take.
            link->SetTransformMatrix(body->GetGlobalFromDefaultTake());
            link->SetTransformLinkMatrix(bone->GetGlobalFromDefaultTake());
            mesh->AddLink(link);
        }
        KOzaPose* pose = mManager.CreateKOzaPose("Bound", true);
        // Uses the same bone matrices as the links above, so the pose and the skin agree.
        pose->Add(hips->GetName(), hips, hips->GetGlobalFromDefaultTake(), false);
        pose->Add(knee->GetName(), knee, knee->GetGlobalFromDefaultTake(), false);
        mScene.AddPose(pose);
        return body;
    }

    void AddNurb(KOzaNode* root) {
        KOzaNurb* nurb = mManager.CreateKOzaNurb();
        nurb->SetOrder(3, 2);
        // Four by two control points make the eight that the loop below fills.
        nurb->InitControlPoints(4, KOzaNurb::eOpen, 2, KOzaNurb::eOpen);
        nurb->SetStep(5, 6);
        // The fourth component is a weight that differs from point to point: point 3 is (3, 9, 1)
        // with 1.75. That is why DescribeGeometry() prints four components for a NURBS surface.
        for (int i = 0; i < 8; ++i)
            nurb->GetControlPoints()[i].Set(i, i * i, 1, 1 + 0.25 * i);
        // The knot counts come from the surface itself, so these loops keep working when the
        // orders or point counts above change.
        for (int i = 0; i < nurb->GetUKnotCount(); ++i)
            nurb->GetUKnotVector()[i] = i;
        for (int i = 0; i < nurb->GetVKnotCount(); ++i)
            nurb->GetVKnotVector()[i] = 2 * i;
        AddNode(root, "Canvas", nurb);
    }

    void AddPatch(KOzaNode* root) {
        KOzaPatch* patch = mManager.CreateKOzaPatch();
        // The two directions differ in type and, below, in being closed, so mixing them up changes
        // the description. Four by four points make the sixteen filled below.
        patch->InitControlPoints(4, KOzaPatch::eBSpline, 4, KOzaPatch::eCardinal);
        patch->SetClosed(true, false);
        for (int i = 0; i < 16; ++i)
            patch->GetControlPoints()[i].Set(i, -i, i % 4, 1);
        AddNode(root, "Dome", patch);
    }

    void AddConstraints(KOzaNode& goal, KOzaNode& eye, KOzaNode& lamp) {
        KOzaConstraint* position = mManager.CreateKOzaConstraint("Follow", eConstraintPosition);
        position->SetConstrainedObject(&goal);
        position->AddConstraintSource(&eye, 30);
        position->AddConstraintSource(&lamp, 70);
        mScene.AddConstraint(position);
        // The cast relies on the type passed to CreateKOzaConstraint(); the two must be changed
        // together.
        auto* parent =
            static_cast<KOzaConstraintParent*>(mManager.CreateKOzaConstraint("Hold", eConstraintParent));
        parent->SetConstrainedObject(&goal);
        parent->AddConstraintSource(&lamp, 100);
        parent->SetTranslationOffset(&lamp, {1, 2, 3, 1});
        mScene.AddConstraint(parent);
    }

    void AddCharacter(KOzaNode& hips, KOzaNode& knee) {
        KOzaCharacter* character = mScene.GetCharacter(mScene.CreateCharacter("Walker"));
        KOzaCharacterLink link;
        link.mNode = &hips;
        link.mTemplateName = "Arm";
        link.mTranslationOffset = {1, 0, 0, 1};
        character->SetCharacterLink(ECharacterNodeId(0), link);
        // The same link is used again: node and template name are replaced, but the translation
        // offset of (1, 0, 0) stays and so applies to the knee too.
        link.mNode = &knee;
        link.mTemplateName = "";
        // Part 1 is left without a link, so the numbers of the parts matter and not just their
        // sequence.
        character->SetCharacterLink(ECharacterNodeId(2), link);

        KOzaCharacterPose* pose = mScene.GetCharacterPose(mScene.CreateCharacterPose("Start"));
        // Has the same name as the hips but goes below the pose's own root. Finding it by name in
        // the scene would give the wrong node.
        KOzaNode* copy = mManager.CreateKOzaNode("Arm");
        copy->SetDefaultT({0, 9, 0, 1});
        pose->GetRootNode()->AddChild(copy);
        link.mNode = copy;
        pose->GetCharacter()->SetCharacterLink(ECharacterNodeId(0), link);
    }

    void AddTakes(KOzaNode& hips, KOzaNode& knee) {
        mScene.CreateTake("Walk");
        mScene.CreateTake("Run fast");
        // Selects the take on the node first, because the curve comes from whichever take node is
        // current. KeyAdd() returns the index at which the value is then set.
        const auto key = [](KOzaNode& node, const char* take, int second, double value) {
            node.SetCurrentTakeNode(take);
            KFCurve* curve = node.GetCurrentTakeNode()->GetTranslationX();
            curve->KeySetValue(curve->KeyAdd(KTime(second * KTime::kTicksPerSecond)), value);
        };
        key(hips, "Walk", 0, 0);
        key(hips, "Walk", 2, 20);
        key(knee, "Walk", 1, 3);
        key(hips, "Run fast", 10, 0);
        key(hips, "Run fast", 12, 90);
        // Comes after the keys, since each call of key() changes the current take of a node.
        mScene.SetCurrentTake("Walk");
        KOzaTakeInfo info;
        info.mName = "Walk";
        info.mDescription = "one step";
        // Covers the same two seconds as the keys of the hips in this take.
        info.mLocalTimeSpan.Set(KTime(0), KTime(2 * KTime::kTicksPerSecond));
        mScene.SetTakeInfo(info);
    }

    void SetSettings() {
        KOzaGlobalLightSettings& light = mScene.GetGlobalLightSettings();
        light.SetAmbientColor({0.1, 0.2, 0.3, 0.5});
        light.SetFogEnable(true);
        light.SetFogEnd(3000);
        light.SetFogStart(2000);
        light.AddShadowPlane({});
        mScene.GetGlobalTimeSettings().SetTimeMode(KTime::eModePAL);
        // Refers to the camera node "Eye" made in Fill(), but by a string with a prefix, not by a
        // pointer.
        mScene.GetGlobalCameraSettings().SetDefaultCamera("Model::Eye");
        KOzaSceneInfo* info = mManager.CreateKOzaSceneInfo();
        info->mTitle = "Everything";
        // Braces, a semicolon and a line break inside a string: a reader that looks for the ends
        // of blocks must not take them for its own.
        info->mComment = "{ not a block }; \n two lines";
        mScene.SetSceneInfo(info);
    }

    KOzaScene& mScene;
    KOzaSdkManager& mManager;
};

// The text grows in mText and isn't cleared, so each object is good for one Describe().
class SceneDescriber {
public:
    SceneDescriber(KOzaScene& scene, bool isBefore) : mScene(scene), mIsBefore(isBefore) {}

    // The walk also visits the root. It is left out because DescribeNode() needs a parent to
    // print.
    std::string Describe() {
        for (KOzaNodeWalk walk(mScene.GetRootNode()); KOzaNode* node = walk.NextNode();)
            if (node != mScene.GetRootNode())
                DescribeNode(*node);
        DescribeTakes();
        DescribeRest();
        return mText;
    }

private:
    // The implicit this counts as the first argument, so the format is the second, and the
    // compiler checks the values against it. A piece of text longer than 1023 characters is cut
    // off.
    __attribute__((format(printf, 2, 3))) void Say(const char* format, ...) {
        char line[1024];
        va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(line, sizeof(line), format, arguments);
        va_end(arguments);
        mText += line;
    }

    /// Zero is the same with either sign.
    static double Round(double value) { return std::abs(value) < 5e-5 ? 0.0 : value; }
    // Rounding first makes -0.00001 print as 0.0000 and not as -0.0000, which would make equal
    // scenes differ as text.
    void SayVector(const KOzaVector4& vector, int count = 3) {
        for (int i = 0; i < count; ++i)
            Say(" %.4f", Round(vector[i]));
    }
    // Expects 16 numbers in a row.
    void SayMatrix(const char* name, const double* matrix) {
        Say("  %s", name);
        for (int i = 0; i < 16; ++i)
            Say(" %.3f", Round(matrix[i]));
        Say("\n");
    }

    void DescribeNode(KOzaNode& node) {
        // A parent without a parent of its own is the scene's root. It is printed as "root"
        // whatever its name is, so scenes whose roots are named differently still match.
        Say("%s below %s, %s, visible %d\n", node.GetName(),
            node.GetParent()->GetParent() ? node.GetParent()->GetName() : "root",
            node.GetTypeName().ToChars(), node.GetVisibility());
        if (const KOzaNode* target = node.GetTarget())
            Say("  looks at %s\n", target->GetName());
        const KOzaNodeLimits limits = node.GetLimits();
        if (limits.GetRotationLimitActive())
            Say("  rotation from %.3f\n", limits.mRotationLimits.GetLimitMin()[0]);
        for (int i = 0; i < node.GetPropertyCount(); ++i) {
            KOzaUserProperty* property = node.GetProperty(i);
            if (!property->GetFlag(KOzaUserProperty::eUser))
                continue;
            double value = 0;
            property->GetDefaultValue(value);
            // Prints at most four characters of the name: "Size" is shown whole, but longer names
            // with the same beginning would look alike.
            Say("  property %.4s = %g\n", property->GetName().ToChars(), value);
        }
        if (node.GetGeometry())
            DescribeGeometry(node, *node.GetGeometry());
        if (const KOzaCamera* camera = node.GetCamera())
            Say("  camera %.3f, name %d\n", camera->GetDefaultFieldOfView(), camera->GetShowName());
        if (const KOzaLight* light = node.GetLight()) {
            KOzaColor color;
            light->GetDefaultColor(color);
            Say("  light %.3f, %.3f %.3f %.3f\n", light->GetDefaultIntensity(), color.mRed, color.mGreen,
                color.mBlue);
        }
        if (const KOzaMarker* marker = node.GetMarker())
            Say("  marker %.3f\n", marker->GetSize());
        // Files make no difference between a null and no attribute at all.
        if (!node.GetNodeAttribute() || node.GetNull())
            Say("  null %.3f\n", node.GetNull() ? node.GetNull()->GetSize() : 100);
        if (const KOzaSkeleton* skeleton = node.GetSkeleton())
            Say("  skeleton %d, %.3f\n", skeleton->GetSkeletonType(), skeleton->GetLimbLength());
    }

    void DescribeGeometry(KOzaNode& node, KOzaGeometry& geometry) {
        Say("  points");
        for (int i = 0; i < geometry.GetControlPointsCount(); ++i)
            SayVector(geometry.GetControlPoints()[i], node.GetNurb() ? 4 : 3);
        Say("\n");
        if (const KOzaMesh* mesh = node.GetMesh())
            for (int i = 0; i < mesh->GetPolygonCount(); ++i) {
                Say("  polygon");
                for (int corner = 0; corner < mesh->GetPolygonSize(i); ++corner) {
                    const KOzaLayerElementUV* UVs = mesh->GetLayer(0)->GetUVs();
                    // Goes from the corner to its place in the array of UVs. The result -1 stands
                    // for a mesh without UVs, and then just the point's index is printed.
                    const int UV = UVs ? UVs->GetDirectIndex(mesh->GetPolygonVertexIndex(i, corner)) : -1;
                    Say(" %d", mesh->GetPolygonVertex(i, corner));
                    if (UV >= 0)
                        Say("(%g %g)", UVs->mDirectArray[UV][0], UVs->mDirectArray[UV][1]);
                }
                Say("\n");
                DescribeMedia(*mesh, i);
            }
        if (KOzaNurb* nurb = node.GetNurb()) {
            Say("  orders %d %d, steps %d %d, knots", nurb->GetUOrder(), nurb->GetVOrder(), nurb->GetUStep(),
                nurb->GetVStep());
            // Only the knots of the U direction are printed.
            for (int i = 0; i < nurb->GetUKnotCount(); ++i)
                Say(" %g", nurb->GetUKnotVector()[i]);
            Say("\n");
        }
        if (const KOzaPatch* patch = node.GetPatch())
            Say("  types %d %d, closed %d %d\n", patch->GetPatchUType(), patch->GetPatchVType(),
                patch->GetUClosed(), patch->GetVClosed());
        for (int i = 0; i < geometry.GetShapeCount(); ++i) {
            Say("  shape %s at %.2f", geometry.GetShapeName(i), geometry.GetDefaultShape(i));
            for (int point = 0; point < geometry.GetShape(i)->GetControlPointsCount(); ++point)
                SayVector(geometry.GetShape(i)->GetControlPoints()[point]);
            Say("\n");
        }
        for (int i = 0; i < geometry.GetLinkCount(); ++i) {
            const KOzaLink& link = *geometry.GetLink(i);
            const int pointCount = link.GetControlPointIndicesCount();
            // Shows the first weight for the whole link, which is enough for links with equal
            // weights such as those in AddMesh(). A link without points shows 0.
            Say("  link %s, %d points, weight %.2f\n", link.GetLink() ? link.GetLink()->GetName() : "nobody",
                pointCount, pointCount > 0 ? link.GetControlPointWeights()[0] : 0);
            KOzaXMatrix matrix;
            SayMatrix("bound", link.GetTransformMatrix(matrix));
            SayMatrix("bone", link.GetTransformLinkMatrix(matrix));
        }
    }

    // Finds the material and texture of a polygon and prints their contents. The indices
    // themselves aren't printed, so two scenes may store the same materials in a different order
    // and still match.
    void DescribeMedia(const KOzaMesh& mesh, int polygon) {
        const KOzaLayerElementMaterial* materials = mesh.GetLayer(0)->GetMaterials();
        const int material = materials ? materials->GetDirectIndex(polygon) : -1;
        if (material >= 0) {
            const KOzaMaterial& shown = *materials->mDirectArray[material];
            Say("    %s, red %.3f, shininess %.3f\n", shown.GetName(), shown.GetDiffuse().mRed,
                shown.GetShininess());
        }
        const KOzaLayerElementTexture* textures = mesh.GetLayer(0)->GetTextures();
        const int texture = textures ? textures->GetDirectIndex(polygon) : -1;
        if (texture >= 0) {
            const KOzaTexture& shown = *textures->mDirectArray[texture];
            Say("    %s of %s, UV %.2f %.2f, cropped %d %d %d %d\n", shown.GetName(), shown.GetFileName(),
                shown.GetUVTranslation()[0], shown.GetUVTranslation()[1], shown.GetCroppingLeft(),
                shown.GetCroppingTop(), shown.GetCroppingRight(), shown.GetCroppingBottom());
        }
    }

    void DescribeTakes() {
        // Kept as a string of its own, because the loop below changes the current take and the
        // name is needed to restore it.
        const KString current = mScene.GetCurrentTakeName();
        Say("current take %s\n", current.ToChars());
        KArrayTemplate<KString*> names;
        mScene.FillTakeNameArray(names);
        for (const KString* name : names) {
            Say("take %s\n", name->ToChars());
            mScene.SetCurrentTake(*name);
            for (KOzaNodeWalk walk(mScene.GetRootNode()); KOzaNode* node = walk.NextNode();)
                for (const int second : {0, 1, 11})
                    SayMatrix(node == mScene.GetRootNode() ? "root" : node->GetName(),
                              node->GetGlobalFromCurrentTake(KTime(second * KTime::kTicksPerSecond)));
        }
        // The array holds pointers to strings that belong to this method, so they are deleted
        // here.
        DeleteAndClear(names);
        mScene.SetCurrentTake(current);
        const KOzaTakeInfo* walk = mScene.GetTakeInfo("Walk");
        // The casts make the tick counts fit %lld whatever integer type the library uses for them.
        if (walk)
            Say("Walk is %s, from %lld to %lld\n", walk->mDescription.ToChars(),
                static_cast<long long>(walk->mLocalTimeSpan.GetStart().GetTicks()),
                static_cast<long long>(walk->mLocalTimeSpan.GetStop().GetTicks()));
    }

    void DescribeRest() {
        for (int i = 0; i < mScene.GetPoseCount(); ++i) {
            const KOzaPose& pose = *mScene.GetPose(i);
            Say("pose %s, bind %d, %d nodes\n", pose.GetName(), pose.IsBindPose(), pose.GetCount());
            for (int j = 0; j < pose.GetCount(); ++j)
                SayMatrix(pose.GetNode(j) ? pose.GetNode(j)->GetName() : "nobody", pose.GetMatrix(j));
        }
        // The flag stands in the loop's condition, so for an older version no constraint is
        // printed at all.
        for (int i = 0; !mIsBefore && i < mScene.GetConstraintCount(); ++i) {
            KOzaConstraint& constraint = *mScene.GetConstraint(i);
            Say("constraint %s, %s\n", constraint.GetName(), constraint.GetTypeName().ToChars());
            for (int j = 0; j < constraint.GetConstraintSourceCount(); ++j)
                Say("  %s with %.2f\n", constraint.GetConstraintSource(j)->GetName(),
                    constraint.GetSourceWeight(constraint.GetConstraintSource(j)));
        }
        for (int i = 0; i < mScene.GetCharacterCount(); ++i)
            DescribeCharacter(*mScene.GetCharacter(i));
        for (int i = 0; i < mScene.GetCharacterPoseCount(); ++i) {
            const KOzaCharacterPose& pose = *mScene.GetCharacterPose(i);
            Say("character pose %s with %d nodes\n", pose.GetName(), pose.GetRootNode()->GetChildCount(true));
            if (pose.GetCharacter())
                DescribeCharacter(*pose.GetCharacter());
        }
        // The count of generic nodes is left out for older versions just like the constraints.
        if (!mIsBefore)
            Say("%d generic nodes\n", mScene.GetGenericNodeCount());

        const KOzaGlobalLightSettings& light = mScene.GetGlobalLightSettings();
        // Of the ambient colour only red and alpha appear, 0.10 and 0.50 for the scene made by
        // SceneFiller.
        Say("ambient %.2f %.2f, fog %d from %.1f to %.1f, %d shadow planes\n", light.GetAmbientColor().mRed,
            light.GetAmbientColor().mAlpha, light.GetFogEnable(), light.GetFogStart(), light.GetFogEnd(),
            light.GetShadowPlaneCount());
        Say("time mode %d, camera %s\n", mScene.GetGlobalTimeSettings().GetTimeMode(),
            mScene.GetGlobalCameraSettings().GetDefaultCamera());
        if (const KOzaSceneInfo* info = mScene.GetSceneInfo())
            Say("%s: %s\n", info->mTitle.ToChars(), info->mComment.ToChars());
    }

    void DescribeCharacter(const KOzaCharacter& character) {
        Say("character %s\n", character.GetName());
        // Tries each possible part and prints those that have a link, with their numbers. A link
        // that moved to another part therefore changes the text.
        for (int i = 0; i < kCharacterNodeCount; ++i) {
            // Declared inside the loop so that nothing from one part's link is carried over to the
            // next.
            KOzaCharacterLink link;
            if (character.GetCharacterLink(ECharacterNodeId(i), &link))
                Say("  part %d: %s \"%s\" %.2f\n", i, link.mNode ? link.mNode->GetName() : "nobody",
                    link.mTemplateName.ToChars(), link.mTranslationOffset[0]);
        }
    }

    KOzaScene& mScene;
    bool mIsBefore;
    std::string mText;
};

} // namespace

void FillScene(KOzaScene& scene) { SceneFiller(scene).Fill(); }

// Takes a scene that isn't const because describing it switches takes for a while. Two scenes can
// only be compared when both are described with the same flag.
std::string DescribeScene(KOzaScene& scene, bool beforeVersion6) {
    return SceneDescriber(scene, beforeVersion6).Describe();
}

} // namespace ozaplugins_200602
