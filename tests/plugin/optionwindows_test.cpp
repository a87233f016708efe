#include "tests/plugin/loadedplugin.h"

#include <gmock/gmock.h>
#include <set>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class OptionWindowsTest : public LoadedPlugin {
protected:
    using Names = std::set<std::string>;

    static Names GetBoxes() {
        Names boxes;
        for (const tavo::Control& control : tavo::Windows::Get().GetControls())
            if (control.kind == "checkBox")
                boxes.insert(control.name);
        return boxes;
    }

    /// The boxes of the window that this statement opens, less those that the settings remember once they are
    /// changed and confirmed.
    Names FindForgottenBoxes(const std::string& openWindow) {
        Run(openWindow);
        Names boxes = GetBoxes();
        EXPECT_FALSE(boxes.empty());
        Run("pressButton OZATAVOBUTTON");

        // Some boxes are disabled until another one is ticked, or while it is.
        for (const Names& tried : {boxes, boxes})
            for (const std::string& box : tried) {
                Run(openWindow);
                const Settings before = ReadSettings();
                const bool isTicked = Run("checkBox -q -v " + box) == tavo::Answer{"1"};
                if (Run("checkBox -q -en " + box) == tavo::Answer{"1"})
                    Run("changeControl " + box + (isTicked ? " false" : " true"));
                Run("pressButton OZATAVOBUTTON");
                if (ReadSettings() != before)
                    boxes.erase(box);
            }
        return boxes;
    }

    const std::string file = tavo::QuoteText((directory / "a.oza").string());
};

} // namespace

TEST_F(OptionWindowsTest, EveryBoxThatIsShownHoldsWhenItIsConfirmed) {
    Run("OZAExportShowUI -v true; OZAImportShowUI -v true; OZAImportMode -v add");
    EXPECT_THAT(FindForgottenBoxes("OZAExport -f " + file), IsEmpty());

    // Pivot nodes are a matter of old files.
    Run("OZAExport -f " + file + "; changeControl OZAEXPORTVERSION OZA53_KV55; pressButton OZATAVOBUTTON");
    EXPECT_THAT(FindForgottenBoxes("OZAImport -f " + file), IsEmpty());
}
