/*
 * Checks how the properties of an object are written to a project file and read back, in the
 * layout of version 6 and in the one before it. The fixture keeps one file object. Write creates
 * scene.oza and runs a callback between creating and closing it, and Read opens the same scene.oza
 * to fill an object. GetText writes an object as ASCII and cuts the list out of the file, so that
 * tests can compare whole lists as text. Both Write and GetText replace scene.oza, so Read sees
 * what the last of them left there.
 */
#include "token/iozaobject.h"

#include "kbaselib/kbaselib.h"
#include "kbaselib/kstringlist.h"
#include "kobject/kpropertytable.h"
#include "tests/token/projectfolder.h"

#include <array>
#include <functional>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KOzaObject;

namespace {

/// Has a property of each type, named after it, and two texts that it does not own itself.
class Clip : public KObject {
public:
    Clip() {
        // The type names serve as the keys of operator[], as in clip["KTime"], and the order of
        // this list is the order of the lines in the expected texts.
        for (kPropertyType type :
             {kPropertyInt, kPropertyBool, kPropertyDouble, kPropertyEnum, kPropertyTime, kPropertyString,
              kPropertyVector3D, kPropertyColorRGB, kPropertyColorRGBA, kPropertyAction, kPropertyObject})
            CreatePropertyFromType(kPropertyTypeNames[type], type);
        // Path passes its value through PathGet and PathSet, which keep the text in mPath, while
        // Hint is registered without accessors.
        Path.SetPropertyInfo("Path", this, KPropertyGetter<&Clip::PathGet>, KPropertySetter<&Clip::PathSet>);
        PropertyAddToList(&Path);
        Hint.SetPropertyInfo("Hint", this);
        PropertyAddToList(&Hint);
    }
    ~Clip() override { DestructOnce(); }

    const char* PathGet() { return mPath; }
    void PathSet(const char* path) { mPath = path; }

    // The result of the search is dereferenced unchecked, so the name must belong to a property
    // that exists.
    KProperty& operator[](const char* name) { return *FindPropertyByName(name); }

    KPropertyTemplate<const char*> Path;
    KPropertyTemplate<const char*> Hint;

private:
    KString mPath;
};

/// Changes its own properties as soon as it learns what it is.
class Shape : public KObject {
public:
    Shape() {
        Kind.SetPropertyInfo("Kind", this, KPropertyGetter<&Shape::KindGet>,
                             KPropertySetter<&Shape::KindSet>);
        PropertyAddToList(&Kind);
        CreatePropertyFromType("Radius", kPropertyDouble);
    }
    ~Shape() override { DestructOnce(); }

    const char* KindGet() { return mKind; }
    // Runs in the middle of reading a list, as soon as the value of Kind is set. A reader that
    // still holds the pointer to Radius from before this call would then use a destroyed property.
    void KindSet(const char* kind) {
        mKind = kind;
        PropertyDestroy(FindPropertyByName("Radius"));
        CreatePropertyFromType("Height", kPropertyDouble);
    }

    KPropertyTemplate<const char*> Kind;

private:
    KString mKind;
};

/// Ends as soon as it hears of a new property.
class Mayfly : public KObject {
public:
    ~Mayfly() override { DestructOnce(); }

    // Any event ends the object, whatever its arguments are. Whoever causes the event must not
    // touch the object or its new property after the call returns.
    bool PropertyNotify(kObjectListEvent, KProperty*, bool, const char*) override {
        Destroy();
        return true;
    }
};

class ObjectProperties : public ProjectFolder {
protected:
    ObjectProperties() {
        KBaseLib_Init();
        mFile = KOzaObjectCreate();
    }
    // Goes backwards through the constructor: the file object was created after the library was
    // started, so it has to go before the library is terminated.
    ~ObjectProperties() override {
        mFile->Destroy();
        KBaseLib_Terminate();
    }

