// Notes the commands that a test's subject runs and answers as told.
#pragma once

#include "base/command_runner.h"

namespace vossik {

class FakeCommandRunner : public CommandRunner {
public:
    QList<Command> commands;
    std::function<CommandResult(const Command&)> answer = [](const Command&) { return CommandResult(); };

    Task<CommandResult> runChildProcess(Command command) override {
        commands += command;
        co_return answer(command);
    }
};

} // namespace vossik
