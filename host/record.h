#pragma once

#include <string>
#include <string_view>
#include <vector>

/// What a test can see and steer beside the scene: the host's messages, and calls that are to fail.
namespace tavo {

/// Shows a line to the user: it goes to the standard error output and into the record.
void Print(std::string_view text);
/// Every line printed so far; a test may clear it.
std::vector<std::string>& GetPrinted();

/// Makes the next `times` calls of that name fail, after letting `after` of them pass. A name is that of a
/// script command ("setAttr") or of an operation of the plug-in interface ("MFnMesh::create"), which an
/// inherited one counts under its base: "MFnGeometryFilter::setEnvelope" for any deformer.
///
/// A failure that no call met was never tested: it is printed, and the program ends with status 1.
void MakeFail(const std::string& name, int times = 1, int after = 0);
void ClearFailures();
/// Asked once by every command and operation as it begins.
bool IsToFail(std::string_view name);
/// Whether any call is to fail; saves looking for a name.
bool HasFailures();

} // namespace tavo
