/*
 * Keeps the lines printed for the user and the failures that a test orders by name. MakeFail files
 * an order, IsToFail counts it down and marks it as met, and one still unmet is reported when it
 * is replaced, cleared or the program ends.
 */
#include "host/record.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <map>

namespace tavo {

namespace {

struct Failure {
    int times;
    int after;
    bool isMet = false;
};

/// Lives as long as the program, whose end it decides.
class Failures {
public:
    ~Failures() {
        // The last check may still set mIsUnmet. _Exit skips flushing, so fflush comes before it.
        Clear();
        std::fflush(nullptr);
        if (mIsUnmet)
            std::_Exit(1);
    }

    void Set(const std::string& name, const Failure& failure) {
        // The old order is checked before it is overwritten, or it would vanish unreported.
        if (const auto old = byName.find(name); old != byName.end())
            Check(*old);
        byName[name] = failure;
    }

    void Clear() {
        std::for_each(byName.begin(), byName.end(), [this](const auto& each) { Check(each); });
        byName.clear();
    }

    std::map<std::string, Failure, std::less<>> byName;

private:
    void Check(const std::pair<const std::string, Failure>& each) {
        if (each.second.isMet)
            return;
        std::cerr << "No call met the failure that a test made for " << each.first << std::endl;
        mIsUnmet = true;
    }

    bool mIsUnmet = false;
};

Failures failures;

} // namespace

std::vector<std::string>& GetPrinted() {
    static std::vector<std::string> lines;
    return lines;
}

void Print(std::string_view text) {
    GetPrinted().emplace_back(text);
    std::cerr << text << '\n';
}

void MakeFail(const std::string& name, int times, int after) { failures.Set(name, {times, after}); }

void ClearFailures() { failures.Clear(); }

bool HasFailures() { return !failures.byName.empty(); }

bool IsToFail(std::string_view name) {
    const auto found = failures.byName.find(name);
    // `after` is used up first: with times 2 and after 1, calls pass, fail, fail, then pass again.
    if (found == failures.byName.end() || found->second.times <= 0 || found->second.after-- > 0)
        return false;
    found->second.times--;
    return found->second.isMet = true;
}

} // namespace tavo
