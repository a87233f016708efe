#pragma once

#include "ozafilesdk/media/kozaimageconverter.h"

namespace ozaplugins_200602 {
class KOzaSdkManager;
}

/// Lets the host convert the images that scene files embed: into TIFF files, when kExportConvert_2Tiff asks
/// for that, and back into their own formats. Each import and export calls it for its manager.
void OzaTavoRegisterImageConverters(ozaplugins_200602::KOzaSdkManager& manager);

// The converter functions, as KOzaImageConverter wants them: 0 says that the step was carried out. An image
// that the host can't convert is embedded, or stays, as it is.

/// For TIFF files.
int ConvertTif(int step, ozaplugins_200602::KString& fileName,
               ozaplugins_200602::ImageConverterBuffer& buffer);
/// For all other formats.
int Convert(int step, ozaplugins_200602::KString& fileName, ozaplugins_200602::ImageConverterBuffer& buffer);
