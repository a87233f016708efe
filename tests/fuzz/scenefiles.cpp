/*
 * Builds seed files from one filled scene, and writes fuzzer input to disk. Each seed is exported
 * to the same temporary file and read back as a string. The ASCII ones are then thinned by a
 * filter that goes line by line and drops a field together with its block; the binary ones stay
 * whole, since they have no such lines. The dictionary's words come from the thinned text.
 */
#include "tests/fuzz/scenefiles.h"

#include "ozafilesdk/scene/kozascene.h"
#include "tests/fuzz/seeds.h"
#include "tests/ozafilesdk/oza/fullscene.h"

#include <algorithm>
#include <cctype>
#include <fstream>
#include <functional>
#include <sstream>

using namespace ozaplugins_200602;

namespace {

constexpr int kPartCount = 8;

/// The text without the fields that are refused, and without their blocks. A field is given as its line and
/// its level.
std::string Pick(const std::string& text,
                 const std::function<bool(const std::string&, std::size_t)>& isKept) {
    constexpr std::size_t kNone = std::string::npos;
    std::istringstream lines(text);
    std::string picked;
    // The indentation of the block being dropped, or kNone while lines are kept. Inner blocks are
    // indented further, so the brace at this same depth ends the skipping, and is dropped too.
    std::size_t refused = kNone;
    for (std::string line; std::getline(lines, line);) {
        // A line of blanks has no first character; the minimum turns npos into the line's length
        // and leaves an empty field, which is kept.
        const std::size_t indentation = std::min(line.find_first_not_of(' '), line.size());
        const std::string field = line.substr(indentation);
        const bool isEnd = field == "}";
        // Empty fields and closing braces are not put to isKept, so it may call back() on what it
        // gets.
        if (refused == kNone && !field.empty() && !isEnd && !isKept(field, indentation / 4)) {
            if (field.back() == '{')
                refused = indentation;
        } else if (refused == kNone)
            picked += line + '\n';
        else if (isEnd && indentation == refused)
            refused = kNone;
    }
    return picked;
}

void Write(const std::string& path, const std::string& content) {
    std::ofstream(path, std::ios::binary) << content;
}

/// An ASCII file without what it tells again: most properties come with every object.
std::string Shorten(const std::string& text) {
    std::set<std::string> known;
    return Pick(text, [&](const std::string& field, std::size_t) {
        const bool isNamed = field.back() == '{' && field.find('"') != std::string::npos;
        // The key ends at the first comma, so a second property of the same name is dropped even
        // if its value differs. Other fields leave the condition early and are not remembered.
        return !(isNamed || field.starts_with("Property:")) ||
               known.insert(field.substr(0, field.find(','))).second;
    });
}

/// The text with every eighth of its objects, counted from the given one.
std::string PickPart(const std::string& text, int part) {
    return Pick(text, [&](const std::string& field, std::size_t level) {
        // Counts blocks at level 1 alone. Part 3 sees 3, 2, 1, 0 and keeps the fourth; the count
        // runs on to -8, where the remainder is 0 again, and keeps the twelfth.
        return level != 1 || field.back() != '{' || part-- % kPartCount == 0;
    });
}

/// Adds the names of an ASCII file's fields and of all that it mentions.
void FindWords(const std::string& text, std::set<std::string>& words) {
    for (std::size_t start = 0, end; start < text.size(); start = end + 1) {
        end = std::min(text.find_first_of("\n\":,{", start), text.size());
        std::string word = text.substr(start, end - start);
        word.erase(0, word.find_first_not_of(' '));
        if (end < text.size() && text[end] == ':')
            word += ": ";
        // The words are put between quotes in the dictionary, where a backslash would begin an
        // escape.
        if (word.size() > 2 && word.size() < 40 && word.find_first_of("\\;") == std::string::npos &&
            std::isalpha(word[0]))
            words.insert(word);
    }
}

/// The full scene as a file.
std::string MakeSeed(KOzaExporter::EFileFormat format, bool withCharacters) {
    KOzaSdkManager* manager = KOzaSdkManager::CreateKOzaSdkManager();
    KOzaScene* scene = manager->CreateKOzaScene();
    FillScene(*scene);
    const std::string path = GetFolder() + "/seed.oza";
    SaveScene(*scene, path, format, withCharacters);
    manager->DestroyKOzaSdkManager();
    std::ostringstream content;
    content << std::ifstream(path, std::ios::binary).rdbuf();
    return content.str();
}

} // namespace

void SaveScene(KOzaScene& scene, const std::string& path, KOzaExporter::EFileFormat format,
               bool withCharacters) {
    KOzaExporter* exporter = scene.GetSdkManager().CreateKOzaExporter();
    exporter->Initialize(path.c_str());
    exporter->SetFileFormat(format);
    exporter->SetState(KOzaExporter::eEmbedMedia, true);
    exporter->SetState(KOzaExporter::eCharacters, withCharacters);
    exporter->Export(scene);
    scene.GetSdkManager().DestroyKOzaExporter(exporter);
}

std::set<std::string> WriteSceneSeeds(const std::string& folder) {
    std::set<std::string> words;
    for (const auto format : {KOzaExporter::eOZAASCII, KOzaExporter::eOZA5ASCII}) {
        const std::string name = folder + "/ascii" + std::to_string(format);
        Write(name, Shorten(MakeSeed(format, false)));
        const std::string text = Shorten(MakeSeed(format, true));
        for (int part = 0; part < kPartCount; ++part)
            Write(name + "part" + std::to_string(part), PickPart(text, part));
        FindWords(text, words);
    }
    Write(folder + "/binary", MakeSeed(KOzaExporter::eOZABinary, false));
    Write(folder + "/binary5", MakeSeed(KOzaExporter::eOZA5Binary, false));
    return words;
}

void WriteSceneFile(const std::string& path, const std::uint8_t* data, std::size_t size) {
    std::string content(data, data + size);
    // With i + 1 < size an empty input ends the loop at once, where size - 1 would wrap around.
    // The cast makes bytes above 127 count as characters even if char is signed: a/b becomes a_b,
    // but a separator before a line break stays.
    for (std::size_t i = 0; i + 1 < size; ++i)
        if ((content[i] == '/' || content[i] == '\\') && static_cast<unsigned char>(content[i + 1]) >= ' ')
            content[i] = '_';
    Write(path, content);
}
