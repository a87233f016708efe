#pragma once

#include "kbaselib/kxmatrix.h"
#include "ozafilesdk/collada/daeelement.h"
#include "ozafilesdk/nodes/kozacolor.h"

/// The numbers and names in the texts of a COLLADA document.
///
/// Reading never fails: what is no number is 0, and text behind a number, up to the next white space, belongs
/// to it. Real numbers have the precision of a float, since that is what the elements hold. No number is
/// infinite: 0 stands for what no float holds.
namespace ozaplugins_200602 {

// One token each. The cursor moves behind it and the white space that follows.

/// Digits and minus signs count, and whatever else stands among them is passed over.
int strtoint(const char** cursor);
double strtodouble(const char** cursor);
/// An empty text at the end.
KString strtostring(const char** cursor);

/// Sixteen numbers, which texts list by columns of the SDK's matrix.
void strtomatrix(const char*& cursor, KOzaXMatrix& matrix);
KString matrixToString(const KOzaXMatrix& matrix);

/// Red, green, blue and, where there is one, alpha, as they are; white without a text.
KOzaColor strtocolor(const char* text);

// All values of a text. They go into the items that the array has, then behind them; the answer is their
// number. A null text changes nothing.

int strtoints(const char* text, KArrayTemplate<int>& values);
int strtodoubles(const char* text, KArrayTemplate<double>& values);
int strtovectors(const char* text, KArrayTemplate<KOzaVector2>& values);
/// Three numbers each; w is 0.
int strtovectors(const char* text, KArrayTemplate<KOzaVector4>& values);
int strtorgbs(const char* text, KArrayTemplate<KOzaColor>& values);
int strtorgbas(const char* text, KArrayTemplate<KOzaColor>& values);
/// New strings, which are the caller's. What an item held before is not released.
int strtostrings(const char* text, KArrayTemplate<KString*>& values);
void strtomatrices(const char* text, KArrayTemplate<KOzaXMatrix>& values);

// All values of a "source": as many as its accessor counts, or as its text holds where these are more. Those
// beyond the text are 0. A count that the text can't hold is not believed.

void ImportSource(xmlNode* source, KArrayTemplate<double>& values);
void ImportSource(xmlNode* source, KArrayTemplate<KOzaVector2>& values);
void ImportSource(xmlNode* source, KArrayTemplate<KOzaVector4>& values);
/// No name is null, and all are the caller's.
void ImportSource(xmlNode* source, KArrayTemplate<KString*>& values);
/// Of three or four numbers each; with any other stride the array stays as it is.
void ImportSource(xmlNode* source, KArrayTemplate<KOzaColor>& values);
void ImportSource(xmlNode* source, KArrayTemplate<KOzaXMatrix>& values);

/// Seconds, in full precision: those of a float would move keys off their frames.
void ImportTimes(xmlNode* source, KArrayTemplate<double>& seconds);

} // namespace ozaplugins_200602
