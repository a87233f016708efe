/*
 * Saves small scenes, loads them with changed import options and compares the animation that comes
 * out with known values or with an unmerged scene. Most tests work on the arm's take, which lies
 * in the scene file or in a take file beside it; the take file counts only if the scene file has
 * nothing of that take. Both files must therefore be in place before LoadWith, which reads what
 * the folder holds at that moment. Scenes belong to mManager, so several loaded from changing
 * files can be compared side by side.
 */
#include "kfcurve/kfcurvenode.h"
#include "ozafilesdk/constraints/kozaconstraint.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/nodes/kozagenericnode.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/scene/kozatakeinfo.h"
#include "tests/ozafilesdk/oza/fullscene.h"
#include "tests/ozafilesdk/oza/scenefilefixture.h"
#include "token/koza.h"

#include <functional>
#include <sys/stat.h>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KFCurve;
using Options = KStreamOptionsOza;

/// A scene whose node "Arm" has the take "Walk", with keys at 1 and 2 seconds. Takes with time warps come
/// from a file of their own, since no writer stores them.
class TakeFiles : public SceneFileTest {
protected:
    // No load is given this name: it has to follow from the name of the take, and the file has to
    // lie beside the scene file.
    static constexpr const char* kTakeFileName = "Walk.tak";

    static KTime Seconds(double seconds) {
        KTime time;
        time.SetSecondDouble(seconds);
        return time;
    }

    // The new take has index 1, after the default take. Its key values equal their seconds, so X
    // is 2 at 2 seconds, where the take of WriteTakeFile has 10: the value tells which file a take
    // came from.
    void SaveWalk(KOzaExporter::EFileFormat format = KOzaExporter::eOZABinary) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        KOzaNode* arm = CreateNode("Arm", scene->GetRootNode());
        scene->CreateTake("Walk");
        for (const int second : {1, 2})
            arm->GetTakeNode(1)->GetTranslationX()->KeyInsertValue(Seconds(second), second);
        Save(*scene, format);
    }

    /// The take has no object but the root, so the file holds none: old programs left takes like that when
    /// they had written them into files of their own.
    void SaveEmptyWalk() {
        KOzaScene* scene = mManager->CreateKOzaScene();
        CreateNode("Arm", scene->GetRootNode());
        scene->GetRootNode()->CreateTakeNode("Walk");
        Save(*scene, KOzaExporter::eOZABinary);
    }

    /// Loads the scene with options that the function has changed.
    template <typename Change> KOzaScene& LoadWith(Change change) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        KOzaImporter* importer = mManager->CreateKOzaImporter();
        importer->Initialize(mFile.c_str());
        // Getting the options already parses the file, so the take infos exist when the function
        // changes them. The cast holds only for files whose reader makes options of this type.
        KStreamOptions* options = importer->GetImportOptions(KOzaImporter::eParseFile);
        change(static_cast<Options&>(*options));
        // A failed import is reported but does not end the test, and the scene is returned even
        // then.
        EXPECT_TRUE(importer->Import(*scene, options)) << importer->GetLastErrorString();
        importer->ReleaseImportOptions(options);
        mManager->DestroyKOzaImporter(importer);
        return *scene;
    }

    // Leaves the arm on this take, so later reads from its current take see the same one. The arm
    // must exist, as its pointer is used unchecked.
    static KOzaVector4 GetTranslation(KOzaScene& scene, const char* take, double second) {
        KOzaNode* arm = scene.GetRootNode()->FindChild("Arm");
        arm->SetCurrentTakeNode(take);
        return arm->GetLocalTFromCurrentTake(Seconds(second), false);
    }

    /// A file for the take "Walk" of "Arm": X goes from 0 to 10 in the first second.
    template <typename Change> void WriteTakeFile(Change changeChannels) {
        KOza file;
        file.ProjectCreateDirect((mFolder / kTakeFileName).c_str(), false);
        KFCurveNode* transform = KFCurveNodeCreate("Transform", nullptr, KFCL_ADD, 0);
        KFCurveNode* translation = transform->FindOrCreate("T", false);
        translation->SetLayerType(KFCL_ADD, nullptr);
        for (const char* axis : {"X", "Y", "Z"})
            translation->FindOrCreate(axis);
        // Only X, at index 0, gets keys. Y stays 0 until a layer moves it, which keeps the two
        // apart in the expected values.
        AddRamp(*translation->Get(0)->FCurveGet(), 0, 1, 10);

        // Two seconds late, and at half the speed.
        KFCurveNode* warp = KFCurveNodeCreate("Warp", nullptr, 0, 0);
        // Channels may hold the warp too. This reference keeps it alive while the transform is
        // stored and destroyed, and Release gives it back afterwards.
        warp->Retain();
        warp->CreateFCurve();
        // The value of a warp is the time, in seconds, at which the channel is read. At 3 seconds,
        // halfway between the keys, it is 0.5, so X is 5 instead of 10.
        AddRamp(*warp->FCurveGet(), 2, 4, 1);
        // Called when the curves have their keys and before anything is stored, so a change can
        // edit keys as well as add layers and warps.
        changeChannels(*transform, *translation, *warp);

        KSet warps;
        // The number must be the one written into the "TW" field below, since it is what connects
        // a stored channel with its warp.
        warps.Add(reinterpret_cast<std::uintptr_t>(warp), 7);
        KFCurve_SetTWSet(&warps);
        {
            const KOza::WriteBlock block(file, "TimeWarps");
            const KOza::WriteField field(file, "TW");
            file.FieldWriteI(7);
            const KOza::WriteBlock content(file);
            warp->OzaStore(&file);
        }
        {
            const KOza::WriteField field(file, "Model");
            file.FieldWriteC("Model::Arm");
            const KOza::WriteBlock content(file);
            transform->OzaStore(&file, false, true);
        }
        // The set is a local variable, so the pointer to it has to be cleared before this function
        // returns.
        KFCurve_SetTWSet(nullptr);
        transform->Destroy();
        warp->Release();
        file.ProjectCloseSection();
        file.ProjectClose();
    }

    // The curve must be empty and start must be before stop: the interpolation is set by index,
    // and only then are keys 0 and 1 the ones just added. Linear keys make values between them
    // easy to predict, such as 5 halfway up to 10.
    static void AddRamp(KFCurve& curve, double start, double stop, double height) {
        curve.KeyInsertValue(Seconds(start), 0);
        curve.KeyInsertValue(Seconds(stop), height);
        for (const int key : {0, 1})
            curve.KeySetInterpolation(key, kCurveLinear);
    }
    // Index 1 is Y, which reaches 20 after one second. A null warp leaves the layer on the time of
    // the channel below it.
    static void AddLayer(KFCurveNode& translation, KFCurveNode* warp) {
        KFCurveNode* layer = translation.LayerCreate(1, true);
        AddRamp(*layer->Get(1)->FCurveGet(), 0, 1, 20);
        layer->TimeWarpSet(warp);
    }
};

