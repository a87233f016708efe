/*
 * Scenes are saved through the exporter, loaded back and compared, in binary, ASCII, encrypted and
 * version 5 formats. The parameterised tests run once for each entry of the list of forms, while
 * the others choose their own formats and each go after one hazard: repeated names, objects
 * outside the scene, damaged text, or a scene that changes in the middle of a save. A test saves
 * and loads through one file in the fixture's folder, so every save replaces what the last one
 * left there. Tests that interrupt a save repeat it with the interruption one step later, until a
 * save ends before its step comes.
 */
#include "ozafilesdk/constraints/kozacharacter.h"
#include "ozafilesdk/geometry/kozalink.h"
#include "ozafilesdk/geometry/kozamesh.h"
#include "ozafilesdk/geometry/kozashape.h"
#include "ozafilesdk/io/kozascenerenamer.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozauserproperty.h"
#include "ozafilesdk/scene/kozacharacterpose.h"
#include "ozafilesdk/scene/kozapose.h"
#include "tests/ozafilesdk/oza/fullscene.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"

#include <utility>

namespace ozaplugins_200602 {

using Exporter = KOzaExporter;

struct Form {
    // Becomes the last part of the test's name through the lambda at the instantiation, so it must
    // be unique among the forms and free of spaces and punctuation, as googletest demands.
    const char* Name;
    Exporter::EFileFormat Format;
    // Set for the version 5 formats. It goes to DescribeScene for both sides of a comparison, and
    // keeps constraint weights out of the numbers that are compared.
    bool IsBeforeVersion6 = false;
};

class SceneFiles : public SceneFileTest, public testing::WithParamInterface<Form> {};

TEST_P(SceneFiles, HoldEverything) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    FillScene(*scene);
    const bool isBefore = GetParam().IsBeforeVersion6;
    // Taken before the save, because the same text serves twice: first to show that saving left
    // the scene alone, then to judge the loaded copy.
    const std::string expected = DescribeScene(*scene, isBefore);
    ASSERT_TRUE(Save(*scene, GetParam().Format));
    EXPECT_EQ(DescribeScene(*scene, isBefore), expected) << "saving changed the scene";
    EXPECT_STREQ(mMessage, "");

    KOzaScene* loaded = mManager->CreateKOzaScene();
    ASSERT_TRUE(Load(*loaded));
    EXPECT_STREQ(loaded->GetLastErrorString(), "");
    EXPECT_STREQ(mMessage, "");
    EXPECT_EQ(DescribeScene(*loaded, isBefore), expected);
    // A take must also be selectable by its name after loading, including one with a space in it
    // and the default take.
    for (const char* take : {"Run fast", "Walk", "Default"})
        EXPECT_TRUE(loaded->SetCurrentTake(take)) << take;
}

