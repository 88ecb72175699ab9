#include "engine/dht/dht.h"
