#include "src/update/commands/feedback_commands.h"

namespace qv::update {

void add_feedback_commands(commands::Commands& commands, const Feedback& feedback) {
    commands.implement("catalog", "feedbackSend",
                       [feedback](std::string report) { return feedback.send_feedback(std::move(report)); });
}

}  // namespace qv::update
