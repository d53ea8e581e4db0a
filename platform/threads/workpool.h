// WorkPool deals the pieces of a job to all cores and returns when every piece is done. The caller works along, so a
// job inside a job can't block. The first exception of a piece stops the rest and is thrown again in the caller.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

namespace platform {

class WorkPool {
  public:
    // 0: as many threads as there are cores (MIRVANE_THREADS names another number); fewer if the system refuses some.
    explicit WorkPool(unsigned threads = 0);
    ~WorkPool();

    // The pool of the process, started on first use.
    static WorkPool& shared();

    unsigned threads() const;
    // Calls work(piece, worker) once for each piece from 0 to pieces - 1; `worker` is below threads() and no two
    // pieces that run at once share it, so it may index scratch memory.
    void run(std::size_t pieces, const std::function<void(std::size_t piece, unsigned worker)>& work);

  private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace platform