// Each case is loaded unmerged first and checked against its numbers. That scene then serves as
// the measure for a merged one and for one placed at an absolute time.
TEST_F(TakeFiles, LookTheSameWithMergedLayersAndTimeWarpsAndMoveAsAWhole) {
    using Channels = void (*)(KFCurveNode & transform, KFCurveNode & translation, KFCurveNode & warp);
    struct Case {
        const char* Name;
        Channels Change;
        /// When the animation starts.
        double Start;
        /// The translation at 3 seconds.
        double X, Y;
    };
    const Case cases[] = {
        {"layer", [](auto&, auto& translation, auto&) { AddLayer(translation, nullptr); }, 0, 10, 20},
        {"time warp", [](auto&, auto& translation, auto& warp) { translation.TimeWarpSet(&warp); }, 2, 5, 0},
        {"time warp above", [](auto& transform, auto&, auto& warp) { transform.TimeWarpSet(&warp); }, 2, 5,
         0},
        {"time warp in a time warp",
         [](auto& transform, auto& translation, auto& warp) {
             // The expected 5 means that the warp counts once. Applied twice, 3 seconds would
             // become 0.5 and then 0, as the warp only starts at 2, and X would be 0.
             transform.TimeWarpSet(&warp);
             translation.TimeWarpSet(&warp);
         },
         2, 5, 0},
        {"layer under a time warp",
         [](auto&, auto& translation, auto& warp) {
             AddLayer(translation, nullptr);
             translation.TimeWarpSet(&warp);
         },
         2, 5, 10},
        {"layer with a time warp", [](auto&, auto& translation, auto& warp) { AddLayer(translation, &warp); },
         0, 10, 10},
        {"repetition under a time warp",
         [](auto&, auto& translation, auto& warp) {
             // The warp ends at 1 second, so the channel is never read in its repetitions, though
             // its curve has them.
             translation.Get(0)->FCurveGet()->SetPostExtrapolation(kExtrapolationRepetition);
             translation.Get(0)->FCurveGet()->SetPostExtrapolationCount(3);
             translation.TimeWarpSet(&warp);
         },
         2, 5, 0},
        {"repetition beside a layer",
         [](auto&, auto& translation, auto&) {
             // Mirrored, X falls during the second after the ramp and rises again in the next, so
             // it is back at 10 at 3 seconds.
             translation.Get(0)->FCurveGet()->SetPostExtrapolation(kExtrapolationMirror);
             translation.Get(0)->FCurveGet()->SetPostExtrapolationCount(3);
             AddLayer(translation, nullptr);
         },
         0, 10, 20},
        {"endless time warp",
         [](auto&, auto& translation, auto& warp) {
             // After 4 seconds the warp runs back and forth without end, so no last key tells a
             // merge where to stop.
             warp.FCurveGet()->SetPostExtrapolation(kExtrapolationMirror);
             warp.FCurveGet()->SetPostExtrapolationCount(kExtrapolationEndless);
             translation.TimeWarpSet(&warp);
         },
         2, 5, 0},
        {"time warp with one key",
         [](auto&, auto& translation, auto& warp) {
             // The remaining key holds 0.5 at all times, so X stays at 5.
             warp.FCurveGet()->KeyRemove(1);
             warp.FCurveGet()->KeySetValue(0, 0.5F);
             translation.TimeWarpSet(&warp);
         },
         2, 5, 0},
        {"time warp shared with a layer",
         [](auto&, auto& translation, auto& warp) {
             // The warp now gives 1.5 at 3 seconds, where X has already reached 10. The layer
             // sends that 1.5 through the same warp again, which is still 0 before 2 seconds, so Y
             // is 0. Applied once, Y would be 20.
             warp.FCurveGet()->KeySetValue(1, 3);
             AddLayer(translation, &warp);
             translation.TimeWarpSet(&warp);
         },
         2, 10, 0},
        {"time warp too long for samples",
         [](auto&, auto& translation, auto& warp) {
             // This is half the range of a signed 64-bit number, so keys at regular steps up to
             // there are out of the question, and doubling such a time would overflow.
             warp.FCurveGet()->KeyInsertValue(KTime(std::int64_t(1) << 62), 1);
             translation.TimeWarpSet(&warp);
         },
         2, 5, 0},
    };
    // One save serves all cases, since loads differ only in the take file that is rewritten for
    // each of them.
    SaveEmptyWalk();
    for (const Case& test : cases) {
        SCOPED_TRACE(test.Name);
        WriteTakeFile(test.Change);
        const auto load = [&](bool merges, KOzaTakeInfo::EImportOffsetType type,
                              double offset) -> KOzaScene& {
            return LoadWith([&](Options& options) {
                options.SetOption(Options::kMergeLayersAndTimeWarps, merges);
                options.mTakeInfos[0]->mImportOffsetType = type;
                options.mTakeInfos[0]->mImportOffset = Seconds(offset);
            });
        };
        KOzaScene& original = load(false, KOzaTakeInfo::eRelative, 0);
        EXPECT_NEAR(GetTranslation(original, "Walk", 3)[0], test.X, 1e-4);
        EXPECT_NEAR(GetTranslation(original, "Walk", 3)[1], test.Y, 1e-4);

        struct Moved {
            KOzaScene& Scene;
            double Offset;
            /// Merged curves round corners between their keys.
            double Tolerance;
        };
        // A relative offset moves the take by its amount. An absolute one says where the animation
        // shall start, so the way moved depends on the start: with a warp, which starts at 2, the
        // offset 6 moves it by 4 seconds.
        const Moved scenes[] = {{load(true, KOzaTakeInfo::eRelative, 5), 5, 0.1},
                                {load(false, KOzaTakeInfo::eAbsolute, 6), 6 - test.Start, 1e-4}};
        // The times reach from before the first key to well after the last key of the warp at 4
        // seconds, so both ends of the curves are compared too.
        for (const Moved& moved : scenes)
            for (double second = -1; second < 8; second += 0.25)
                for (const int axis : {0, 1})
                    ASSERT_NEAR(GetTranslation(moved.Scene, "Walk", second + moved.Offset)[axis],
                                GetTranslation(original, "Walk", second)[axis], moved.Tolerance)
                        << "at " << second << " moved by " << moved.Offset;
    }
}

