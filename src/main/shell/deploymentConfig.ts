/*
 * Validates the configuration that ships with an installation and translates it into environment
 * variables. Parsing is all or nothing: one predicate checks every key, and a single error code
 * covers whatever fails. The result then goes to deploymentEnvironment, which relies on those
 * checks and adds variables for the optional parts that are present. Address rules come from the
 * endpoints module, so both places agree on what a transport address is.
 */
import { hasOnlyKeys, isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopApplicationIdentity } from "./applicationIdentity.ts";
import { OSTREL_CLI_VARIABLES } from "./ostrelCliRelease.ts";
import { hasHiddenParts, isDesktopTransportUrl, parseBareTransportUrl } from "./endpoints.ts";

/** What an installer fixes for one deployment, without secrets. */
export interface DesktopDeploymentConfig {
  readonly schemaVersion: 1;
  readonly apiUrl: string;
  readonly appUrl: string;
  /**
   * When true, component addresses may use plain HTTP, but only at the origin of apiUrl.
   */
  readonly allowInsecureHttp: boolean;
  /**
   * Holds either all of {channel}, {platform} and {architecture} or no braces at all, and is
   * passed on unfilled.
   */
  readonly releaseManifestUrl?: string;
  /**
   * May contain {platform} and {architecture}, which deploymentEnvironment fills in.
   */
  readonly desensitizationManifestUrl?: string;
  /**
   * Comes together with its public key; one without the other is refused.
   */
  readonly desensitizationCatalogUrl?: string;
  readonly desensitizationCatalogPublicKey?: string;
  readonly captureComponentUrl?: string;
  readonly captureComponentPublicKey?: string;
  /** The office platform's command-line tool; all three or none. */
  readonly ostrelCliRegistry?: string;
  readonly ostrelCliVersion?: string;
  readonly ostrelCliIntegrity?: string;
  /** The script runtime for users who have none; both or neither. */
  readonly nodeDistributionUrl?: string;
  readonly nodeArchiveDigest?: string;
}

const REQUIRED_KEYS = ["schemaVersion", "apiUrl", "appUrl", "allowInsecureHttp"] as const;
const OPTIONAL_KEYS = [
  "releaseManifestUrl",
  "desensitizationManifestUrl",
  "desensitizationCatalogUrl",
  "desensitizationCatalogPublicKey",
  "captureComponentUrl",
  "captureComponentPublicKey",
  "ostrelCliRegistry",
  "ostrelCliVersion",
  "ostrelCliIntegrity",
  "nodeDistributionUrl",
  "nodeArchiveDigest",
] as const;
/** Older files have it; nothing reads it any more. */
const LEGACY_KEY = "desensitizationPublicKey";

const MAXIMUM_KEY_LENGTH = 4096;

function fillPlaceholders(text: string, values: Readonly<Record<string, string>>): string {
  return Object.entries(values).reduce((all, [name, value]) => all.replaceAll(`{${name}}`, value), text);
}

/**
 * Unlike parseBareTransportUrl this lets a query through, which a release manifest address such as
 * "…json?v=1" needs.
 */
function transportUrl(value: unknown): URL | undefined {
  const url = typeof value === "string" ? URL.parse(value) : null;
  return url && isDesktopTransportUrl(url) && !hasHiddenParts(url) ? url : undefined;
}

function isReleaseManifestUrl(value: unknown): boolean {
  if (typeof value !== "string") return false;
  // Sample values that serve the trial parse alone; the configured text itself is not changed.
  const placeholders = { channel: "stable", platform: "darwin", architecture: "arm64" };
  // A partial set is refused by looking for braces, since the URL parser would accept them in a
  // path and merely encode them.
  const complete = Object.keys(placeholders).every((name) => value.includes(`{${name}}`));
  return (
    (complete || !/[{}]/.test(value)) && transportUrl(fillPlaceholders(value, placeholders)) !== undefined
  );
}

/**
 * HTTPS is accepted for any host. Otherwise the origin must equal insecureOrigin, port included;
 * when that is undefined, no plain HTTP address can match.
 */
function isComponentUrl(value: unknown, insecureOrigin: string | undefined): boolean {
  if (typeof value !== "string") return false;
  const url = parseBareTransportUrl(fillPlaceholders(value, { platform: "darwin", architecture: "arm64" }));
  return url !== undefined && (url.protocol === "https:" || url.origin === insecureOrigin);
}

/**
 * Checks the envelope and the size, not whether the text between the markers decodes to a key.
 */
function isPublicKey(value: unknown): boolean {
  return (
    typeof value === "string" &&
    value.length <= MAXIMUM_KEY_LENGTH &&
    value.startsWith("-----BEGIN PUBLIC KEY-----") &&
    value.includes("-----END PUBLIC KEY-----")
  );
}

const isText = (value: unknown, pattern: RegExp) => typeof value === "string" && pattern.test(value);

/**
 * Expects a record and never throws for bad values; the caller turns false into the error.
 */
