/*
 * Sets up, nests and takes down the frameworks that scripts reach through UKelvorTarsk objects,
 * and reports what fails. Setup makes the root, of which there is one at a time; Create makes
 * further ones under a framework that is already there. Objects derived from UKelvorTarskBase bind
 * themselves to one of them and, if they use its framework, enter its list. Release goes through
 * these lists before it takes the framework apart. Exceptions go to the OnException event of a
 * live object, or into files in the log folder when there is none.
 */
#include "Source/Kelvor/system/tarsk.hpp"

#include "Source/Kelvor/system/encoding.hpp"
#include "engine/core/log.hpp"
#include "engine/core/paths.hpp"
#include "engine/object/declare.hpp"
#include "engine/object/package.hpp"
#include "runtime/bits/os/environment.hpp"
#include "runtime/bits/os/random.hpp"
#include "runtime/bits/os/scoped_change.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "runtime/system/peer.hpp"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <fstream>
#include <unordered_set>

using orvan::const_string;
using orvan::ObjectTree;
using orvan::TagTree;
using orvan::kelvor::AsBytes;
using orvan::kelvor::AsText;
using orvan::kelvor::Try;
using orvan::rt::bits::fs::CoercePath;
using orvan::rt::bits::str::CoerceFmt;
namespace diag = orvan::rt::diag;
namespace log = diag::log;
namespace ttree = orvan::rt::bits::ttree;

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "system/tarsk_010419"};

// Doesn't keep the object alive: AddToRoot in Setup does that, until Release.
TWeakObjectPtr<UKelvorTarsk> rootTarsk;

/// Eight hexadecimal digits that tell this process's files from others'.
const std::string& ProcessToken()
{
    // Drawn once, at the first call, and the same from then on.
    static const std::string token = []
    {
        std::uint32_t number;
        orvan::rt::bits::os::FillRandom(&number, sizeof number);
        std::string digits(8, '0');
        for (char& digit : digits)
        {
            // Takes the lowest four bits first, so 0x1a2b3c4d becomes d4c3b2a1. For a random
            // number the order makes no difference.
            digit = "0123456789abcdef"[number & 15];
            number >>= 4;
        }
        return digits;
    }();
    return token;
}

/// Makes the folders of the project and of the plugin known to configurations.
void SetEnvironment()
{
    const auto set = [](const char* name, const FString& folder)
    {
        // Made absolute, so that a later change of the working folder doesn't move it.
        const auto path = boost::filesystem::absolute(CoercePath(ToConstString(folder)));
        orvan::rt::bits::os::SetEnvironment(name, path.string());
    };
    set("ORVAN_KELVOR_ZET_PATH", FPaths::projectPluginsDir + "/Pellam");
    set("ORVAN_KELVOR_PATH", FPaths::projectUserDir);
    orvan::rt::bits::os::SetEnvironment("ORVAN_KELVOR_TOKEN", ProcessToken());
}

// Writes an apostrophe, the size in four bytes with the lowest first, and then the text as it is:
// "ab" becomes the apostrophe, 2, 0, 0, 0, a, b. As the size stands in front, quotes and brackets
// in a path need no escaping. It has 32 bits, so the text must be shorter than 4 GiB.
void AppendBinaryText(std::string& bytes, std::string_view text)
{
    const auto size = static_cast<std::uint32_t>(text.size());
    bytes += '\'';
    for (int shift = 0; shift < 32; shift += 8)
        bytes += static_cast<char>(size >> shift);
    bytes += text;
}

std::string MakeBootstrap(std::string_view logFile, std::string_view configurationFile)
{
    // Also done here because MakeBootstrapConfiguration takes paths from a script without setting
    // the variables itself.
    SetEnvironment();
    std::string bytes = "(Runtime.Bootstrap(Logging:";
    AppendBinaryText(bytes, logFile);
    bytes += ",Configuration:";
    AppendBinaryText(bytes, configurationFile);
    return bytes += "))";
}

/// The folder of files that come with the project, or else another one.
std::string ChooseFolder(const char* preferred, std::string_view other)
{
    // The other folder is returned without a look at whether it exists.
    return boost::filesystem::exists(CoercePath(preferred)) ? preferred : std::string(other);
}

