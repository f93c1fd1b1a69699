// The streaming connection, its settings and its factory.
#include <vorn/streaming_connection.h>

#include "framework/serial/port_reader.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// Forwards the COM calls to a PortReader, which does the work and holds the state.
class SerialConnection final : public Implements<SerialConnection, IStreamingConnection> {
 public:
  static constexpr ClassInfo about{.name = u"SerialConnection"};
  explicit SerialConnection(const serial::PortSettings& settings)
      : reader_(std::make_shared<serial::PortReader>(settings)) {}
  // The reader is shared, so releasing this pointer need not destroy it. It is therefore shut down
  // explicitly.
  ~SerialConnection() override { reader_->shutDown(); }

  HRESULT put_Client(IStreamingConnectionClient* client) noexcept override {
    reader_->setClient(client);
    return S_OK;
  }
  HRESULT Start() noexcept override {
    // Starting may throw, and an exception that left this noexcept method would end the program.
    return attempt<IStreamingConnection>([&] { reader_->start(); });
  }
  HRESULT Stop() noexcept override {
    reader_->stop();
    return S_OK;
  }
  HRESULT get_Status(vornConnectionStatus* status) noexcept override { return answer(status, reader_->status()); }

 private:
  const std::shared_ptr<serial::PortReader> reader_;
};

}  // namespace

// Holds the connection string until a factory asks for it. The text is not parsed here, so a
// mistake in it surfaces in CreateConnection.
class StreamingConnectionSettings final : public Implements<StreamingConnectionSettings, IStreamingConnectionSettings> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_StreamingConnectionSettings, .name = u"StreamingConnectionSettings"};

  HRESULT get_ConnectionString(BSTR* text) noexcept override { return answer(text, connectionString_); }
  HRESULT put_ConnectionString(BSTR text) noexcept override { return keep(connectionString_, text); }

 private:
  std::u16string connectionString_;
};

// Joins the two classes above: it reads the string from the settings, parses it and builds a
// connection from the result.
class StreamingConnectionFactory final : public Implements<StreamingConnectionFactory, IStreamingConnectionFactory> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_StreamingConnectionFactory, .name = u"StreamingConnectionFactory"};

  HRESULT CreateConnection(IStreamingConnectionSettings* settings,
                           IStreamingConnection** connection) noexcept override {
    return produce<IStreamingConnectionFactory>(connection, [&] {
      if (!settings) throw Failure(E_POINTER);
      // The text is fetched through the interface, so any implementation of the settings will do.
      // The connection gets the parsed values and doesn't notice later changes to the settings
      // object.
      const BString text = ask(*settings, &IStreamingConnectionSettings::get_ConnectionString);
      return make<SerialConnection, IStreamingConnection>(serial::PortSettings::parse(text.view()));
    });
  }
};

}  // namespace vorn
