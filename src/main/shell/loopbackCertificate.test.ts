/*
 * Checks when the verifier answers "trust" for a pinned certificate and when it leaves the
 * decision to the usual verification. The clock is passed in, so the rows give the same result on
 * whatever day they run.
 */
import { expect, test } from "vitest";
import { createDevelopmentLoopbackCertificateVerifier } from "./loopbackCertificate.ts";

/** Both self-signed for localhost, the first for 127.0.0.1 too; the second is an authority. */
const leaf = `-----BEGIN CERTIFICATE-----
MIIBnTCCAUKgAwIBAgIUJcczmQb31AZV2xFhgq8VjPFnAx0wCgYIKoZIzj0EAwIw
FjEUMBIGA1UEAwwLZGV2ZWxvcG1lbnQwIBcNMjYxMjI2MDUxNzI1WhgPMjEyNjEy
MDIwNTE3MjVaMBYxFDASBgNVBAMMC2RldmVsb3BtZW50MFkwEwYHKoZIzj0CAQYI
KoZIzj0DAQcDQgAEByS+t4A5MlCNI7XTbWB0jsMY7zRygYO3Bmm06MURpnEAdP6y
eufNDPpu+wqgwRumreUcB8/cJwA8AXLSs/YyZKNsMGowHQYDVR0OBBYEFIvZAeSm
rcCa++lx4QkFQDk+QWhUMB8GA1UdIwQYMBaAFIvZAeSmrcCa++lx4QkFQDk+QWhU
MBoGA1UdEQQTMBGCCWxvY2FsaG9zdIcEfwAAATAMBgNVHRMBAf8EAjAAMAoGCCqG
SM49BAMCA0kAMEYCIQCPinEftiluY9LhqcT3SrWA9jG96Eh22bvXkjXkylyUIgIh
AJAzGESkJhFWx3I8dXVugUkYKauQUTyhUi6Qw7UJmHTY
-----END CERTIFICATE-----`;
const authority = `-----BEGIN CERTIFICATE-----
MIIBmDCCAT+gAwIBAgIUe3VXex9SW1mUIvzGVTVvN9rLR40wCgYIKoZIzj0EAwIw
FjEUMBIGA1UEAwwLZGV2ZWxvcG1lbnQwIBcNMjYxMjI2MDUxNzI1WhgPMjEyNjEy
MDIwNTE3MjVaMBYxFDASBgNVBAMMC2RldmVsb3BtZW50MFkwEwYHKoZIzj0CAQYI
KoZIzj0DAQcDQgAEByS+t4A5MlCNI7XTbWB0jsMY7zRygYO3Bmm06MURpnEAdP6y
eufNDPpu+wqgwRumreUcB8/cJwA8AXLSs/YyZKNpMGcwHQYDVR0OBBYEFIvZAeSm
rcCa++lx4QkFQDk+QWhUMB8GA1UdIwQYMBaAFIvZAeSmrcCa++lx4QkFQDk+QWhU
MBQGA1UdEQQNMAuCCWxvY2FsaG9zdDAPBgNVHRMBAf8EBTADAQH/MAoGCCqGSM49
BAMCA0cAMEQCIE6lKW0i4WHolSxPCA253JRo6qEaSrGoaSAwv+YfLguBAiAYUjty
XPIGMQUcfyePqIXOc+kn9/j8+cdNCNXBbhD1uw==
-----END CERTIFICATE-----`;

const valid = Date.parse("2030-01-01");

// After the two trusted rows, each row breaks one condition. "::1" is a loopback host, but the
// leaf does not name it. The text "no certificate" makes the X509Certificate constructor throw,
// which the verifier turns into "default". The last row presents exactly the pinned certificate
// for a host it covers, so it is refused for being an authority.
test.each([
  ["localhost", leaf, leaf, valid, "trust"],
  ["127.0.0.1", leaf, leaf, valid, "trust"],
  ["::1", leaf, leaf, valid, "default"],
  ["app.example", leaf, leaf, valid, "default"],
  ["localhost", leaf, authority, valid, "default"],
  ["localhost", leaf, "no certificate", valid, "default"],
  ["localhost", leaf, leaf, Date.parse("2020-01-01"), "default"],
  ["localhost", authority, authority, valid, "default"],
])("%s", (hostName, trusted, certificate, now, decision) => {
  const verify = createDevelopmentLoopbackCertificateVerifier(trusted, true, () => now);
  expect(verify({ hostName, certificate })).toBe(decision);
});