// Constant keys jump, so a merge that put a key one frame off would miss by whole units there, far
// more than the tolerance of 0.01. The scene in memory, which is never merged, gives the expected
// values.
TEST_F(TakeFiles, StepsOfMergedLayersKeepTheirFrames) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    CreateNode("Arm", scene->GetRootNode());
    scene->CreateTake("Walk");
    KFCurveNode* translation =
        scene->GetRootNode()->FindChild("Arm")->GetTakeNode(1)->FindTransformChannel("T");
    KFCurve &x = *translation->Get(0)->FCurveGet(), &y = *translation->Get(1)->FCurveGet();
    KFCurve& layer = *translation->LayerCreate(1, true)->Get(0)->FCurveGet();
    constexpr double frameRate = 24;
    constexpr int frameCount = 48;
    for (int frame = 0; frame <= frameCount; frame += 4) {
        // X and its layer take turns, so the steps of their sum come from both: frames 0, 12 and
        // 24 go to the layer, 4, 8 and 16 to X. Keys are added at the end of each curve, which
        // needs rising times.
        KFCurve& curve = frame % 3 ? x : layer;
        curve.KeySet(curve.KeyGetCount(), Seconds(frame / frameRate), frame * 7 % 50, kCurveConstant);
        y.KeyAppendFast(Seconds(frame / frameRate), frame);
    }
    KFCurve& repeated = *translation->Get(2)->FCurveGet();
    // The cycle is 13 frames long, so its second repetition steps at frames 29 and 33, where no
    // curve has a key.
    for (const int frame : {0, 3, 7, 13})
        repeated.KeySet(repeated.KeyGetCount(), Seconds(frame / frameRate), frame, kCurveConstant);
    repeated.SetPostExtrapolation(kExtrapolationRepetition);
    repeated.SetPostExtrapolationCount(2);
    // A member may have layers of its own.
    KFCurve& ownLayer = *translation->Get(1)->LayerCreate(1, true)->FCurveGet();
    // These steps lie on top of the straight course of Y, so the merged curve has to both slope
    // and jump.
    for (const int frame : {0, 9, 14, 31})
        ownLayer.KeySet(ownLayer.KeyGetCount(), Seconds(frame / frameRate), frame * 7 % 50, kCurveConstant);
    Save(*scene, KOzaExporter::eOZABinary);
    KOzaScene& merged =
        LoadWith([](Options& options) { options.SetOption(Options::kMergeLayersAndTimeWarps, true); });
    // Frames without keys are compared as well, which shows whether values hold until the next
    // step.
    for (int frame = 0; frame <= frameCount; ++frame)
        for (const int axis : {0, 1, 2})
            EXPECT_NEAR(GetTranslation(merged, "Walk", frame / frameRate)[axis],
                        GetTranslation(*scene, "Walk", frame / frameRate)[axis], 0.01)
                << frame;
}

