/*
 * Feeds hand-written COLLADA text to the reader and checks the scene that comes out: axes, units,
 * meshes, materials, skins and animations, then broken, hostile and memory-starved input. The
 * static helpers build fragments of XML as strings, and the tests join them with the libraries
 * before the scene. Read yields a scene in which Find looks up nodes by name, GetRefusal yields
 * the reason why a text was refused, and Load reads a file the test wrote itself. The fragments
 * refer to each other by fixed ids such as Mesh, Skin and S, so an id changed in a helper must
 * change in the tests that name it.
 */
#include "ozafilesdk/collada/kozareadercollada.h"

#include "ozafilesdk/attributes/kozacamera.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/scene/kozapose.h"
#include "tests/kbaselib/limitedmemory.h"
#include "tests/ozafilesdk/collada/colladafixture.h"

#include <filesystem>

namespace ozaplugins_200602 {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

/// What other programs write.
class KOzaReaderColladaTest : public ColladaTest {
protected:
    /// A mesh of two triangles, as one primitive.
    static std::string MakeMesh(const std::string& id, const std::string& primitives) {
        // The points form a unit square in the XY plane, counterclockwise seen from positive Z, so
        // the triangle 0 1 2 has the normal (0, 0, 1). The texture coordinates have three numbers
        // where two are needed; the 9 shows up in the results if they are read with the wrong
        // stride. The vertices element has no id, so the source 'x' in the VERTEX inputs of the
        // tests leads nowhere, and the polygons must come out without that link.
        return "<geometry id='" + id + "'><mesh>" + MakeSource(id + "-P", "0 0 0 1 0 0 1 1 0 0 1 0", 3) +
               MakeSource(id + "-UV", "0 0 9 1 0 9 1 1 9", 3) +
               "<vertices><input semantic='POSITION' source='#" + id + "-P'/><extra/></vertices>" +
               primitives + "</mesh></geometry>";
    }
    static std::string MakeTriangles(const std::string& id, const std::string& corners) {
        return "<triangles><input semantic='VERTEX' source='#" + id + "' offset='0'/><p>" + corners +
               "</p></triangles>";
    }
    static std::string MakeSkin(const std::string& source, const std::string& joints,
                                const std::string& counts, const std::string& values) {
        // The translation stands in the last column of the matrices: the shape is bound at x = 2,
        // and the inverse bind matrix with x = -3 puts the joint at x = 3. The counts say how many
        // pairs a point has, and the values are pairs of joint index and weight index. With "1 1"
        // and "0 0 0 1", point 0 follows joint 0 with weight 1 and point 1 follows it with 0.5.
        // There is one matrix, so name one joint.
        return "<controller id='Skin'><skin source='#" + source +
               "'><bind_shape_matrix>1 0 0 2 0 1 0 0 0 0 1 0 0 0 0 1</bind_shape_matrix>" +
               MakeSource("J", joints, 1, "Name_array") + MakeSource("W", "1 0.5", 1) +
               MakeSource("M", "1 0 0 -3 0 1 0 0 0 0 1 0 0 0 0 1", 16) +
               "<joints><input semantic='JOINT' source='#J'/><input semantic='INV_BIND_MATRIX' source='#M'/>"
               "</joints><vertex_weights><input semantic='JOINT' source='#J' offset='0'/>"
               "<input semantic='WEIGHT' source='#W' offset='1'/><vcount>" +
               counts + "</vcount><v>" + values + "</v></vertex_weights></skin></controller>";
    }
    // The corners of the polygons follow each other without a break, so this list shows their
    // order but not where a polygon ends.
    static std::vector<int> GetPoints(const KOzaMesh& mesh) {
        return {mesh.GetPolygonVertices(), mesh.GetPolygonVertices() + mesh.GetPolygonVertexCount()};
    }
};

TEST_F(KOzaReaderColladaTest, AxesAndUnitsBecomeThoseOfTheScene) {
    // The text measures in meters with Z up, and the scene is expected in centimeters with Y up,
    // so (x, y, z) arrives as (100x, 100z, -100y). Two nodes have the sid 'hand' and stand at the
    // same place. Just one of them is a joint below the skeleton that Body names, so a comparison
    // of nodes, not of positions, has to tell them apart.
    KOzaScene& scene = Read(
        "<library_cameras><camera id='Lens'><optics><technique_common><perspective><xfov>40</xfov>"
        "</perspective></technique_common></optics></camera></library_cameras>"
        "<library_geometries>" +
            MakeMesh("Mesh", MakeTriangles("x", "0 1 2")) + "</library_geometries><library_controllers>" +
            MakeSkin("Mesh", "hand", "1 1", "0 0 0 1") +
            "</library_controllers><library_nodes><node id='Part'><translate>0 0 5</translate></node>"
            "</library_nodes>" +
            MakeScene(
                "<node id='Eye'><lookat>0 -10 10 0 0 0 0 0 1</lookat><instance_camera url='#Lens'/></node>"
                "<node id='Place'><translate>1 0 0</translate><instance_node url='#Part'/></node>"
                "<node id='Rig'><translate>3 0 0</translate><node id='Other' sid='hand'/></node>"
                "<node id='Real' type='JOINT'><translate>3 0 0</translate>"
                "<node id='RealHand' sid='hand' type='JOINT'/></node>"
                "<node id='Body'><translate>9 9 9</translate><instance_controller url='#Skin'>"
                "<skeleton>#Real</skeleton></instance_controller></node>"),
        "<asset><unit meter='1'/><up_axis>Z_UP</up_axis></asset>");

    // The camera looks 45 degrees down, along its X axis here.
    KOzaNode& eye = Find(scene, "Eye");
    const KOzaXMatrix& matrix = eye.GetGlobalFromDefaultTake();
    // The eye at (0, -10, 10) becomes (0, 1000, 1000), by the rule 100x, 100z, -100y.
    EXPECT_EQ(matrix.GetT(), KOzaVector4(0, 1000, 1000, 0));
    KOzaVector4 direction = matrix.GetRow(0);
    direction.Normalize();
    EXPECT_EQ(direction, KOzaVector4(0, -M_SQRT1_2, -M_SQRT1_2, 0));
    EXPECT_LT(eye.GetCamera()->GetDefaultCameraInterestPosition().Length(), 1e-6);
    EXPECT_EQ(eye.GetCamera()->GetApertureMode(), KOzaCamera::eHorizontal);
    EXPECT_EQ(eye.GetCamera()->GetDefaultFieldOfView(), 40);
    // Part comes into the scene through instance_node. Place moves it by 1 along X and its own
    // translate by 5 up, so (1, 0, 5) becomes (100, 500, 0).
    EXPECT_EQ(Find(scene, "Part").GetGlobalFromDefaultTake().GetT(), KOzaVector4(100, 500, 0, 0));

    // A skin stands where it was bound, and so do its joints.
    KOzaNode& body = Find(scene, "Body");
    // The 9 9 9 of Body must leave no trace here. The x = 2 of the bind shape matrix, times 100,
    // decides.
    EXPECT_EQ(body.GetGlobalFromDefaultTake().GetT(), KOzaVector4(200, 0, 0, 0));
    const KOzaLink& link = *body.GetMesh()->GetLink(0);
    EXPECT_EQ(link.GetLink(), &Find(scene, "RealHand"));
    KOzaXMatrix bound;
    // Inverting the bind matrix turns its -3 into 3, which is 300 in the units of the scene.
    EXPECT_EQ(link.GetTransformLinkMatrix(bound).GetT(), KOzaVector4(300, 0, 0, 0));
    EXPECT_EQ(scene.GetPose(0)->GetCount(), 2);
}

TEST_F(KOzaReaderColladaTest, WhatASceneLacksIsPassedOver) {
    KOzaScene& scene = Read(
        "<extra/><library_physics_models/><library_effects><effect id='Fx'><profile_GLSL/></effect>"
        "</library_effects><library_images><image id='None'/></library_images><library_materials>"
        "<material id='Mat'><instance_effect url='#Fx'/></material></library_materials><library_geometries>"
        "<geometry id='Curve'><spline/></geometry><geometry "
        "id='Empty'><mesh/></geometry></library_geometries>"
        "<library_visual_scenes><visual_scene id='Scene'><asset/><node id='Line'><asset/><skew/>"
        "<instance_geometry url='#Curve'/><instance_geometry url='#Empty'/></node><node "
        "id='Far'><instance_geometry "
        "url='other.dae#Mesh'/></node>"
        "<node id='left'/><node id='top'><node id='Below'/></node><node id='right' type='JOINT'/>"
        "<evaluate_scene/></visual_scene></library_visual_scenes><scene><instance_physics_scene url='#P'/>"
        "<instance_visual_scene url='#Scene'/></scene><extra/>");
    std::vector<std::string> names;
    for (int i = 0; i < scene.GetRootNode()->GetChildCount(); ++i) {
        names.push_back(scene.GetRootNode()->GetChild(i)->GetNameWithoutNameSpacePrefix().ToChars());
        // Line refers to a spline and an empty mesh, and Far to a mesh in another file. Neither
        // gets a geometry from that, yet both must still have an attribute.
        EXPECT_NE(scene.GetRootNode()->GetChild(i)->GetNodeAttribute(), nullptr);
    }
    // A bare node called 'left' is dropped, while 'top' stays because it has a child and 'right'
    // because it is a joint. In ASkinMayDeformAMorph a bare 'left' stays too, since a skin uses
    // it.
    EXPECT_THAT(names, ElementsAre("Line", "Far", "top", "right"));
    // The effect of this material has no common profile and no mesh binds the material, so none
    // may reach the manager.
    EXPECT_EQ(mManager->GetKOzaMaterialCount(), 0);
}

TEST_F(KOzaReaderColladaTest, CornersKeepWhatIsTheirs) {
    KOzaScene& scene = Read(
        "<library_geometries>" +
        MakeMesh(
            "Mesh",
            // Without texture coordinates, and with a corner outside the points.
            "<polygons><input semantic='VERTEX' source='#x' offset='0'/><p>0 1 2</p><p>0 1 7</p></polygons>"
            "<lines/>"
            "<polylist material='A'><input semantic='VERTEX' source='#x' offset='0'/>"
            "<input semantic='TEXCOORD' source='#Mesh-UV' offset='1'/><vcount>4 3 3</vcount>"
            "<p>0 0 1 1 2 2 3 9 2 1 1 1 0 2 3 0</p></polylist>") +
        "</library_geometries>" + MakeScene("<node id='Node'><instance_geometry url='#Mesh'/></node>"));
    const KOzaMesh& mesh = *Find(scene, "Node").GetMesh();
    // Three polygons remain: the triangle 0 1 2, the quad 0 1 2 3 and the triangle 2 1 0. Point 7
    // does not exist, so its whole polygon goes. The polylist has pairs of point and texture
    // index, and its 16 numbers make 8 corners where the counts 4 3 3 ask for 10. The last polygon
    // has one corner left and goes too.
    EXPECT_THAT(GetPoints(mesh), ElementsAre(0, 1, 2, 0, 1, 2, 3, 2, 1, 0));
    // The text has no normals, so the ten come from the reader, one for each corner. Number 3 is
    // the first corner of the quad, which faces positive Z.
    EXPECT_EQ(mesh.GetNormalsCount(), 10);
    EXPECT_EQ(mesh.GetNormals()[3], KOzaVector4(0, 0, 1, 0));
    const auto& UVs = *mesh.GetLayer(0)->GetUVs();
    // The first three zeros fill in for the triangle that has no texture coordinates. In the quad,
    // index 9 lies outside the three coordinates and becomes 0 as well, while the corner itself
    // stays.
    EXPECT_THAT(std::vector<int>(UVs.mIndexArray.begin(), UVs.mIndexArray.end()),
                ElementsAre(0, 0, 0, 0, 1, 2, 0, 1, 1, 2));
    EXPECT_EQ(UVs.mDirectArray[1], KOzaVector2(1, 0));
    const auto& materials = *mesh.GetLayer(0)->GetMaterials();
    // One index for each polygon: -1 where the primitive named no material, 0 for both polygons of
    // the polylist.
    EXPECT_THAT(std::vector<int>(materials.mIndexArray.begin(), materials.mIndexArray.end()),
                ElementsAre(-1, 0, 0));
}

TEST_F(KOzaReaderColladaTest, EachInstanceHasItsOwnMaterials) {
    // The file has to exist, because std::filesystem::equivalent reports an error when neither
    // path does. Its content is no image, so the test rests on the path alone.
    mFolder.Write("my brick.png", "picture");
    // The texture is found in steps: the texture names Sampler, its source names Surface, and that
    // names the image with the id Brick-image.
    const auto makeEffect = [](const char* id, const std::string& values) {
        return "<effect id='" + std::string(id) +
               "'><profile_COMMON><newparam "
               "sid='Surface'><surface><init_from>Brick-image</init_from></surface>"
               "</newparam><newparam sid='Sampler'><sampler2D><source>Surface</source></sampler2D></newparam>"
               "<technique><blinn>" +
               values + "</blinn></technique></profile_COMMON></effect>";
    };
    const auto makeInstance = [](const char* material) {
        return "<instance_geometry url='#Mesh'><bind_material><technique_common><instance_material "
               "symbol='Slot' "
               "target='#" +
               std::string(material) + "'/></technique_common></bind_material></instance_geometry>";
    };
    // 'Slot' is the symbol in the mesh and also the id of a material. The target of the instance
    // has to win over that material: the first instance must get A, although a material called
    // Slot is there. The effect Image serves both A and B, so sharing an effect must not merge the
    // two materials.
    KOzaScene& scene = Read(
        "<library_materials><material id='A'><instance_effect url='#Image'/></material><material id='B'>"
        "<instance_effect url='#Image'/></material><material id='Slot'><instance_effect "
        "url='#Clear'/></material>"
        "</library_materials><library_effects>" +
        makeEffect("Image", "<diffuse><texture texture='Sampler'/></diffuse>"
                            "<transparent opaque='A_ONE'><color>1 1 1 0.5</color></transparent>") +
        makeEffect("Clear", "<transparent><color>1 1 1 1</color></transparent><transparency><float>1</float>"
                            "</transparency>") +
        "</library_effects><library_images><image "
        "id='Brick-image'><init_from>./my%20brick.png</init_from></image>"
        "</library_images><library_geometries>" +
        MakeMesh("Mesh",
                 "<triangles material='Slot'><input semantic='VERTEX' source='#x' offset='0'/><p>0 1 2</p>"
                 "</triangles>") +
        "</library_geometries>" +
        MakeScene("<node id='First'>" + makeInstance("A") + makeInstance("Slot") +
                  "</node><node id='Second'>" + makeInstance("B") + "</node>"));

    for (const char* name : {"First", "Second"}) {
        const KOzaMesh& mesh = *Find(scene, name).GetMesh();
        EXPECT_EQ(mesh.GM(0)->GetNameWithoutNameSpacePrefix(), *name == 'F' ? "A" : "B");
        EXPECT_EQ(mesh.GM(0)->GetOpacity(), 0.5);
        ASSERT_EQ(mesh.GTC(), 1) << name;
        EXPECT_EQ(mesh.GT(0)->GetMaterialUse(), KOzaTexture::eModelMaterial);
        // The text gives the file as ./my%20brick.png, so the reader must decode the escape and
        // find the file next to the document.
        EXPECT_TRUE(std::filesystem::equivalent(mesh.GT(0)->GetFileName(), mFolder / "my brick.png"));
        EXPECT_STREQ(mesh.GT(0)->GetRelativeFileName(), "my brick.png");
    }
    // A node shows one thing; the second has a node of its own, with other materials.
    const KOzaMesh& other = *Find(scene, "First").GetChild(0)->GetMesh();
    EXPECT_EQ(other.GM(0)->GetNameWithoutNameSpacePrefix(), "Slot");
    EXPECT_EQ(other.GM(0)->GetOpacity(), 1);
    EXPECT_EQ(other.GTC(), 0);
}

TEST_F(KOzaReaderColladaTest, MaterialsAreAsSolidAsTheyWereMeant) {
    // Where opaque='A_ONE' is written out, alpha times transparency is the opacity: 0.5 * 0.5 =
    // 0.25. Without the attribute, 0.25 on an opaque white counts as how much light passes, so 1 -
    // 0.25 = 0.75, yet a transparency of 1 still means solid. RGB_ZERO takes the mean of the
    // color, (1 + 0.5 + 0) / 3 = 0.5, times 0.5, and subtracts it from 1. A texture has no single
    // value to calculate with, and the material stays solid.
    const struct {
        const char* Transparent;
        const char* Transparency;
        double Opacity;
    } kCases[] = {
        {"<transparent><color>1 1 1 1</color></transparent>", "1", 1},
        {"<transparent><color>1 1 1 1</color></transparent>", "0.25", 0.75},
        {"<transparent opaque='RGB_ZERO'><color>1 0.5 0 1</color></transparent>", "0.5", 0.75},
        {"<transparent opaque='RGB_ZERO'><texture texture='Mask'/></transparent>", "1", 1},
        {"<transparent opaque='A_ONE'><color>1 1 1 0.5</color></transparent>", "0.5", 0.25},
    };
    for (const auto& [transparent, transparency, opacity] : kCases) {
        KOzaScene& scene = Read(
            "<library_effects><effect id='E'><profile_COMMON><technique><phong>" + std::string(transparent) +
            "<transparency><float>" + transparency +
            "</float></transparency></phong></technique></profile_COMMON></effect></library_effects>"
            "<library_materials><material id='M'><instance_effect url='#E'/></material></library_materials>"
            "<library_geometries>" +
            MakeMesh("Mesh", "<triangles material='M'><input semantic='VERTEX' source='#x' offset='0'/>"
                             "<p>0 1 2</p></triangles>") +
            "</library_geometries>" +
            MakeScene("<node id='Node'><instance_geometry url='#Mesh'><bind_material><technique_common>"
                      "<instance_material symbol='M' target='#M'/></technique_common></bind_material>"
                      "</instance_geometry></node>"));
        EXPECT_EQ(Find(scene, "Node").GetMesh()->GM(0)->GetOpacity(), opacity) << transparent;
    }
}

TEST_F(KOzaReaderColladaTest, AnimationsAreReadInEveryForm) {
    // The input for Names is written even when a caller passes no such source, so those animations
    // also check that a missing interpolation source is tolerated. The sources stand in the inner
    // animation, next to the sampler that uses them.
    const auto makeSampler = [](const char* target, const std::string& sources, const std::string& tangents) {
        return "<animation><animation>" + sources +
               "<sampler id='S'><input semantic='INPUT' source='#In'/><input semantic='OUTPUT' "
               "source='#Out'/>"
               "<input semantic='INTERPOLATION' source='#Names'/>" +
               tangents + "</sampler><channel source='#S' target='" + target + "'/></animation></animation>";
    };
    const std::string tangents =
        "<input semantic='IN_TANGENT' source='#Before'/><input semantic='OUT_TANGENT' source='#After'/>";
    const std::string nodes = MakeScene("<node id='Node'><translate sid='move'>0 0 0</translate>"
                                        "<rotate sid='turn'>0 1 0 0</rotate></node>");

    // One name for each time counts for all three numbers. A time that repeats counts as it stands last.
    KOzaScene& moved =
        Read("<library_animations>" +
             makeSampler("Node/move",
                         MakeSource("In", "0 1 1 0.5", 1) + MakeSource("Out", "0 1 2 9 9 9 3 4 5 6 7 8", 3) +
                             MakeSource("Names", "STEP BEZIER LINEAR BEZIER", 1, "Name_array"),
                         "") +
             "</library_animations>" + nodes);
    const KFCurve& z = *Find(moved, "Node").GetCurrentTakeNode()->GetTranslationZ();
    // The times 0 1 1 0.5 make three keys, sorted to 0, 0.5 and 1. The value 9 9 9 and its BEZIER
    // are replaced by 3 4 5 and LINEAR, which repeat time 1. Along Z that leaves 2, 8 and 5, with
    // STEP at the first key and LINEAR at the last.
    ASSERT_EQ(z.KeyGetCount(), 3);
    EXPECT_EQ(z.KeyGetValue(1), 8);
    EXPECT_EQ(z.KeyGetValue(2), 5);
    EXPECT_EQ(z.KeyGetInterpolation(0), ozaplugins_200602_KFCurve::kCurveConstant);
    EXPECT_EQ(z.KeyGetInterpolation(2), ozaplugins_200602_KFCurve::kCurveLinear);

    // Sources of several animations may have one id.
    KOzaScene& both =
        Read("<library_animations>" +
             makeSampler("Node/move.X", MakeSource("In", "0 1", 1) + MakeSource("Out", "1 2", 1), "") +
             makeSampler("Node/move.Y", MakeSource("In", "0 3", 1) + MakeSource("Out", "3 4", 1), "") +
             makeSampler("Node/move.Z", MakeSource("Out", "5 6", 1), "") + "</library_animations>" + nodes);
    KOzaTakeNode& take = *Find(both, "Node").GetCurrentTakeNode();
    EXPECT_EQ(take.GetTranslationX()->KeyGetValue(1), 2);
    EXPECT_EQ(take.GetTranslationY()->KeyGetValue(1), 4);
    // The second animation must use its own In, which ends at 3, not the first one with that id.
    EXPECT_EQ(take.GetTranslationY()->KeyGetTime(1).GetSecondDouble(), 3);
    EXPECT_EQ(take.GetTranslationZ()->KeyGetValue(1), 6);
    // The third animation has no In of its own. The expected time 1 is that of the first
    // animation, not the 3 of the second.
    EXPECT_EQ(take.GetTranslationZ()->KeyGetTime(1).GetSecondDouble(), 1);

    // Twice as many numbers as values are control points.
    KOzaScene& turned =
        Read("<library_animations>" +
             makeSampler("Node/turn.ANGLE",
                         MakeSource("In", "0 1", 1) + MakeSource("Out", "0 90", 1) +
                             MakeSource("Names", "BEZIER BEZIER", 1, "Name_array") +
                             MakeSource("Before", "-1 0 0.5 80", 2) + MakeSource("After", "0.25 10 2 90", 2),
                         tangents) +
             "</library_animations>" + nodes);
    const KFCurve& angle = *Find(turned, "Node").GetCurrentTakeNode()->GetEulerRotationY();
    ASSERT_EQ(angle.KeyGetCount(), 2);
    // Control points are pairs of time and value. After key 0 at (0, 0) comes (0.25, 10), so the
    // slope is 10 / 0.25 = 40. Before key 1 at (1, 90) comes (0.5, 80), so the slope is 10 / 0.5 =
    // 20.
    EXPECT_EQ(angle.KeyGetRightDerivative(0), 40);
    EXPECT_EQ(angle.KeyGetLeftDerivative(1), 20);
}

TEST_F(KOzaReaderColladaTest, WhatDoesNothingKeepsNoNodeStill) {
    const std::string turn = "<rotate sid='turn'>0 1 0 30</rotate>";
    // A node can keep its curves when its steps come down to translation, rotation and scaling in
    // that order. In the first two cases this works once steps such as a turn by 0 or 360 degrees,
    // a scale of 1 and a unit matrix are dropped. In the last two, a scale that matters stands
    // before the turn, so the rotation gets no keys. The step written last acts first, so Z, Y, X
    // in the text is eEulerXYZ.
    const struct {
        std::string Transform;
        int KeyCount;
        ERotationOrder Order;
    } kCases[] = {
        {"<translate>1 2 3</translate><rotate>0 0 1 0</rotate>" + turn +
             "<rotate>1 0 0 0</rotate><rotate>0 0 0 0</rotate><scale>2 2 2</scale>",
         2, eEulerXYZ},
        {"<rotate>1 0 0 0</rotate><scale>1 1 1</scale><translate>1 2 3</translate><rotate>0 1 0 0</rotate>" +
             turn +
             "<rotate>0 0 1 360</rotate><matrix>1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1</matrix><scale>2 2 2</scale>",
         2, eEulerZYX},
        // What a channel moves does something.
        {"<translate>1 2 3</translate><scale sid='grow'>1 1 1</scale>" + turn + "<scale>2 2 2</scale>", 0,
         eEulerZXY},
        {"<translate>1 2 3</translate><rotate>1 0 0 0</rotate><scale>2 2 2</scale>" + turn, 0, eEulerZYX},
    };
    for (const auto& [transform, keyCount, order] : kCases) {
        std::string animations;
        // Just the third case has a step with the sid 'grow'; in the others this second channel
        // finds no target and must do no harm.
        for (const char* target : {"turn.ANGLE", "grow.X"})
            animations += "<animation>" + MakeSource("In", "0 1", 1) + MakeSource("Out", "30 60", 1) +
                          "<sampler id='S'><input semantic='INPUT' source='#In'/><input semantic='OUTPUT' "
                          "source='#Out'/></sampler><channel source='#S' target='Node/" +
                          target + "'/></animation>";
        KOzaScene& scene = Read("<library_animations>" + animations + "</library_animations>" +
                                MakeScene("<node id='Node'>" + transform + "</node>"));
        KOzaNode& node = Find(scene, "Node");
        EXPECT_EQ(node.GetCurrentTakeNode()->GetEulerRotationY()->KeyGetCount(), keyCount) << transform;
        ERotationOrder found;
        node.GetRotationOrder(KOzaNode::eSourceSet, found);
        EXPECT_EQ(found, order) << transform;
        EXPECT_EQ(node.GetGlobalFromDefaultTake().GetT(), KOzaVector4(1, 2, 3, 0));
        // The turn is 30 degrees in the text as well as at the first key. The default pose must
        // come out the same whether or not the curves could be kept.
        EXPECT_EQ(node.GetGlobalFromDefaultTake().GetR(), KOzaVector4(0, 30, 0, 0));
        EXPECT_EQ(node.GetGlobalFromDefaultTake().GetS(), KOzaVector4(2, 2, 2, 0));
    }
}

TEST_F(KOzaReaderColladaTest, NamesArriveAsTheyWereGiven) {
    const std::string ownAsset = "<asset><contributor><authoring_tool>OZA COLLADA "
                                 "exporter</authoring_tool></contributor><unit meter='0.01'/></asset>";
    const struct {
        std::string Asset;
        const char* Name;
    } kCases[] = {{kAsset, "UpArm_L"}, {ownAsset, "UpArm:L"}};
    for (const auto& [asset, name] : kCases) {
        // What stands in the scene already keeps its name.
        KOzaScene& scene = *mManager->CreateKOzaScene();
        // This node is there before the import. Its underscore must survive even when the file
        // comes from the exporter whose names are changed back, so the change may touch just the
        // nodes that were read.
        scene.GetRootNode()->AddChild(CreateNode("Door_1"));
        mFolder.Write("text.dae", "<COLLADA>" + asset + MakeScene("<node id='UpArm_L'/>") + "</COLLADA>");
        EXPECT_EQ(Load(scene, mFolder / "text.dae"), "");
        EXPECT_EQ(scene.GetRootNode()->GetChild(0)->GetNameWithoutNameSpacePrefix(), "Door_1");
        EXPECT_EQ(scene.GetRootNode()->GetChild(1)->GetNameWithoutNameSpacePrefix(), name);
    }
}

TEST_F(KOzaReaderColladaTest, ASkinMayDeformAMorph) {
    KOzaScene& scene = Read(
        "<library_geometries>" + MakeMesh("Base", MakeTriangles("x", "0 1 2 0 2 3")) +
        MakeMesh("Smile", MakeTriangles("x", "0 1 2 0 2 3")) + "</library_geometries><library_controllers>" +
        MakeSkin("Morph", "left", "1 2", "0 0 -1 0 0 1") +
        "<controller id='Morph'><morph source='Base' method='NORMALIZED'>" +
        MakeSource("T", "Smile", 1, "IDREF_array") + MakeSource("TW", "0.25", 1) +
        "<targets><input semantic='MORPH_TARGET' source='#T'/><input semantic='MORPH_WEIGHT' source='#TW'/>"
        "</targets></morph></controller></library_controllers>" +
        MakeScene("<node id='Face'><instance_controller url='#Skin'/></node><node id='left'/>"));
    KOzaMesh& mesh = *Find(scene, "Face").GetMesh();
    ASSERT_EQ(mesh.GetShapeCount(), 1);
    // Weights are fractions in the text and percentages in the scene, so 0.25 becomes 25.
    EXPECT_EQ(mesh.GetDefaultShape(0), 25);
    ASSERT_EQ(mesh.GetLinkCount(), 1);
    EXPECT_EQ(mesh.GetLink(0)->GetLink(), &Find(scene, "left"));
    // Both triangles have the first point, which is two points now.
    EXPECT_EQ(mesh.GetLink(0)->GetControlPointIndicesCount(), 3);
}

TEST_F(KOzaReaderColladaTest, BrokenDocumentsAreRefusedAndLeaveNothing) {
    const std::string nodes = MakeScene("<node id='Node'><instance_controller url='#Skin'/></node>");
    // Two points with one pair each need four numbers in the values. "0 0" is too short, "-1 1"
    // has a negative count, and in "0 0 0 7" the weight index 7 lies beyond the two weights there
    // are.
    const auto makeSkinned = [&](const char* counts, const char* values) {
        return "<library_geometries>" + MakeMesh("Mesh", MakeTriangles("x", "0 1 2")) +
               "</library_geometries><library_controllers>" + MakeSkin("Mesh", "Node", counts, values) +
               "</library_controllers>" + nodes;
    };
    const auto makeInput = [&](const char* input) {
        return "<library_geometries>" +
               MakeMesh("Mesh", "<triangles><input semantic='VERTEX' source='#x' offset='0'/><input "
                                "semantic='TEXCOORD' source='#Mesh-UV' " +
                                    std::string(input) + "/><p>0 1 2</p></triangles>") +
               "</library_geometries>";
    };
    const struct {
        std::string Content;
        const char* Reason;
    } kCases[] = {
        {"<unknown/>", "unknown structure in the main structure: <unknown>"},
        {"<scene/><library_nodes/>", "extra structure at the end of the main structure: <library_nodes>"},
        {"<scene><instance_visual_scene url='#X'/></scene>", "Scene not found: #X"},
        {MakeScene("<node id='A'><instance_geometry url='#X'/></node>"), "Library not found: #X"},
        {MakeScene("<node id='A'><bend/></node>"), "structure bend unknown"},
        {makeInput("offset='-1'"), "out of range"},
        {makeInput("offset='1' set='1000000000'"), "out of range"},
        {makeSkinned("1 1", "0 0"), "<vcount> does not fit <v>"},
        {makeSkinned("-1 1", "0 0 0 0"), "<vcount> does not fit <v>"},
        {makeSkinned("1 1", "0 0 0 7"), "a weight is missing"},
        {"<library_lights></library_cameras>", "line 1: "},
    };
    // Taken once before the loop, so that a node left in the manager by one refusal shows at that
    // case, even if it never reached the scene.
    const std::uint64_t nodeCount = mManager->GetKOzaNodeCount();
    for (const auto& [content, reason] : kCases) {
        const std::string refusal = GetRefusal(content);
        EXPECT_THAT(refusal, HasSubstr(reason));
        EXPECT_THAT(refusal, HasSubstr("text.dae"));
        EXPECT_EQ(mManager->GetKOzaNodeCount(), nodeCount);
        EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), 0);
    }

    // Entities can make a small file fill the memory.
    mFolder.Write("text.dae",
                  "<!DOCTYPE COLLADA [<!ENTITY a 'aaaa'><!ENTITY b '&a;&a;'>]><COLLADA>&b;</COLLADA>");
    // Here b is just eight letters long, far too little to exhaust memory. The refusal must
    // therefore rest on the document type itself, not on how large the entities grow.
    EXPECT_THAT(Load(*mScene, mFolder / "text.dae"), HasSubstr("document type"));
}