    // A failing ASSERT_TRUE leaves only this function. If the project cannot be created, the
    // callback does not run, but the calling test goes on.
    void Write(bool binary, const std::function<void()>& write) {
        ASSERT_TRUE(mFile->ProjectCreate(GetPath("scene.oza").c_str(), binary));
        write();
        ASSERT_TRUE(mFile->ProjectClose());
    }

    /// The properties as an ASCII file holds them.
    std::string GetText(KObject& object) {
        Write(false, [&] { mFile->FieldWritePropertiesObject(&object); });
        const std::string content = ReadFile("scene.oza");
        // The search text fits both headings, "Properties60:" and "Properties:". The list ends at
        // the first brace that starts a line, and the 2 takes in the line feed and that brace:
        // with a beginning at 100 and the match at 300, 202 characters are cut out.
        const std::size_t begin = content.find("Properties");
        return content.substr(begin, content.find("\n}", begin) + 2 - begin);
    }

    void Read(KObject& object) {
        ASSERT_TRUE(mFile->ProjectOpen(GetPath("scene.oza").c_str(), false, true));
        mFile->FieldReadPropertiesObject(&object);
        mFile->ProjectClose();
    }

    IOzaObject* mFile;
};

TEST_F(ObjectProperties, EveryTypeComesBackInBothLayouts) {
    Clip clip;
    // The types with three components take the first three numbers, and only ColorRGBA takes the
    // fourth, 0.5.
    const double components[] = {0.1, 0.25, 3, 0.5};
    const KTime second(46186158000);
    clip["int"].SetInteger(-7);
    clip["bool"].SetInteger(1);
    clip["double"].SetDouble(0.1);
    clip["enum"].SetInteger(2);
    clip["KTime"].SetData(&second);
    clip["KString"].SetString("Model::Take 1");
    for (const char* name : {"Vector3D", "ColorRGB", "ColorRGBA"})
        clip[name].SetDoubleBuffer(components);
    clip["Action"].SetInteger(1);
    clip.Path = "clips/a.avi";
    // The flag keeps this property out of the file, which is why neither of the expected texts has
    // a line for it.
    clip.CreatePropertyFromType("hidden", kPropertyInt)->ModifyPropertyFlag(kPropertyFlagNotStored, true);

    // Indexed by beforeVersion6, so the first text is the layout of version 6. It gives name,
    // type, flags and value for each property, whereas the older one has a version and then fields
    // named after the properties. There, the action, the object and both char pointer texts have a
    // field without a value.
    const char* const texts[] = {R"(Properties60:  {
    Property: "int", "int", "",-7
    Property: "bool", "bool", "",1
    Property: "double", "double", "",0.1
    Property: "enum", "enum", "",2
    Property: "KTime", "KTime", "",46186158000
    Property: "KString", "KString", "", "Model::Take 1"
    Property: "Vector3D", "Vector3D", "",0.1,0.25,3
    Property: "ColorRGB", "ColorRGB", "",0.1,0.25,3
    Property: "ColorRGBA", "ColorRGBA", "",0.1,0.25,3,0.5
    Property: "Action", "Action", "",1
    Property: "object", "object", ""
    Property: "Path", "charptr", "", "clips/a.avi"
    Property: "Hint", "charptr", "", ""
})",
                                 R"(Properties:  {
    Version: 100
    int: -7
    bool: 1
    double: 0.1
    enum: 2
    KTime: 46186158000
    KString: "Model::Take 1"
    Vector3D: 0.1,0.25,3
    ColorRGB: 0.1,0.25,3
    ColorRGBA: 0.1,0.25,3,0.5
    Action: 
    object: 
    Path: 
    Hint: 
})"};
    for (bool beforeVersion6 : {false, true}) {
        mFile->SetIsBeforeVersion6(beforeVersion6);
        EXPECT_EQ(GetText(clip), texts[beforeVersion6]);
        // GetText has just left the ASCII file of clip behind, which Read now takes as its input.
        // Writing the new object again must give the same text.
        Clip fromText;
        Read(fromText);
        EXPECT_EQ(GetText(fromText), texts[beforeVersion6]);

        Clip fromBinary;
        // The file has to be written anew from clip, because GetText(fromText) has replaced it in
        // the meantime.
        Write(true, [&] { mFile->FieldWritePropertiesObject(&clip); });
        Read(fromBinary);
        EXPECT_EQ(GetText(fromBinary), texts[beforeVersion6]);
    }
}