// The channel is stored with the order XYZ, while the node turns in the order ZYX. With equal
// angles on three axes the two orders give different matrices, so using the wrong one when merging
// shows.
TEST_F(TakeFiles, MergeRotationsInTheOrderOfTheirNode) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    KOzaNode* arm = CreateNode("Arm", scene->GetRootNode());
    arm->SetRotationActive(true);
    arm->SetRotationOrder(KOzaNode::eSourceSet, eEulerZYX);
    scene->GetRootNode()->CreateTakeNode("Walk");

    // The plain channel is tested with quaternion interpolation, the layered one without. The
    // setting belongs to the node, so the scene is saved anew in each round.
    for (const bool isLayered : {false, true}) {
        arm->SetUseQuaternionForInterpolation(KOzaNode::eSourceSet, !isLayered);
        Save(*scene, KOzaExporter::eOZABinary);
        WriteTakeFile([&](auto& transform, auto&, auto& warp) {
            KFCurveNode* rotation = transform.FindOrCreate("R", false);
            rotation->SetLayerType(KFCL_EULER_XYZ, nullptr);
            rotation->TimeWarpSet(&warp);
            // The warp turns 3 seconds into 0.5, so the time compared lies in the middle of the
            // ramps and not on a key.
            for (const char* axis : {"X", "Y", "Z"})
                AddRamp(*rotation->FindOrCreate(axis)->FCurveGet(), 0, 1, 70);
            if (isLayered)
                AddLayer(*rotation, nullptr);
        });
        KOzaXMatrix turns[2];
        for (const bool merges : {false, true}) {
            KOzaScene& loaded = LoadWith(
                [&](Options& options) { options.SetOption(Options::kMergeLayersAndTimeWarps, merges); });
            // The flag serves as index: element 0 is the unmerged turn, element 1 the merged one.
            turns[merges] = loaded.GetRootNode()->FindChild("Arm")->GetGlobalFromCurrentTake(Seconds(3));
        }
        for (int i = 0; i < 16; ++i)
            EXPECT_NEAR(static_cast<const double*>(turns[1])[i], static_cast<const double*>(turns[0])[i],
                        1e-4)
                << "layered " << isLayered << ", element " << i;
    }
}

