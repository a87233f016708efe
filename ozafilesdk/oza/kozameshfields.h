#pragma once

#include "ozafilesdk/geometry/kozalayer.h"
#include "ozafilesdk/geometry/kozamesh.h"

namespace ozaplugins_200602 {

// Names and numbers of geometry blocks, for both directions.

/// The blocks of layer elements.
template <typename Element> inline constexpr const char* kElementBlock = nullptr;
template <> inline constexpr const char* kElementBlock<KOzaLayerElementNormal> = "LayerElementNormal";
template <> inline constexpr const char* kElementBlock<KOzaLayerElementMaterial> = "LayerElementMaterial";
template <> inline constexpr const char* kElementBlock<KOzaLayerElementTexture> = "LayerElementTexture";
template <>
inline constexpr const char* kElementBlock<KOzaLayerElementPolygonGroup> = "LayerElementPolygonGroup";
template <> inline constexpr const char* kElementBlock<KOzaLayerElementUV> = "LayerElementUV";
template <> inline constexpr const char* kElementBlock<KOzaLayerElementVertexColor> = "LayerElementColor";

/// Before version 6, the mappings of further texture layers have numbers of their own.
struct TextureMode {
    int Number;
    KOzaLayerElement::EMappingMode Mapping;
};
inline constexpr TextureMode kTextureModes[] = {
    {0, KOzaLayerElement::eNone}, {2, KOzaLayerElement::eAllSame}, {6, KOzaLayerElement::eByPolygon}};

/// So do those of their UVs, together with the way in which these are found.
struct UVMode {
    int Number;
    KOzaLayerElement::EMappingMode Mapping;
    KOzaLayerElement::EReferenceMode Reference;
};
inline constexpr UVMode kUVModes[] = {
    {3, KOzaLayerElement::eByControlPoint, KOzaLayerElement::eDirect},
    {4, KOzaLayerElement::eByControlPoint, KOzaLayerElement::eIndexToDirect},
    {7, KOzaLayerElement::eByPolygonVertex, KOzaLayerElement::eDirect},
    {8, KOzaLayerElement::eByPolygonVertex, KOzaLayerElement::eIndexToDirect},
};

/// The parametric description of a mesh.
struct ParametricCount {
    const char* Name;
    int KOzaMesh::KParametricDescription::*Count;
    bool KOzaMesh::KParametricDescription::*Flag;
};
inline constexpr ParametricCount kParametricCounts[] = {
    {"UExtendedCount", &KOzaMesh::KParametricDescription::mUExtendedCount, nullptr},
    {"UClosed", nullptr, &KOzaMesh::KParametricDescription::mUClosed},
    {"UTopCap", nullptr, &KOzaMesh::KParametricDescription::mUTopCap},
    {"UStep", &KOzaMesh::KParametricDescription::mUStep, nullptr},
    {"UCount", &KOzaMesh::KParametricDescription::mUCount, nullptr},
    {"VExtendedCount", &KOzaMesh::KParametricDescription::mVExtendedCount, nullptr},
    {"VClosed", nullptr, &KOzaMesh::KParametricDescription::mVClosed},
    {"VTopCap", nullptr, &KOzaMesh::KParametricDescription::mVTopCap},
    {"VStep", &KOzaMesh::KParametricDescription::mVStep, nullptr},
    {"VCount", &KOzaMesh::KParametricDescription::mVCount, nullptr},
};

} // namespace ozaplugins_200602
