/*
 * Carries cameras between the chunks of a 3DS database and flat records. Reading by index or by
 * name finds the named object and passes it to one common function, which resets the record and
 * fills it from the chunks. Writing deletes the object of that name and builds a new one. Failures
 * go to the toolkit's error list.
 */
#include "ozafilesdk/3dsftk/3dscamera.h"

#include <utility>

namespace {

// The file has the length of a lens in place of the angle.
constexpr float kLensTimesAngle = 2400;

} // namespace

void InitCamera3ds(camera3ds** cam) {
    if (!cam) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    // The pointer must be null or hold a record already, which is then used again.
    if (!*cam)
        *cam = Allocate3ds<camera3ds>(1);
    if (*cam)
        **cam = {{}, {0, 0, 0}, {1, 1, 1}, 0, 45, False3ds, 10, 1000};
}

void ReleaseCamera3ds(camera3ds** cam) {
    if (cam)
        sm_free(std::exchange(*cam, nullptr));
}

void GetCameraEntry3ds(chunk3ds* namedobject, camera3ds** cam) {
    if (!namedobject || !cam) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    chunk3ds* chunk = namedobject->tag == NAMED_OBJECT ? FindChild3ds(namedobject, N_CAMERA) : nullptr;
    if (!chunk) {
        PushErrList3ds(ERR_WRONG_OBJECT);
        return;
    }
    // Comes after the checks, so an object of the wrong kind leaves the caller's record untouched.
    InitCamera3ds(cam);
    const auto* data = GetRecord3ds<cameradata3ds>(chunk);
    if (!*cam || !data)
        return;

    camera3ds& camera = **cam;
    SetName3ds(camera.name, GetText3ds(namedobject));
    camera.position = data->position;
    camera.target = data->target;
    camera.roll = data->roll;
    // A lens of 48 gives 2400 / 48 = 50 degrees; writing divides 2400 by 50 and has 48 again.
    camera.fov = kLensTimesAngle / data->lens;
    camera.showcone = FindChild3ds(chunk, CAM_SEE_CONE) != nullptr;
    // Without this chunk the ranges stay at the defaults, 10 and 1000.
    if (const auto* ranges = GetChildRecord3ds<rangedata3ds>(chunk, CAM_RANGES)) {
        camera.nearrange = ranges->nearrange;
        camera.farrange = ranges->farrange;
    }
}

void GetCameraByIndex3ds(database3ds* db, std::uint32_t index, camera3ds** cam) {
    if (!cam)
        PushErrList3ds(ERR_INVALID_ARG);
    else if (chunk3ds* object = FindNamedObjectByIndex3ds(db, N_CAMERA, index))
        GetCameraEntry3ds(object, cam);
}

void GetCameraByName3ds(database3ds* db, const char* name, camera3ds** cam) {
    chunk3ds* object = nullptr;
    if (cam)
        FindNamedObject3ds(db, name, &object);
    else
        PushErrList3ds(ERR_INVALID_ARG);
    if (object)
        GetCameraEntry3ds(object, cam);
}

void PutCamera3ds(database3ds* db, const camera3ds* cam) {
    if (!cam) {
        PushErrList3ds(ERR_INVALID_ARG);
        return;
    }
    if (!CheckDatabase3ds(db, {MeshFile3ds}))
        return;

    chunk3ds* former = nullptr;
    FindNamedObject3ds(db, cam->name, &former);
    // Copied before the deletion, which would take the extra data along with the object.
    chunk3ds* keptdata = CopyXData3ds(former);
    if (former)
        DeleteNamedObjectByName3ds(db, cam->name);

    chunk3ds* none = nullptr;
    chunk3ds* object = PutNamedObject3ds(db, cam->name, &none);
    chunk3ds* chunk = AddRecord3ds(
        object, N_CAMERA, cameradata3ds{cam->position, cam->target, cam->roll, kLensTimesAngle / cam->fov});
    if (cam->showcone)
        AddChunk3ds(chunk, CAM_SEE_CONE);
    AddRecord3ds(chunk, CAM_RANGES, rangedata3ds{cam->nearrange, cam->farrange});

    // The copy either becomes part of the new camera or is released here; it has no other owner.
    if (chunk && keptdata)
        AddChild3ds(chunk, keptdata);
    else
        ReleaseChunk3ds(&keptdata);
}
