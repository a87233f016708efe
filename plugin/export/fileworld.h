#pragma once

#include "kbaselib/kmatrix.h"
#include "ozafilesdk/io/kozapluginbase.h"
#include "plugin/ozatavosdkmanager.h"

/// The way from the host's world to that of a file, which is Y-up and has the units of the master scale.
///
/// One node above all others carries it, so nothing that stands below is converted. What the host tells in
/// terms of its world is.
class FileWorld : private ozaplugins_200602::KOzaPluginBase {
public:
    /// As the host's up axis and the options are now.
    FileWorld();

    /// The place in the file's world for one in the host's.
    ozaplugins_200602::KOzaMatrix ConvertMatrix(const ozaplugins_200602::KOzaMatrix& hostWorld) const;
    /// The same for a direction, whose length stays.
    ozaplugins_200602::KOzaVector4 ConvertDirection(const ozaplugins_200602::KOzaVector4& direction) const;

    /// Puts that node, "Oza_Root", between the root and all that stands at the top. Of those that an import
    /// has left there for the way back, the ones that are of no use any more make way for their children.
    void AddNode(OzaTavoNode& root);

private:
    bool IsSuperfluous(ozaplugins_200602::KOzaNode& top);

    ozaplugins_200602::KOzaXMatrix mMatrix;
    bool mIsZUp;
};