function isDeployment(value: ValueRecord): boolean {
  const api = parseBareTransportUrl(value.apiUrl);
  const insecureOrigin = value.allowInsecureHttp === true ? api?.origin : undefined;
  // True when at least one of the keys is present, whatever its value. An explicit null or
  // undefined therefore has to pass the value checks, and fails them.
  const given = (...keys: string[]) => keys.some((key) => Object.hasOwn(value, key));
  // Once either key is present both are checked, and a missing partner reads as undefined, which
  // fails.
  const isComponent = (url: string, key: string) =>
    !given(url, key) || (isComponentUrl(value[url], insecureOrigin) && isPublicKey(value[key]));
  // Unknown keys are refused, so a new setting must be added to OPTIONAL_KEYS as well as to the
  // interface. The groups of three and two work like isComponent: one member given makes all of
  // them required. The integrity pattern fits a SHA-512 digest, whose 64 bytes take 86 Base64
  // characters plus "==".
  return (
    REQUIRED_KEYS.every((key) => given(key)) &&
    hasOnlyKeys(value, [...REQUIRED_KEYS, ...OPTIONAL_KEYS, LEGACY_KEY]) &&
    value.schemaVersion === 1 &&
    api !== undefined &&
    parseBareTransportUrl(value.appUrl) !== undefined &&
    typeof value.allowInsecureHttp === "boolean" &&
    (!given("releaseManifestUrl") || isReleaseManifestUrl(value.releaseManifestUrl)) &&
    (!given("desensitizationManifestUrl") ||
      isComponentUrl(value.desensitizationManifestUrl, insecureOrigin)) &&
    isComponent("desensitizationCatalogUrl", "desensitizationCatalogPublicKey") &&
    isComponent("captureComponentUrl", "captureComponentPublicKey") &&
    (!given("ostrelCliRegistry", "ostrelCliVersion", "ostrelCliIntegrity") ||
      (isComponentUrl(value.ostrelCliRegistry, insecureOrigin) &&
        isText(value.ostrelCliVersion, /^\d+\.\d+\.\d+(?:-[\w.]+)?$/) &&
        isText(value.ostrelCliIntegrity, /^sha512-[\w+/]{86}==$/))) &&
    (!given("nodeDistributionUrl", "nodeArchiveDigest") ||
      (isComponentUrl(value.nodeDistributionUrl, insecureOrigin) &&
        isText(value.nodeArchiveDigest, /^[0-9a-f]{64}$/)))
  );
}

export function parseDesktopDeploymentConfig(value: unknown): DesktopDeploymentConfig {
  if (!isRecord(value) || !isDeployment(value)) throw new Error("DESKTOP_DEPLOYMENT_CONFIG_INVALID");
  // Copies everything except the legacy key, leaving the caller's object untouched.
  const { [LEGACY_KEY]: _, ...config } = value;
  // The compiler can't follow isDeployment's checks, so the cast is only as good as they are; keep
  // it in step with the interface.
  return config as unknown as DesktopDeploymentConfig;
}

/** The variables through which every later step and child process sees the deployment. */
export function deploymentEnvironment(
  config: DesktopDeploymentConfig,
  { variant }: DesktopApplicationIdentity,
  system: { readonly platform: string; readonly architecture: string },
): Record<string, string> {
  const development = variant === "development";
  const { apiUrl, appUrl, desensitizationCatalogUrl: catalogUrl } = config;
  const catalogPublicKey = config.desensitizationCatalogPublicKey;
  // Spreading false, undefined or an empty string adds nothing, so an absent option leaves its
  // variable out instead of setting it to "undefined". Both builds get the common addresses;
  // development gets them again under its own names, which are the ones desktopApiUrl and
  // desktopAppUrl read for it. The release manifest goes under one name only, so a production
  // build never sees the development one.
  return {
    ...(config.desensitizationManifestUrl !== undefined && {
      CORVANE_DESENSITIZATION_MANIFEST_URL: fillPlaceholders(config.desensitizationManifestUrl, system),
    }),
    ...(catalogUrl &&
      catalogPublicKey && {
        CORVANE_DESENSITIZATION_CATALOG_URL: catalogUrl,
        CORVANE_DESENSITIZATION_CATALOG_PUBLIC_KEY: catalogPublicKey,
      }),
    ...(config.ostrelCliRegistry &&
      config.ostrelCliVersion &&
      config.ostrelCliIntegrity && {
        [OSTREL_CLI_VARIABLES.registry]: config.ostrelCliRegistry,
        [OSTREL_CLI_VARIABLES.version]: config.ostrelCliVersion,
        [OSTREL_CLI_VARIABLES.integrity]: config.ostrelCliIntegrity,
      }),
    ...(config.nodeDistributionUrl &&
      config.nodeArchiveDigest && {
        [OSTREL_CLI_VARIABLES.nodeServer]: config.nodeDistributionUrl,
        [OSTREL_CLI_VARIABLES.nodeDigest]: config.nodeArchiveDigest,
      }),
    CORVANE_API_URL: apiUrl,
    CORVANE_APP_URL: appUrl,
    CORVANE_ALLOW_INSECURE_HTTP: String(config.allowInsecureHttp),
    CORVANE_ENDPOINT: apiUrl,
    ...(development && { CORVANE_DEV_API_URL: apiUrl, CORVANE_DEV_APP_URL: appUrl }),
    ...(config.releaseManifestUrl !== undefined && {
      [development ? "CORVANE_DEV_RELEASE_MANIFEST_URL" : "CORVANE_RELEASE_MANIFEST_URL"]:
        config.releaseManifestUrl,
    }),
  };
}
