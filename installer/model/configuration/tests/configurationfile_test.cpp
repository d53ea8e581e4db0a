#include "installer/model/configuration/configurationfile.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <set>

#include "installer/testing/scratchmachine.h"

namespace installer {
namespace {

using Direction = ConfigurationFile::Run;

// Keeps names, and refuses the library "bad".
class Applications : public ApplicationCatalogue {
  public:
    bool has(const std::string& name) override { return parts.contains(name); }
    bool add(const std::string& name) override { return parts.try_emplace(name).second; }
    bool install(const std::string& name, const std::string& library) override {
        return !library.ends_with("bad") && parts[name].insert(library).second;
    }
    bool remove(const std::string& name) override { return parts.erase(name) > 0; }

    std::map<std::string, std::set<std::string>> parts;
};

struct Configurations : testing::Test {
    int process(const std::string& content, Direction run) {
        scratch.write("conf/site.xml", "<?xml version='1.0'?>\n<configuration>\n" + content + "</configuration>\n");
        return ConfigurationFile(scratch.machine, scratch.path("conf/site.xml"), run, "", false, &applications)
            .process();
    }
    ScratchMachine scratch;
    Applications applications;
};

constexpr char Everything[] = R"(
  <macro name="OWNER" value="Ann"/>
  <group>
    <inivalue file="site.ini" section="Site" name="Owner" value="[OWNER]"/>
    <registryvalue rootkey="HKLM" keypath="Software\Site\Deep" name="Owner" value="[$OWNER]"/>
    <registryvalue rootkey="HKLM" keypath="Software\Site" name="Seats" type="REG_DWORD" value="10"/>
  </group>
  <command application="/bin/sh" arguments="-c &quot;echo $0 >> order&quot; add" condition="ADD"/>
  <command application="/bin/sh" arguments="-c &quot;echo $0 >> order&quot; first"/>
  <command application="/bin/sh" arguments="-c &quot;echo $0 >> order&quot; remove" condition="REMOVE"/>
  <complusapplication name="Empty"/>
  <complusapplication name="Site"/><component file="one"/><component file="two"/>
)";

TEST_F(Configurations, AreAppliedInOrderAndTakenBackFromTheEnd) {
    scratch.machine.settings.createKey("HKEY_LOCAL_MACHINE\\Software\\Other");
    EXPECT_EQ(process(Everything, Direction::Apply), 0);
    const Settings& settings = scratch.machine.settings;
    EXPECT_EQ(scratch.read("conf/site.ini"), "[Site]\nOwner=Ann\n");
    EXPECT_EQ(settings.value("HKEY_LOCAL_MACHINE\\Software\\Site\\Deep", "Owner"), "Ann");
    EXPECT_EQ(settings.numberValue("HKEY_LOCAL_MACHINE\\Software\\Site", "Seats"), 10u);
    EXPECT_EQ(scratch.read("conf/order"), "add\nfirst\n");
    EXPECT_EQ(applications.parts, (decltype(applications.parts){{"Site", {"one", "two"}}}));
    EXPECT_TRUE(scratch.machine.run.configurationSucceeded);

    std::filesystem::remove(scratch.path("conf/order"));
    EXPECT_EQ(process(Everything, Direction::TakeBack), 1) << "there is no application \"Empty\"";
    EXPECT_EQ(scratch.read("conf/site.ini"), "[Site]\nOwner=Ann\n") << "values of ini files stay";
    EXPECT_FALSE(settings.keyExists("HKEY_LOCAL_MACHINE\\Software\\Site"));
    EXPECT_TRUE(settings.keyExists("HKEY_LOCAL_MACHINE\\Software\\Other"));
    EXPECT_EQ(scratch.read("conf/order"), "remove\nfirst\n");
    EXPECT_TRUE(applications.parts.empty());
}

TEST_F(Configurations, AFailedStepIsToldAndTheOthersAreDone) {
    for (const char* failing :
         {"<inivalue file='/proc/none' section='S' name='A' value='1'/>",
          "<registryvalue rootkey='HKLM' keypath='Software\\S' name='A' type='REG_BINARY' value='1'/>",
          "<command application='/bin/false'/>", "<command application='/none such'/>",
          "<command application='/bin/sleep' arguments='5' waitforexitseconds='1'/>",
          "<complusapplication name='Site'/><component file='bad'/><component file='two'/>"}) {
        scratch.machine.run.configurationSucceeded = true;
        const std::string next = "<inivalue file='next.ini' section='S' name='A' value='1'/>";
        EXPECT_EQ(process(failing + next, Direction::Apply), 1) << failing;
        EXPECT_EQ(scratch.read("conf/next.ini"), "[S]\nA=1\n");
        EXPECT_FALSE(scratch.machine.run.configurationSucceeded);
        std::filesystem::remove(scratch.path("conf/next.ini"));
    }
    EXPECT_EQ(process("<command application='/bin/false' sucessstatus='1'/>", Direction::Apply), 0);
}

TEST_F(Configurations, ThatAreCutChangeNothing) {
    const std::string whole = std::string("<configuration>") + Everything + "</configuration>";
    scratch.machine.log.setSecondPath(scratch.path("tmp/dwconfig.log"));
    const Contents before = scratch.contents();
    for (std::size_t length = 0; length < whole.size() - 1; length += 1 + length / 20) {
        scratch.write("tmp/cut.xml", whole.substr(0, length));
        EXPECT_EQ(ConfigurationFile(scratch.machine, scratch.path("tmp/cut.xml"), Direction::Apply).process(), 2)
            << length;
    }
    EXPECT_EQ(ConfigurationFile(scratch.machine, scratch.path("none.xml"), Direction::Apply).process(), 2);
    EXPECT_EQ(scratch.contents(), before);
    EXPECT_NE(scratch.read("tmp/dwconfig.log").find("on or before line 6"), std::string::npos);
}

}  // namespace
}  // namespace installer
