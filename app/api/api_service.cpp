#include "api/api_service.h"

#include "api/action_catalogue.h"
#include "api/airport_service.h"
