/*
 * Creates, removes, reads and writes the animation channels that rows describe. Add builds the
 * channels with their curves first and writes the properties in a second pass, because telling of
 * a property can run foreign code. Reading takes the curve of the default take and falls back to
 * the property. Writing changes the curves of the current and the default take, and leaves it to
 * the property, where there is one, to announce the change at the end.
 */
#include "ozafilesdk/nodes/kozachannels.h"

#include <algorithm>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

constexpr const char* kComponentNames[] = {"X", "Y", "Z"};
constexpr float kComponentColors[][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

/// The properties of an object have up to four components.
constexpr int kMaxValueCount = 4;

// With one component the curve sits on the channel itself, with more on the child named after the
// component. A null channel gives null, so callers may pass on the result of a search that found
// nothing.
KFCurve* GetCurve(const KFCurveNode* channel, const KOzaChannelRow& row, int component) {
    if (channel && row.ComponentCount > 1)
        channel = channel->Get(channel->Find(kComponentNames[component]));
    return channel ? channel->FCurveGet() : nullptr;
}

/// Makes what the take lacks of a channel.
KFCurveNode* FindOrCreate(const KOzaChannelRow& row, const KOzaTakeNode& takeNode) {
    KFCurveNode* channel = row.Find(takeNode);
    if (!channel) {
        channel = KFCurveNodeCreate(row.Name, row.DataType ? *row.DataType : nullptr, row.LayerType, 0);
        takeNode.GetKFCurveNode()->Add(channel);
    }
    // A channel that was there already is completed as well: it gets the children, or the single
    // curve, that it lacks.
    for (int i = 0; i < row.ComponentCount; ++i) {
        if (row.ComponentCount > 1)
            channel->FindOrCreate(kComponentNames[i]);
        else if (!channel->FCurveGet())
            channel->FCurveSet(KFCurveCreate());
    }
    return channel;
}

} // namespace

KFCurveNode* KOzaChannelRow::Find(const KOzaTakeNode& takeNode) const {
    // A user's property may have the name too, but not the type.
    const KFCurveNode* root = takeNode.GetKFCurveNode();
    // Only the direct children of the take's root are searched, and the first match wins. Case
    // does not count, so "fog" answers to a row named "Fog"; without a DataType the name alone
    // decides.
    for (int i = 0; i < root->GetCount(); ++i) {
        KFCurveNode* channel = root->Get(i);
        if ((!DataType || channel->GetDataType() == *DataType) &&
            kCompareNoCase(channel->GetName(), Name) == 0)
            return channel;
    }
    return nullptr;
}

KProperty* KOzaChannels::FindProperty(const KOzaChannelRow& row) const {
    return mProperties ? mProperties->FindPropertyByName(row.PropertyName ? row.PropertyName : row.Name)
                       : nullptr;
}

void KOzaChannels::Add(KOzaTakeNode& takeNode, std::span<const KOzaChannelRow> rows) const {
    // Only the curves of the default take are tied to properties. In another take they get their
    // start values and the properties stay untouched.
    const bool isBound = mContainer && mProperties && takeNode.IsDefaultTake();
    for (const KOzaChannelRow& row : rows) {
        KFCurveNode* channel = FindOrCreate(row, takeNode);
        KProperty* property = FindProperty(row);
        if (row.StartsWithProperty)
            UpdateDefaultValuesWithProperty(channel, property);

        for (int i = 0; i < row.ComponentCount; ++i) {
            KFCurve* curve = GetCurve(channel, row, i);
            curve->SetColor(row.ComponentCount > 1 ? kComponentColors[i] : row.Color);
            // A bound curve is set quietly because its property speaks for it in the second pass.
            // An unbound one has no such follower and uses the plain SetValue.
            if (!row.StartsWithProperty && isBound)
                SetValueQuietly(curve, row.Start[i]);
            else if (!row.StartsWithProperty)
                curve->SetValue(static_cast<float>(row.Start[i]));
            if (isBound)
                mContainer->RegisterDefaultTakeCallback(property, i, curve);
        }
    }
    if (!isBound)
        return;

    // Now the properties follow. Whoever hears of one may destroy the object or its takes.
    KPlugWatch watch(mProperties, mContainer->GetPropertyHandler());
    for (const KOzaChannelRow& row : rows) {
        if (row.StartsWithProperty || !watch.IsAlive())
            continue;
        // As many digits as the curves have.
        double values[std::size(row.Start)];
        // The nearest float to a start of 0.1 is about 0.1000000015, and the property gets that
        // number too, so that it equals its curve.
        std::transform(std::begin(row.Start), std::end(row.Start), values,
                       [](double value) { return static_cast<float>(value); });
        SetValues(row, values);
    }
}

