#pragma once

#include "ozafilesdk/nodes/kozatakenodecontainer.h"

#include <span>

namespace ozaplugins_200602 {

/// One channel that an object has in each of its takes, and the property that it animates.
///
///     constexpr KOzaChannelRow kFog = {.Name = "Fog", .Start = {50}, .Color = {0.82f, 0.38f, 0.1f}};
///     constexpr KOzaChannelRow kAmbient = {.Name = "Ambient",
///                                          .DataType = &KDataTypeColor::DataType,
///                                          .LayerType = KFCL_ADD,
///                                          .ComponentCount = 3,
///                                          .StartsWithProperty = true};
struct KOzaChannelRow {
    const char* Name;
    /// Only for channels that files store with a type.
    KDataType* const* DataType = nullptr;
    int LayerType = 0;
    /// 1 for a curve of the channel itself, 3 for the children "X", "Y" and "Z" with a curve each.
    int ComponentCount = 1;

    /// What the curves, and with them the property, begin with.
    double Start[3] = {};
    /// Instead, the curves begin with the property's value, which keeps all its digits.
    bool StartsWithProperty = false;

    /// How the curve is drawn; those of three components are red, green and blue.
    float Color[3] = {0.75f, 0, 0};
    /// Where it differs from the channel's name.
    const char* PropertyName = nullptr;

    /// Null when the take does not have the channel.
    KFCurveNode* Find(const KOzaTakeNode& takeNode) const;
};

/// The channels of one object, and the values that the object has while nothing moves it. It only refers to
/// the object, so make it where you need it:
///
///     KOzaChannels(GetNode(), mProperties).SetValue(kFog, 20.0);
class KOzaChannels {
public:
    /// The container is null for an attribute on no node, the properties for channels without any.
    explicit KOzaChannels(KOzaTakeNodeContainer* container, KObject* properties = nullptr)
        : mContainer(container), mProperties(properties) {}

    /// For AddChannels. What the take has already is used, and begins anew. In the default take the curves
    /// are bound to the properties.
    void Add(KOzaTakeNode& takeNode, std::span<const KOzaChannelRow> rows) const;
    /// For RemoveChannels. The properties keep their values.
    void Remove(KOzaTakeNode& takeNode, std::span<const KOzaChannelRow> rows) const;

    // The values of the default take, as many as the row has components. Without curve it is the property's
    // value, without both 0.

    double GetValue(const KOzaChannelRow& row) const;
    void GetValues(const KOzaChannelRow& row, double* values) const;
    /// Writes what exists of the property, which keeps all digits, and of the curves in the default take and
    /// in the current one.
    void SetValue(const KOzaChannelRow& row, double value) const { SetValues(row, &value); }
    void SetValues(const KOzaChannelRow& row, const double* values) const;

private:
    KProperty* FindProperty(const KOzaChannelRow& row) const;

    KOzaTakeNodeContainer* mContainer;
    KObject* mProperties;
};

} // namespace ozaplugins_200602
