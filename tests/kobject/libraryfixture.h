#pragma once

#include "kbaselib/kbaselib.h"

#include <gtest/gtest.h>

/// A test that runs while the library is started.
class LibraryTest : public testing::Test {
protected:
    LibraryTest() { ozaplugins_200602_KBaselib::KBaseLib_Init(); }
    ~LibraryTest() override { ozaplugins_200602_KBaselib::KBaseLib_Terminate(); }
};