/// Some files have apostrophes for quotes, channels are found without regard to case, and every node has a
/// property "Show".
TEST_P(SceneFiles, KeepSimilarNamesApart) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    KOzaNode* root = scene->GetRootNode();
    KOzaConstraint* constraint = mManager->CreateKOzaConstraint("Follow", eConstraintPosition);
    scene->AddConstraint(constraint);
    KOzaMesh* mesh = mManager->CreateKOzaMesh();
    mesh->InitControlPoints(1);
    KOzaNode* face = CreateNode("Face", root);
    face->SetNodeAttribute(mesh);
    int number = 0;
    // Two pairs that are easily confused: the first two names become equal once a double quote is
    // written as an apostrophe, the last two differ only in case.
    for (const char* name : {"It\"s", "It's", "Arm", "arm"}) {
        KOzaNode* node = CreateNode(name, root);
        // Every position gets its own number, so a mix-up shows in the values even where names
        // have changed. The first node gets 0.5, its child 1.0 and the constraint weight 2; the
        // node "Arm" gets 2.5, 3.0 and 6.
        for (KOzaNode* placed : {node, CreateNode("Child", node)})
            placed->SetDefaultT({++number / 2.0, 0, 0, 1});
        constraint->AddConstraintSource(node, number);
    }
    // An animatable property whose name differs only in case from the shape "Frown" below, so the
    // channels of the two could be taken for each other on the same node.
    KOzaUserProperty* user = mManager->CreateKOzaUserProperty("frown", "Real", "");
    user->ModifyFlag(KOzaUserProperty::eAnimatable, true);
    face->AddProperty(user);
    // The property of a former shape stays.
    mesh->AddShape(mManager->CreateKOzaShape(), "A");
    mesh->ClearShape();
    // The counter stands at 8 here, so the nine shapes get the defaults 9 to 17. Their names clash
    // with each other, with the property "Show", with "frown", or with what the cleared shape "A"
    // left behind.
    for (const char* name : {"It\"s", "Show", "Smile", "smile", "a", "A", "a (Shape)", "a ", "Frown"})
        mesh->SetDefaultShape(mesh->AddShape(mManager->CreateKOzaShape(), name), ++number);
    // The keys go on from 18: the first take holds 18 to 26 and the second 27 to 35, one for each
    // shape. The take has to be made current on the node first, since the channels are fetched
    // from its current take node.
    for (const char* name : {"It\"s", "It's"}) {
        scene->CreateTake(name);
        face->SetCurrentTakeNode(name);
        for (int i = 0; i < mesh->GetShapeCount(); ++i)
            mesh->GetShapeChannel(face->GetCurrentTakeNode(), i)->KeyInsertValue(KTime(0), ++number);
    }

    // The numbers of each node, whose name may have changed.
    const auto describe = [](KOzaScene& described) {
        std::vector<std::vector<double>> nodes;
        for (int i = 0; i < described.GetRootNode()->GetChildCount(); ++i) {
            KOzaNode* node = described.GetRootNode()->GetChild(i);
            std::vector<double>& numbers = nodes.emplace_back();
            // Walks down the first children, so a node and its "Child" are recorded together and a
            // child that moved to another parent would be noticed.
            for (KOzaNode* placed = node; placed; placed = placed->GetChild(0))
                numbers.push_back(placed->GetDefaultTakeNode()->GetTranslationX()->GetValue());
            if (!GetParam().IsBeforeVersion6)
                numbers.push_back(described.GetConstraint(0)->GetSourceWeight(node));
            for (int shape = 0; node->GetMesh() && shape < node->GetMesh()->GetShapeCount(); ++shape) {
                numbers.push_back(node->GetMesh()->GetDefaultShape(shape));
                // Starts at 1 to pass over the default take node. The first shape thus adds 9, 18
                // and 27: its default, then its key in each of the two takes.
                for (int take = 1; take < node->GetTakeNodeCount(); ++take)
                    numbers.push_back(
                        node->GetMesh()->GetShapeChannel(node->GetTakeNode(take), shape)->Evaluate(KTime(0)));
            }
        }
        // Sorting makes the comparison independent of the order of the children. Names are left
        // out, so the numbers alone tell which node is which.
        std::ranges::sort(nodes);
        return nodes;
    };
    // Must come before the reload, as the last check compares the saved scene with its state from
    // before the save.
    const auto expected = describe(*scene);
    EXPECT_EQ(describe(Reload(*scene, GetParam().Format)), expected);
    EXPECT_EQ(describe(*scene), expected) << "saving changed the scene";
}

INSTANTIATE_TEST_SUITE_P(Forms, SceneFiles,
                         testing::Values(Form{"Binary", Exporter::eOZABinary},
                                         Form{"ASCII", Exporter::eOZAASCII},
                                         Form{"Encrypted", Exporter::eOZAEncrypted},
                                         Form{"Version5", Exporter::eOZA5Binary, true},
                                         Form{"Version5ASCII", Exporter::eOZA5ASCII, true}),
                         [](const auto& info) { return info.param.Name; });

/// Each round trip through another version of the file would add what it does not take back.
TEST_F(SceneFileTest, HoldTheSameAfterEverySave) {
    for (const auto format : {Exporter::eOZAASCII, Exporter::eOZA5ASCII}) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        FillScene(*scene);
        std::string contents[3];
        // Each pass saves the scene that the pass before it loaded, so additions would pile up
        // from file to file.
        for (std::string& content : contents) {
            scene = &Reload(*scene, format);
            content = mFolder.Read(kFileName);
            // Drops everything up to the end of the line with the creation time, which differs
            // between saves. The added 1 steps over the line break that begins the match, so the
            // outer search finds the break that ends the line: "A\nCreationTime: x\nB" becomes
            // "\nB".
            content.erase(0, content.find('\n', content.find("\nCreationTime:") + 1));
        }
        // The first file is left out of the comparison, since it comes from the scene as built and
        // not from a loaded one. From the second on, nothing may change.
        EXPECT_EQ(contents[1], contents[2]);
    }
}

