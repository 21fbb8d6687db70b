/*
 * Makes a release the active installation of a home. installComponents goes through a fixed order:
 * check the release against the installed one, plan, check disk space, place the pending
 * components one by one, import a separate engine, write resources, run the self-test and write
 * the receipt. Components are staged in the temporary directory and verified before they move to
 * their own paths, and a failure before the last step leaves the receipt unwritten. The
 * Transaction object carries the options through the helpers, and its signal can stop the work up
 * to the commit.
 */
import { copyFile, readFile } from "node:fs/promises";
import path from "node:path";
import type { InstallerState } from "@corvane/client-sdk/desensitization/installation.ts";
import type { ComponentInstallation } from "../../../main/desensitization/installer.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { isMissing } from "../../files/readText.ts";
import { checkArchiveListing, extractArchive, tar, type ArchiveTask } from "./archives.ts";
import { inPhase, type DesensitizationDiagnostic } from "./diagnostic.ts";
import type { DesensitizationDownloadPolicy } from "./downloadPolicy.ts";
import { archivePath, downloadComponent, removeArchive } from "./downloads.ts";
import { copyVerifiedComponent, fileDigest, requireVerified } from "./inventories.ts";
import { preserveLegacyRollback } from "./legacyRollback.ts";
import { importBundledEngine, replaceDirectory, requireDiskSpace } from "./placement.ts";
import {
  assertInventoryBudget,
  needsArchiveStaging,
  planComponents,
  type PendingComponent,
  type PlannedComponent,
} from "./plan.ts";
import {
  assertReleaseProgression,
  readInstallationReceipt,
  storageIdentity,
  writeReceipt,
  writeResources,
  type InstallationReceipt,
} from "./receipts.ts";
import {
  compactJson,
  installationIdentity,
  requireValid,
  validateBundledEngine,
  validateComponentRelease,
  validateInstalledRelease,
  type ComponentRelease,
  type EnginePackage,
} from "./records.ts";
import {
  assertWindowsPathBudget,
  claimComponentPath,
  componentNames,
  componentPath,
  defaultComponentLayout,
  type ComponentLayout,
} from "./storage.ts";
import { collectUnusedComponents } from "./unusedComponents.ts";

const MAX_ARCHIVE_NAMES = 150_000;
/** Of the progress; the rest is the self-test and the activation. */
const COMPONENTS_PERCENT = 85;

export type InstallProgress = Pick<
  InstallerState,
  "stage" | "percent" | "component" | "downloadedBytes" | "totalBytes" | "engineVersion"
>;

export interface InstallComponentsOptions extends ArchiveTask {
  readonly home: string;
  readonly release: ComponentRelease;
  /** An empty directory in the home, which the caller removes. */
  readonly temporary: string;
  readonly update: (progress: InstallProgress) => void;
  /** Nothing becomes active unless this succeeds. */
  readonly selftest: (installation: ComponentInstallation) => Promise<void>;
  readonly policy: DesensitizationDownloadPolicy;
  readonly diagnostic?: DesensitizationDiagnostic | undefined;
  /** Takes only what is on disk. */
  readonly offline?: boolean;
  /**
   * Has the same effect on the validation of the release as offline, but leaves downloads
   * possible.
   */
  readonly allowExpired?: boolean;
  /** Goes before the release's own engine. */
  readonly engine?: EnginePackage | undefined;
  /** Prepares the dependencies without activating anything. */
  readonly dependenciesOnly?: boolean;
  readonly layout?: ComponentLayout;
  /** Is only read, under its own lock. */
  readonly legacyHome?: string | undefined;
  readonly dependenciesVersion?: string | undefined;
  /** A component of the active installation is damaged. */
  readonly onCurrentInvalid?: () => void;
  /** The last chance to refuse. */
  readonly onCommit?: () => Promise<void>;
}

export type Transaction = InstallComponentsOptions & { readonly layout: ComponentLayout };

/**
 * Checks the new release, the separate engine and the installed records before anything is
 * written. It returns the receipt of this home only, even where the legacy one was used for
 * comparison.
 */
async function validate(transaction: Transaction): Promise<InstallationReceipt | undefined> {
  const { home, legacyHome, release, engine, dependenciesOnly, offline, allowExpired, policy, diagnostic } =
    transaction;
  validateComponentRelease(release, !offline && !allowExpired, policy);
  // A schema 4 release is accepted without a separate engine only if just its dependencies are to
  // be prepared.
  requireValid(release.schemaVersion !== 4 || engine !== undefined || dependenciesOnly === true);
  if (engine) {
    validateBundledEngine(engine.manifest, release.target);
    requireCompatible(release, engine);
  }
  const local = await readInstallationReceipt(home);
  // Without a receipt of its own, the home is held to the release in the legacy home, so moving to
  // a new home does not get round the progression check.
  const old = local ?? (legacyHome === undefined ? undefined : await readInstallationReceipt(legacyHome));
  if (old) {
    validateInstalledRelease(old.release);
    if (old.engine) validateBundledEngine(old.engine, old.release.target);
  }
  // Is filled in before the progression check, so that a release refused there is still identified
  // in the diagnostic.
  if (diagnostic) {
    const { summary } = diagnostic;
    if (old) summary.activeIdentity = old.identity;
    summary.candidateIdentity = installationIdentity(release, engine?.manifest);
    summary.engineVersion = (engine?.manifest ?? release).version;
    const engineId = engine?.manifest.id ?? release.components.engine?.id;
    if (engineId !== undefined) summary.engineId = engineId;
    summary.components = componentNames.flatMap((name) => {
      // A separate engine is already named by engineId, so the release's own engine, which it
      // displaces, is not listed.
      const id = name === "engine" && engine ? undefined : release.components[name]?.id;
      return id === undefined ? [] : [{ name, id }];
    });
  }
  assertReleaseProgression(old?.release, release);
  return local;
}

