#include "ozafilesdk/nodes/kozasdkmanager.h"

namespace ozaplugins_200602 {

// The source of the exporter and that of the importer define their own, which then take the place of these.
[[gnu::weak]] KOzaExporter* KOzaSdkManager::AllocateKOzaExporter() { return nullptr; }
[[gnu::weak]] KOzaImporter* KOzaSdkManager::AllocateKOzaImporter() { return nullptr; }

} // namespace ozaplugins_200602
