// Two ways to the same objects: in this process, and over the bus.
#pragma once

#include <QDBusConnection>

#include "automation/bus/introspection.h"
#include "builder/automation/session.h"

namespace loomauto {

// Objects are given and taken by their paths alone. Failures come as automation::Error and Refusal.
class Caller {
  public:
    virtual ~Caller() = default;
    virtual QString introspect(const std::string& path) = 0;
    virtual automation::Value call(const std::string& path, const std::string& method,
                                   automation::Values arguments) = 0;
    virtual automation::Value read(const std::string& path, const std::string& property) = 0;
    virtual void write(const std::string& path, const std::string& property, automation::Value value) = 0;
};

class LocalCaller : public Caller {
  public:
    explicit LocalCaller(Session& session) : session_(session) {}
    QString introspect(const std::string& path) override {
        return automation::describe(*session_.find(path).type, "Loomwright");
    }
    automation::Value call(const std::string& path, const std::string& method, automation::Values arguments) override {
        for (automation::Value& argument : arguments) resolve(argument);
        return automation::call(session_.find(path), method, arguments);
    }
    automation::Value read(const std::string& path, const std::string& property) override {
        return automation::read(session_.find(path), property);
    }
    void write(const std::string& path, const std::string& property, automation::Value value) override {
        resolve(value);
        automation::write(session_.find(path), property, value);
    }

  private:
    void resolve(automation::Value& value) {
        if (const Object* object = value.as<Object>(); object && object->path != Object().path)
            value = session_.find(object->path);
    }
    Session& session_;
};

}  // namespace loomauto
