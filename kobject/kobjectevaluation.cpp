/*
 * Manages the blocks of evaluation state that an object keeps, each a header followed by the data
 * of its state members. StateMemberAdd gives a member its offset and enlarges existing blocks, and
 * AllocState adds blocks on demand. The lookup by member picks a block and prepares it once per
 * evaluation. All of them share mStates and mStateDataSize, and ClearStates drops the blocks so
 * that the next lookup starts afresh.
 */
#include "kobject/kobject.h"

#include "kbaselib/kalloc.h"
#include "kobject/kevaluateinfo.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace ozaplugins_200602_KBaselib {

namespace {

/// What a member's data takes beyond its own size.
constexpr int kStateMemberPadding = 12;

/// Header and zeroed data in one block; null when no memory is left.
KEvaluationState* MakeState(int dataSize) {
    auto* state = static_cast<KEvaluationState*>(
        ozaplugins_200602::OzaSdkCalloc(1, sizeof(KEvaluationState) + static_cast<std::size_t>(dataSize)));
    if (state) {
        // Marks the block as not yet prepared, since the lookup by member compares Stamp with the
        // current EvaluationId.
        state->Stamp = -1;
        state->Data = reinterpret_cast<char*>(state + 1);
    }
    return state;
}

int RoundUp(int value, int step) { return (value + step - 1) / step * step; }

// The largest of 8, 4 and 2 that divides the size: 16 gives 8, 12 gives 4, 6 gives 2 and 3 gives
// 1.
int GetAlignment(int size) {
    for (const int alignment : {8, 4, 2}) {
        if (size % alignment == 0)
            return alignment;
    }
    return 1;
}

} // namespace

bool KObject::EvaluationStateInit(KEvaluationState*, KEvaluationState*) { return true; }
bool KObject::EvaluationStateFree(KEvaluationState*) { return true; }

KEvaluationState* KObject::AllocState(int index) {
    if (!mStates)
        mStates = new KArrayTemplate<KEvaluationState*>(2);
    KEvaluationState* state;
    // Fills the gap up to the index: with one block present and index 3, blocks 1, 2 and 3 are
    // added and the last is returned. The index must not exist yet, as at least one block is
    // added.
    do {
        state = mStates ? MakeState(mStateDataSize) : nullptr;
        if (!state || mStates->Add(state) < 0) {
            ozaplugins_200602::OzaSdkFree(state);
            return nullptr;
        }
        EvaluationStateInit(state, nullptr);
    } while (mStates->GetCount() <= index);
    return state;
}

KEvaluationState* KObject::GetEvaluationState(int index) {
    return mStates && index < mStates->GetCount() ? (*mStates)[index] : AllocState(index);
}

KEvaluationState* KObject::GetEvaluationState(KEvaluateInfo* info, KStateMember* member) {
    if (!member->PerEvaluation)
        return GetEvaluationState(0);
    const KEvaluateInfo& context = info ? *info : GlobalDisplayEvaluateInfo;
    KEvaluationState* state = GetEvaluationState(context.CurrentState);
    if (!state || state->Stamp == context.EvaluationId)
        return state;

    // Looking up the reference state may append blocks, but the array holds pointers, so the
    // current block stays where it is.
    EvaluationStateInit(state, GetEvaluationState(context.ReferenceState));
    state->Stamp = context.EvaluationId;
    return state;
}

int KObject::StateMemberAdd(KStateMember* member, int size, int& out) {
    const int oldSize = mStateDataSize;
    // With 36 bytes in use, a size of 8 gives offset 40, an out value of 48 and a new total of 60.
    member->Offset = RoundUp(oldSize, GetAlignment(size));
    out = RoundUp(member->Offset + size, 4);
    mStateDataSize = out + kStateMemberPadding;

    for (int i = 0; mStates && i < mStates->GetCount(); ++i) {
        KEvaluationState* larger = MakeState(mStateDataSize);
        if (!larger) {
            // They are made anew when they are asked for.
            ClearStates();
            break;
        }
        // Only the data is carried over. The new header keeps its Stamp of -1, so a per-evaluation
        // lookup initialises the block again, and pointers to the old block become invalid.
        std::memcpy(larger->Data, (*mStates)[i]->Data, oldSize);
        ozaplugins_200602::OzaSdkFree((*mStates)[i]);
        mStates->SetAt(i, larger);
    }
    return member->Offset;
}

bool KObject::StateMemberRemove(KStateMember*) { return true; }

void KObject::ClearStates() {
    while (mStates && mStates->GetCount() > 0) {
        KEvaluationState* state = mStates->RemoveLast();
        EvaluationStateFree(state);
        ozaplugins_200602::OzaSdkFree(state);
    }
    delete std::exchange(mStates, nullptr);
}

} // namespace ozaplugins_200602_KBaselib
