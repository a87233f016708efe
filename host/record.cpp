#include "host/record.h"

#include <iostream>
#include <map>

namespace tavo {

namespace {

struct Failure {
    int times;
    int after;
};

std::map<std::string, Failure, std::less<>> failures;

} // namespace

std::vector<std::string>& GetPrinted() {
    static std::vector<std::string> lines;
    return lines;
}

void Print(std::string_view text) {
    GetPrinted().emplace_back(text);
    std::cerr << text << '\n';
}

void MakeFail(const std::string& name, int times, int after) { failures[name] = {times, after}; }

void ClearFailures() { failures.clear(); }

bool IsToFail(std::string_view name) {
    const auto found = failures.find(name);
    if (found == failures.end())
        return false;
    if (found->second.after-- > 0)
        return false;
    if (--found->second.times <= 0)
        failures.erase(found);
    return true;
}

} // namespace tavo
