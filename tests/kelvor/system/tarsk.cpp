/*
 * Tests how a framework object boots as the root, serves the services bound to it and ends through
 * Release or garbage collection, and how failures are reported on the way. Functions are mostly
 * called by name through CallFunction and answer with an EKelvorResult where they can fail.
 * Project gives a test its folder, its tarsk and the collected messages, which TakeMessages hands
 * out and clears. UTestService is a service that fails on request and notes how it was released.
 * It can be set up only after the tarsk it is given has booted.
 */
#include "Source/Kelvor/system/tarsk.hpp"

#include "engine/core/log.hpp"
#include "runtime/model/data/document.hpp"
#include "tests/kelvor/system/project.hpp"

#include <boost/filesystem/operations.hpp>
#include <gtest/gtest.h>

#include <cstdlib>
#include <set>

namespace orvan
{

namespace
{

using testing::Project;

/// A service as the module has many: with a Setup that scripts call, and a function that fails.
class UTestService : public UKelvorTarskBase
{
public:
    static const UClass& StaticClass()
    {
        // The class is described once, on the first call. The quoted function names are the ones
        // that CallFunction looks up, so they have to match the calls in the tests.
        static const UClass type =
            declare::Class<UTestService, UKelvorTarskBase>({"/Script/Test", "service"}, "Service")
                .Function("Setup", &UTestService::Setup, "result, tarsk")
                .Function("Fail", &UTestService::Fail, "result");
        return type;
    }

    // The service's own last step goes to TrySetup as finish. When it raises, the caller gets a
    // failed result and a report, and the service stays invalid, so Setup can be tried again.
    void Setup(EKelvorResult& result, UKelvorTarsk* tarsk)
    {
        const auto finish = [&]
        {
            if (isFailing)
                ORVAN_RAISE(rt::diag::RuntimeError, "no such file");
        };
        kelvor::TrySetup(result, this, tarsk, finish, "Setup of a service");
    }

    int Fail(EKelvorResult& result)
    {
        return kelvor::Try(
            result, this, []() -> int { ORVAN_RAISE(rt::diag::LogicError, "failure on demand"); },
            "Fail of a service");
    }

    // IsValid has to be asked before the base class releases, because the service is invalid
    // afterwards. A true hadFramework thus shows that the framework was still there at that
    // moment.
    void Release() override
    {
        hadFramework = IsValid();
        ++releases;
        UKelvorTarskBase::Release();
    }