void KOzaChannels::Remove(KOzaTakeNode& takeNode, std::span<const KOzaChannelRow> rows) const {
    for (const KOzaChannelRow& row : rows) {
        // A curve that was taken out of the channel may live on, but the property may not.
        KProperty* property = FindProperty(row);
        // Add binds only in the default take, so in other takes there is nothing to undo and the
        // channel is just deleted.
        if (mContainer && property && takeNode.IsDefaultTake())
            mContainer->UnbindProperty(*property);
        if (KFCurveNode* channel = row.Find(takeNode))
            takeNode.GetKFCurveNode()->Delete(channel);
    }
}

double KOzaChannels::GetValue(const KOzaChannelRow& row) const {
    double values[kMaxValueCount];
    GetValues(row, values);
    return values[0];
}

void KOzaChannels::GetValues(const KOzaChannelRow& row, double* values) const {
    const KOzaTakeNode* takeNode = mContainer ? mContainer->GetDefaultTakeNode() : nullptr;
    const KFCurveNode* channel = takeNode ? row.Find(*takeNode) : nullptr;
    for (int i = 0; i < row.ComponentCount; ++i) {
        if (const KFCurve* curve = GetCurve(channel, row, i)) {
            values[i] = curve->GetValue();
            continue;
        }
        // Four wide whatever the row has, since the property fills in as many components as its
        // own type holds. The zeros are the answer when there is no property.
        double propertyValues[kMaxValueCount] = {};
        if (KProperty* property = FindProperty(row))
            property->AsDoubleBuffer(propertyValues);
        values[i] = propertyValues[i];
    }
}

void KOzaChannels::SetValues(const KOzaChannelRow& row, const double* values) const {
    KProperty* property = FindProperty(row);
    const KOzaTakeNode* takeNode = mContainer ? mContainer->GetDefaultTakeNode() : nullptr;
    const KFCurveNode* channel = takeNode ? row.Find(*takeNode) : nullptr;
    const int current = mContainer ? mContainer->GetCurrentTakeNodeIndex() : 0;
    // Index 0 is left out because the default take is written through its own channel below.
    const KFCurveNode* currentChannel = current > 0 ? row.Find(*mContainer->GetTakeNode(current)) : nullptr;

    // Only the property tells of the change, last and once: whoever hears of it may destroy the object.
    for (int i = 0; i < row.ComponentCount; ++i) {
        SetValueQuietly(GetCurve(currentChannel, row, i), values[i]);
        KFCurve* curve = GetCurve(channel, row, i);
        // Without a property nobody else would announce the change, so then the curve does it
        // itself.
        if (curve && property)
            SetValueQuietly(curve, values[i]);
        else if (curve)
            curve->SetValue(static_cast<float>(values[i]));
    }
    if (property) {
        // The fourth component stays 1 when the row has fewer: a row of three with 0.2, 0.4 and
        // 0.6 hands over 0.2, 0.4, 0.6 and 1.
        double propertyValues[kMaxValueCount] = {0, 0, 0, 1};
        std::copy_n(values, row.ComponentCount, propertyValues);
        property->SetDoubleBuffer(propertyValues);
    }
}

} // namespace ozaplugins_200602
