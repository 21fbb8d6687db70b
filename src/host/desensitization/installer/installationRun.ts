/*
 * Installs, updates or repairs all components in one run and shows its progress through the shared
 * installer context. The run wraps the work in a diagnostic record: it reads the receipt and the
 * engine, takes the locks, gets a release and checks it against what is installed. Then it either
 * refreshes the receipt or hands over to the transaction. Whatever gives back locks and the
 * temporary directory is queued as they are taken, and runs whether the work succeeds or fails.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import type { InstallationOutcome } from "@corvane/client-sdk/desensitization/installation.ts";
import type { InstallationChecks } from "../../../main/desensitization/installer.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { stateOf, type InstallerContext } from "./context.ts";
import type { DesensitizationDiagnostic } from "./diagnostic.ts";
import { installationErrorCode } from "./errorCodes.ts";
import { acquireInstallLock, type InstallLock } from "./installLock.ts";
import {
  assertReleaseProgression,
  readInstallationReceipt,
  refreshVerifiedReceipt,
  sameInstallationContent,
} from "./receipts.ts";
import { compareVersions, compactJson, validateComponentRelease } from "./records.ts";
import type { ReleaseManifests } from "./releaseManifest.ts";
import { ensureStorageDirectory } from "./storage.ts";
import { installComponents, requireCompatible } from "./transaction.ts";

export type InstallationMode = "update" | "repair";

/** The first release whose own engine can be used. */
const MIN_RELEASE_VERSION = "0.5.2";

type Step = () => Promise<unknown>;

/** Installs or repairs everything from the release manifest. */
export class InstallationRun {
  readonly #context: InstallerContext;
  readonly #manifests: ReleaseManifests;
  readonly #mode: InstallationMode;
  readonly #checks: InstallationChecks;
  readonly #cancellation = new AbortController();
  /**
   * Run from front to back after the work; new steps are put in front.
   */
  readonly #cleanup: Step[] = [];
  /** The installation from before the run is still good. */
  #isRecoverable = false;

  constructor(
    context: InstallerContext,
    manifests: ReleaseManifests,
    mode: InstallationMode,
    checks: InstallationChecks,
  ) {
    this.#context = context;
    this.#manifests = manifests;
    this.#mode = mode;
    this.#checks = checks;
  }