/** Whether the engine was built for the release's interpreter and packages. */
export function requireCompatible(release: ComponentRelease, engine: EnginePackage | undefined): void {
  // Other schemas pass without a comparison. For schema 4 a missing engine counts as a mismatch
  // with the release's value and throws.
  if (release.schemaVersion !== 4) return;
  if (release.runtimeCompatibility === engine?.manifest.runtimeCompatibility) return;
  throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
}

/**
 * Counts the archive only if it will also take up space in the home. With 100 bytes installed and
 * an archive of 40, a download or a staged copy needs 140, while a legacy directory or an archive
 * that tar can read in place needs 100.
 */
const bytesToWrite = ({ home }: Transaction, { component, legacyDirectory, archive }: PendingComponent) =>
  component.installedBytes +
  (legacyDirectory || (archive && !needsArchiveStaging(home, archive)) ? 0 : component.archive.bytes);

/** Gives a verified archive whose path the system's tar can take. */
async function obtainArchive(
  { home, policy, signal, diagnostic, update }: Transaction,
  { name, component, archive }: PendingComponent,
  percentAt: (share: number) => number,
): Promise<string> {
  const { archive: item } = component;
  if (archive === undefined) {
    // Downloading takes the first 70% of the component's share: 50 of 200 bytes give 0.7 * 50 /
    // 200 = 0.175. Extracting then reports 0.75 and verifying 0.85, so the value does not go back.
    const report = (downloadedBytes: number) =>
      update({
        stage: "downloading",
        percent: percentAt((0.7 * downloadedBytes) / item.bytes),
        component: name,
        downloadedBytes,
        totalBytes: item.bytes,
      });
    report(0);
    return inPhase(diagnostic, `download.${name}`, () =>
      downloadComponent(home, item, signal, report, policy),
    );
  }
  // An archive already on disk is used where it lies if its path suits tar; otherwise it is copied
  // to the place a download would have.
  if (!needsArchiveStaging(home, archive)) return archive;
  const copy = archivePath(home, item);
  assertWindowsPathBudget(home, [copy]);
  await copyFile(archive, copy);
  // Hashes the copy and not the source, because the copy is what tar will read.
  if ((await fileDigest(copy, signal)) !== item.sha256) throw new Error("DESENSITIZATION_CHECKSUM_INVALID");
  return copy;
}

async function placeComponent(
  transaction: Transaction,
  pending: PendingComponent,
  percentAt: (share: number) => number,
): Promise<void> {
  const { home, layout, temporary, signal, diagnostic, update } = transaction;
  const { name, component, inventory, legacyDirectory } = pending;
  const report = (stage: InstallProgress["stage"], share: number) =>
    update({ stage, percent: percentAt(share), component: name });
  const target = await claimComponentPath(home, name, component.id, layout);
  // Both branches below fill this directory, and the target is not replaced until its content has
  // been verified.
  const staged = path.join(temporary, name);
  if (legacyDirectory) {
    report("extracting", 0.75);
    await inPhase(diagnostic, `copy.legacy.${name}`, () =>
      copyVerifiedComponent(legacyDirectory, staged, inventory, signal),
    );
  } else {
    const archive = await obtainArchive(transaction, pending, percentAt);
    report("extracting", 0.75);
    // Both listings are read and checked before extraction, so an archive refused for its names or
    // entries has written nothing to the staging directory.
    const names = await inPhase(diagnostic, `archive.list.${name}`, () => tar(transaction, "-tzf", archive));
    await inPhase(diagnostic, `archive.inspect.${name}`, async () =>
      checkArchiveListing(names, await tar(transaction, "-tvzf", archive), MAX_ARCHIVE_NAMES),
    );
    await inPhase(diagnostic, `extract.${name}`, () => extractArchive(transaction, archive, staged));
  }
  // Applies to legacy copies as well as extracted archives, so what is placed matches the
  // inventory whichever way it came.
  report("verifying", 0.85);
  await inPhase(diagnostic, `verify.extracted.${name}`, () =>
    requireVerified(staged, inventory, { signal, diagnostic }),
  );
  await inPhase(diagnostic, `install.${name}`, async () => {
    // The archive goes last: if replacing the directory fails, it has not been removed yet.
    await replaceDirectory(staged, target, temporary);
    await removeArchive(home, component.archive);
  });
}

