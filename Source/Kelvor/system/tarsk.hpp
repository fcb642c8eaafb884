#pragma once

#include "engine/core/containers.hpp"
#include "engine/object/script_delegate.hpp"
#include "runtime/model/diagnostics/logger.hpp"
#include "runtime/system/framework.hpp"

#include <cstdint>
#include <memory>
#include <source_location>
#include <type_traits>
#include <utility>
#include <vector>

class UKelvorTarskBase;

/// How a function that can fail has ended; scripts go on at the pin of that name.
enum class EKelvorResult : std::uint8_t
{
    then,
    failed
};

enum class EKelvorHashFunction : std::uint8_t
{
    crc16,
    crc32,
    sha1
};

const UEnum& StaticEnum(EKelvorResult);
const UEnum& StaticEnum(EKelvorHashFunction);

/// Context, name, message, details and category of an error.
using FKelvorExceptionDelegate =
    TMulticastScriptDelegate<const FString&, const FString&, const FString&, const FString&, const FString&>;

/// The framework object: it boots a runtime framework from documents, and takes the error reports of all that
/// is bound to it.
class UKelvorTarsk : public UObject
{
public:
    static const UClass& StaticClass();

    /// The one that booted the process, or null.
    static UKelvorTarsk* GetRoot();

    static void MakeBootstrapConfiguration(TArray<std::uint8_t>& bootstrapConfiguration,
                                           const FString& logFilePath, const FString& cfgFilePath);
    static void MakeDefaultBootstrapConfiguration(TArray<std::uint8_t>& bootstrapConfiguration,
                                                  FString projectName, bool resolveCollisions);

    /// Boots the root framework; there can be one at a time.
    void Setup(EKelvorResult& result, const TArray<std::uint8_t>& bootstrapConfiguration);

    /// Makes a framework below this one, with a configuration of its own.
    UKelvorTarsk* Create(EKelvorResult& result, const FString& cfgFilePath);

    bool IsValid() const { return framework_ != nullptr; }

    /// Releases all that uses the framework, and then the framework itself.
    void Release();

    void BeginDestroy() override;

    /// Every error report of this object and of all that is bound to it.
    FKelvorExceptionDelegate OnException;

    // For the module's own code.

    /// Shares the framework with whoever must not see it go while it is running.
    std::shared_ptr<orvan::rt::Framework> GetFramework() const { return framework_; }

    /// Logs the exception being handled and broadcasts it. Nothing leaves this function. While a handler of
    /// the broadcast runs, further errors are only logged.
    void HandleException(const orvan::const_string& context);

    /// Broadcasts a record as orvan::rt::diag::MakeExceptionRecord makes it.
    void BroadcastException(const orvan::TagTree& record, const orvan::const_string& context);

    /// Objects that use the framework are released before it.
    void Attach(UKelvorTarskBase& user);
    void Detach(const UKelvorTarskBase& user);

private:
    void Adopt(std::shared_ptr<orvan::rt::Framework> framework, const orvan::const_string& loggerCategory);
    void ReleaseUsers();

    std::shared_ptr<orvan::rt::Framework> framework_;
    std::unique_ptr<orvan::rt::diag::log::Logger> logger_;
    std::vector<TWeakObjectPtr<UKelvorTarskBase>> users_;
    std::vector<TWeakObjectPtr<UKelvorTarsk>> subFrameworks_;
    bool isBroadcasting_ = false;
};

/// What every service and entity is: bound to a framework object, whose runtime it uses.
class UKelvorTarskBase : public UObject
{
public:
    static const UClass& StaticClass();

    /// Binds a framework object: the first step of every subclass's own `Setup`, see TrySetup. Raises
    /// ValueError "base object is already initialized", and "Tarsk system object is invalid" for none, a dead
    /// one, or one without the framework that this object uses.
    void Setup(UKelvorTarsk* tarsk);

    /// Raises RuntimeError "Tarsk system object is invalid" when no live one is bound.
    UKelvorTarsk& GetTarsk() const;

    /// The bound framework object, or null without a live one. This is what scripts get for GetTarsk.
    UKelvorTarsk* FindTarsk() const;

    /// The registry of the framework's components; raises the same without a framework.
    orvan::ObjectTree& GetObjectTree() const;

    virtual bool IsValid() const;

    /// Lets go of all that it holds. An override ends with its base's.
    virtual void Release();

    void BeginDestroy() override;

    /// Declared for scripts; reports go to the framework object's.
    FKelvorExceptionDelegate OnException;

    /// Reports the exception being handled: through the framework object or, without one, in files in the
    /// project's log folder.
    void HandleException(const orvan::const_string& context) const;

    /// Writes to the module's log, at the severity of information.
    template <typename... Arguments>
    void Log(const orvan::const_string& format, const Arguments&... arguments) const
    {
        WriteLog(orvan::rt::diag::log::Severity::Info, format, arguments...);
    }

    template <typename... Arguments>
    void LogWarning(const orvan::const_string& format, const Arguments&... arguments) const
    {
        WriteLog(orvan::rt::diag::log::Severity::Warning, format, arguments...);
    }