  /**
   * Resolves on success and also on cancellation. Any other failure is thrown as an error whose
   * message is the stable code, with the original as its cause.
   */
  async start(): Promise<InstallationOutcome> {
    const context = this.#context;
    // Kept because the state is overwritten below, while the failure path needs to know whether
    // things had failed before the run.
    const initial = context.state;
    context.cancellation = this.#cancellation;
    context.isCommitting = false;
    context.state = { stage: "checking", percent: 0 };
    let diagnostic: DesensitizationDiagnostic | undefined;
    try {
      const record = await context.startDiagnostic();
      diagnostic = record;
      this.#isRecoverable = initial.stage !== "failed" && (await context.current()) !== undefined;
      this.#throwIfCancelled();
      const operation = await record.phase("install", () => this.#performAndCleanUp(record));
      context.state = stateOf(await context.current(), operation);
      await record.finish();
      return operation;
    } catch (failure) {
      const code = installationErrorCode(failure, this.#cancellation.signal);
      const isCancelled = code === "DESENSITIZATION_PROCESS_CANCELLED";
      // Taken before the state is replaced, so that the summary says how far the run got.
      const { stage, percent } = context.state;
      const operation: InstallationOutcome = isCancelled
        ? { outcome: "cancelled" }
        : { outcome: "failed", errorCode: code };
      const installation = this.#isRecoverable ? await context.current() : undefined;
      // Cancelling where nothing was installed goes back to nothing installed, which is no
      // failure.
      const isNothing = isCancelled && initial.stage !== "failed" && !(await this.#hasReceipt());
      if (installation || isNothing) {
        context.state = stateOf(installation, operation);
      } else {
        // A cancelled run mends nothing, so the earlier error stays: if the state was failed with
        // DESENSITIZATION_CHECKSUM_INVALID, it still is after a cancelled repair.
        const errorCode = isCancelled ? (initial.errorCode ?? "DESENSITIZATION_NOT_READY") : code;
        context.state = { stage: "failed", percent: 0, errorCode, operation };
      }
      await this.#writeSummary({ ...operation, stage, percent });
      await diagnostic?.finish(failure, code, isCancelled);
      if (isCancelled) return operation;
      throw new Error(code, { cause: failure });
    } finally {
      context.cancellation = undefined;
      context.isCommitting = false;
    }
  }

  #throwIfCancelled(): void {
    this.#cancellation.signal.throwIfAborted();
  }

  /** One that can't be read counts. */
  #hasReceipt(): Promise<boolean> {
    return readInstallationReceipt(this.#context.home).then(Boolean, () => true);
  }

  async #writeSummary({
    outcome,
    errorCode,
    stage,
    percent,
  }: InstallationOutcome & { readonly stage: string; readonly percent: number }): Promise<void> {
    const file = path.join(this.#context.stateHome, "diagnostics", "installation.json");
    const completedAt = new Date().toISOString();
    const summary = { schemaVersion: 1, completedAt, outcome, code: errorCode, stage, percent };
    // A summary that can't be written must not hide the failure that is being reported.
    await writeFileAtomically(file, compactJson(summary)).catch(() => undefined);
  }

  async #performAndCleanUp(diagnostic: DesensitizationDiagnostic): Promise<InstallationOutcome> {
    // Holds a rejection back until the cleanup has run.
    const [result] = await Promise.allSettled([this.#perform(diagnostic)]);
    const failures: unknown[] = [];
    for (const step of this.#cleanup) {
      // A failing step is noted and the next ones still run; otherwise a temporary directory that
      // can't be removed would leave the locks behind.
      await diagnostic.phase("cleanup", step).catch((failure) => {
        diagnostic.secondary(failure);
        failures.push(failure);
      });
    }
    const { signal } = this.#cancellation;
    const isCancelled =
      result.status === "rejected" &&
      installationErrorCode(result.reason, signal) === "DESENSITIZATION_PROCESS_CANCELLED";
    // A failed cleanup replaces a success or a cancellation. After any other failure, that failure
    // is the one thrown.
    if (failures.length > 0 && (result.status === "fulfilled" || isCancelled)) {
      throw new Error("DESENSITIZATION_CLEANUP_FAILED", { cause: failures[0] });
    }
    if (result.status === "rejected") throw result.reason;
    return result.value;
  }

  /** What was taken last is given back first. */
  #keep(lock: InstallLock | undefined): void {
    if (!lock) return;
    // Passing both steps to one unshift keeps closing ahead of removing. With two locks and the
    // temporary directory, the order becomes directory, legacy lock, own lock.
    this.#cleanup.unshift(
      () => lock.handle.close(),
      () => rm(lock.file, { force: true }),
    );
  }

  /**
   * Does the actual work, and leaves giving back to the queued steps. It must check for
   * cancellation itself after long waits, since an abort only sets the signal.
   */
  async #perform(diagnostic: DesensitizationDiagnostic): Promise<InstallationOutcome> {
    const context = this.#context;
    const { home, options } = context;
    const { signal } = this.#cancellation;
    const { assertAllowed, beforeApply } = this.#checks;
    const isRepair = this.#mode === "repair";
    await assertAllowed?.();
    this.#throwIfCancelled();
    const active = await readInstallationReceipt(home);
    const engine = await diagnostic.phase("engine.read", () => {
      if (!active?.engine) return context.bundled();
      return isRepair
        ? context.repairedEngine(active.engine, { signal, diagnostic })
        : context.installedEngine(active.engine);
    });
    const { summary } = diagnostic;
    if (engine) {
      summary.engineId = engine.manifest.id;
      summary.engineVersion = engine.manifest.version;
    }
    const receipt = await diagnostic.phase("receipt.read", () => readInstallationReceipt(home));
    if (receipt) summary.activeIdentity = receipt.identity;
    // Only a repair goes back to the release in the receipt; an update downloads the manifest.
    const ownRelease = isRepair ? receipt?.release : undefined;
    const { manifestUrl = "" } = options;
    // What is installed can be repaired without knowing of anything newer.
    if (!manifestUrl && !ownRelease) throw new Error("DESENSITIZATION_RELEASE_NOT_CONFIGURED");

