/*
 * Decides whether the process is the production or the development application and derives what
 * depends on that. The packaging flag and the executable's name select one of two frozen
 * identities, which callers then pass to the update and link functions. Development data paths
 * take an optional instance root instead, and a shared helper turns it into a subfolder or leaves
 * the default in place.
 */
import path from "node:path";

/** Which of the two applications this process is: both can be installed and run side by side. */
export interface DesktopApplicationIdentity {
  readonly variant: "production" | "development";
  readonly productName: string;
  readonly applicationId: string;
  readonly urlScheme: string;
  readonly daemonVariant: "production" | "development";
}

/**
 * Frozen because every caller gets this same object, and readonly holds at compile time only.
 */
export const PRODUCTION_DESKTOP_IDENTITY: DesktopApplicationIdentity = Object.freeze({
  variant: "production",
  productName: "Corvane",
  applicationId: "com.corvane.desktop",
  urlScheme: "corvane",
  daemonVariant: "production",
});

/**
 * The productName also serves as the name that a packaged executable is matched against and as the
 * default data folder, so changing it affects both.
 */
export const DEVELOPMENT_DESKTOP_IDENTITY: DesktopApplicationIdentity = Object.freeze({
  variant: "development",
  productName: "Corvane Dev",
  applicationId: "com.corvane.desktop.dev",
  urlScheme: "corvane-dev",
  daemonVariant: "development",
});

/**
 * The fixed locale keeps the comparison independent of the system's language.
 */
const lowerCase = (text: string) => text.toLocaleLowerCase("en-US");

/** Never reads the environment, which could otherwise turn an installed application into the other. */
export function resolveDesktopApplicationIdentity(
  packaged: boolean,
  executablePath: string,
): DesktopApplicationIdentity {
  if (!packaged) return DEVELOPMENT_DESKTOP_IDENTITY;
  // Splitting on both separators makes Windows paths work on any host; "C:\\Programs\\CORVANE
  // DEV.EXE" ends up as "corvane dev".
  const file = executablePath.split(/[\\/]/).at(-1) ?? "";
  const name = lowerCase(path.posix.parse(file).name);
  return name === lowerCase(DEVELOPMENT_DESKTOP_IDENTITY.productName)
    ? DEVELOPMENT_DESKTOP_IDENTITY
    : PRODUCTION_DESKTOP_IDENTITY;
}

/** The folder of a source checkout that runs beside others with data of its own. */
function isolatedPath(instanceRoot: string | undefined, child: string): string | undefined {
  // Undefined and blank roots both yield undefined, which lets the callers' ?? choose the default
  // folder.
  const root = instanceRoot?.trim();
  if (!root) return undefined;
  // A relative root would point elsewhere whenever the working directory changed.
  if (!path.isAbsolute(root)) throw new Error("DESKTOP_DEV_INSTANCE_ROOT_MUST_BE_ABSOLUTE");
  return path.join(root, child);
}

export function resolveDevelopmentUserDataPath(appDataPath: string, instanceRoot?: string): string {
  return (
    isolatedPath(instanceRoot, "desktop") ?? path.join(appDataPath, DEVELOPMENT_DESKTOP_IDENTITY.productName)
  );
}

export function resolveDevelopmentAgenticHome(homePath: string, instanceRoot?: string): string {
  return isolatedPath(instanceRoot, "agentic") ?? path.join(homePath, ".corvane-agentic-dev");
}

export interface DesktopUpdateSource {
  readonly enabled: boolean;
  readonly manifestUrl: string;
}

export function resolveDesktopUpdateSource(
  identity: DesktopApplicationIdentity,
  environment: Readonly<Record<string, string | undefined>>,
  appUrl: string,
): DesktopUpdateSource {
  if (identity.variant === "development") {
    const manifestUrl = environment.CORVANE_DEV_RELEASE_MANIFEST_URL?.trim() ?? "";
    return { enabled: manifestUrl !== "", manifestUrl };
  }
  const configured = environment.CORVANE_RELEASE_MANIFEST_URL?.trim();
  // With || a variable that is blank after trimming also falls back. The leading slash in the path
  // replaces whatever path appUrl has.
  return {
    enabled: true,
    manifestUrl: configured || new URL("/api/desktop-updates/v1/manifest", appUrl).href,
  };
}

/** The link as the parser knows it, which reads the production scheme only. */
export function normalizeDesktopDeepLink(rawUrl: string, identity: DesktopApplicationIdentity): string {
  // Production links pass through unchecked here, so parseDeepLink is what refuses a malformed
  // one.
  if (identity.variant === "production") return rawUrl;
  const prefix = `${identity.urlScheme}://`;
  if (!rawUrl.startsWith(prefix)) throw new Error("DEEP_LINK_DENIED");
  return `${PRODUCTION_DESKTOP_IDENTITY.urlScheme}://${rawUrl.slice(prefix.length)}`;
}
