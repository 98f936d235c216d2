#include "connection/connection_controller.h"