TEST_F(TakeFiles, ComeFromFilesOfTheirOwnOnlyWhenTheSceneHasNothingOfThem) {
    WriteTakeFile([](auto&, auto&, auto&) {});
    const std::string takeFile = mFolder.Read(kTakeFileName);
    const std::string path = mFolder / kTakeFileName;
    // X at 2 seconds names the source: 2 for the scene file, 10 for the take file, 0 for neither.
    // If it is the scene file, the take must also end at its last key. The start of the content
    // identifies the case in a failure message.
    const auto expectX = [&](double x, const std::string& content) {
        KOzaScene& scene = LoadWith([](Options&) {});
        EXPECT_NEAR(GetTranslation(scene, "Walk", 2)[0], x, 1e-4) << content.substr(0, 80);
        if (x == 2) {
            EXPECT_EQ(scene.GetTakeInfo("Walk")->mLocalTimeSpan.GetStop(), Seconds(2));
        }
    };

    // What was saved last counts, whatever lies beside it. Without that, anything may bear the name of a
    // take.
    SaveWalk(KOzaExporter::eOZAASCII);
    const std::string savedWalk = mFolder.Read(kFileName);
    SaveEmptyWalk();
    const std::string savedNothing = mFolder.Read(kFileName);
    // Besides the valid take file there are plain text, an empty file, a whole scene and a take
    // file cut off before its first key count. None of these may be taken for the take, nor make
    // the load fail.
    for (const std::string& content : {takeFile, std::string("Notes on this walk\n"), std::string(),
                                       savedWalk, takeFile.substr(0, takeFile.find("KeyCount"))}) {
        mFolder.Write(kTakeFileName, content);
        mFolder.Write(kFileName, savedWalk);
        expectX(2, content);
        mFolder.Write(kFileName, savedNothing);
        expectX(content == takeFile ? 10 : 0, content);
    }
    // The name must be free, as mkfifo fails on an existing file. Opening a pipe to read normally
    // waits for a writer, and there is none, so a load that tried would hang.
    remove(path.c_str());
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    expectX(0, "pipe");
}

TEST_F(TakeFiles, GiveTakesTheirImportNames) {
    SaveWalk();
    // One name is new, the other is that of the default take, which the loaded animation then has
    // to fill.
    for (const char* name : {"Run", "Default"}) {
        KOzaScene& scene = LoadWith([&](Options& options) { options.mTakeInfos[0]->mImportName = name; });
        EXPECT_STREQ(scene.GetCurrentTakeName(), name);
        EXPECT_NEAR(GetTranslation(scene, name, 2)[0], 2, 1e-4);
    }
}

