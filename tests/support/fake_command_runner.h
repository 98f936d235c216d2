// Notes the commands that a test's subject runs and answers as told.
#pragma once

#include "base/command_runner.h"

namespace vossik {

class FakeCommandRunner : public CommandRunner {
public:
    QList<Command> commands;
    std::function<CommandResult(const Command&)> answer = [](const Command&) { return CommandResult(); };

    std::optional<Task<>> obstacle; // before a command ends

    Task<CommandResult> runChildProcess(Command command) override {
        commands += command;
        if (obstacle)
            co_await *obstacle;
        co_return answer(command);
    }
};

} // namespace vossik
