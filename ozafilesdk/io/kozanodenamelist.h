#pragma once

#include "kbaselib/kalloc.h"
#include "ozafilesdk/nodes/kozanode.h"
#include "ozafilesdk/nodes/kozanodewalk.h"

#include <string>

namespace ozaplugins_200602 {

/// Adds the names of all nodes of the subtree that are at fault to a message, each on a line of its own.
/// Answers whether there are none.
template <typename IsAtFault>
bool ListFaultyNodeNames(KOzaNode* root, KString& message, IsAtFault isAtFault) {
    // Adding to the message itself would copy all of it for each name.
    std::basic_string<char, std::char_traits<char>, KSdkAllocator<char>> names;
    for (KOzaNodeWalk walk(root); KOzaNode* node = walk.NextNode();)
        if (isAtFault(node->GetName()))
            names.append("\n    ").append(node->GetNameWithoutNameSpacePrefix());
    message += names.c_str();
    return names.empty();
}

} // namespace ozaplugins_200602