TEST_F(TakeFiles, BringNothingOfATakeReadBeforeThem) {
    // "Walk" has all of the arm, and the leg. "Rest" has neither the arm's scaling nor the leg.
    KOzaScene* scene = mManager->CreateKOzaScene();
    KOzaNode* arm = CreateNode("Arm", scene->GetRootNode());
    KOzaNode* leg = CreateNode("Leg", scene->GetRootNode());
    scene->CreateTake("Walk");
    scene->CreateTake("Rest");
    // What "Walk" has and "Rest" lacks would show if it were carried over: Y would be 20 at 1
    // second and the scale 5.
    AddLayer(*arm->GetTakeNode(1)->FindTransformChannel("T"), nullptr);
    arm->GetTakeNode(1)->GetScaleX()->SetValue(5);
    KFCurveNode* scaling = arm->GetTakeNode(2)->FindTransformChannel("S");
    scaling->GetParent()->Delete(scaling);
    AddRamp(*leg->GetTakeNode(1)->GetTranslationX(), 1, 2, 10);
    leg->RemoveTakeNode("Rest");
    Save(*scene, KOzaExporter::eOZABinary);

    // "Walk" is read first, under a name that either differs from "Rest" or equals it. Only "Rest"
    // is moved, by 5 seconds.
    for (const std::string walkName : {"Default", "Rest"}) {
        SCOPED_TRACE(walkName);
        KOzaScene& loaded = LoadWith([&](Options& options) {
            options.mTakeInfos[0]->mImportName = walkName.c_str();
            options.mTakeInfos[1]->mImportOffset = Seconds(5);
        });
        EXPECT_NEAR(GetTranslation(loaded, "Rest", 1)[1], 0, 1e-4);
        KOzaNode* loadedArm = loaded.GetRootNode()->FindChild("Arm");
        // GetTranslation has left the arm on "Rest", so this reads the scale of that take.
        EXPECT_EQ(loadedArm->GetLocalSFromCurrentTake(Seconds(1), false)[0], 1);

        KOzaNode* loadedLeg = loaded.GetRootNode()->FindChild("Leg");
        loadedLeg->SetCurrentTakeNode(walkName.c_str());
        // Moved along with "Rest", the leg's ramp would start at 6 seconds and X would still be 0
        // here.
        EXPECT_NEAR(loadedLeg->GetLocalTFromCurrentTake(Seconds(2), false)[0], 10, 1e-4);
        loadedLeg->SetCurrentTakeNode("Rest");
        // When both takes are called "Rest", the leg keeps what "Walk" brought, because the second
        // has nothing for it.
        EXPECT_NEAR(loadedLeg->GetLocalTFromCurrentTake(Seconds(2), false)[0], walkName == "Rest" ? 10 : 0,
                    1e-4);
    }
}

TEST_F(TakeFiles, MoveConstraintsAndGenericNodesAlong) {
    KOzaScene* scene = mManager->CreateKOzaScene();
    KOzaConstraint* constraint = mManager->CreateKOzaConstraint("Hold", eConstraintPosition);
    KOzaGenericNode* reference = mManager->CreateKOzaGenericNode("Reference");
    scene->AddConstraint(constraint);
    scene->AddGenericNode(reference);
    using Objects = std::initializer_list<KOzaTakeNodeContainer*>;
    for (KOzaTakeNodeContainer* object : Objects{constraint, reference}) {
        KOzaUserProperty* size = mManager->CreateKOzaUserProperty("Size", "Real", "");
        // The property is made animatable and added before the take node exists, and its curve is
        // fetched from that node afterwards.
        size->ModifyFlag(KOzaUserProperty::eAnimatable, true);
        object->AddProperty(size);
        object->CreateTakeNode("Walk");
        AddRamp(*object->GetTakeNode(1)->GetPropertyAnimation(size, 0), 1, 2, 10);
    }
    Save(*scene, KOzaExporter::eOZABinary);

    // The first key was at 1 second, so an offset of 5 puts it at 6.
    KOzaScene& loaded = LoadWith([](Options& options) { options.mTakeInfos[0]->mImportOffset = Seconds(5); });
    for (KOzaTakeNodeContainer* object : Objects{loaded.GetConstraint(0), loaded.GetGenericNode(0)})
        EXPECT_EQ(object->GetTakeNode(1)->GetKFCurve(nullptr, nullptr, "Size")->KeyGetTime(0), Seconds(6))
            << object->GetName();
}

