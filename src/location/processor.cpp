// The location provider that turns the lines of a streaming connection into snapshots.
#include <algorithm>
#include <mutex>

#include <vorn/class_ids.h>
#include <vorn/location.h>

#include "location/client_connection.h"
#include "location/sentence_fields.h"
#include "location/sentences.h"
#include "location/snapshot.h"
#include "platform/component.h"

namespace vorn {
namespace {

// Returns the listener's result, or S_OK if there is no listener or it throws.
template <class... Parameters>
HRESULT notifyListener(const Ref<ILocationListener>& listener, HRESULT (ILocationListener::*method)(Parameters...),
                       std::type_identity_t<Parameters>... arguments) noexcept {
  try {
    return listener ? (*listener.*method)(arguments...) : S_OK;
  } catch (...) {
    return S_OK;
  }
}

}  // namespace

class NMEAProcessor final : public Implements<NMEAProcessor, IStreamingConnectionClient, ILocationProvider,
                                              INMEAProcessor, INMEAProcessorSetup> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_NMEAProcessor, .name = u"NMEAProcessor"};
  void FinalRelease() noexcept override { nmea::disconnect(exchange(connection_, {})); }

  HRESULT OnData(IStreamingData* data) noexcept override {
    return guard([&] {
      const Ref<ILocationSnapshot> snapshot = process(nmea::bytesOf(data));
      if (snapshot) notifyListener(listener(), &ILocationListener::OnSnapshot, snapshot.get());
    });
  }
  HRESULT OnConnected() noexcept override {
    {
      const std::lock_guard lock(mutex_);
      dropFix();  // once more, because a line from before the pause may have been processed since Start
    }
    return notifyListener(listener(), &ILocationListener::OnConnected);
  }
  HRESULT OnConnectionEvent(intptr_t event) noexcept override {
    return notifyListener(listener(), &ILocationListener::OnConnectionEvent, event);
  }
  HRESULT OnConnectionStatus(vornConnectionStatus status) noexcept override {
    return notifyListener(listener(), &ILocationListener::OnConnectionStatus, status);
  }

  HRESULT Start() noexcept override {
    const auto connection = copyOf(connection_);
    if (!connection) return S_OK;
    const std::lock_guard lock(mutex_);
    vornConnectionStatus status = vornConnectionStopped;
    RETURN_IF_FAILED(connection->get_Status(&status));
    const HRESULT result = connection->Start();
    if (failed(result) || status == vornConnectionRunning) return result;
    dropFix();
    notifiedAt_ = steadyNow();  // the receiver sends its date within the first second
    return result;
  }
  HRESULT Stop() noexcept override {
    const auto connection = copyOf(connection_);
    const HRESULT result = connection ? connection->Stop() : S_OK;
    exchange(state_.satellitesPurgedAt, steadyNow());
    return result;
  }
  HRESULT GetSnapshot(ILocationSnapshot** snapshot) noexcept override {
    return produce(snapshot, [&] {
      const std::lock_guard lock(mutex_);
      return nmea::snapshotOf(state_.fix);
    });
  }
  HRESULT put_Listener(ILocationListener* listener) noexcept override {
    if (!listener) return E_POINTER;
    return guard([&] { exchange(listener_, std::make_shared<Ref<ILocationListener>>(listener)); });
  }
  HRESULT ClearListener() noexcept override {
    exchange(listener_, {});
    return S_OK;
  }
  HRESULT get_Status(vornConnectionStatus* status) noexcept override {
    const auto connection = copyOf(connection_);
    return connection ? connection->get_Status(status) : answer(status, vornConnectionStopped);
  }
  HRESULT put_AntennaHeight(double metres) noexcept override {
    exchange(state_.fix.antennaHeight, metres);
    return S_OK;
  }
  HRESULT put_AccuracyThreshold(double metres) noexcept override {
    exchange(state_.fix.accuracyThreshold, metres);
    return S_OK;
  }

  HRESULT Setup(BSTR connectionString) noexcept override {
    return attempt<INMEAProcessorSetup>([&] {
      static_cast<void>(Stop());  // the connection is dropped even if it fails to stop
      nmea::disconnect(exchange(connection_, {}));
      // Another thread's Setup may have stored a connection in the meantime.
      nmea::disconnect(exchange(connection_, nmea::connectionFor(connectionString, *this)));
    });
  }

 private:
  // Applies the sentence of a line, and returns a snapshot if one should be sent to the listener.
  Ref<ILocationSnapshot> process(std::string_view line) {
    constexpr std::chrono::milliseconds kInterval(1000), kJitter(250);
    const std::string_view sentence = nmea::sentenceIn(line);
    if (sentence.size() < 3) return nullptr;
    const SteadyTime now = steadyNow();
    const std::lock_guard lock(mutex_);
    const bool isComplete = nmea::applySentence(sentence, now, state_);
    if (!isComplete || !listener_ || now - notifiedAt_ < kInterval) return nullptr;
    // The fixes of a receiver do not arrive exactly once a second: after a late one, the next may come sooner.
    notifiedAt_ = std::max<SteadyTime>(notifiedAt_ + kInterval, now - kJitter);
    return nmea::snapshotOf(state_.fix);
  }

  // The last position and date may be days old. What the host has set stays. The caller holds the lock.
  void dropFix() noexcept {
    const nmea::ReceiverState last = std::exchange(state_, {});
    state_.fix.accuracyThreshold = last.fix.accuracyThreshold;
    state_.fix.antennaHeight = last.fix.antennaHeight;
  }

  Ref<ILocationListener> listener() noexcept {
    const auto shared = copyOf(listener_);
    return shared ? *shared : nullptr;
  }

  // Read and replace a member under the lock. The caller releases the returned value outside it.
  template <class T>
  T copyOf(const T& member) noexcept {
    const std::lock_guard lock(mutex_);
    return member;
  }
  template <class T>
  T exchange(T& member, T value) noexcept {
    const std::lock_guard lock(mutex_);
    return std::exchange(member, std::move(value));
  }

  // Locking rules:
  // - mutex_ guards all members. It is not held while the listener or the connection is called or released. Only Start
  //   holds it, so that no line is processed before the last fix is dropped: starting a connection never waits for its
  //   client.
  // - The connection's pointer to this object is non-owning. FinalRelease clears it, which waits for a running call.
  // - The listener may release the last reference to this object, so no member is used after calling it.
  std::mutex mutex_;
  Ref<IStreamingConnection> connection_;
  std::shared_ptr<Ref<ILocationListener>> listener_;  // shared, so that copying it does not call the host's AddRef
  nmea::ReceiverState state_;
  SteadyTime notifiedAt_ = steadyNow();
};

}  // namespace vorn