/// An application may work on its scene when it hears how far a save has come, or that objects change for it.
TEST_F(SceneFileTest, StayAsTheyAreWhenNodesEndDuringASave) {
    // Static, so that the callbacks can reach them without capturing anything. A null node also
    // serves as the record that the interruption took place.
    static KOzaNode* node;
    static int stepsLeft;
    static const auto endNode = [] {
        // The manager is fetched from the node before the argument sets the pointer to null; C++17
        // and later guarantee that order.
        node->GetSdkManager().DestroyKOzaNode(std::exchange(node, nullptr), true);
    };
    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary}) {
        for (const bool hearsProgress : {true, false}) {
            int step = 0;
            for (bool hasEnded = true; hasEnded; ++step) {
                KOzaScene* scene = mManager->CreateKOzaScene();
                // The empty scene is saved first, so that there is a former file to compare with
                // after the interrupted export.
                ASSERT_TRUE(Save(*scene, format));
                const std::string former = mFolder.Read(kFileName);
                node = CreateNode("Arm", scene->GetRootNode());
                KOzaUserProperty* size = mManager->CreateKOzaUserProperty("Size", "Real", "");
                size->ModifyFlag(KOzaUserProperty::eUser, true);
                node->AddProperty(size);
                KOzaMesh* mesh = mManager->CreateKOzaMesh();
                mesh->AM(mManager->CreateKOzaMaterial("Skin"));
                mesh->AddLink(mManager->CreateKOzaLink());
                mesh->GetLink(0)->SetLink(CreateNode("Hand", node));
                node->SetNodeAttribute(mesh);
                scene->CreateTake("Walk");

                KOzaExporter* exporter = mManager->CreateKOzaExporter();
                exporter->Initialize(mFile.c_str());
                exporter->SetFileFormat(format);
                KStreamOptions* options = exporter->GetExportOptions();
                options->ProgressCallback = [](const char*, const char*, float) {
                    // Counts down and acts exactly once: with 2 steps left, the third call ends
                    // the node. A start of -1 only moves further from zero, so it never acts.
                    if (stepsLeft-- == 0)
                        endNode();
                };
                stepsLeft = hearsProgress ? step : -1;
                // Just one of the two ways is armed in a run, the other gets -1. The object has to
                // live until the export is over, which is why it is a named local and not a
                // temporary.
                const Interruption interruption(*node, hearsProgress ? -1 : step, endNode);
                const bool saved = exporter->Export(*scene, options);
                exporter->ReleaseExportOptions(options);
                hasEnded = !node;
                EXPECT_EQ(saved, !hasEnded) << "step " << step;
                // Holds in both directions: an interrupted save must leave the former file byte
                // for byte, and a completed one must have replaced it.
                EXPECT_EQ(mFolder.Read(kFileName) == former, hasEnded) << "step " << step;
            }
            // The counter also rises after the last, undisturbed run, so 1 would mean that no save
            // was ever interrupted and the loop had proved nothing.
            EXPECT_GT(step, 1);
        }
    }
}

/// Before version 6, user properties have other names in files, and their channels with them.
TEST_F(SceneFileTest, MayLoseATakeMeanwhile) {
    bool isRemoved = true;
    int step = 0;
    for (; isRemoved; ++step) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        KOzaNode* arm = CreateNode("Arm", scene->GetRootNode());
        KOzaUserProperty* size = mManager->CreateKOzaUserProperty("Size", "Real", "");
        size->ModifyFlag(KOzaUserProperty::eUser, true);
        size->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        arm->AddProperty(size);
        scene->CreateTake("Walk");

        const Interruption interruption(*arm, step, [&] { scene->RemoveTake("Walk"); });
        // The result is not looked at, because this test does not care whether the save succeeds.
        // What counts is that the property and its channel have their own names again afterwards,
        // even if a take vanished while they were renamed.
        Save(*scene, KOzaExporter::eOZA5Binary);
        isRemoved = interruption.HasHappened();
        EXPECT_STREQ(size->GetName(), "Size");
        EXPECT_TRUE(arm->GetDefaultTakeNode()->FindChannel("Size"));
    }
    EXPECT_GT(step, 1);
}

