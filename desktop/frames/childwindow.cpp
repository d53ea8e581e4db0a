#include "desktop/frames/childwindow.h"