TEST_F(KOzaReaderColladaTest, ClaimsOfHostileFilesAreNotBelieved) {
    // Ten nodes that each show the next one ten times would be ten billions.
    std::string nodes = "<node id='N0'/>";
    // A step adds a dozen short elements to the text but makes the result ten times larger: N1 is
    // 11 nodes, N2 is 111 and N3 is 1111. The reader has to count while it expands, since the file
    // itself stays small.
    for (int i = 1; i < 10; ++i) {
        nodes += "<node id='N" + std::to_string(i) + "'>";
        for (int j = 0; j < 10; ++j)
            nodes += "<instance_node url='#N" + std::to_string(i - 1) + "'/>";
        nodes += "</node>";
    }
    EXPECT_THAT(GetRefusal(MakeScene(nodes)), HasSubstr("too many nodes"));

    // A node inside itself is left out.
    KOzaScene& scene = Read(MakeScene("<node id='A'><node id='B'><instance_node url='#A'/></node></node>"));
    // A and B are the two nodes; the A inside B would start the circle again.
    EXPECT_EQ(scene.GetRootNode()->GetChildCount(true), 2);

    std::string mesh = MakeMesh("Mesh", MakeTriangles("x", "0 1 2"));
    // The first count of 4 is the number of points that MakeSource writes for the positions. If it
    // wrote that differently, find would return npos and replace would throw. The source still has
    // just twelve numbers, so reading must go by those and not by the claim.
    mesh.replace(mesh.find("count='4'"), 9, "count='2147483647'");
    Read("<library_geometries>" + mesh + "</library_geometries>");

    // No node can be that large.
    KOzaScene& vast = Read(MakeScene("<node id='A'><translate>1 0 0</translate></node>"),
                           "<asset><unit meter='1e38'/></asset>");
    // The result is that of a unit of one meter, which COLLADA takes when no unit is given: 1
    // becomes 100.
    EXPECT_EQ(Find(vast, "A").GetGlobalFromDefaultTake().GetT(), KOzaVector4(100, 0, 0, 0));
}