    bool isFailing = false; // in its Setup
    bool hadFramework = false;
    int releases = 0;
};

TEST(Tarsk, BootsAndReleasesTheRoot)
{
    Project project;
    EXPECT_EQ(UKelvorTarsk::GetRoot(), nullptr);
    EXPECT_FALSE(CallFunction<bool>(project.tarsk.Get(), "IsValid"));
    ASSERT_EQ(project.Boot(), EKelvorResult::then) << project.messages;
    EXPECT_EQ(CallFunction<UKelvorTarsk*>(UKelvorTarsk::StaticClass(), "GetRoot"), project.tarsk.Get());
    EXPECT_TRUE(CallFunction<bool>(project.tarsk.Get(), "IsValid"));
    // Booting puts the tarsk into the root set, so a collection leaves it alone until
    // RemoveFromRoot or Release.
    CollectGarbage();
    EXPECT_TRUE(IsLive(project.tarsk.Get()));

    // A second boot is refused and reported, with the signature of the failing function as the
    // context.
    EXPECT_EQ(project.Boot(), EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: root object is already initialized.|");
    EXPECT_TRUE(project.lastContext.starts_with("void UKelvorTarsk::Setup(")) << project.lastContext;

    CallFunction(project.tarsk.Get(), "Release");
    // A repeated Release has to be harmless, and the same object can boot once more after it.
    CallFunction(project.tarsk.Get(), "Release");
    EXPECT_EQ(UKelvorTarsk::GetRoot(), nullptr);
    EXPECT_FALSE(project.tarsk->IsValid());
    EXPECT_EQ(project.Boot(), EKelvorResult::then) << "again";
    EXPECT_EQ(project.TakeMessages(), "");
    EXPECT_NE(project.folder.Read("log.txt").find("Tarsk setup."), std::string::npos);
}

TEST(Tarsk, FindsTheProjectsFolders)
{
    Project project;
    boost::filesystem::create_directories(project.folder / "Tarsk/cfg");
    boost::filesystem::create_directories(project.folder / "Tarsk/log");
    project.folder.Write("Tarsk/cfg/system.tyn", "Runtime: {Filesystem: {AssetsDirectory: .}}");
    TArray<std::uint8_t> bootstrap;
    // The default configuration is made as bytes that Setup takes. It has to lead to the
    // system.tyn in Tarsk/cfg and put the log into Tarsk/log.
    CallFunction(UKelvorTarsk::StaticClass(), "MakeDefaultBootstrapConfiguration", bootstrap);
    EKelvorResult result{};
    CallFunction(project.tarsk.Get(), "Setup", result, bootstrap);
    EXPECT_EQ(result, EKelvorResult::then) << project.messages;
    EXPECT_TRUE(boost::filesystem::exists(project.folder / "Tarsk/log/system.log"));
    EXPECT_EQ(std::getenv("ORVAN_KELVOR_PATH"), project.folder.Path().string());
    EXPECT_EQ(std::string(std::getenv("ORVAN_KELVOR_TOKEN")).size(), 8u);
}

TEST(Tarsk, ReportsAMissingConfiguration)
{
    Project project;
    // Boot needs this file. A failed boot must leave no root behind, or the next one would be
    // refused as a second root.
    boost::filesystem::remove(project.folder / "system.tyn");
    EXPECT_EQ(project.Boot(), EKelvorResult::failed);
    EXPECT_NE(project.messages, "");
    EXPECT_FALSE(project.tarsk->IsValid());
    EXPECT_EQ(UKelvorTarsk::GetRoot(), nullptr);
}

TEST(Tarsk, ReleasesWhatUsesTheFrameworkFirst)
{
    Project project;
    ASSERT_EQ(project.Boot(), EKelvorResult::then) << project.messages;
    EKelvorResult result{};
    project.folder.Write("sub.tyn", "Own: setting");
    // The sub-framework reads its own file, but its reports reach the same handler as those of its
    // parent, as the check of the messages below shows.
    UKelvorTarsk* const sub = CallFunction<UKelvorTarsk*>(project.tarsk.Get(), "Create", result,
                                                          FPaths::projectUserDir + "/sub.tyn");
    ASSERT_EQ(result, EKelvorResult::then) << project.messages;
    UTestService* const service = NewObject<UTestService>();
    UTestService* const subService = NewObject<UTestService>();
    CallFunction(service, "Setup", result, project.tarsk.Get());
    CallFunction(subService, "Setup", result, sub);
    EXPECT_EQ(result, EKelvorResult::then);
    CallFunction(subService, "Fail", result);
    EXPECT_EQ(result, EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: failure on demand.|") << "bound like the parent's";
    EXPECT_EQ(Text(Resolve(Fetch<TagTree>(sub->GetFramework()->Objects()), rt::bits::ttree::Tag("Own"))),
              "setting");

    // Only the parent is released here, and the rest has to follow: one release for each service
    // makes 2, both while they were still valid, and the sub-framework ends too.
    CallFunction(project.tarsk.Get(), "Release");
    EXPECT_EQ(service->releases + subService->releases, 2);
    EXPECT_TRUE(service->hadFramework && subService->hadFramework);
    EXPECT_FALSE(service->IsValid() || sub->IsValid());
    EXPECT_EQ(CallFunction<UKelvorTarsk*>(service, "GetTarsk"), nullptr);
    // Without a framework GetTarsk answers with null, while GetObjectTree has no such answer and
    // throws.
    EXPECT_THROW(service->GetObjectTree(), rt::diag::ValueError);
}

TEST(Tarsk, SetsUpAgainWhatHasFailed)
{
    Project project;
    UTestService* const service = NewObject<UTestService>();
    const auto setUp = [&]
    {
        EKelvorResult result{};
        CallFunction(service, "Setup", result, project.tarsk.Get());
        return result;
    };
    EXPECT_EQ(setUp(), EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: Tarsk system object is invalid.|") << "not set up";
    ASSERT_EQ(project.Boot(), EKelvorResult::then) << project.messages;

    // Now the framework is fine and the service's own last step fails. The service must not stay
    // bound, or the next attempt would be refused as already initialized.
    service->isFailing = true;
    EXPECT_EQ(setUp(), EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: no such file.|");
    EXPECT_FALSE(service->IsValid());

    // The handler runs while the failed attempt is still being reported, and sets the service up
    // with success. The outer call still returns failed, but the service ends up valid. So a
    // failed attempt has to be undone before its report goes out, or it would undo the inner
    // success.
    project.onReport = [&]
    {
        service->isFailing = false;
        EXPECT_EQ(setUp(), EKelvorResult::then) << "from inside the report's handler";
    };
    EXPECT_EQ(setUp(), EKelvorResult::failed);
    // Left in place, the handler would run at the next failure too, where its own attempt can't
    // succeed because the service is already set up.
    project.onReport = nullptr;
    EXPECT_TRUE(service->IsValid());

    project.TakeMessages();
    EXPECT_EQ(setUp(), EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: base object is already initialized.|");
    EXPECT_TRUE(service->IsValid());
}

TEST(Tarsk, GoesWithEverythingInOneCollection)
{
    Project project;
    ASSERT_EQ(project.Boot(), EKelvorResult::then) << project.messages;
    project.folder.Write("sub.tyn", "Own: setting");
    EKelvorResult result{};
    // A weak pointer, so that the test itself doesn't keep the sub-framework alive.
    TWeakObjectPtr<UKelvorTarsk> sub = CallFunction<UKelvorTarsk*>(project.tarsk.Get(), "Create", result,
                                                                   FPaths::projectUserDir + "/sub.tyn");
    for (UKelvorTarsk* const tarsk : {project.tarsk.Get(), sub.Get()})
    {
        UTestService* const service = NewObject<UTestService>();
        CallFunction(service, "Setup", result, tarsk);
        EXPECT_EQ(result, EKelvorResult::then);
    }

    // Once the parent is out of the root set, a single collection has to take both frameworks,
    // although services are bound to them. GetEvenIfDying gives null only when the objects are
    // really gone, not just marked.
    project.tarsk->RemoveFromRoot();
    CollectGarbage();
    EXPECT_EQ(project.tarsk.GetEvenIfDying(), nullptr);
    EXPECT_EQ(sub.GetEvenIfDying(), nullptr);
}

TEST(Tarsk, ReportsNeverGoRound)
{
    Project project;
    ASSERT_EQ(project.Boot(), EKelvorResult::then) << project.messages;
    UTestService* const service = NewObject<UTestService>();
    EKelvorResult result{};
    CallFunction(service, "Setup", result, project.tarsk.Get());
    // The handler causes a second failure while the first is being reported. That one still
    // returns failed but adds no message, which would otherwise call the handler again without
    // end.
    project.onReport = [&]
    {
        EKelvorResult inner{};
        CallFunction(service, "Fail", inner);
        EXPECT_EQ(inner, EKelvorResult::failed);
        // Not a std::exception on purpose: whatever a handler throws must not come out of the call
        // that reported.
        throw 1;
    };
    CallFunction(service, "Fail", result);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: failure on demand.|");
    project.onReport = nullptr;
    // Reporting has to work again after the throw, so the mark of a running report must be cleared
    // on that way out as well.
    CallFunction(service, "Fail", result);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: failure on demand.|");
}

TEST(Tarsk, KeepsTheLogShortWhenAScriptFailsAgainAndAgain)
{
    Project project;
    ASSERT_EQ(project.Boot(), EKelvorResult::then) << project.messages;
    UTestService* const service = NewObject<UTestService>();
    EKelvorResult result{};
    CallFunction(service, "Setup", result, project.tarsk.Get());
    constexpr std::size_t kCalls = 3000;
    for (std::size_t call = 0; call < kCalls; ++call)
        CallFunction(service, "Fail", result);
    CallFunction(project.tarsk.Get(), "Release");
    const std::string log = project.folder.Read("log.txt");
    std::size_t told = 0;
    // Counts the places where the text occurs. Of 3000 failures at least one must be in the log,
    // but fewer than 1500 places may name it.
    for (std::size_t place = log.find("failure on demand"); place != log.npos;
         place = log.find("failure on demand", place + 1))
        ++told;
    EXPECT_GT(told, 0u);
    EXPECT_LT(told, kCalls / 2);
}

TEST(Tarsk, ReportsToFilesWithoutAFramework)
{
    Project project;
    std::string log;
    // The old output is kept and put back below, before the local string that the new one writes
    // to goes away.
    const FLogOutput output =
        std::exchange(GLogOutput, [&](const FLogCategory&, ELogVerbosity, std::string_view text)
                      { log.append(text) += '\n'; });
    UTestService* const service = NewObject<UTestService>();
    // The same failure three times may leave only one message file. The multiset below would show
    // a second one, where a set would hide it.
    for (int call = 0; call < 3; ++call)
    {
        EKelvorResult result{};
        CallFunction(service, "Fail", result);
        EXPECT_EQ(result, EKelvorResult::failed);
    }
    EKelvorResult result{};
    // The cast gives the null pointer the type of the parameter.
    CallFunction(service, "Setup", result, static_cast<UKelvorTarsk*>(nullptr));
    GLogOutput = output;

    std::multiset<std::string> messages;
    for (const auto& entry : boost::filesystem::directory_iterator(project.folder.Path()))
    {
        const std::string name = entry.path().filename().string();
        if (name.starts_with("orvan-ub-error-message"))
            messages.insert(project.folder.Read(name));
        if (name.starts_with("orvan-ub-error-details"))
        {
            // The log has to name the file with the details, or nobody would find it.
            EXPECT_NE(log.find(name), log.npos);
        }
    }
    EXPECT_EQ(messages, (std::multiset<std::string>{"Error occurred: Tarsk system object is invalid.",
                                                    "Error occurred: failure on demand."}));
    EXPECT_TRUE(log.starts_with("Error occurred: failure on demand. The details are in ")) << log;
}

} // namespace

} // namespace orvan
