/*
 * Exercises the deployment file from both ends: which contents are accepted or refused, and which
 * variables an accepted one produces for each build. The cases spread their changes over one
 * minimal valid configuration, so a refusal can be traced to the keys in its row.
 */
import { expect, test } from "vitest";
import { DEVELOPMENT_DESKTOP_IDENTITY, PRODUCTION_DESKTOP_IDENTITY } from "./applicationIdentity.ts";
import { deploymentEnvironment, parseDesktopDeploymentConfig } from "./deploymentConfig.ts";

const minimal = {
  schemaVersion: 1,
  apiUrl: "http://10.0.0.8:8080",
  appUrl: "https://app.example",
  allowInsecureHttp: true,
};
/**
 * The body is no usable key; the check looks at the markers and the length.
 */
const publicKey = "-----BEGIN PUBLIC KEY-----\nMCow\n-----END PUBLIC KEY-----\n";
const manifest = "https://updates.example/{channel}/{platform}/{architecture}.json?v=1";

// The added desensitizationPublicKey of 7 is dropped without being examined. The plain HTTP engine
// address passes because it shares apiUrl's origin and allowInsecureHttp is true.
test.each([
  { releaseManifestUrl: manifest },
  { releaseManifestUrl: "https://updates.example/manifest.json" },
  { desensitizationManifestUrl: "http://10.0.0.8:8080/engine/{platform}.json" },
  { desensitizationCatalogUrl: "https://c.example/catalog", desensitizationCatalogPublicKey: publicKey },
])("accepts %j unchanged", (given) => {
  expect(parseDesktopDeploymentConfig({ ...minimal, ...given, desensitizationPublicKey: 7 })).toEqual({
    ...minimal,
    ...given,
  });
});

test.each([
  { schemaVersion: 2 },
  { allowInsecureHttp: "true" },
  { apiUrl: "https://api.example?x=1" },
  { other: 1 },
  { releaseManifestUrl: "https://updates.example/{channel}.json" },
  { releaseManifestUrl: null },
  { desensitizationManifestUrl: "http://10.0.0.9:8080/engine.json" },
  { allowInsecureHttp: false, desensitizationManifestUrl: "http://10.0.0.8:8080/engine.json" },
  { desensitizationCatalogUrl: "https://c.example/catalog" },
  { captureComponentUrl: "https://c.example/capture", captureComponentPublicKey: publicKey.padEnd(4097) },
])("refuses %j", (given) => {
  expect(() => parseDesktopDeploymentConfig({ ...minimal, ...given })).toThrow(
    "DESKTOP_DEPLOYMENT_CONFIG_INVALID",
  );
});

test("each build gets its own variables", () => {
  const config = parseDesktopDeploymentConfig({
    ...minimal,
    allowInsecureHttp: false,
    releaseManifestUrl: manifest,
    desensitizationManifestUrl: "https://c.example/{platform}/{architecture}",
  });
  // The engine address is filled in for this system, whereas the release manifest keeps its
  // placeholders in the expected variables.
  const system = { platform: "win32", architecture: "x64" };
  const common = {
    CORVANE_DESENSITIZATION_MANIFEST_URL: "https://c.example/win32/x64",
    CORVANE_API_URL: "http://10.0.0.8:8080",
    CORVANE_APP_URL: "https://app.example",
    CORVANE_ALLOW_INSECURE_HTTP: "false",
    CORVANE_ENDPOINT: "http://10.0.0.8:8080",
  };
  expect(deploymentEnvironment(config, PRODUCTION_DESKTOP_IDENTITY, system)).toEqual({
    ...common,
    CORVANE_RELEASE_MANIFEST_URL: manifest,
  });
  expect(deploymentEnvironment(config, DEVELOPMENT_DESKTOP_IDENTITY, system)).toEqual({
    ...common,
    CORVANE_DEV_API_URL: "http://10.0.0.8:8080",
    CORVANE_DEV_APP_URL: "https://app.example",
    CORVANE_DEV_RELEASE_MANIFEST_URL: manifest,
  });
});