async function placeAll(transaction: Transaction, pending: readonly PendingComponent[]): Promise<void> {
  for (const [index, each] of pending.entries()) {
    transaction.signal.throwIfAborted();
    // Maps a component's share to the whole. For the second of four at share 0.75 this is (1 +
    // 0.75) / 4 * 85 = 37.19, cut to 37. With nothing pending the loop does not run, so there is
    // no division by zero.
    await placeComponent(transaction, each, (share) =>
      Math.trunc(((index + share) / pending.length) * COMPONENTS_PERCENT),
    );
  }
}

/** The rename of the new receipt is the commit; until then the old installation stays active. */
async function activate(
  { home, layout, release, engine, dependenciesVersion }: Transaction,
  { version, identity }: ComponentInstallation,
  planned: readonly PlannedComponent[],
  local: InstallationReceipt | undefined,
  rollback: InstallationReceipt | undefined,
): Promise<void> {
  // Goes over the planned components instead of the pending ones, since the receipt will also
  // refer to those that did not have to be placed.
  for (const { name, component, inventory } of planned) {
    assertInventoryBudget(componentPath(home, name, component.id, layout), inventory);
  }
  // Keeps the raw text, so the previous receipt is saved exactly as it was. A missing file gives
  // undefined, and other read errors stop the activation.
  const current = await readFile(path.join(home, "current.json")).catch((failure) => {
    if (!isMissing(failure)) throw failure;
  });
  // Installing the same identity again is no replacement: previous.json then stays untouched and
  // still leads to the older installation instead of to the current one.
  const isReplaced = current !== undefined && local !== undefined && local.identity !== identity;
  // The legacy rollback is used only if this home has no current receipt to fall back on.
  const previous = isReplaced ? current : current || !rollback ? undefined : compactJson(rollback);
  // Has to come before the new receipt, which overwrites the text saved here. If the process stops
  // between the two writes, the old installation is still the current one.
  if (previous !== undefined) await writeFileAtomically(path.join(home, "previous.json"), previous);
  await writeReceipt(home, {
    ...(dependenciesVersion !== undefined && { dependenciesVersion }),
    schemaVersion: engine ? 3 : 2,
    version,
    release,
    ...(engine && { engine: engine.manifest }),
    identity,
    storage: storageIdentity(home, layout),
    verifiedAt: new Date().toISOString(),
  });
}

/**
 * Makes a release, with an engine of its own if one is given, the active installation. The caller holds the
 * install lock, and that of the legacy home if it passes one.
 */
export async function installComponents(options: InstallComponentsOptions): Promise<void> {
  const transaction: Transaction = { ...options, layout: options.layout ?? defaultComponentLayout };
  const { home, layout, legacyHome, release, engine, temporary, signal, policy, diagnostic, update } =
    transaction;
  const local = await validate(transaction);
  const { planned, pending } = await planComponents(transaction, local);
  const bytes = pending.reduce((sum, each) => sum + bytesToWrite(transaction, each), 0);
  // Adds up everything still to be written, including a separate engine, before the first
  // component is placed, so that lack of space shows up early.
  await inPhase(diagnostic, "disk.check", () =>
    requireDiskSpace(home, bytes + (engine?.manifest.installedBytes ?? 0)),
  );
  await placeAll(transaction, pending);
  // Skips the cleanup at the end too, which would remove the components just placed, as no receipt
  // refers to them yet.
  if (transaction.dependenciesOnly) return;

  signal.throwIfAborted();
  if (engine) {
    await inPhase(diagnostic, "engine.import", () =>
      importBundledEngine(home, engine, temporary, signal, layout),
    );
  }
  // Is needed only for the first installation in this home; with a local receipt, activate saves
  // that one instead.
  const rollback =
    local || legacyHome === undefined
      ? undefined
      : await inPhase(diagnostic, "migration.rollback", () =>
          preserveLegacyRollback({
            home,
            legacyHome,
            temporary,
            candidateIdentity: installationIdentity(release, engine?.manifest),
            signal,
            policy,
            layout,
          }),
        );
  // The installation returned here is the one the self-test tries, and its version and identity go
  // into the receipt.
  const installation = await inPhase(diagnostic, "resources.write", () =>
    writeResources(home, release, engine?.manifest, layout),
  );
  signal.throwIfAborted();
  update({ stage: "verifying", percent: 90 });
  await transaction.selftest(installation);
  await inPhase(diagnostic, "activate.receipt", async () => {
    // The signal is checked on both sides of onCommit, because an abort can arrive while that is
    // awaited. The activation itself no longer looks at the signal.
    signal.throwIfAborted();
    await transaction.onCommit?.();
    signal.throwIfAborted();
    await activate(transaction, installation, planned, local, rollback);
  });
  // Is reported before the cleanup, whose failure is ignored because the installation is already
  // active.
  update({ stage: "ready", percent: 100, engineVersion: installation.version });
  // What stays behind is collected next time.
  await collectUnusedComponents(home, layout).catch(() => undefined);
}