TEST_F(KOzaReaderColladaTest, WithoutMemoryTheSceneStaysAsItWas) {
    const auto repeat = [](int count, const std::string& text) {
        std::string repeated;
        for (int i = 0; i < count; ++i)
            repeated += text;
        return repeated;
    };
    // These 36001 numbers serve as points, texture coordinates and corners alike. The corners
    // refer to points 0 and 1, so the text stays valid while it makes 12000 triangles.
    const std::string numbers = "0" + repeat(36000, " 1");
    std::string sets;
    for (int set = 0; set < 50; ++set)
        sets += "<input semantic='TEXCOORD' source='#UV' offset='0' set='" + std::to_string(set) + "'/>";
    const auto makeMesh = [&](const std::string& inputs) {
        return "<library_geometries><geometry id='Mesh'><mesh>" + MakeSource("P", numbers, 3) +
               MakeSource("UV", numbers, 2) +
               "<vertices><input semantic='POSITION' source='#P'/></vertices><triangles><input "
               "semantic='VERTEX' source='#x' offset='0'/>" +
               inputs + "<p>" + numbers + "</p></triangles></mesh></geometry></library_geometries>";
    };
    const std::string instance = "<instance_geometry url='#Mesh'/>";
    // Memory should run out at different places: over thousands of nodes, over twenty uses of one
    // mesh, and over fifty sets of texture coordinates in a single mesh.
    const std::string documents[] = {
        MakeScene(repeat(3000, "<node id='N'/>")),
        makeMesh("") + MakeScene("<node id='N'>" + repeat(20, instance) + "</node>"),
        makeMesh(sets) + MakeScene("<node id='N'>" + instance + "</node>"),
    };
    for (const std::string& document : documents) {
        mFolder.Write("text.dae", "<COLLADA>" + std::string(kAsset) + document + "</COLLADA>");
        KOzaScene& scene = *mManager->CreateKOzaScene();
        // Created after the file and the scene, so that the limit falls on loading and not on the
        // preparation.
        const LimitedMemory memory;
        std::size_t bytes = 1 << 20;
        // The budget starts at 1 MiB and grows by a quarter after a failure: 1048576, 1310720,
        // 1638400 and so on. The same scene is used again, so a failed attempt must leave nothing
        // behind that disturbs the next.
        for (;; bytes += bytes / 4) {
            LimitedMemory::BytesLeft = bytes;
            if (Load(scene, mFolder / "text.dae").empty())
                break;
            EXPECT_EQ(scene.GetRootNode()->GetChildCount(), 0);
        }
        // If the first attempt had succeeded, no failure would have been tested, and the document
        // would be too small.
        EXPECT_GT(bytes, 1 << 20);
        EXPECT_GT(scene.GetRootNode()->GetChildCount(), 0);
        // Gives room back, so that what still runs before the next document does not meet the
        // limit.
        LimitedMemory::BytesLeft = SIZE_MAX / 2;
    }
}

TEST_F(KOzaReaderColladaTest, ReadsAgainAndAgain) {
    mFolder.Write("text.dae",
                  "<COLLADA>" + std::string(kAsset) + MakeScene("<node id='Node'/>") + "</COLLADA>");
    // The importer is initialized once and imports twice, so nothing left from the first run may
    // spoil the second. The second node joins the first, although both come from the same id.
    KOzaImporter* importer = mManager->CreateKOzaImporter();
    importer->Initialize((mFolder / "text.dae").c_str());
    for (int count = 1; count <= 2; ++count) {
        EXPECT_TRUE(importer->Import(*mScene));
        EXPECT_EQ(mScene->GetRootNode()->GetChildCount(), count);
    }
}

} // namespace
} // namespace ozaplugins_200602
