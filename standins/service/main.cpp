// Runs the stand-in service with a demo account until the process ends. Every change is kept at once, so it
// may be ended at any time.
#include "service.h"
#include <ctime>
#include <future>
#include <iostream>
#include <string_view>

int main(int argc, char** argv) {
    const bool isLegacy = argc == 3 && std::string_view(argv[2]) == "--legacy";
    if (argc != 2 && !isLegacy) {
        std::cerr << "usage: standin_service FOLDER [--legacy]\n"
                     "FOLDER gets its state and its root certificate, root.pem.\n"
                     "--legacy: it does not speak the new contract yet.\n";
        return 2;
    }
    try {
        standin::Service service(
            {.folder = argv[1], .port = 8443, .controlPort = 8444, .isLegacy = isLegacy});
        const auto device = [](const char* name, const char* type) {
            return nlohmann::json{
                {"device_name", name}, {"device_type", type}, {"last_active", std::time(nullptr)}};
        };
        service.control(
            {{"event", "add_account"},
             {"email", "demo@example.com"},
             {"password", "demo-demo"},
             {"set",
              {{"device_limit", 10},
               {"devices",
                {{"demo-phone", device("Pixel 8", "android")}, {"demo-tablet", device("iPad", "ios")}}}}}});
        service.control({{"event", "subscribe_to_rules"},
                         {"email", "demo@example.com"},
                         {"url", "https://rules.example/ads.list"},
                         {"name", "Ads"},
                         {"default_action", "REJECT"}});
        std::cout << "Sign in as demo@example.com with the password demo-demo." << std::endl;
        std::promise<void>().get_future().wait();
    } catch (const std::exception& failure) {
        std::cerr << "The stand-in service cannot start: " << failure.what() << '\n';
        return 1;
    }
}