/// Writes a file without waiting for the disk. False when that fails.
bool WriteReport(const boost::filesystem::path& path, std::string_view text)
{
    std::ofstream file(path.string());
    // Without the flush the text could still be in the stream's buffer, and a failure would show
    // only in the destructor, after the result is given.
    file << text << std::flush;
    return file.good();
}

} // namespace

// The argument's value isn't read; its type alone picks the overload.
const UEnum& StaticEnum(EKelvorResult)
{
    static const UEnum type(kHeader, "EKelvorResult", {{"then", 0}, {"failed", 1}});
    return type;
}

const UEnum& StaticEnum(EKelvorHashFunction)
{
    static const UEnum type(kHeader, "EKelvorHashFunction", {{"crc16", 0}, {"crc32", 1}, {"sha1", 2}});
    return type;
}

const UClass& UKelvorTarsk::StaticClass()
{
    using namespace declare;
    // The parameter lists name the arguments in order, with defaults after an equals sign: a
    // script that leaves out projectName passes "system".
    static const UClass type =
        Class<UKelvorTarsk, UObject>(kHeader, "KelvorTarsk", "Kelvor|Tarsk")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
            .Signature<FKelvorExceptionDelegate>("KelvorExceptionDelegate",
                                                 "context, name, message, details, category")
            .Property("OnException", &UKelvorTarsk::OnException, CPF_BlueprintAssignable)
            .Function("Create", &UKelvorTarsk::Create, "result, cfgFilePath")
            .Function("GetRoot", &UKelvorTarsk::GetRoot, "", Pure)
            .Function("IsValid", &UKelvorTarsk::IsValid, "", Pure)
            .Function("MakeBootstrapConfiguration", &UKelvorTarsk::MakeBootstrapConfiguration,
                      "bootstrapConfiguration, logFilePath, cfgFilePath", Pure)
            .Function("MakeDefaultBootstrapConfiguration", &UKelvorTarsk::MakeDefaultBootstrapConfiguration,
                      "bootstrapConfiguration, projectName=system, resolveCollisions=false",
                      Pure + Advanced("projectName, resolveCollisions"))
            .Function("Release", &UKelvorTarsk::Release, "")
            .Function("Setup", &UKelvorTarsk::Setup, "result, bootstrapConfiguration");
    return type;
}

// Null before Setup and again after the root's Release.
UKelvorTarsk* UKelvorTarsk::GetRoot()
{
    return rootTarsk.Get();
}

void UKelvorTarsk::MakeBootstrapConfiguration(TArray<std::uint8_t>& bootstrapConfiguration,
                                              const FString& logFilePath, const FString& cfgFilePath)
{
    Try(
        [&] {
            // Assigned only when the whole text is made, so the caller's array keeps its contents
            // if making it fails.
            bootstrapConfiguration =
                AsBytes(MakeBootstrap(ToConstString(logFilePath), ToConstString(cfgFilePath)));
        });
}

void UKelvorTarsk::MakeDefaultBootstrapConfiguration(TArray<std::uint8_t>& bootstrapConfiguration,
                                                     FString projectName, bool resolveCollisions)
{
    Try(
        [&]
        {
            SetEnvironment(); // which says where to look
            const std::string name(ToConstString(projectName));
            // Both folders are chosen independently: a project may bring its own configurations
            // and still log to the usual place.
            const std::string configurations =
                ChooseFolder("%ORVAN_KELVOR_PATH%/Tarsk/cfg", "%ORVAN_KELVOR_ZET_PATH%/Tarsk/cfg");
            const std::string logs =
                ChooseFolder("%ORVAN_KELVOR_PATH%/Tarsk/log", ToConstString(FPaths::projectLogDir));
            // For the name "system" this gives system.tyn and system.log, or system-{}.log when
            // collisions are to be resolved.
            bootstrapConfiguration =
                AsBytes(MakeBootstrap(logs + '/' + name + (resolveCollisions ? "-{}" : "") + ".log",
                                      configurations + '/' + name + ".tyn"));
        });
}