    await context.cleanup;
    await diagnostic.phase("directory.prepare", () => ensureStorageDirectory(home));
    // Queued as soon as it is held, so a failure in any later step still gives it back.
    this.#keep(await diagnostic.phase("lock.acquire", () => acquireInstallLock(home)));
    const legacyLock = await diagnostic.phase("lock.legacy", () => context.lockLegacy());
    this.#keep(legacyLock);
    const temporary = await diagnostic.phase("directory.temporary", () => context.makeTemporary("i"));
    // Put in front of the locks, so the directory is removed while they are still held.
    this.#cleanup.unshift(() => rm(temporary, { recursive: true, force: true, maxRetries: 5 }));
    this.#throwIfCancelled();
    context.state = { stage: "checking", percent: 0 };

    const release =
      ownRelease ??
      (await diagnostic.phase("manifest.download", () => this.#manifests.download(manifestUrl, signal)));
    await diagnostic.phase("manifest.validate", () =>
      validateComponentRelease(release, !isRepair, options.policy),
    );
    // Without an engine of its own, release 0.5.1 is refused and 0.5.2 goes through.
    if (!engine && compareVersions(release.version, MIN_RELEASE_VERSION) < 0) {
      throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
    }
    // The reads above came before the lock, and another process may have changed the installation
    // since. The check against going back and the final outcome rest on this one.
    const locked = await readInstallationReceipt(home);
    assertReleaseProgression(locked?.release, release);
    requireCompatible(release, engine);

    // The last point at which a cancellation stops the run. Nothing is awaited between the check
    // and the flag, so no abort can come in between.
    const commit = async () => {
      await assertAllowed?.();
      this.#throwIfCancelled();
      context.isCommitting = true;
    };
    // The content is compared only for an update over a good installation. A verifiedAt that isn't
    // a date gives NaN, which counts as false and leads to a full installation.
    const isSame =
      !isRepair &&
      this.#isRecoverable &&
      locked !== undefined &&
      Boolean(Date.parse(locked.verifiedAt)) &&
      sameInstallationContent(locked, release, engine?.manifest) &&
      (await context.current()) !== undefined;
    if (isSame) {
      await commit();
      await diagnostic.phase("receipt.refresh", () =>
        refreshVerifiedReceipt(home, locked, release, engine?.manifest),
      );
      return { outcome: "unchanged" };
    }

    this.#throwIfCancelled();
    // Not reached when the release is unchanged. The signal is checked on both sides, as the
    // callback may take a while.
    await beforeApply?.();
    this.#throwIfCancelled();
    await installComponents({
      home,
      release,
      temporary,
      signal,
      update: (progress) => {
        // Progress that arrives after an abort is dropped, unless the commit has begun.
        if (!signal.aborted || context.isCommitting) context.state = progress;
      },
      selftest: (installation) => context.verify(installation, engine, signal, diagnostic),
      policy: options.policy,
      diagnostic,
      engine,
      allowExpired: isRepair,
      legacyHome: legacyLock && options.legacyHome,
      dependenciesVersion: active?.dependenciesVersion,
      onCurrentInvalid: () => {
        // From here a failure no longer falls back to the old installation, and the run ends as
        // failed.
        this.#isRecoverable = false;
      },
      onCommit: commit,
    });
    // Now the new installation is the one to fall back on, for example if the cleanup fails.
    this.#isRecoverable = true;
    context.integrityFailure = undefined;
    // Without a receipt under the lock, even a repair counts as a first installation.
    return { outcome: !locked ? "installed" : isRepair ? "repaired" : "updated" };
  }
}
