/*
 * Runs a small scene of cameras with steadily more memory, to show that every operation copes when
 * an allocation fails. MakeAndEnd builds an entity and its cameras, connects, edits and merges
 * them, and destroys whatever came into being. The test repeats this for growing budgets and
 * compares the number of live plugs before and after, so a leak at any point of failure shows up.
 */
#include "kbaselib/kstringlist.h"
#include "kobject/kentity.h"
#include "kobject/kmerge.h"
#include "kobject/kpropertylist.h"
#include "kobject/kpropertytable.h"

#include "tests/kbaselib/limitedmemory.h"
#include "tests/kobject/libraryfixture.h"

using namespace ozaplugins_200602;
using namespace ozaplugins_200602_KBaselib;

namespace {

class Camera : public KObject {
    K_DECLARE_CLASS(Camera, KObject)
public:
    Camera();
    K_DECLARE_PROPERTY(double, Width)
    KPropertyObjectList Target;
};

K_DEFINE_CLASS(Camera, KObject)

const KPropertyRow kCameraProperties[] = {
    K_PROPERTY(Camera, Width).Initially(4.0),
    K_OBJECT_LIST_PROPERTY(Camera, Target, 1),
};

Camera::Camera() { DeclareProperties(*this, kCameraProperties); }

struct Apply : IApplyManager {
    void* IQuery(unsigned long, int) override { return nullptr; }
    void Destroy(bool) override {}
    bool ObjectsReplaced(KObjectList&, int, int) override { return true; }
};

void EditProperties(Camera& camera) {
    for (int i = 0; i < 120; ++i) {
        KProperty* property = camera.CreatePropertyFromType("Size", kPropertyEnum, nullptr, false, true);
        // Any of these steps may come back empty when memory is short, so each result is tested
        // before use. Every tenth property asks for the same name again to force renaming.
        if (property && i % 10 == 0)
            property->SetPropertyName("Size", true);
        if (KStringList* names = property ? property->GetEnumStringList(true) : nullptr)
            names->SetText("a~b");
    }
    camera.Width.SetPropertyMinMax(1.0, 2.0);
    camera.RemoveUserProperty(0);
}

void Connect(Camera& camera, Camera& other) {
    camera.Target.Add(&other);
    const bool isConnected = camera.ConnectSrc(&other);
    // Whether the connection succeeded does not matter, but both ends must agree about it; the
    // flag also serves as the expected count, 0 or 1. The first camera is passed to itself here as
    // well.
    EXPECT_EQ(camera.IsConnectedSrc(&other), isConnected);
    EXPECT_EQ(other.IsConnectedDst(&camera), isConnected);
    EXPECT_EQ(camera.GetSrcCount(Camera::ClassId), isConnected);
    EXPECT_EQ(camera.GetSrcCount(KEntity::ClassId), 0);
    camera.BackupConnections();
    camera.DisconnectAllSrc();
    camera.RestoreConnections();
}

/// Answers whether all of it could be made.
bool MakeAndEnd(int camerasToMake) {
    KEntity* entity = KEntityCreate("Scene").Get();
    KArrayTemplate<Camera*> cameras;
    for (int i = 0; i < camerasToMake; ++i) {
        auto* camera = new Camera;
        // A camera that finds no room in the array would have no owner, so it is ended at once.
        if (camera && cameras.Add(camera) < 0)
            camera->Destroy();
    }
    for (Camera* camera : cameras) {
        camera->SetObjectName("Camera");
        if (entity)
            entity->ConnectSrc(camera);
        Connect(*camera, *cameras[0]);
    }
    const bool isComplete = entity && cameras.GetCount() == camerasToMake;
    if (cameras.GetCount() > 1) {
        EditProperties(*cameras[0]);
        Apply apply;
        KMergeInfo info;
        cameras[0]->MergeOver(*cameras[1], static_cast<KObject::kMergePasses>(0x7F), apply, info);
    }
    for (Camera* camera : cameras)
        camera->Destroy();
    if (entity)
        entity->Destroy();
    return isComplete;
}

} // namespace

// Whatever is left, each operation ends with its answer or does nothing, and what was made can be ended.
TEST_F(LibraryTest, ObjectsOutliveTheEndOfMemory) {
    // Handles come by the thousand.
    KObject object;
    // Makes the first block of handles before memory is limited, so that it does not weigh on the
    // budgets.
    object.GetPlugHdl();
    LimitedMemory memory;
    int completeCount = 0;
    // The steps widen as the budget grows, 0, 101, 207, 318 and so on, because failures lie closer
    // together where little memory is available.
    for (std::size_t bytes = 0; bytes < 80000; bytes += 101 + bytes / 20) {
        SCOPED_TRACE(bytes);
        const int plugCount = KPlug::GetLivePlugCount();
        LimitedMemory::BytesLeft = bytes;
        completeCount += MakeAndEnd(4);
        EXPECT_EQ(KPlug::GetLivePlugCount(), plugCount);
    }
    // Without some complete runs the loop would have tested nothing but early failures.
    EXPECT_GT(completeCount, 5);
}