void UKelvorTarsk::Setup(EKelvorResult& result, const TArray<std::uint8_t>& bootstrapConfiguration)
{
    Try(result, this,
        [&]
        {
            // Tested before anything is made, so a second Setup leaves the running root untouched.
            if (GetRoot())
                ORVAN_RAISE(diag::LogicError, "root object is already initialized");
            SetEnvironment();
            Adopt(orvan::rt::CreateRootFramework(AsText(bootstrapConfiguration)), "Kelvor.System");
            // From here on the collector leaves the object alone until Release takes it out again.
            // This and the next steps come after Adopt, so a framework that fails to start doesn't
            // become the root.
            AddToRoot();
            rootTarsk = this;
            // Captures nothing: the reporter looks up the root at each failure.
            GFailureListener = [](std::string_view what)
            { orvan::kelvor::StaticReporter().HandleException(const_string::Copy(what)); };
        });
}

UKelvorTarsk* UKelvorTarsk::Create(EKelvorResult& result, const FString& cfgFilePath)
{
    return Try(result, this,
               [&]
               {
                   if (!framework_)
                       ORVAN_RAISE(diag::RuntimeError, "Tarsk system object is invalid");
                   ObjectTree& objects = framework_->Objects();
                   TagTree configuration =
                       Fetch<orvan::rt::DocSerializer>(objects).Load(CoercePath(ToConstString(cfgFilePath)));
                   std::shared_ptr<orvan::rt::Framework> framework =
                       orvan::rt::CreateSubFramework(objects, std::move(configuration));
                   // Made after the framework, so a faulty configuration leaves no object behind.
                   auto* const tarsk = orvan::kelvor::MakeObject<UKelvorTarsk>(this);
                   tarsk->Adopt(std::move(framework), "Kelvor.SubSystem");
                   // Passes on the handlers bound so far; those that the parent gets later aren't
                   // added here.
                   tarsk->OnException.Append(OnException);
                   // Drops entries whose objects are gone, or the list would grow with each call.
                   // Dying objects stay in, as they may still have to be released.
                   std::erase_if(subFrameworks_, [](const auto& other) { return !other.GetEvenIfDying(); });
                   subFrameworks_.push_back(tarsk);
                   return tarsk;
               });
}

/// Fills a new framework and takes it over, or leaves nothing behind.
void UKelvorTarsk::Adopt(std::shared_ptr<orvan::rt::Framework> framework, const const_string& loggerCategory)
{
    ObjectTree& objects = framework->Objects();
    framework->RegisterPeer(orvan::rt::CreatePeer);
    // A script that fails in every frame must not fill the disk.
    std::unique_ptr<log::Logger> logger =
        Fetch<log::LoggingController>(objects).CreateLimitedLogger(loggerCategory, "Tarsk");
    // The tree gets a bare pointer, while this object owns the logger. Release must therefore
    // unregister it before it lets the logger go.
    Register(objects, logger.get());
    log::Write(logger, log::Severity::Info, "Tarsk setup.");
    // The members are set last: an exception further up leaves the object without a framework, as
    // it was.
    logger_ = std::move(logger);
    framework_ = std::move(framework);
}

void UKelvorTarsk::Release()
{
    // This copy keeps the framework alive to the end of the function, though the member is cleared
    // half-way.
    const std::shared_ptr<orvan::rt::Framework> framework = framework_;
    if (!framework)
        return;
    log::Write(logger_, log::Severity::Info, "Destroying Tarsk.");
    ReleaseUsers(); // any of which may call this function again
    // A nested call has then done all the rest.
    if (!framework_)
        return;
    // Cleared before the framework is taken apart, so that a call from there returns at the top.
    framework_ = nullptr;
    // Also matches an object that is being destroyed, as BeginDestroy comes through here.
    if (rootTarsk.GetEvenIfDying() == this)
    {
        rootTarsk = nullptr;
        GFailureListener = nullptr;
        RemoveFromRoot();
    }
    try
    {
        ttree::Unregister<log::Logger>(framework->Objects());
        framework->DeconstructPeers();
    }
    catch (...)
    {
        HandleException("deconstruction of Tarsk framework");
    }
    // Stays until now because HandleException above still writes to it.
    logger_ = nullptr;
}

