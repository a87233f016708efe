#include "plugin/import/ozatavoimport.h"

#include "plugin/worldtransform.h"

void OzaTavoImport::ComputeWorldTransform(KgeAMatrix& matrix) { matrix = MakeWorldTransform(true); }
