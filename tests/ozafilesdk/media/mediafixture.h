/*
 * Gives the media tests short ways to connect objects through their property handlers, to make a
 * clip that has a file, and to list properties and channels as plain texts for comparison.
 */
#pragma once

#include "../nodes/scenefixture.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/media/kozavideo.h"

#include <string>

namespace ozaplugins_200602 {

class MediaTest : public SceneTest {
protected:
    // The handler of the destination takes that of the source, and the result tells whether it was
    // accepted.
    static bool Connect(KOzaObject* source, KOzaObject* destination) {
        return destination->GetPropertyHandler()->ConnectSrc(source->GetPropertyHandler());
    }
    static void Disconnect(KOzaObject* source, KOzaObject* destination) {
        destination->GetPropertyHandler()->DisconnectSrc(source->GetPropertyHandler());
    }
    /// A clip with a file, connected to the object.
    KOzaVideo* CreateClip(const char* name, const char* fileName, KOzaObject* user) {
        KOzaVideo* clip = mManager->CreateKOzaVideo(name);
        // The file name is set before the connection, so the user meets a clip that already has
        // one.
        clip->SetFileName(fileName);
        EXPECT_TRUE(Connect(clip, user));
        return clip;
    }
};

/// "Name:type" of each property, in order.
inline std::vector<std::string> ListProperties(KObject& handler) {
    std::vector<std::string> properties;
    for (int i = 0; i < handler.GetPropertyCount(); ++i) {
        const KProperty* property = handler.GetProperty(i);
        properties.push_back(std::string(property->GetPropertyName()) + ":" +
                             property->GetPropertyTypeName());
    }
    return properties;
}

inline std::vector<std::string> ListChannels(const KOzaTakeNodeContainer& object) {
    std::vector<std::string> channels;
    // Only the nodes directly below the root are listed, so a colour counts as one channel and not
    // as three curves. The object needs a default take node with a root, as neither is checked for
    // null.
    const KFCurveNode* root = object.GetDefaultTakeNode()->GetKFCurveNode();
    for (int i = 0; i < root->GetCount(); ++i)
        channels.push_back(root->Get(i)->GetName());
    return channels;
}

} // namespace ozaplugins_200602
