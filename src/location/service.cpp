// The location service: one provider for the whole process, shared by any number of listeners.
#include <algorithm>
#include <mutex>
#include <optional>

#include <vorn/class_ids.h>
#include <vorn/collections.h>
#include <vorn/location.h>
#include <vorn/spatial_reference.h>

#include "core/schema/wgs84.h"
#include "framework/cloning/cloning.h"
#include "location/listener_set.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// The properties that a host passes to Open.
struct OpenProperties {
  explicit OpenProperties(IPropertySet* properties) {
    const auto valueOf = [&](const char16_t* name) {
      Variant value;
      return properties && hasValue(properties->GetProperty(BString(name), value.out())) ? value : Variant();
    };
    constexpr double kSmallestThreshold = 0.01;
    if (const Variant value = valueOf(u"SPATIAL_REFERENCE"); value.vt == VT_UNKNOWN)
      reference = cloneOf(query<ISpatialReference>(value.punkVal));
    if (const Variant value = valueOf(u"ACCURACY_THRESHOLD"); value.vt == VT_R8)
      threshold = std::max(kSmallestThreshold, value.dblVal);
    antennaHeight = valueOf(u"ANTENNA_HEIGHT");
  }

  void applyTo(ILocationProvider& provider) const {
    if (threshold) check(provider.put_AccuracyThreshold(*threshold));
    if (antennaHeight.vt == VT_R8) check(provider.put_AntennaHeight(antennaHeight.dblVal));
  }

  Ref<ISpatialReference> reference;
  std::optional<double> threshold;
  Variant antennaHeight;
};

}  // namespace

class LocationService final : public Implements<LocationService, ILocationService> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_LocationService, .name = u"LocationService"};
  ~LocationService() override { static_cast<void>(closeProvider()); }

  HRESULT Open(BSTR connectionString, IPropertySet* propertySet) noexcept override {
    return attempt<ILocationService>([&] {
      Ref<ILocationProvider> previousProvider;  // declared before the lock, so that it is released after it
      if (view(connectionString).empty()) {
        const std::lock_guard lock(mutex_);
        previousProvider = closeProvider();
        return;
      }
      OpenProperties properties(propertySet);
      Ref<ISpatialReference> wgs84 = newWgs84(), previousReference;

      const std::lock_guard lock(mutex_);
      if (provider_ && view(connectionString) == connectionString_) {
        properties.applyTo(*provider_);
      } else {
        previousProvider = closeProvider();
        std::swap(reference_, previousReference);
        openProvider(connectionString, properties);
        std::swap(reference_, wgs84);
      }
      if (properties.reference) std::swap(reference_, properties.reference);
      if (properties.threshold) threshold_ = properties.threshold;
    });
  }

  HRESULT AddListener(ILocationListener* listener) noexcept override {
    if (!listener) return E_POINTER;
    return attempt<ILocationService>([&] {
      Ref<ILocationListener> added = listener;
      const std::lock_guard lock(mutex_);
      if (provider_) check(provider_->put_Listener(listeners_->newRelay().get()));
      listeners_->add(added);
      if (!provider_ || ask(*provider_, &ILocationProvider::get_Status) == vornConnectionRunning) return S_OK;
      return succeeded(provider_->Start()) ? S_OK : S_FALSE;
    });
  }

  HRESULT RemoveListener(ILocationListener* listener) noexcept override {
    if (!listener) return S_OK;
    std::unique_lock lock(mutex_);
    const Ref<ILocationListener> removed = listeners_->remove(listener);
    if (provider_ && listeners_->empty()) stopProvider();
    lock.unlock();
    listeners_->waitForCallTo(listener);
    return S_OK;
  }

  HRESULT get_ConnectionString(BSTR* connectionString) noexcept override {
    const std::lock_guard lock(mutex_);
    return provider_ ? answer(connectionString, connectionString_) : clearOut(connectionString);
  }
  HRESULT get_Provider(ILocationProvider** provider) noexcept override {
    const std::lock_guard lock(mutex_);
    return answer(provider, provider_);
  }
  HRESULT GetSnapshot(ILocationSnapshot** snapshot) noexcept override {
    // Calling through a reference of our own could make this thread the one that destroys the provider and waits.
    const std::lock_guard lock(mutex_);
    return provider_ ? provider_->GetSnapshot(snapshot) : clearOut(snapshot);
  }
  HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override {
    return produce<ILocationService>(reference, [&] {
      std::unique_lock lock(mutex_);
      const Ref<ISpatialReference> current = reference_;
      lock.unlock();
      return cloneOf(current);
    });
  }
  HRESULT get_AccuracyThreshold(double* metres) noexcept override {
    const std::lock_guard lock(mutex_);
    return answer(metres, threshold_.value_or(0));
  }

 private:
  // The service must be closed, and stays closed if this throws.
  void openProvider(BSTR connectionString, const OpenProperties& properties) {
    connectionString_ = view(connectionString);
    Ref<INMEAProcessorSetup> processor;
    check(create(CLSID_NMEAProcessor, processor));
    check(processor->Setup(connectionString));
    const auto provider = query<ILocationProvider>(processor);
    if (threshold_) check(provider->put_AccuracyThreshold(*threshold_));
    properties.applyTo(*provider);
    check(provider->put_Listener(listeners_->newRelay().get()));
    check(provider->Start());
    provider_ = provider;
  }

  void stopProvider() noexcept {
    // Neither can fail for a serial connection, and a failure must not keep the service from closing.
    static_cast<void>(provider_->ClearListener());
    static_cast<void>(provider_->Stop());
  }

  // Returns the stopped provider, or null. The caller must release it outside the lock.
  [[nodiscard]] Ref<ILocationProvider> closeProvider() noexcept {
    listeners_->retireRelays();
    if (provider_) stopProvider();
    return std::move(provider_);
  }

  // Locking rules:
  // - mutex_ guards the members below listeners_. It also makes a change of the listeners atomic with starting or
  //   stopping the provider. It is taken before the locks of the listener set, the provider and its connection.
  // - Events do not take it, but listeners do when they call the service. So nothing that is done under it may call
  //   a listener or wait for one. The provider's methods do neither.
  // - Two things do wait for a listener, and are done after unlocking: releasing a provider that has been started,
  //   and waitForCallTo. The host's property set is read before locking.
  const std::shared_ptr<nmea::ListenerSet> listeners_ = std::make_shared<nmea::ListenerSet>();
  std::mutex mutex_;
  Ref<ILocationProvider> provider_;   // null while the service is closed
  std::u16string connectionString_;   // valid while there is a provider
  Ref<ISpatialReference> reference_;  // replaced but never modified, so it can be cloned without the lock
  std::optional<double> threshold_;
};

}  // namespace vorn
