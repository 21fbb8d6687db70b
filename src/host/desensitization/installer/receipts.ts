import { mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { ComponentInstallation } from "../../../main/desensitization/installer.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { readTextIfPresent } from "../../files/readText.ts";
import {
  compactJson,
  componentIds,
  contentHash,
  installationIdentity,
  isSameRecord,
  releaseIdentity,
  requireValid,
  validateBundledEngine,
  validateInstalledRelease,
  type ComponentRelease,
  type EngineManifest,
  type EnginePackage,
  type StorageIdentity,
} from "./records.ts";
import {
  assertWindowsPathBudget,
  componentNames,
  componentPath,
  defaultComponentLayout,
  dependencyNames,
  type ComponentLayout,
  type ComponentName,
} from "./storage.ts";

const MAX_ENGINE_MANIFEST_BYTES = 2 * 2 ** 20;

/** What is installed. The active one is `current.json`, the one before it `previous.json`. */
export interface InstallationReceipt {
  /** Absent when the dependencies came with a release that has no version for them. */
  readonly dependenciesVersion?: string;
  /** 3 for an engine that was released separately. */
  readonly schemaVersion: 2 | 3;
  readonly version: string;
  readonly release: ComponentRelease;
  readonly engine?: EngineManifest;
  readonly identity: string;
  readonly storage?: StorageIdentity;
  /** When it had passed its self-test. */
  readonly verifiedAt: string;
}

export const isDependenciesVersion = (value: unknown): value is string =>
  typeof value === "string" && /^\d+\.\d+(?:\.\d+)?$/.test(value);

export const storageIdentity = (home: string, layout = defaultComponentLayout): StorageIdentity => ({
  layout,
  rootHash: contentHash(path.resolve(home)),
});

/** Whether the record is one and names its own content. */
export function isConsistentReceipt(value: unknown): value is InstallationReceipt {
  if (!isRecord(value) || !isRecord(value.release)) return false;
  const { schemaVersion, identity } = value;
  const { release, engine } = value as unknown as InstallationReceipt;
  return (schemaVersion === 2 || schemaVersion === 3) && identity === installationIdentity(release, engine);
}

export async function readInstallationReceipt(
  home: string,
  name: "current.json" | "previous.json" = "current.json",
): Promise<InstallationReceipt | undefined> {
  const text = await readTextIfPresent(path.join(home, name));
  if (!text) return undefined;
  const receipt: unknown = JSON.parse(text);
  requireValid(isConsistentReceipt(receipt));
  const { dependenciesVersion, schemaVersion, engine, release, version } = receipt;
  requireValid(dependenciesVersion === undefined || isDependenciesVersion(dependenciesVersion));
  requireValid(schemaVersion === 2 || engine !== undefined);
  requireValid(version === (engine ?? release).version);
  return receipt;
}

/** The ids of what is installed: an engine that was released separately goes before the release's own. */
export const installedId = (
  { release, engine }: Pick<InstallationReceipt, "release" | "engine">,
  name: ComponentName,
): string | undefined => (name === "engine" && engine ? engine.id : release.components[name]?.id);

/** Where a combination lies. Reads nothing from disk. */
export function componentInstallation(
  home: string,
  release: ComponentRelease,
  engine?: EngineManifest,
  layout = defaultComponentLayout,
): ComponentInstallation {
  validateInstalledRelease(release);
  if (engine) validateBundledEngine(engine, release.target);
  const engineId = installedId({ release, ...(engine && { engine }) }, "engine");
  const pythonId = release.components.python?.id;
  requireValid(engineId !== undefined && pythonId !== undefined);
  const identity = installationIdentity(release, engine);
  return {
    directory: componentPath(home, "engine", engineId, layout),
    python: path.join(componentPath(home, "python", pythonId, layout), release.python),
    resources: path.join(home, "releases", identity, "resources.json"),
    version: (engine ?? release).version,
    identity,
    temporary: path.join(home, "t"),
    diagnostic: path.join(home, "diagnostics", "engine.error.log"),
  };
}

/** Tells the engine where its other components are. */
export async function writeResources(
  home: string,
  release: ComponentRelease,
  engine?: EngineManifest,
  layout: ComponentLayout = defaultComponentLayout,
): Promise<ComponentInstallation> {
  const installation = componentInstallation(home, release, engine, layout);
  const { resources, temporary, diagnostic } = installation;
  assertWindowsPathBudget(home, [resources, temporary, diagnostic]);
  await mkdir(temporary, { recursive: true, mode: 0o700 });
  const names = dependencyNames.filter((name) => name !== "python");
  const directories = names.map((name) => [
    name,
    componentPath(home, name, release.components[name]?.id ?? "", layout),
  ]);
  await writeFileAtomically(resources, compactJson(Object.fromEntries(directories)));
  return installation;
}

export const writeReceipt = (home: string, receipt: InstallationReceipt): Promise<void> =>
  writeFileAtomically(path.join(home, "current.json"), compactJson(receipt));

/** Refuses a release that is older than the installed one, or takes the place of one with its number. */
export function assertReleaseProgression(
  previous: ComponentRelease | undefined,
  release: ComponentRelease,
): void {
  if (!previous) return;
  const [wasSeparate, isSeparate] = [previous, release].map(({ schemaVersion }) => schemaVersion === 4);
  if (!wasSeparate && isSeparate) return;
  const isOlder =
    wasSeparate !== isSeparate ||
    release.sequence < previous.sequence ||
    (release.sequence === previous.sequence && releaseIdentity(release) !== releaseIdentity(previous));
  if (isOlder) throw new Error("DESENSITIZATION_DOWNGRADE_DENIED");
}

/** Whether the release would install the very files that are there. */
export function sameInstallationContent(
  previous: InstallationReceipt,
  release: ComponentRelease,
  engine?: EngineManifest,
): boolean {
  const names = engine ? dependencyNames : componentNames;
  return (
    previous.release.target === release.target &&
    previous.release.python === release.python &&
    previous.engine?.id === engine?.id &&
    previous.version === (engine ?? release).version &&
    isSameRecord(componentIds(previous.release, names), componentIds(release, names))
  );
}

/** Notes that a newer release has the content that is installed. */
export async function refreshVerifiedReceipt(
  home: string,
  previous: InstallationReceipt,
  release: ComponentRelease,
  engine?: EngineManifest,
): Promise<ComponentInstallation> {
  requireValid(sameInstallationContent(previous, release, engine));
  const installation = componentInstallation(home, release, engine);
  if (installation.identity === previous.identity) return installation;
  await writeResources(home, release, engine);
  await writeReceipt(home, { ...previous, release, identity: installation.identity });
  return installation;
}

export async function readBundledEngine(directory: string): Promise<EnginePackage> {
  const content = await readFile(path.join(directory, "engine.json"));
  requireValid(content.length <= MAX_ENGINE_MANIFEST_BYTES);
  return { directory, manifest: validateBundledEngine(JSON.parse(content.toString("utf8"))) };
}
