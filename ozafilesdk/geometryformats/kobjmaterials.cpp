/*
 * Reads MTL files into descriptions by name, and makes materials from them when they are asked
 * for. A library has to be opened before ReadMaterial() asks for what it describes, since a
 * material is made once and then given back from mMaterials as it is. Reading keeps the first
 * description of a name, and FindName() chooses which one a "usemtl" text means. Colours, opacity
 * and an image that are not described are not set.
 */
#include "ozafilesdk/geometryformats/kobjmaterials.h"

#include "kbaselib/knumbertext.h"
#include "kbaselib/kpath.h"
#include "ozafilesdk/io/kozaimagefiles.h"
#include "ozafilesdk/media/kozamaterial.h"
#include "ozafilesdk/media/kozatexture.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

// The number must reach to the end of the word: "2x" is none.
bool IsNumber(std::string_view word) {
    double number;
    return kReadDouble(word.data(), number) == word.data() + word.size();
}

/// What a "map_Kd" statement names, without the options that may stand before it: "-s 2 2 1 wood.png".
std::string_view FindImageName(std::string_view text) {
    constexpr struct {
        std::string_view Name;
        int MostValues;
    } options[] = {{"-s", 3},     {"-o", 3},      {"-t", 3},      {"-mm", 2}, {"-bm", 1},
                   {"-boost", 1}, {"-texres", 1}, {"-blendu", 1}, {"-cc", 1}, {"-blendv", 1},
                   {"-clamp", 1}, {"-type", 1},   {"-imfchan", 1}};
    // Each round drops one option with its values. From "-s 2 wood.png", 2 is taken as a value,
    // and wood.png stays because nothing follows it. The rest is returned whole, so a name may
    // hold blanks.
    for (;;) {
        std::string_view rest = text;
        const std::string_view word = TakeWord(rest);
        const auto* option = std::ranges::find(options, word, [](const auto& row) { return row.Name; });
        if (option == std::end(options))
            return text;
        // Of several values, those behind the first may be left out.
        text = rest;
        for (int i = 0; i < option->MostValues; ++i) {
            const std::string_view value = TakeWord(rest);
            // The last word stays as the name even if it is a number. The first value is not
            // tested, as it may be a word: "-clamp on".
            if (rest.empty() || (i > 0 && !IsNumber(value)))
                break;
            text = rest;
        }
    }
}

} // namespace

// MTL files.

bool KObjMaterials::OpenLibrary(std::string_view names) {
    if (names.empty())
        return false;
    // The whole text comes first, as one name may hold blanks.
    if (OpenFile(ToKString(names)))
        return true;
    // OpenFile() stands before the && below, so that the files behind a missing one are still
    // read.
    bool areOpened = true;
    while (!names.empty())
        areOpened = OpenFile(ToKString(TakeWord(names))) && areOpened;
    return areOpened;
}

bool KObjMaterials::OpenFile(const KString& name) {
    if (mOpenedFiles.contains(name))
        return true;
    // In the current folder, there may be another file of that name.
    const KString folder = ExtractDirectoryFromFilePath(mFileName);
    for (const KString& path : {MakeFullPath(folder, name), name}) {
        KObjStatements statements;
        if (!statements.Open(path) || !ReadDescriptions(statements, path))
            continue;
        // Noted after success, so a file that failed is tried again when it is named again.
        mOpenedFiles.insert(name);
        return true;
    }
    return false;
}

bool KObjMaterials::ReadDescriptions(KObjStatements& statements, const KString& path) {
    // Takes the statements before the first "newmtl" and those of a name that is already
    // described, so that these do not change the first description.
    Description ignored;
    Description* description = &ignored;
    while (statements.ReadLine()) {
        std::string_view name = statements.GetText();
        if (statements.GetKeyword() != "newmtl") {
            ReadStatement(*description, statements, path);
            continue;
        }
        const auto [place, isNew] = mDescriptions.try_emplace(ToKString(name));
        description = isNew ? &place->second : &ignored;
        // With "wood dark" before "wood light", the word "wood" leads to "wood dark". TakeWord()
        // shortens the name, so the whole of it has to be used before this.
        mNamesByFirstWord.try_emplace(ToKString(TakeWord(name)), place->first);
    }
    return !statements.HasFailed();
}

