#pragma once

#include "ozafilesdk/kozaexporter.h"

#include <cstdint>
#include <set>
#include <string>

// The files of whole scenes that the fuzzers of the reader and of the plug-in's import begin with.

void SaveScene(ozaplugins_200602::KOzaScene& scene, const std::string& path,
               ozaplugins_200602::KOzaExporter::EFileFormat format, bool withCharacters = true);

/// Writes files of all forms into the folder, and answers the words of the ASCII ones. They are small, since
/// it is their size that takes the time.
std::set<std::string> WriteSceneSeeds(const std::string& folder);

/// Writes what the fuzzer made up. Names of files in it lead nowhere else: no separator stands before another
/// character.
void WriteSceneFile(const std::string& path, const std::uint8_t* data, std::size_t size);
