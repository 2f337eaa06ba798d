/*
 * Runs every EitherStack test once per listed stack and names each run after its stack.
 */
#include "client_fixture.h"

namespace network_services::http_client {

constexpr Stack kStacks[] = {
    kLibcurl,
    kOwnStack,
};

INSTANTIATE_TEST_SUITE_P(, EitherStack, testing::ValuesIn(kStacks),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace network_services::http_client
