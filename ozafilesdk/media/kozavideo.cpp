/*
 * Holds a clip's file names and playback values and passes the names on to the textures and nodes
 * that show it. Playback values, frame rate and size live in a separate property object, to which
 * the clip's methods forward. A new file name goes through SetFileName to PathSet, which stores it
 * and tells each connected user; ConnectedTo brings a user that joins later up to date. The
 * relative name belongs to the current path, so it has to be set after it.
 */
#include "ozafilesdk/media/kozavideo.h"

#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cstring>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

K_DEFINE_CLASS(KOzaVideoProperties, KOzaMediaHandler)
K_DEFINE_SDK_MEDIA(Video)
K_DEFINE_ENTITY_OBJECTS(Video)

namespace {

constexpr const char* kMessages[] = {"Error"};

// The constructor of the property object declares these rows on each new clip. PlaySpeed is the
// one row given a first value here, so that a clip plays at normal speed unless told otherwise.
constexpr KPropertyRow kProperties[] = {
    K_PROPERTY(KOzaVideoProperties, FrameRate),
    K_PROPERTY(KOzaVideoProperties, LastFrame),
    K_PROPERTY(KOzaVideoProperties, Width),
    K_PROPERTY(KOzaVideoProperties, Height),
    K_PROPERTY(KOzaVideoProperties, Path),
    K_PROPERTY(KOzaVideoProperties, StartFrame),
    K_PROPERTY(KOzaVideoProperties, StopFrame),
    K_PROPERTY(KOzaVideoProperties, PlaySpeed).Initially(1.0),
    K_PROPERTY(KOzaVideoProperties, Offset),
    K_ENUM_PROPERTY(KOzaVideoProperties, InterlaceMode),
    K_PROPERTY(KOzaVideoProperties, FreeRunning),
    K_PROPERTY(KOzaVideoProperties, Loop),
    K_ENUM_PROPERTY(KOzaVideoProperties, AccessMode),
};

} // namespace

// Properties.

KOzaVideoProperties::KOzaVideoProperties(KOzaVideo& owner) : KOzaMediaHandler(owner) {
    DeclareProperties(*this, kProperties);
}

KOzaVideo* KOzaVideoProperties::GetKOzaVideo() { return static_cast<KOzaVideo*>(&mOwner); }

// Takes null as no change. An empty path is stored but not passed on, so users keep the name they
// had.
void KOzaVideoProperties::PathSet(const char* path) {
    if (!path)
        return;
    // Compared before mPath is overwritten. A different path makes the relative name stale, while
    // setting the same path again keeps it and still tells the users.
    const bool isOther = mPath != path;
    mPath = path;
    if (isOther)
        GetKOzaVideo()->mRelativeFileName.Empty();
    // The path is kept twice, in mPath and as the property's stored value; this keeps the two
    // equal.
    Path.SetStoredValue(PathGet());
    if (mPath.IsEmpty())
        return;
    for (KOzaPropertyHandler* user : GetDestinations<KOzaPropertyHandler>())
        GetKOzaVideo()->TellFileName(*user);
}

const char* KOzaVideoProperties::InterlaceModeAsString(KOzaVideo::EInterlaceMode mode) {
    static constexpr const char* texts[] = {"None",
                                            "Fields",
                                            "Half Frame Even",
                                            "Half Frame Odd",
                                            "Full Frame Even",
                                            "Full Frame Odd",
                                            "Full Frame Even/Odd",
                                            "Full Frame Odd/Even"};
    return KGetEnumText(texts, mode);
}

const char* KOzaVideoProperties::AccessModeAsString(KOzaVideo::EAccessMode mode) {
    static constexpr const char* texts[] = {"Disk", "Memory", "Disk Async"};
    return KGetEnumText(texts, mode);
}

// Life.

KError KOzaVideo::smError(kMessages, std::size(kMessages));

KOzaVideo::KOzaVideo(KOzaSdkManager& manager, const char* name)
    : KOzaTakeNodeContainer(manager, name, &smError), mProperties(new KOzaVideoProperties(*this)) {
    KOzaTakeNodeContainer::Init();
    PublishProperties();
}