TEST_F(ObjectProperties, MissingPropertiesAreMadeByTheOwner) {
    KObject source;
    // The last two arguments say whether the property is animatable and whether a user made it.
    // They come out as the flags "A" and "U", and the animated flag as "+", so Turn gets "A+" and
    // Side gets "AU".
    KProperty* count = source.CreatePropertyFromType("Count", kPropertyInt, nullptr, false, true);
    count->SetInteger(3);
    count->SetPropertyMinMax(0, 10);
    const double angles[] = {10, 20, 30};
    KDataType* rotation = KDataTypeLclRotation::DataType;
    source.CreatePropertyFromType("Turn", kPropertyVector3D, rotation, true)->SetDoubleBuffer(angles);
    source.FindPropertyByName("Turn")->ModifyPropertyFlag(kPropertyFlagAnimated, true);
    // Both properties have the same data type, yet the type is written as "Enum" for the
    // animatable one and as "enum" for the other.
    for (bool animatable : {false, true}) {
        KProperty* side = source.CreatePropertyFromType(animatable ? "Side" : "Fixed side", kPropertyEnum,
                                                        KDataTypeEnum::DataType, animatable, true);
        side->GetEnumStringList(true)->SetText("Left~Right");
        side->SetInteger(1);
    }
    // The type alone makes an enumeration, too, and not only users have some.
    for (const bool isUser : {false, true})
        source.CreatePropertyFromType(isUser ? "Up" : "Front", kPropertyEnum, nullptr, false, isUser)
            ->GetEnumStringList(true)
            ->SetText("Y~Z");

    const std::string text = GetText(source);
    EXPECT_EQ(text, R"(Properties60:  {
    Property: "Count", "int", "U",3,0,10
    Property: "Turn", "Lcl Rotation", "A+",10,20,30
    Property: "Fixed side", "enum", "U",1, "Left~Right"
    Property: "Side", "Enum", "AU",1, "Left~Right"
    Property: "Front", "enum", "",0, "Y~Z"
    Property: "Up", "enum", "U",0, "Y~Z"
})");

    // An empty object has nothing to match the entries, so each of them has to create its property
    // first. Turn, which has no "U", becomes temporary, while Count, which has it, does not.
    KObject copy;
    Read(copy);
    EXPECT_TRUE(copy.FindPropertyByName("Turn")->IsTemporary());
    EXPECT_FALSE(copy.FindPropertyByName("Count")->IsTemporary());
    EXPECT_EQ(GetText(copy), text);
}