/// What was bound last goes first.
void UKelvorTarsk::ReleaseUsers()
{
    // Sub-frameworks go before the users, as they were made from this object's framework. Both
    // loops take an entry off before releasing it and look at the list anew each time, since a
    // release may change the list.
    while (!subFrameworks_.empty())
    {
        const auto subFramework = subFrameworks_.back();
        subFrameworks_.pop_back();
        if (UKelvorTarsk* const tarsk = subFramework.GetEvenIfDying())
            tarsk->Release();
    }
    while (!users_.empty())
    {
        const auto user = users_.back();
        users_.pop_back();
        if (UKelvorTarskBase* const object = user.GetEvenIfDying())
        {
            // Each user has its own Try, so one that fails doesn't keep the others from being
            // released.
            Try(this, [&] { object->Release(); });
            object->UKelvorTarskBase::Release(); // also when its own has failed half-way
        }
    }
}

void UKelvorTarsk::BeginDestroy()
{
    Release();
    UObject::BeginDestroy();
}

// Must be called while an exception is being handled, as the record and the log entry are both
// made from the current one. The log comes first, so the exception is on record even if a handler
// fails.
void UKelvorTarsk::HandleException(const const_string& context)
{
    try
    {
        const TagTree record = diag::MakeExceptionRecord();
        log::LogCurrentException(logger_);
        BroadcastException(record, context);
    }
    catch (...)
    {
        log::LogCurrentException(logger_);
    }
}

void UKelvorTarsk::BroadcastException(const TagTree& record, const const_string& context)
{
    // A handler that fails itself would go round with its own report.
    if (isBroadcasting_)
        return;
    isBroadcasting_ = true;
    // Resets the flag also when a handler throws; otherwise no later exception would reach the
    // scripts.
    const orvan::rt::bits::os::ScopedChange broadcasting([this] { isBroadcasting_ = false; });
    const auto text = [&](const char* tag)
    {
        const auto* const child = record.FindUnique(tag);
        // A record without the tag gives an empty text.
        return child ? ToFString(Text(child->tree)) : FString();
    };
    OnException.Broadcast(ToFString(context), text("Name"), text("Message"), text("Details"),
                          text("Category"));
}

void UKelvorTarsk::Attach(UKelvorTarskBase& user)
{
    // Adds at the end, which is where ReleaseUsers begins.
    users_.push_back(&user);
}

void UKelvorTarsk::Detach(const UKelvorTarskBase& user)
{
    // Compares dying objects too, because a user calls this from its own BeginDestroy. During
    // ReleaseUsers the entry is gone already, and nothing happens.
    std::erase_if(users_, [&](const auto& other) { return other.GetEvenIfDying() == &user; });
}

const UClass& UKelvorTarskBase::StaticClass()
{
    using namespace declare;
    static const UClass type =
        Class<UKelvorTarskBase, UObject>(kHeader, "KelvorTarskBase", "Kelvor|Tarsk")
            .Metadata({{"BlueprintType", "true"}})
            .Property("OnException", &UKelvorTarskBase::OnException, CPF_BlueprintAssignable)
            .Property("tarsk_", &UKelvorTarskBase::tarsk_, CPF_Private | CPF_Transient)
            .Function("GetTarsk", &UKelvorTarskBase::FindTarsk, "", Pure)
            .Function("IsValid", &UKelvorTarskBase::IsValid, "", Pure + Virtual)
            .Function("Release", &UKelvorTarskBase::Release, "", Virtual);
    return type;
}

// Binds the object once; after Release it can be bound again. Both checks come before the first
// change, so a refused call leaves it unbound. An object that doesn't use the framework may take a
// system object without one, but isn't attached, and so isn't released together with it.
void UKelvorTarskBase::Setup(UKelvorTarsk* tarsk)
{
    if (tarsk_)
        ORVAN_RAISE(diag::ValueError, "base object is already initialized");
    if (!IsLive(tarsk) || (UsesFramework() && !tarsk->IsValid()))
        ORVAN_RAISE(diag::ValueError, "Tarsk system object is invalid");
    tarsk_ = tarsk;
    if (UsesFramework())
        tarsk->Attach(*this);
}

// Null when unbound, and also when the system object is no longer live. It says nothing about the
// framework, which IsValid and GetObjectTree test as well.
UKelvorTarsk* UKelvorTarskBase::FindTarsk() const
{
    return IsLive(tarsk_) ? tarsk_ : nullptr;
}

// For callers that can't do without the object: raises where FindTarsk gives null.
UKelvorTarsk& UKelvorTarskBase::GetTarsk() const
{
    UKelvorTarsk* const tarsk = FindTarsk();
    if (!tarsk)
        ORVAN_RAISE(diag::RuntimeError, "Tarsk system object is invalid");
    return *tarsk;
}

