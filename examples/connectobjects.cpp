// Defines a class with a property and a list, connects two of its objects, and ends one of them.

#include "kbaselib/kbaselib.h"
#include "kobject/kpropertytable.h"

#include <cstdio>

using namespace ozaplugins_200602_KBaselib;

class Lamp : public KObject {
    K_DECLARE_CLASS(Lamp, KObject)
public:
    Lamp();

    K_DECLARE_PROPERTY(double, Intensity)
    KPropertyObjectList Targets;
};

K_DEFINE_CLASS(Lamp, KObject)

const KPropertyRow kLampProperties[] = {
    K_PROPERTY(Lamp, Intensity),
    K_OBJECT_LIST_PROPERTY(Lamp, Targets, -1),
};

Lamp::Lamp() { DeclareProperties(*this, kLampProperties); }

int main() {
    KBaseLib_Init();

    auto* lamp = new Lamp;
    auto* table = new KObject;
    lamp->SetObjectName("Lamp");
    table->SetObjectName("Table");
    lamp->Intensity = 60.0;
    lamp->Targets.ConnectSrc(table);
    std::printf("%s with %g lights %d object(s), first %s\n", lamp->GetObjectName(), double(lamp->Intensity),
                lamp->Targets.GetSrcCount(), static_cast<KObject*>(lamp->Targets.GetSrc(0))->GetObjectName());

    // Whoever listed an object hears of its end.
    table->Destroy();
    std::printf("%s now lights %d\n", lamp->GetObjectName(), lamp->Targets.GetSrcCount());

    lamp->Destroy();
    KBaseLib_Terminate();
}
