#pragma once
#include "cmake/precompiled.h"
#include <QtWidgets>