TEST_F(TakeFiles, TellTheSameWithAndWithoutSummary) {
    // Turns the options into one line, so that a single comparison covers counts, title, takes and
    // current take. A file without scene info gives "untitled".
    const auto describe = [](const Options& options) {
        std::string text = options.mTemplate ? "template" : "scene";
        for (int i = 0; i < Options::kContentCountCount; ++i)
            text += " " + std::to_string(options.GetContentCount(Options::EContentCount(i)));
        text += std::string(" ") + (options.mSceneInfo ? options.mSceneInfo->mTitle.ToChars() : "untitled");
        for (const KOzaTakeInfo* info : options.mTakeInfos)
            text += std::string(", ") + info->mName.ToChars() + " " + info->mDescription.ToChars() + " " +
                    std::to_string(info->mLocalTimeSpan.GetStop().GetTicks());
        return text + ", " + options.mCurrentTakeName.ToChars();
    };
    for (const auto format : {KOzaExporter::eOZABinary, KOzaExporter::eOZA5Binary}) {
        KOzaScene* scene = mManager->CreateKOzaScene();
        FillScene(*scene);
        CreateNode("Set:Camera Switcher", scene->GetRootNode());
        CreateNode("Set:~ozaexport~", scene->GetRootNode());
        Save(*scene, format);
        std::string summary;
        // The description is made before the import itself, from what getting the options has
        // read.
        LoadWith([&](Options& options) { summary = describe(options); });
        EXPECT_THAT(summary, testing::StartsWith("template 12 "));

        KOza file;
        ASSERT_TRUE(file.ProjectOpenDirect(mFile.c_str()));
        ASSERT_TRUE(file.ProjectRemoveLastExtensionSection());
        file.ProjectClose();
        // Both rounds do the same; the file makes the difference. The first finds it without its
        // last section, so the order of the labels matters.
        for (const char* source : {"main section", "appended summary"})
            LoadWith([&](Options& options) { EXPECT_EQ(describe(options), summary) << source; });
    }
}

