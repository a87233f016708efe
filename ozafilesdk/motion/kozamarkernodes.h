#pragma once

#include "ozafilesdk/io/kstreamoptionsmotion.h"

namespace ozaplugins_200602 {

class KOzaNode;
class KOzaSdkManager;

/// The node above the markers of a file: "C3D:optical" or "C3D:reference", as the options say.
KOzaNode* CreateMarkerReference(KOzaSdkManager& manager, const KString& format,
                                const KStreamOptionsMotion& options);

/// A new optical marker below a node, animated in a take of that name.
KOzaNode* CreateMarker(KOzaSdkManager& manager, KOzaNode* reference, const char* name, const char* takeName);

} // namespace ozaplugins_200602