KOzaVideo::~KOzaVideo() { mProperties->Destroy(); }

void KOzaVideo::Destruct() { mProperties->Destruct(); }

// Covers only the values kept in the clip itself; the path, the relative name and the playback
// properties are not touched here.
void KOzaVideo::Init() {
    mMipMap = false;
    mOriginalFormat = true;
    mOriginalFilename = "";
}

void KOzaVideo::Reset() {
    KOzaTakeNodeContainer::Reset();
    Init();
}

KOzaPropertyHandler* KOzaVideo::GetPropertyHandler() { return mProperties; }

int KOzaVideo::GetClassID() { return KOzaVideoProperties::ClassId; }

// The file, and those that show it.

KOzaVideo* KOzaVideo::FindClipOf(KOzaObject& user) {
    // Searches the sources from the last to the first, so with several clips the one furthest back
    // in the list wins. An object without a property handler starts at -1, skips the loop and
    // gives null.
    KOzaPropertyHandler* handler = user.GetPropertyHandler();
    for (int i = handler ? handler->GetSrcCount() - 1 : -1; i >= 0; --i) {
        if (auto* clip = GetKOzaObjectOf<KOzaVideo>(handler->GetSrc(i)))
            return clip;
    }
    return nullptr;
}

const char* KOzaVideo::GetFileName() const { return mProperties->PathGet(); }

bool KOzaVideo::SetFileName(const char* name) {
    if (!name || !*name)
        return false;
    // The name it already has counts as success without telling the users again, and the relative
    // name survives.
    if (GetFileName() && std::strcmp(GetFileName(), name) == 0)
        return true;
    mProperties->PathSet(name);
    return true;
}

bool KOzaVideo::SetRelativeFileName(const char* name) {
    if (!name || !*name)
        return false;
    if (mRelativeFileName == name)
        return true;
    mRelativeFileName = name;
    // Written straight into the textures, because a texture's own setter would send the name back
    // to its clip. Nodes are not told, as only textures take a relative name from the clip.
    for (KOzaTextureProperties* user : mProperties->GetDestinations<KOzaTextureProperties>())
        user->GetKOzaTexture()->mRelativeFileName = mRelativeFileName;
    return true;
}

// The user may be a texture or a node, and anything else is passed over. A node has no place for
// the name itself, so it goes to the node's attribute, if there is one.
void KOzaVideo::TellFileName(KOzaPropertyHandler& user) {
    if (auto* texture = GetKOzaObjectOf<KOzaTexture>(&user))
        texture->TakeFileName(GetFileName());
    auto* node = GetKOzaObjectOf<KOzaNode>(&user);
    if (node && node->GetNodeAttribute())
        node->GetNodeAttribute()->SetFileNameFromVideo(GetFileName());
}

// Does for one new user what the setters do for those already connected. The file name goes first
// and the relative name after it, as the relative one depends on the file. A texture also learns
// the clip's name, which it keeps as text.
void KOzaVideo::ConnectedTo(KOzaPropertyHandler& user) {
    if (GetFileName())
        TellFileName(user);
    if (auto* texture = GetKOzaObjectOf<KOzaTexture>(&user)) {
        if (!mRelativeFileName.IsEmpty())
            texture->mRelativeFileName = mRelativeFileName;
        texture->SetMediaName(GetName());
    }
}

void KOzaVideo::CopyPlayback(const KOzaVideo& other) {
    using P = KOzaVideoProperties;
    // Both this list and the one in CopyContent are written out by hand, so a new property is
    // copied only once it is added to one of them.
    CopyStoredValues<&P::StartFrame, &P::StopFrame, &P::PlaySpeed, &P::Offset, &P::FreeRunning, &P::Loop,
                     &P::InterlaceMode, &P::AccessMode>(*mProperties, *other.mProperties);
}