/// Files refer to these by name, and nothing keeps an application from using one twice.
TEST_F(SceneFileTest, TellObjectsOfOneNameApart) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    scene->CreateTake("Walk");
    for (const char* name : {"Left", "Right"}) {
        KOzaGenericNode* generic = mManager->CreateKOzaGenericNode("Data");
        KOzaUserProperty* property = mManager->CreateKOzaUserProperty("Size", "Real", "");
        property->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        generic->AddProperty(property);
        generic->CreateTakeNode("Walk");
        // The first letter of the name serves as the key's value, 76 for "Left" and 82 for
        // "Right", so that two generic nodes called "Data" can be told apart after loading.
        generic->GetTakeNode(1)->GetPropertyAnimation(property, 0)->KeyInsertValue(KTime(0), *name);
        scene->AddGenericNode(generic);

        KOzaCharacter* character = scene->GetCharacter(scene->CreateCharacter(name));
        // Both plugs are called "Control". Each carries a link to a different node, which shows
        // later whether a character got the plug of the other.
        KOzaControlSetPlug* plug = scene->GetControlSetPlug(scene->CreateControlSetPlug("Control"));
        character->GetControlSet().SetControlSetLink(ECharacterNodeId(1),
                                                     {CreateNode(name, scene->GetRootNode())});
        character->GetControlSet().ToPlug(*plug);
        character->SetInput(eCharacterInputControlSet, plug);

        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        KOzaTexture* texture = mManager->CreateKOzaTexture(name);
        KOzaVideo* clip = mManager->CreateKOzaVideo(name);
        clip->SetFileName(KString("/images/") + name);
        texture->GetPropertyHandler()->ConnectSrc(clip->GetPropertyHandler());
        mesh->AT(texture);
        CreateNode("Surface", scene->GetRootNode())->SetNodeAttribute(mesh);
        // Renamed only after the texture is connected, so both clips share a name while their file
        // names still differ. A reader that connects by name alone would give both textures the
        // same image.
        clip->SetName("Video::Photo");
    }

    KOzaScene& loaded = Reload(*scene, KOzaExporter::eOZABinary);
    for (int i = 0; i < 2; ++i) {
        const char* name = i == 0 ? "Left" : "Right";
        KOzaTakeNode* take = loaded.GetGenericNode(i)->GetTakeNode(1);
        EXPECT_EQ(take->GetKFCurve(nullptr, nullptr, "Size")->KeyGetValue(0), *name);
        KOzaControlSetLink link;
        loaded.GetCharacter(i)->GetControlSet().GetControlSetLink(ECharacterNodeId(1), &link);
        EXPECT_TRUE(link.mNode && link.mNode->GetNameOnly() == name);
        EXPECT_EQ(KString("/images/") + name, loaded.GetEntity()->GetTexture(i)->GetFileName());
    }

    // The names come back when others no longer need to differ.
    KOzaSceneRenamer(loaded).RenameFor(KOzaSceneRenamer::eFromOza);
    // The second of the two is asked, as the first could have kept its name throughout.
    EXPECT_STREQ(loaded.GetGenericNode(1)->GetName(), "Data");
}

TEST_F(SceneFileTest, AreNotWrittenWithoutOneOfTheirPoses) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    const KOzaCharacterPose& pose = *scene->GetCharacterPose(scene->CreateCharacterPose("Start"));
    // Takes the root node away from under the pose, while the scene keeps its own. The export must
    // therefore look at the poses too before it reports success.
    mManager->DestroyKOzaNode(pose.GetRootNode(), true);
    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary}) {
        KOzaExporter* exporter = mManager->CreateKOzaExporter();
        exporter->Initialize(mFile.c_str());
        exporter->SetFileFormat(format);
        EXPECT_FALSE(exporter->Export(*scene));
        EXPECT_STREQ(exporter->GetLastErrorString(), "Scene has no root node");
    }
}

TEST_F(SceneFileTest, AreNotWrittenWhenAPoseEndsMeanwhile) {
    bool hasEnded = true;
    int step = 0;
    for (; hasEnded; ++step) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        KOzaNode* root = scene->GetCharacterPose(scene->CreateCharacterPose("Start"))->GetRootNode();
        // With a second pose, the scene still has one to write after the first is destroyed.
        scene->CreateCharacterPose("End");
        KOzaNode* arm = CreateNode("Arm", root);
        KOzaMesh* mesh = mManager->CreateKOzaMesh();
        mesh->AddLink(mManager->CreateKOzaLink());
        mesh->GetLink(0)->SetLink(CreateNode("Hand", root));
        arm->SetNodeAttribute(mesh);

        const Interruption interruption(*arm, step, [&] { scene->DestroyCharacterPose(0); });
        KOzaExporter* exporter = mManager->CreateKOzaExporter();
        exporter->Initialize(mFile.c_str());
        const bool saved = exporter->Export(*scene);
        hasEnded = interruption.HasHappened();
        EXPECT_EQ(saved, !hasEnded) << step;
        // There is no outcome in between: a save either succeeds with an empty error text, or
        // fails and says why.
        EXPECT_STREQ(exporter->GetLastErrorString(),
                     hasEnded ? "Objects left the scene while it was written" : "");
    }
    EXPECT_GT(step, 1);
}

