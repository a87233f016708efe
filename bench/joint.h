/*
 * Builds a KObject subclass with seventy double properties from one macro list, expanded twice:
 * once for the members with their accessors, once for the row table that the constructor declares.
 * Both expansions share the list, so members and rows stay in step.
 */
#pragma once

#include "kobject/kpropertytable.h"

namespace ozaplugins_200602_KBaselib {

#define K_TEN(Row, Tens)                                                                                     \
    Row(P##Tens##0) Row(P##Tens##1) Row(P##Tens##2) Row(P##Tens##3) Row(P##Tens##4) Row(P##Tens##5)          \
        Row(P##Tens##6) Row(P##Tens##7) Row(P##Tens##8) Row(P##Tens##9)
// Seven tens give P00 to P69: K_TEN(Row, 3) pastes P, 3 and a digit into P30 to P39.
#define K_SEVENTY(Row)                                                                                       \
    K_TEN(Row, 0) K_TEN(Row, 1) K_TEN(Row, 2) K_TEN(Row, 3) K_TEN(Row, 4) K_TEN(Row, 5) K_TEN(Row, 6)

/// As large as a node's property handler.
class Joint : public KObject {
    K_DECLARE_CLASS(Joint, KObject)
public:
    Joint();
#define K_MEMBER(Name)                                                                                       \
    KPropertyTemplate<double> Name;                                                                          \
    void Name##Set(double value) { Name.SetStoredValue(value); }                                             \
    double Name##Get() { return Name.GetStoredValue(); }
    K_SEVENTY(K_MEMBER)
};

K_DEFINE_CLASS(Joint, KObject)

#define K_JOINT_PROPERTY(Name) K_PROPERTY(Joint, Name),
inline const KPropertyRow kJointProperties[] = {K_SEVENTY(K_JOINT_PROPERTY)};

inline Joint::Joint() { DeclareProperties(*this, kJointProperties); }

} // namespace ozaplugins_200602_KBaselib