/// Files of version 5 have no pivots. What these do becomes animation, whatever the curves look like.
TEST_F(TakeFiles, OfVersion5ShowWhatPivotsDo) {
    // Adds keys at the end, so times must rise and lie after those already in the curve.
    const auto addKeys = [](KFCurve* curve, std::initializer_list<std::pair<double, float>> keys) {
        for (const auto& [second, value] : keys)
            curve->KeySet(curve->KeyGetCount(), Seconds(second), value, kCurveLinear);
    };
    const auto goOn = [](KFCurve* curve, unsigned type, unsigned count) {
        curve->SetPreExtrapolation(type);
        curve->SetPreExtrapolationCount(count);
        curve->SetPostExtrapolation(type);
        curve->SetPostExtrapolationCount(count);
    };
    // Stretches the first second of the channel to the given number of seconds: with a stop of 2,
    // second 1 shows what was at 0.5.
    const auto warp = [&](KFCurveNode* channel, double stop) {
        auto* timeWarp = new KFCurveNode("warp", "", nullptr, 0, 0);
        timeWarp->FCurveSet(KFCurveCreate());
        addKeys(timeWarp->FCurveGet(), {{0, 0}, {stop, 1}});
        channel->TimeWarpSet(timeWarp);
    };
    // Each turns by 90 degrees in the first second of its take.
    const struct {
        const char* Name;
        std::function<void(KOzaTakeNode&)> Change;
    } cases[] = {
        {"stray key",
         [&](KOzaTakeNode& take) {
             // This is more than three years away. At 24 keys a second, filling the curve up to
             // there would take 2.4 billion keys.
             addKeys(take.GetEulerRotationZ(), {{1e8, 0}});
         }},
        {"endless cycle",
         [&](KOzaTakeNode& take) {
             goOn(take.GetEulerRotationZ(), kExtrapolationRepetition, kExtrapolationEndless);
         }},
        {"three cycles",
         [&](KOzaTakeNode& take) {
             // The translation ends at 1.5 seconds, in the middle of a cycle of the rotation, so
             // the two do not repeat together.
             goOn(take.GetEulerRotationZ(), kExtrapolationMirror, 2);
             addKeys(take.GetTranslationX(), {{0, 0}, {1.5, 4}});
         }},
        {"spinning",
         [&](KOzaTakeNode& take) {
             goOn(take.GetEulerRotationZ(), kExtrapolationKeepSlope, kExtrapolationEndless);
         }},
        {"time warps",
         [&](KOzaTakeNode& take) {
             warp(take.GetKFCurveNode()->FindRecursive("Transform"), 2);
             warp(take.FindTransformChannel("R"), 3);
         }},
        {"multiplying layer",
         [](KOzaTakeNode& take) {
             KFCurveNode* translation = take.FindTransformChannel("T");
             translation->SetLayerType(KFCL_MULT, nullptr);
             translation->LayerCreate(1, true)->Get(0)->FCurveGet()->SetValue(3);
         }},
    };
    KOzaScene* scene = mManager->CreateKOzaScene();
    for (const auto& row : cases) {
        KOzaNode* node = CreateNode(row.Name, scene->GetRootNode());
        node->SetRotationOffset(KOzaNode::eSourceSet, {1, 0, 0, 0});
        // A turn about this pivot also moves the node: at 90 degrees about Z by 2 along X and 2
        // along Y, at 0 degrees not at all. Without pivots, that has to become keys of the
        // translation.
        node->SetRotationPivot(KOzaNode::eSourceSet, {0, 2, 0, 0});
        node->SetDefaultT({5, 0, 0, 0});
    }
    scene->CreateTake("Walk");

    // The first matrix is from the default take, the others are from "Walk", so the index in a
    // failure message is no time. With cycles of one second, 2.5 lies in the third and 4.5 after
    // it.
    const auto getMatrices = [](KOzaNode& node) {
        node.SetCurrentTakeNode("Walk");
        std::vector<KOzaXMatrix> matrices = {node.GetGlobalFromDefaultTake()};
        for (const double second : {0.5, 1.5, 2.5, 4.5})
            matrices.push_back(node.GetGlobalFromCurrentTake(Seconds(second)));
        return matrices;
    };
    std::vector<std::vector<KOzaXMatrix>> expected;
    for (const auto& row : cases) {
        KOzaNode* node = scene->GetRootNode()->FindChild(row.Name);
        // The keys come before the change, since the stray key has to be appended after them. The
        // matrices are taken before the save, while the pivots still do the work.
        addKeys(node->GetTakeNode(0)->GetEulerRotationZ(), {{0, 30}, {1, 60}});
        addKeys(node->GetTakeNode(1)->GetEulerRotationZ(), {{0, 0}, {1, 90}});
        row.Change(*node->GetTakeNode(1));
        expected.push_back(getMatrices(*node));
    }
    // As after a save before which the take was shorter.
    KOzaTakeInfo info;
    info.mName = "Walk";
    info.mLocalTimeSpan = {Seconds(0), Seconds(1)};
    scene->SetTakeInfo(info);
    KOzaScene& loaded = Reload(*scene, KOzaExporter::eOZA5Binary);
    // Starting from the infinities the wrong way round, any key found replaces both. The stray key
    // must still end the interval, although the take info says 1 second.
    KTime start = kPlusInfinity, stop = kMinusInfinity;
    scene->SetCurrentTake("Walk");
    scene->GetRootNode()->GetAnimationInterval(start, stop);
    EXPECT_EQ(KTimeSpan(start, stop), KTimeSpan(Seconds(0), Seconds(1e8)));
    // The saved scene is checked like the loaded one, because the conversion for version 5 must
    // not change how it looks.
    for (std::size_t i = 0; i < std::size(cases); ++i)
        for (KOzaScene* shown : {scene, &loaded}) {
            const auto matrices = getMatrices(*shown->GetRootNode()->FindChild(cases[i].Name));
            for (std::size_t time = 0; time < matrices.size(); ++time)
                for (int row = 0; row < 4; ++row)
                    EXPECT_LT(matrices[time].GetRow(row).Distance(expected[i][time].GetRow(row)), 1e-2)
                        << cases[i].Name << " at " << time << (shown == scene ? ", saved" : ", loaded");
        }
}

} // namespace ozaplugins_200602