TEST_F(ObjectProperties, WhatASetterChangesIsSeen) {
    for (const bool beforeVersion6 : {false, true}) {
        mFile->SetIsBeforeVersion6(beforeVersion6);
        KObject source;
        // Kind comes first, so its setter has already replaced Radius by Height when the entries
        // of these two are read.
        source.CreatePropertyFromType("Kind", kPropertyString)->SetString("box");
        for (const char* name : {"Radius", "Size", "Height"})
            source.CreatePropertyFromType(name, kPropertyDouble)->SetDouble(5);
        Write(true, [&] { mFile->FieldWritePropertiesObject(&source); });

        // The list also holds what belongs to another object.
        Shape shape;
        KObject attribute;
        KArrayTemplate<KProperty*> properties;
        for (const char* name : {"Kind", "Radius"})
            properties.Add(shape.FindPropertyByName(name));
        properties.Add(attribute.CreatePropertyFromType("Size", kPropertyDouble));
        ASSERT_TRUE(mFile->ProjectOpen(GetPath("scene.oza").c_str(), false, true));
        // Radius in this list is gone once Kind has been set, so the reader has to notice that and
        // look at what the owner has now. Height is not in the list at all, but is found at the
        // owner.
        mFile->FieldReadPropertiesList(properties, &shape);
        mFile->ProjectClose();

        EXPECT_EQ(attribute.FindPropertyByName("Size")->AsDouble(), 5);
        // Size was found in the list at the other object, so no second one may be made for the
        // owner.
        EXPECT_FALSE(shape.FindPropertyByName("Size"));
        if (!beforeVersion6) {
            // The destroyed one comes back, made by the file.
            EXPECT_EQ(shape.GetPropertyCount(), 3);
            EXPECT_EQ(shape.FindPropertyByName("Height")->AsDouble(), 5);
            EXPECT_TRUE(shape.FindPropertyByName("Radius")->IsTemporary());
        }
    }
}

TEST_F(ObjectProperties, AnOwnerMayEndWithItsFirstProperty) {
    KObject source;
    source.CreatePropertyFromType("Turn", kPropertyVector3D, KDataTypeLclRotation::DataType, true);
    Write(true, [&] { mFile->FieldWritePropertiesObject(&source); });
    // It must be on the heap, because it destroys itself while Read is still using it. Afterwards
    // only the watch may be asked, as the pointer is no longer valid.
    auto* owner = new Mayfly;
    const KPlugWatch watch(owner);
    Read(*owner);
    EXPECT_FALSE(watch.IsAlive());
}

TEST_F(ObjectProperties, ALongListIsReadInAnyOrder) {
    KObject source, target;
    KArrayTemplate<KProperty*> properties;
    // Binary files store the parts of every other name by themselves.
    const auto getName = [](int i) { return KString(i % 2 ? "P" : "P::") + KString(i); };
    // 7919 and 1000 have no common factor, so i * 7919 % 1000 takes each number from 0 to 999
    // once. The file thus has another order than the list: its second entry, with the value 1, is
    // named P919, while the list has that name at index 919.
    for (int i = 0; i < 1000; ++i) {
        source.CreatePropertyFromType(getName(i * 7919 % 1000), kPropertyInt)->SetInteger(i);
        properties.Add(target.CreatePropertyFromType(getName(i), kPropertyInt));
    }
    Write(true, [&] { mFile->FieldWritePropertiesObject(&source); });
    ASSERT_TRUE(mFile->ProjectOpen(GetPath("scene.oza").c_str(), false, true));
    mFile->FieldReadPropertiesList(properties, nullptr);
    for (int i = 0; i < 1000; ++i)
        EXPECT_EQ(properties[i * 7919 % 1000]->AsInteger(), i);
}

