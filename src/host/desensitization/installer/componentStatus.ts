/*
 * Builds the status of the dependencies and of the engine from the receipt, the stored selection,
 * the last check and the running jobs. It reads and compares but starts no check and no download.
 * Both entries get their basic state from the same rules, and a last step lets a failed download,
 * a prepared version or a running job override that. A bundled or prepared engine that can't be
 * read is left out, so it doesn't spoil the rest.
 */
import type {
  ComponentKind,
  ComponentStatus,
  ComponentStatusEntry,
} from "@corvane/client-sdk/desensitization/installation.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { enginePackagePath } from "./catalog.ts";
import type { ComponentCheck } from "./componentCheck.ts";
import type { InstallerContext } from "./context.ts";
import { readBundledEngine, readInstallationReceipt } from "./receipts.ts";
import { compareVersions, dependenciesMatch, type ReleaseComponent } from "./records.ts";
import { readSelection } from "./selection.ts";
import { dependencyNames } from "./storage.ts";

type Entry = { -readonly [Key in keyof ComponentStatusEntry]?: ComponentStatusEntry[Key] | undefined };

const sum = (components: readonly ReleaseComponent[], size: (component: ReleaseComponent) => number) =>
  components.reduce((total, component) => total + size(component), 0);

const archiveBytes = ({ archive }: ReleaseComponent) => archive.bytes;

/** What is installed, what is newer, and what is on its way. */
export async function readComponentStatus(
  context: InstallerContext,
  check: ComponentCheck,
  downloadErrors: ReadonlyMap<ComponentKind, string>,
): Promise<ComponentStatus> {
  const { home, options } = context;
  const receipt = await readInstallationReceipt(home);
  const selection = await readSelection(home, options.policy);
  const prepared =
    selection.engineId === undefined
      ? undefined
      : await readBundledEngine(enginePackagePath(home, selection.engineId)).catch(() => undefined);
  const bundled = await context.bundled().catch(() => undefined);
  const installation = await context.current();
  const { catalog, latestDependencies, error } = check;

  // The order decides. "checking" shows while there is no catalog yet, so a later check doesn't
  // hide a known state. An error comes before the lack of a source, and a missing installation
  // before the question whether something is newer.
  function stateFor(hasNewer: boolean): ComponentStatusEntry["state"] {
    if (check.isRunning && !catalog) return "checking";
    if (error !== undefined) return "failed";
    if (!options.catalogSource) return "unconfigured";
    if (!installation) return "missing";
    return hasNewer ? "update" : "current";
  }

  const isOther = latestDependencies && receipt && !dependenciesMatch(receipt.release, latestDependencies);
  const installedVersion = receipt?.dependenciesVersion;
  // Installed 0.1.0 against an offered 0.2.0 is older. So is an installation without a version, as
  // there is nothing to compare.
  const isOlder =
    catalog &&
    (installedVersion === undefined || compareVersions(catalog.dependencies.version, installedVersion) > 0);
  const latest = dependencyNames.flatMap((name) => latestDependencies?.components[name] ?? []);
  // Stays empty without an installation that is in place, even if there is a receipt, so that each
  // component then counts as still to be downloaded.
  const activeIds = new Set(
    installation && receipt ? dependencyNames.map((name) => receipt.release.components[name]?.id) : [],
  );
  const chosen = selection.dependencies;
  // A choice that equals what is installed is no longer pending, though it remains in the
  // selection.
  const isChosenPending =
    chosen && (!installation || !receipt || !dependenciesMatch(chosen.release, receipt.release));
  // packageBytes covers the whole set, downloadBytes just what isn't active. With archives of 300
  // and 200 bytes and the first one active, these are 500 and 200.
  const dependencies: Entry = {
    state: stateFor(Boolean(isOther || isOlder)),
    currentVersion: receipt && (installedVersion ?? receipt.release.version),
    legacyVersion: receipt && installedVersion === undefined,
    latestVersion: catalog?.dependencies.version,
    preparedVersion: isChosenPending ? (chosen.version ?? chosen.release.version) : undefined,
    ...(latestDependencies && {
      packageBytes: sum(latest, archiveBytes),
      installedBytes: sum(latest, ({ installedBytes }) => installedBytes),
      downloadBytes: sum(
        latest.filter(({ id }) => !activeIds.has(id)),
        archiveBytes,
      ),
    }),
    errorCode: error,
  };

  const offered = catalog?.engine;
  const isPreparedPending = prepared && (!installation || prepared.manifest.id !== receipt?.engine?.id);
  // The bundled version is given while there is neither a catalog nor a receipt, which is when it
  // is the one engine known.
  const engine: Entry = {
    state: stateFor(
      Boolean(offered && receipt && compareVersions(offered.manifest.version, receipt.version) > 0),
    ),
    currentVersion: receipt?.version,
    latestVersion: offered?.manifest.version,
    bundledVersion: catalog || receipt ? undefined : bundled?.manifest.version,
    preparedVersion: isPreparedPending ? prepared.manifest.version : undefined,
    downloadBytes: offered?.archive.bytes,
    errorCode: error,
  };

  function complete(kind: ComponentKind, entry: Entry): ComponentStatusEntry {
    const downloadError = downloadErrors.get(kind);
    const { latestVersion, preparedVersion } = entry;
    // A failed download outweighs a package that was prepared before. Without one, a prepared
    // 1.2.0 shows as downloaded if 1.2.0 is also the latest or no latest is known; with 1.3.0 on
    // offer the state stays as it was.
    if (downloadError !== undefined) {
      entry.state = "failed";
      entry.errorCode = downloadError;
      entry.activity = { stage: "failed", percent: 0 };
    } else if (preparedVersion !== undefined && (latestVersion ?? preparedVersion) === preparedVersion) {
      entry.state = "downloaded";
    }
    const job = context.jobs.get(kind);
    // Replaces the activity of an earlier failure. A job that has finished preparing shows none,
    // even while it waits or assembles.
    if (job && !job.isPrepared) entry.activity = job.state;
    return present(entry) as ComponentStatusEntry;
  }

  return { dependencies: complete("dependencies", dependencies), engine: complete("engine", engine) };
}