    template <typename... Arguments>
    void LogDebug(const orvan::const_string& format, const Arguments&... arguments) const
    {
        WriteLog(orvan::rt::diag::log::Severity::Debug, format, arguments...);
    }

protected:
    /// Whether the framework must not go before this object is released. Documents outlive it.
    virtual bool UsesFramework() const { return true; }

private:
    template <typename... Arguments>
    void WriteLog(orvan::rt::diag::log::Severity severity, const orvan::const_string& format,
                  const Arguments&... arguments) const;

    UKelvorTarsk* tarsk_ = nullptr;
};

namespace orvan::rt::bits::ttree
{

/// The module's own logger.
template <>
struct RegistryPath<diag::log::Logger>
{
    static constexpr auto kPath = Tag("Kelvor") / "System" / "Logger";
};

} // namespace orvan::rt::bits::ttree

namespace orvan::kelvor
{

/// Makes a transient object with a name of its own, which may be made of a base. Raises RuntimeError "object
/// creation failed".
UObject* MakeObject(const UClass& type, UObject* outer, const FName& nameBase = {});

template <typename T>
T* MakeObject(UObject* outer = nullptr, const FName& nameBase = {})
{
    return static_cast<T*>(MakeObject(T::StaticClass(), outer, nameBase));
}

/// Reports the exception being handled in files in the project's log folder, which the engine's log names.
/// Each error is written once, and a hundred of them at the most.
void WriteExceptionFiles() noexcept;

/// Stands in for an object where there is none: it reports through the root framework object, if any.
struct StaticReporter
{
    void HandleException(const const_string& context) const;
};

/// What a report names as the place of an error: the function that calls, unless it says something else.
class Context
{
public:
    Context(const std::source_location& caller) : text_(const_string::View(caller.function_name())) {}

    template <std::size_t Size>
    Context(const char (&text)[Size]) : text_(text)
    {
    }

    const const_string& GetText() const { return text_; }

private:
    const_string text_;
};

/// Runs the body of a function that scripts call. An exception never leaves it: it is reported by the object,
/// and the fallback is returned. Functions in between hand on the context of their caller.
template <typename Object, typename Body, typename Result = std::invoke_result_t<Body>>
Result Try(Object* object, Body&& body, std::type_identity_t<Result> fallback,
           const Context& context = std::source_location::current()) noexcept
{
    try
    {
        return body();
    }
    catch (...)
    {
        object->HandleException(context.GetText());
        return fallback;
    }
}

/// The same for a function that says how it has ended.
template <typename Object, typename Body>
auto Try(EKelvorResult& result, Object* object, Body&& body,
         const Context& context = std::source_location::current()) noexcept
{
    using Result = std::invoke_result_t<Body>;
    const auto run = [&]
    {
        if constexpr (std::is_void_v<Result>)
        {
            body();
            result = EKelvorResult::then;
            return true;
        }
        else
        {
            Result value = body();
            result = EKelvorResult::then;
            return value;
        }
    };
    result = EKelvorResult::failed;
    auto value = Try(object, run, {}, context);
    if constexpr (!std::is_void_v<Result>)
        return value;
}

/// Reports for an object that may not be bound to a framework object yet: then by the one that it is given.
struct SetupReporter
{
    const UKelvorTarskBase* object;
    UKelvorTarsk* tarsk;

    void HandleException(const const_string& context) const;
};

/// The same for what scripts call to set an object up: binds the framework object, then runs the body. When
/// that fails, the object is released, so that it can be set up once the mistake is corrected.
template <typename Body>
void TrySetup(EKelvorResult& result, UKelvorTarskBase* object, UKelvorTarsk* tarsk, Body&& body,
              const Context& context = std::source_location::current()) noexcept
{
    const auto run = [&]
    {
        object->Setup(tarsk);
        try
        {
            body();
        }
        catch (...)
        {
            object->Release(); // before the report, as its handlers may set the object up again
            throw;
        }
    };
    const SetupReporter reporter = {object, tarsk};
    Try(result, &reporter, run, context);
}

/// The same for a function that doesn't say how it has ended.
template <typename Object, typename Body>
auto Try(Object* object, Body&& body, const Context& context = std::source_location::current()) noexcept
{
    EKelvorResult ignored;
    return Try(ignored, object, std::forward<Body>(body), context);
}

/// The same for a static one.
template <typename Body>
auto Try(Body&& body, const Context& context = std::source_location::current()) noexcept
{
    const StaticReporter reporter;
    return Try(&reporter, std::forward<Body>(body), context);
}

} // namespace orvan::kelvor

template <typename... Arguments>
void UKelvorTarskBase::WriteLog(orvan::rt::diag::log::Severity severity, const orvan::const_string& format,
                                const Arguments&... arguments) const
{
    auto& logger = Fetch<orvan::rt::diag::log::Logger>(GetObjectTree());
    logger.Write(severity, format, {orvan::rt::bits::str::FormatArgument(arguments)...});
}
