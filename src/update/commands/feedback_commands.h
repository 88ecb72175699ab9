// feedbackSend of the module "catalog".
#pragma once

#include "src/commands/registry/commands.h"
#include "src/update/feedback/feedback.h"

namespace qv::update {

void add_feedback_commands(commands::Commands& commands, const Feedback& feedback);

}  // namespace qv::update
