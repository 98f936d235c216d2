// How long tasks may go on: no longer than the services that they work for.
#pragma once

namespace vossik {

// First member of what owns all services, so that it goes last. What still waits then never goes on, as in a
// process that has ended: nothing that it would touch is there. Several count as one, which the last ends.
class TaskLife {
public:
    TaskLife();
    ~TaskLife();
    TaskLife(const TaskLife&) = delete;
    TaskLife& operator=(const TaskLife&) = delete;
};

} // namespace vossik
