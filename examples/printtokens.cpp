// Prints any token file, field by field, the way ASCII files show them.
//
//     printtokens FILE

#include "token/koza.h"

#include <cstdio>

using ozaplugins_200602::KOza;

// Each read moves on to the next value, which is what ends the loop in PrintFields. Raw data shows
// its size alone, and types without a case of their own are read as 64-bit integers.
static void PrintValue(KOza& file) {
    switch (file.FieldReadGetType()) {
    case 'C':
        std::printf(" %c", file.FieldReadCH());
        break;
    case 'I':
        std::printf(" %d", file.FieldReadI());
        break;
    case 'S':
        std::printf(" \"%s\"", file.FieldReadC());
        break;
    case 'F':
    case 'D':
        std::printf(" %.15g", file.FieldReadD());
        break;
    case 'R': {
        int size = 0;
        file.FieldReadR(&size);
        std::printf(" (%d bytes)", size);
        break;
    }
    default:
        std::printf(" %lld", file.FieldReadLL());
    }
}

/// The fields of one list, in the order of their names.
static void PrintFields(KOza& file, int indent) {
    // Fields that share a name are printed together as its instances, so the output doesn't keep
    // the order in which different names were mixed.
    for (int field = 0; field < file.FieldGetCount(); ++field) {
        const int instances = file.FieldGetInstanceCount(file.FieldGetName(field));
        for (int instance = 0; instance < instances && file.FieldReadBegin(field, instance); ++instance) {
            std::printf("%*s%s:", indent, "", file.FieldGetName(field));
            while (file.FieldReadGetRemain() > 0)
                PrintValue(file);
            std::printf("\n");
            // A field may hold a list of its own after its values. Begin and end have to stay
            // paired, so that reading goes on in the outer list after the recursion.
            if (file.FieldReadBlockBegin()) {
                PrintFields(file, indent + 4);
                file.FieldReadBlockEnd();
            }
            file.FieldReadEnd();
        }
    }
}

int main(int count, char** arguments) {
    if (count != 2) {
        std::fprintf(stderr, "usage: printtokens FILE\n");
        return 1;
    }

    KOza file;
    const bool checkCRC = true;
    const bool openMainSection = true;
    // Also opens the main section, so PrintFields starts at the outermost fields.
    if (!file.ProjectOpen(arguments[1], checkCRC, openMainSection)) {
        std::fprintf(stderr, "%s: %s\n", arguments[1], file.GetLastErrorString());
        return 1;
    }
    PrintFields(file, 0);
}