void KObjMaterials::ReadStatement(Description& description, const KObjStatements& statement,
                                  const KString& path) const {
    constexpr struct {
        std::string_view Keyword;
        std::optional<KOzaColor> Description::*Color;
    } colors[] = {
        {"Ka", &Description::Ambient}, {"Kd", &Description::Diffuse}, {"Ks", &Description::Specular}};

    const std::string_view keyword = statement.GetKeyword();
    double numbers[3];
    const int count = ReadNumbers(statement.GetText(), numbers, 3);
    for (const auto& [name, color] : colors) {
        if (keyword == name && count == 3)
            description.*color = KOzaColor(numbers[0], numbers[1], numbers[2], 1);
    }
    if (keyword == "illum" && count > 0)
        description.IlluminationModel = kTextToInt(statement.GetText().data());
    if (keyword == "Ns" && count > 0)
        description.Shininess = numbers[0] / 100;
    // Programs disagree on what "Tr" means. Where both are there, "d" tells the opacity.
    if (count > 0 && (keyword == "d" || (keyword == "Tr" && !description.HasDissolve))) {
        // With "d 0.8" and "Tr 0.3", 0.8 stays in either order: "d" replaces what "Tr" gave, and
        // HasDissolve keeps a later "Tr" out.
        description.Opacity = numbers[0];
        description.HasDissolve = keyword == "d";
    }
    if (keyword == "map_Kd") {
        const KString image = ToKString(FindImageName(statement.GetText()));
        description.Image = GetImagePath(path, image);
        // A result equal to the name itself leads to a second try, with the path of the OBJ file.
        if (description.Image == image)
            description.Image = GetImagePath(mFileName, image);
    }
}

// Materials.

KObjMaterial& KObjMaterials::ReadMaterial(std::string_view name, KString& message) {
    const KString found = FindName(name);
    // Entries of the map stay where they are when others are added, so faces can keep pointers to
    // them. A missing name is reported once, when its entry is new.
    const auto [place, isNew] = mMaterials.try_emplace(found);
    if (!isNew)
        return place->second;

    const auto description = mDescriptions.find(found);
    if (description == mDescriptions.end())
        message += KString("Unable to read material \"") + found + "\" in .mtl file\n";
    // An empty description changes nothing on the new material: its model is 2, and it has no
    // shininess.
    MakeMaterial(place->second, found,
                 description == mDescriptions.end() ? Description() : description->second);
    return place->second;
}

/// The name that the material has in its MTL file: the whole text, or else one that shares its first word,
/// when either is a single word.
KString KObjMaterials::FindName(std::string_view text) const {
    // "wood" finds a described "wood dark", and "wood light" finds a described "wood". But "wood
    // light" does not find "wood dark", as neither is a single word.
    const KString name = ToKString(text);
    const KString word = ToKString(TakeWord(text));
    if (mDescriptions.contains(name))
        return name;
    if (mDescriptions.contains(word))
        return word;
    const auto sharing = mNamesByFirstWord.find(name);
    return sharing == mNamesByFirstWord.end() ? name : sharing->second;
}

void KObjMaterials::MakeMaterial(KObjMaterial& made, const KString& name, const Description& description) {
    KOzaMaterial* material = made.Material = mManager.CreateKOzaMaterial(name);
    if (description.Ambient)
        material->SetAmbient(*description.Ambient);
    if (description.Diffuse)
        material->SetDiffuse(*description.Diffuse);
    if (description.Specular)
        material->SetSpecular(*description.Specular);
    if (description.Opacity)
        material->SetOpacity(*description.Opacity);
    // The lower models have no highlights.
    if (description.IlluminationModel < 2)
        material->SetShininess(0);
    else if (description.Shininess)
        material->SetShininess(*description.Shininess);

    if (description.Image.IsEmpty())
        return;
    made.Texture = mManager.CreateKOzaTexture(name);
    made.Texture->SetFileName(description.Image);
    made.Texture->SetMaterialUse(KOzaTexture::eModelMaterial);
}

} // namespace ozaplugins_200602