TEST_F(ObjectProperties, ValuesOfAnotherTypeAreConvertedOrSkipped) {
    Clip clip;
    const double components[] = {0, 0, 0, 0.5};
    clip["ColorRGBA"].SetDoubleBuffer(components);
    clip["KString"].SetString("kept");

    Write(true, [&] {
        // Builds one entry by hand, in the order name, type, flags and value, so that the type in
        // the file can differ from that of the property in clip.
        const auto writeEntry = [&](const char* name, const char* type,
                                    const std::function<void()>& writeValue, const char* flags = "") {
            mFile->FieldWriteBegin("Property");
            for (const char* text : {name, type, flags})
                mFile->FieldWriteC(text);
            writeValue();
            mFile->FieldWriteEnd();
        };
        // The temporary array lives until the end of the whole expression, so the pointer from
        // data() stays valid during the call.
        const auto writeNumbers = [&] { mFile->FieldWriteDn(std::array{2.9, 3.0, 4.0, 5.0}.data(), 4); };
        const auto writeText = [&] { mFile->FieldWriteC("1.5"); };

        mFile->FieldWriteBegin("Properties60");
        mFile->FieldWriteBlockBegin();
        writeEntry("KString", "double", writeNumbers);
        writeEntry("KTime", "Vector3D", writeNumbers);
        writeEntry("object", "ColorRGBA", writeNumbers);
        writeEntry("Path", "KTime", writeNumbers);
        writeEntry("Hint", "KString", writeText);
        writeEntry("Vector3D", "KString", writeText);
        // The flags are taken over although the value cannot be used. The maximum must still be
        // 100 afterwards, not one of the numbers that follow.
        writeEntry("bool", "No such type", writeNumbers, "A+U");
        writeEntry("ColorRGB", "ColorRGB", [] {});
        // These come after the entries that cannot be used, so they also show that reading goes on
        // behind those. The number 2.9 becomes the integer 2, the text "1.5" becomes a double, and
        // three components replace the colour but leave its fourth at 0.5.
        writeEntry("int", "double", writeNumbers);
        writeEntry("double", "KString", writeText);
        writeEntry("ColorRGBA", "Vector3D", writeNumbers);
        // No property has this name, and none is made for it: the list below has no such line.
        writeEntry("Vector4D", "Vector4D", writeNumbers);
        mFile->FieldWriteBlockEnd();
        mFile->FieldWriteEnd();
    });
    Read(clip);

    EXPECT_TRUE(clip["bool"].IsAnimated());
    EXPECT_EQ(clip["bool"].GetPropertyMax(), 100);
    EXPECT_EQ(GetText(clip), R"(Properties60:  {
    Property: "int", "int", "",2
    Property: "bool", "bool", "",0
    Property: "double", "double", "",1.5
    Property: "enum", "enum", "",0
    Property: "KTime", "KTime", "",0
    Property: "KString", "KString", "", "kept"
    Property: "Vector3D", "Vector3D", "",0,0,0
    Property: "ColorRGB", "ColorRGB", "",0,0,0
    Property: "ColorRGBA", "ColorRGBA", "",2.9,3,4,0.5
    Property: "Action", "Action", "",0
    Property: "object", "object", ""
    Property: "Path", "charptr", "", ""
    Property: "Hint", "charptr", "", ""
})");
}

TEST_F(ObjectProperties, OtherFormsOfListsAreUnderstood) {
    // Fields named after the properties.
    Write(false, [&] {
        mFile->FieldWriteObjectBegin("Properties60", "", nullptr);
        // "Unknown" is not in the list and there is no owner to make it, so it has to be passed
        // over for "int" to be reached.
        for (const char* name : {"Unknown", "int"}) {
            mFile->FieldWriteBegin(name);
            mFile->FieldWriteC("int");
            mFile->FieldWriteC("+");
            mFile->FieldWriteI(5);
            mFile->FieldWriteEnd();
        }
        mFile->FieldWriteObjectEnd();
    });
    Clip clip;
    KArrayTemplate<KProperty*> properties;
    properties.Add(&clip["int"]);
    ASSERT_TRUE(mFile->ProjectOpen(GetPath("scene.oza").c_str(), false, true));
    mFile->FieldReadPropertiesList(properties, nullptr);
    mFile->ProjectClose();
    EXPECT_EQ(clip["int"].AsInteger(), 5);
    EXPECT_TRUE(clip["int"].IsAnimated());

    // Lists of an earlier form than the one before version 6.
    mFile->SetIsBeforeVersion6(true);
    Write(false, [&] {
        mFile->FieldWriteObjectBegin("Properties", "", nullptr);
        // The older layout is written with version 100. With 99 the list is not read, so the 6 is
        // ignored and the 5 from the first half of the test remains.
        mFile->FieldWriteI("Version", 99);
        mFile->FieldWriteI("int", 6);
        mFile->FieldWriteObjectEnd();
    });
    Read(clip);
    EXPECT_EQ(clip["int"].AsInteger(), 5);
}

} // namespace
