#pragma once

#include "ozafilesdk/io/kstreamoptionsbase.h"
#include "ozafilesdk/io/kstreamoptionsmotion.h"
#include "ozafilesdk/io/kstreamoptionsoza.h"
#include "ozafilesdk/scene/kozascene.h"

#include <functional>
#include <string>
#include <vector>

namespace ozaplugins_200602 {

/// One setting of an object: how it gets a value that no new object has, and which value it has.
struct Setting {
    std::string Name;
    std::function<void()> Change;
    std::function<std::string()> Tell;
};
using Settings = std::vector<Setting>;

// All settings of an object. Copies, resets, comparisons and files are tested with these: whoever gives a
// class another setting adds it to the table of the class. Properties are found by themselves.

Settings GetSettings(KOzaNode& node);
Settings GetAttributeSettings(KOzaNode& node);
Settings GetSettings(KOzaTexture& texture);
Settings GetSettings(KOzaMaterial& material);
Settings GetSettings(KOzaVideo& clip);
Settings GetSettings(KOzaLink& link);
Settings GetSettings(KOzaGeometry& geometry);
Settings GetSettings(KOzaCharacter& character);
Settings GetSettings(KOzaGlobalLightSettings& light);
Settings GetSettings(KOzaGlobalTimeSettings& time);
Settings GetSettings(KOzaGlobalCameraSettings& cameras);
Settings GetSettings(KStreamOptionsBase& options);
Settings GetSettings(KStreamOptionsMotion& options);
Settings GetSettings(KStreamOptionsOza& options);
/// Those of everything in the scene, behind its name.
Settings GetSettings(KOzaScene& scene);

void ChangeAll(const Settings& settings);

/// The values of settings, by name.
using SettingValues = std::vector<std::pair<std::string, std::string>>;
SettingValues GetValues(const Settings& settings);
template <typename Object> SettingValues GetValuesOf(Object& object) {
    return GetValues(GetSettings(object));
}

/// A line for each value that is another one or missing.
std::string FindDifferences(const SettingValues& expected, const SettingValues& found);

} // namespace ozaplugins_200602