ObjectTree& UKelvorTarskBase::GetObjectTree() const
{
    const UKelvorTarsk* const tarsk = FindTarsk();
    if (!tarsk || !tarsk->IsValid())
        ORVAN_RAISE(diag::ValueError, "Tarsk system object is invalid");
    return tarsk->GetFramework()->Objects();
}

bool UKelvorTarskBase::IsValid() const
{
    return IsLive(tarsk_) && tarsk_->IsValid();
}

void UKelvorTarskBase::Release()
{
    // The pointer is cleared first, so a second call finds null and does nothing. ReleaseUsers
    // relies on that when it calls this after the object's own Release.
    if (UKelvorTarsk* const tarsk = std::exchange(tarsk_, nullptr))
        tarsk->Detach(*this);
}

void UKelvorTarskBase::BeginDestroy()
{
    Release();
    UObject::BeginDestroy();
}

void UKelvorTarskBase::HandleException(const const_string& context) const
{
    if (UKelvorTarsk* const tarsk = FindTarsk())
        tarsk->HandleException(context);
    else
        orvan::kelvor::WriteExceptionFiles();
}

namespace orvan::kelvor
{

// For failures that belong to no particular object.
void StaticReporter::HandleException(const const_string& context) const
{
    if (UKelvorTarsk* const root = UKelvorTarsk::GetRoot())
        root->HandleException(context);
    else
        WriteExceptionFiles();
}

void SetupReporter::HandleException(const const_string& context) const
{
    // While its Setup hasn't bound the object yet, the object can't find the handlers itself, so
    // the system object meant for it reports. Once bound, the object does so.
    if (IsLive(tarsk) && !object->FindTarsk())
        tarsk->HandleException(context);
    else
        object->HandleException(context);
}

UObject* MakeObject(const UClass& type, UObject* outer, const FName& nameBase)
{
    UObject* const home = outer ? outer : &GetTransientPackage();
    // The name is made unique within its home, where a second object of the same name would clash
    // with the first. A null object raises below, so callers needn't test for it.
    UObject* const object = NewObject(type, home, MakeUniqueObjectName(home, type, nameBase), RF_Transient);
    if (!object)
        ORVAN_RAISE(diag::RuntimeError, "object creation failed");
    return object;
}

// The last resort when no system object is there to report to; like HandleException, it needs a
// current exception. Each different error is written once, up to a hundred in a process, so a
// failure in every frame doesn't fill the folder.
void WriteExceptionFiles() noexcept
{
    try
    {
        constexpr std::size_t kMostErrors = 100;
        static std::unordered_set<std::string> errors;
        if (errors.size() == kMostErrors)
            return;
        const TagTree record = diag::MakeExceptionRecord();
        const auto text = [&](const char* tag)
        {
            const auto* const child = record.FindUnique(tag);
            return child ? Text(child->tree) : std::string_view();
        };
        // The details serve as the key. They are entered before writing, so an error whose files
        // can't be written isn't tried again either.
        if (!errors.emplace(text("Details")).second)
            return;

        const boost::filesystem::path folder = CoercePath(ToConstString(FPaths::projectLogDir));
        boost::system::error_code ignored;
        // A failure here needs no handling of its own: the files then can't be written, which is
        // noticed below.
        boost::filesystem::create_directories(folder, ignored);
        // The size already includes this error, so numbering begins at 1, as in -d4c3b2a1-1.txt.
        const std::string suffix = CoerceFmt("-{}-{}.txt", ProcessToken(), errors.size());
        const boost::filesystem::path details = folder / ("orvan-ub-error-details" + suffix);
        const bool isWritten = WriteReport(folder / ("orvan-ub-error-message" + suffix), text("Message")) &&
                               WriteReport(details, text("Details"));
        // The log names the file only if both were written, but the error itself is logged in
        // either case.
        const std::string place = isWritten ? CoerceFmt(" The details are in {}.", details.string()) : "";
        Log(LogScript, ELogVerbosity::Error,
            diag::AddSubject(text("Message"), text("Details")).append(place));
    }
    catch (...)
    {
        // There is nowhere left to report to.
    }
}

} // namespace orvan::kelvor
