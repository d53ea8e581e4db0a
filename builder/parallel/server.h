// Serves the engine's requests: opens the source that it names, sends the rows with their calculated columns, closes.
#pragma once

#include <map>

#include "builder/engine/sources/read/pipe.h"
#include "builder/engine/sources/read/sourcesession.h"
#include "builder/parallel/messages.h"

namespace parallel {

class Server {
  public:
    Server(engine::Pipe& pipe, Messages& messages) : pipe_(pipe), messages_(messages) {}

    // Answers the greeting and the first request, which brings the log's name.
    bool start();
    // Serves one request. False when the conversation is over.
    bool serve();

  private:
    enum class Next : bool { End, Continue };
    struct Command;
    static const Command Commands[];

    bool readRequest();
    // The status, with the texts of all failures. A message is reported first.
    bool reply(engine::LoomDAStatus status);
    bool reply(Outcome error);

    Next openSource();
    Next closeSource();
    Next streamRows();
    Next listColumns();
    Next defineColumn();
    Next addConnection();
    Next lookUpSetting();
    Next quit();
    Next refuse();

    Outcome sendRows();
    bool sendBlock();

    engine::Pipe& pipe_;
    Messages& messages_;
    engine::LoomDARequest request_;
    std::string extra_;  // the request's second part

    engine::SourceSession source_;
    std::vector<engine::SourceSpec::Connection> connections_;
    std::optional<engine::CalculatedColumns> columns_;
    engine::Pipe::Bytes rows_;
    std::optional<engine::LoomDAControl> ended_;  // what the engine said to end the rows
};

}  // namespace parallel