// Adds to the playback values what describes the file itself. The clip's own name is not copied.
void KOzaVideo::CopyContent(const KOzaVideo& other) {
    using P = KOzaVideoProperties;
    CopyPlayback(other);
    CopyStoredValues<&P::FrameRate, &P::LastFrame, &P::Width, &P::Height>(*mProperties, *other.mProperties);
    mMipMap = other.mMipMap;
    mOriginalFormat = other.mOriginalFormat;
    mOriginalFilename = other.mOriginalFilename;
    // The file name must come first: PathSet empties the relative name when the path changes,
    // which would undo a copy made before it. An empty name in the other clip is refused by the
    // setter, so this clip then keeps its own.
    SetFileName(other.GetFileName());
    SetRelativeFileName(other.GetRelativeFileName());
}

void KOzaEntity::GiveFreeName(KOzaObject& clip) {
    // Other scenes may show the clip too, so no clip at all may have the name. The search leaves no error.
    KOzaSdkManager& manager = clip.GetSdkManager();
    const KError error = manager.GetError();
    // A copy of the name before any change. Each candidate is built from it, so "Clip" is tried
    // with number 3 as "Clip 3", not with numbers piled up behind each other.
    const KString name = clip.GetName();
    const auto getNumbered = [&](int number) { return name + " " + KString(number); };
    const auto isTaken = [&](int number) {
        const KString numbered = getNumbered(number);
        // The scene's own clips are looked at first, and the manager is asked only when none of
        // them has the name.
        return mVideos.Find(numbered) || manager.FindKOzaVideo(numbered);
    };
    clip.SetName(getNumbered(kFindFreeNumber(isTaken)));
    manager.GetError() = error;

    // Connected textures hold the clip's name as text and would otherwise go on naming it by the
    // old one.
    KOzaPropertyHandler* handler = clip.GetPropertyHandler();
    for (int i = 0; i < handler->GetDstCount(); ++i) {
        if (auto* texture = GetKOzaObjectOf<KOzaTexture>(handler->GetDst(i)))
            texture->SetMediaName(clip.GetName());
    }
}

// Playing.

double KOzaVideo::GetFrameRate() const { return mProperties->FrameRate; }
// The last frame, width and height describe the file, like the frame rate: CopyContent copies
// them, while CopyPlayback leaves them alone.
int KOzaVideo::GetLastFrame() const { return mProperties->LastFrame; }
int KOzaVideo::GetWidth() const { return mProperties->Width; }
int KOzaVideo::GetHeight() const { return mProperties->Height; }
// The playback setters assign to the property object and keep no second copy in the clip, so a
// value changed through the property is what the getters return. Start and stop frame are not
// compared with each other here.
void KOzaVideo::SetStartFrame(int frame) { mProperties->StartFrame = frame; }
int KOzaVideo::GetStartFrame() const { return mProperties->StartFrame; }
void KOzaVideo::SetStopFrame(int frame) { mProperties->StopFrame = frame; }
int KOzaVideo::GetStopFrame() const { return mProperties->StopFrame; }
void KOzaVideo::SetPlaySpeed(double speed) { mProperties->PlaySpeed = speed; }
double KOzaVideo::GetPlaySpeed() const { return mProperties->PlaySpeed; }
void KOzaVideo::SetOffset(KTime offset) { mProperties->Offset = offset; }
KTime KOzaVideo::GetOffset() const { return mProperties->Offset; }
void KOzaVideo::SetFreeRunning(bool freeRunning) { mProperties->FreeRunning = freeRunning; }
bool KOzaVideo::GetFreeRunning() const { return mProperties->FreeRunning; }
void KOzaVideo::SetLoop(bool loop) { mProperties->Loop = loop; }
bool KOzaVideo::GetLoop() const { return mProperties->Loop; }
void KOzaVideo::SetInterlaceMode(EInterlaceMode mode) { mProperties->InterlaceMode = mode; }
KOzaVideo::EInterlaceMode KOzaVideo::GetInterlaceMode() const {
    return mProperties->InterlaceMode.GetStoredValue();
}
void KOzaVideo::SetAccessMode(EAccessMode mode) { mProperties->AccessMode = mode; }
KOzaVideo::EAccessMode KOzaVideo::GetAccessMode() const { return mProperties->AccessMode.GetStoredValue(); }

} // namespace ozaplugins_200602
