#pragma once

/// The classes that are stored although no manager owns their objects.
namespace ozaplugins_200602_KBaselib {

bool RegisterNonManagedPersistentClass(int classId);
/// A class may be named before it registers itself. The text has to stay until the next question.
bool RegisterNonManagedPersistentClass(const char* className);
bool IsNonManagedPersistentClass(int classId);
int GetNumNonManagedPersistentClasses();
/// In ascending order; 0 when there are fewer.
int GetNthNonManagedPersistentClass(int n);
bool UnregisterAllNonManagedPersistentClasses();

} // namespace ozaplugins_200602_KBaselib