/// A node that was taken out, to be put back later perhaps, is still used by others; and characters may
/// follow those of another scene.
TEST_F(SceneFileTest, NeverMistakeObjectsForThoseOutsideTheScene) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    // Has no parent and so stands outside the scene, while the next line puts a node of the same
    // name inside it. A lookup by name would find that one.
    KOzaNode* removed = CreateNode("Arm");
    CreateNode("Arm", scene->GetRootNode());
    KOzaNode* eye = CreateNode("Eye", scene->GetRootNode());
    eye->SetTarget(removed);
    KOzaCharacterLink hips;
    hips.mNode = removed;
    KOzaCharacter* walker = scene->GetCharacter(scene->CreateCharacter("Walker"));
    walker->SetCharacterLink(ECharacterNodeId(0), hips);
    KOzaScene* other = mManager->CreateKOzaScene();
    // The input from the other scene is set last and is the one that remains. The scene's own
    // "Hero" is there as the namesake that must not be picked instead.
    for (KOzaScene* place : {scene, other})
        walker->SetInput(eCharacterInputCharacter, place->GetCharacter(place->CreateCharacter("Hero")));
    KOzaPose* pose = mManager->CreateKOzaPose("Bound", true);
    pose->Add("Arm", removed, KOzaMatrix(), false);
    scene->AddPose(pose);

    for (const auto format : {Exporter::eOZABinary, Exporter::eOZA5Binary}) {
        KOzaScene& loaded = Reload(*scene, format);
        // A reference to something outside the scene has to be empty after loading, not attached
        // to the object of the same name.
        EXPECT_FALSE(loaded.GetRootNode()->FindChild("Eye")->GetTarget());
        EXPECT_FALSE(loaded.GetCharacter(0)->GetCharacterLink(ECharacterNodeId(0), nullptr));
        EXPECT_FALSE(loaded.GetCharacter(0)->GetInputObject());
        EXPECT_EQ(loaded.GetPose(0)->GetCount(), 0);
    }
}

/// What a file counts is a claim. None costs more time or memory than the file has bytes for, and where
/// points are lost, somebody hears of it.
TEST_F(SceneFileTest, MayHaveDamagedNumbers) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    FillScene(*scene);
    ASSERT_TRUE(Save(*scene, Exporter::eOZAASCII));
    const std::string whole = mFolder.Read(kFileName);
    constexpr const char* kLostCanvas = "Canvas: Control point definition error (wrong number of data).\n";
    constexpr const char* kLostDome = "Dome: Control point definition error (wrong number of data).\n";
    // Each row swaps one piece of the file's text for a damaged one. 65536 times 65536 is 2 to the
    // power of 32, which wraps to 0 in 32 bits and could slip past a check of the product;
    // 2147483647 is the largest 32-bit integer, where adding 1 overflows. Without a message, the
    // load must stay silent.
    const struct {
        const char *Text, *Damaged;
        const char* Message = "";
    } cases[] = {
        {"Points: 0,0,1,1,", "Points: 0,0,1,", kLostCanvas},
        {"Points: 0,0,0,", "Points: 0,0,", kLostDome},
        {"Points: 0,0,1,1,", "Lost: 0,0,1,1,", kLostCanvas},
        {"Points: 0,0,0,", "Lost: 0,0,0,", kLostDome},
        {"Dimensions: 4,2", "Dimensions: 65536,65536", kLostCanvas},
        {"Dimensions: 4,4", "Dimensions: 0,2147483647", kLostDome},
        {"NurbOrder: 3,2", "NurbOrder: 2147483647,-1",
         "Canvas: U knot vector definition error (wrong number of data).\n"},
        {"Layer: 0 ", "Layer: -1 "},
        {"Layer: 0 ", "Layer: 2147483647 "},
        {"TypedIndex: 0", "TypedIndex: -1"},
        {"NbPoseNodes: 2", "NbPoseNodes: 2147483647"},
        {"\"Model::Arm\", \"Model::Scene\"", "\"Model::Arm\", \"Model::Elbow\""},
    };
    for (const auto& row : cases) {
        // Starts again from the undamaged text, so that each row is tested with its own damage
        // only.
        mFolder.Write(kFileName, whole);
        Replace(row.Text, row.Damaged);
        ASSERT_TRUE(Load(*scene)) << row.Damaged;
        // The count is the same in every row although all load into one scene: no damage costs a
        // node, and what an earlier load brought does not add up.
        EXPECT_EQ(scene->GetRootNode()->GetChildCount(true), 10) << row.Damaged;
        EXPECT_STREQ(mMessage, row.Message) << row.Damaged;
    }
}

} // namespace ozaplugins_200602
