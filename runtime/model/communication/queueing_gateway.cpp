/*
 * Connects to a router under a name and keeps the messages that arrive there in a deque until they
 * are dequeued. Messages from outside take the other way, from Inject to Forward, and don't touch
 * the deque. The mutex guards nothing but the deque, so that one thread can fill it while another
 * empties it.
 */
#include "runtime/model/communication/queueing_gateway.hpp"

#include "runtime/model/diagnostics/logging.hpp"

#include <deque>
#include <mutex>

namespace orvan::rt::comm
{

namespace log = diag::log;

namespace
{

class QueueingGatewayImpl : public QueueingGateway
{
public:
    QueueingGatewayImpl(const ObjectTree& objects, Router& router, const const_string& name)
        : router_(router),
          name_(const_string::Copy(name)),
          logger_(Fetch<log::LoggingController>(objects).CreateLoggerFor(
              this, "Runtime.Communication.QueueingGateway"))
    {
        // Connecting comes last, when the deque and the mutex exist and can take a message.
        router.Connect(connections_, name_, *this);
    }

    ~QueueingGatewayImpl() override
    {
        // Read without the lock: no other thread may still use the gateway when it is destroyed.
        if (!messages_.empty())
            log::Write(logger_, log::Severity::Warning, "Outbound Queue is not empty (MessagesNum={}).",
                       messages_.size());
    }

    Router& Peer() const override { return router_; }

    const const_string& Name() const override { return name_; }

    void Traverse(TagTree message, TagTree) override
    {
        const std::lock_guard lock(mutex_);
        messages_.push_back(std::move(message));
    }

    void Inject(TagTree message) override { Forward(std::move(message), TagTree()); }

    TagTree Dequeue() override
    {
        const std::lock_guard lock(mutex_);
        if (messages_.empty())
            return {};
        TagTree message = std::move(messages_.front());
        messages_.pop_front();
        return message;
    }

private:
    Router& router_;
    const const_string name_;
    const std::unique_ptr<log::Logger> logger_;
    std::mutex mutex_;
    std::deque<TagTree> messages_;
    // Declared last and so destroyed first, while the deque and the mutex still exist.
    ConnectionManager connections_;
};

} // namespace

std::unique_ptr<QueueingGateway> CreateQueueingGateway(const ObjectTree& objects, Router& router,
                                                       const const_string& name)
{
    return std::make_unique<QueueingGatewayImpl>(objects, router, name);
}

} // namespace orvan::rt::comm
