// Writes a token file with a field, a list of numbers and a nested block, and reads it back.
//
//     tokenfile [FILE]        the file to make, "box.oza" unless named

#include "token/koza.h"

#include <cstdio>

int main(int count, char** arguments) {
    const char* name = count > 1 ? arguments[1] : "box.oza";
    ozaplugins_200602::KOza file;

    // A project is written as a whole: closing tells whether all of it arrived.
    const double size[] = {2.0, 1.5, 0.25};
    const bool binary = false;
    file.ProjectCreate(name, binary);
    file.FieldWriteObjectBegin("Model", "Box", "Mesh");
    file.FieldWriteBegin("Size");
    file.FieldWriteDn(size, 3);
    file.FieldWriteEnd();
    file.FieldWriteI("Corners", 8);
    file.FieldWriteObjectEnd();
    if (!file.ProjectClose()) {
        std::fprintf(stderr, "%s: %s\n", name, file.GetLastErrorString());
        return 1;
    }

    const bool checkCRC = false;
    const bool openMainSection = true;
    if (!file.ProjectOpen(name, checkCRC, openMainSection) || !file.FieldReadBegin("Model")) {
        std::fprintf(stderr, "%s: %s\n", name, file.GetLastErrorString());
        return 1;
    }
    std::printf("%s", file.FieldReadC());
    if (file.FieldReadBlockBegin()) {
        double read[3];
        file.FieldReadDn("Size", read, size, 3);
        std::printf(": %g x %g x %g, %d corners\n", read[0], read[1], read[2], file.FieldReadI("Corners", 0));
        file.FieldReadBlockEnd();
    }
    file.FieldReadEnd();
}
