/*
 * Holds the state that the installer's operations share and the steps they have in common:
 * locking, temporary directories, finding or rebuilding an engine package, and proving that an
 * installation works. An engine is looked for first in the bundled package, then among the kept
 * packages, then in the installed component, and repair can go on to a download from the accepted
 * catalog. The class only reads its jobs and its run to tell whether an installation is going on;
 * it neither starts nor ends them. Nothing here takes a lock by itself except the two lock
 * methods.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type {
  ComponentKind,
  DiagnosticFailure,
  InstallationOutcome,
  InstallerState,
} from "@corvane/client-sdk/desensitization/installation.ts";
import type { ComponentInstallation } from "../../../main/desensitization/installer.ts";
import { runEngine, verifyRuntimeRequirements } from "../engine/runners.ts";
import { findActiveInstallation } from "./activeInstallation.ts";
import {
  downloadCatalogEngine,
  enginePackagePath,
  findEnginePackage,
  readAcceptedCatalog,
  type ComponentCatalogSource,
} from "./catalog.ts";
import type { ArchiveTask } from "./archives.ts";
import { DesensitizationDiagnostic, type DiagnosticMetadata } from "./diagnostic.ts";
import type { DesensitizationDownloadPolicy } from "./downloadPolicy.ts";
import { copyInventory } from "./inventories.ts";
import { acquireInstallLock, type InstallLock } from "./installLock.ts";
import { replaceDirectory } from "./placement.ts";
import { readBundledEngine } from "./receipts.ts";
import { compactJson, type EngineManifest, type EnginePackage } from "./records.ts";
import { componentPath, ensureStorageDirectory, isRealDirectory, statusIfPresent } from "./storage.ts";

/**
 * The type leaves stacks out of the failures, so a receiver can't rely on source positions here.
 */
export interface ComponentCheckFailure {
  readonly stage: "catalog.download" | "catalog.validate" | "catalog.accept" | "dependencies.download";
  readonly errorCode: string;
  readonly durationMs: number;
  readonly failures: readonly Omit<DiagnosticFailure, "stack">[];
}

export interface InstallerOptions {
  readonly home: string;
  readonly manifestUrl?: string | undefined;
  readonly policy: DesensitizationDownloadPolicy;
  /** Where the engine package lies that came with the application, if one did. */
  readonly bundledDirectory?: string | undefined;
  readonly diagnosticMetadata?: DiagnosticMetadata;
  readonly legacyHome?: string | undefined;
  readonly catalogSource?: ComponentCatalogSource | undefined;
  readonly onComponentCheckFailure?: (failure: ComponentCheckFailure) => void;
}

export interface ComponentDownloadJob {
  readonly abort: AbortController;
  state: InstallerState;
  /** Its result is chosen, and waits for the other kind or for its assembly. */
  isPrepared: boolean;
  promise: Promise<InstallationOutcome>;
}

/**
 * The operation key is added only when there is an operation. With neither argument the result is
 * exactly stage "missing" at 0 percent; with an installation it is "ready" at 100 and carries that
 * version.
 */
export const stateOf = (
  installation: ComponentInstallation | undefined,
  operation: InstallationOutcome | undefined,
): InstallerState => ({
  ...(installation
    ? { stage: "ready", percent: 100, engineVersion: installation.version }
    : { stage: "missing", percent: 0 }),
  ...(operation && { operation }),
});

/** What the installer's operations share. */
export class InstallerContext {
  readonly options: InstallerOptions;
  readonly home: string;
  /**
   * Decides where diagnostics go: their directory lies beside the legacy home if there is one, not
   * inside either home.
   */
  readonly stateHome: string;
  readonly metadata: DiagnosticMetadata;
  state: InstallerState = { stage: "missing", percent: 0 };
  lastDiagnostic: DesensitizationDiagnostic | undefined;
  /**
   * Keyed by kind, so there is at most one job of a kind at a time. An entry counts as installing
   * until it is deleted, whatever its state says.
   */
  readonly jobs = new Map<ComponentKind, ComponentDownloadJob>();
  /** Of the last component job; other operations wait for it. */
  cleanup: Promise<void> = Promise.resolve();
  run: Promise<InstallationOutcome> | undefined;
  /** Of the run or assembly that changes what is active. */
  cancellation: AbortController | undefined;
  /** It is too late to cancel. */
  isCommitting = false;
  /** The active installation was found damaged. */
  integrityFailure: string | undefined;
  /**
   * Keeps the promise, not the package, so calls that overlap share one read. A rejection is kept
   * too, and each later call gets the same failure.
   */
  #bundled: Promise<EnginePackage | undefined> | undefined;

  constructor(options: InstallerOptions) {
    this.options = options;
    this.home = options.home;
    this.stateHome = options.legacyHome ?? options.home;
    this.metadata = options.diagnosticMetadata ?? { clientVersion: "unknown", channel: "unknown" };
  }

  get isInstalling(): boolean {
    return this.run !== undefined || this.jobs.size > 0;
  }

  async current(): Promise<ComponentInstallation | undefined> {
    // Damaged files may still be found on disk, so the known failure has to hide them before any
    // lookup.
    if (this.integrityFailure !== undefined) return undefined;
    // A lookup that fails is treated like an absent installation; callers see no error.
    const installation = await findActiveInstallation(this.home).catch(() => undefined);
    // The state is refreshed only when nothing runs and nothing failed. Otherwise asking for the
    // current installation would replace progress or a failure with "ready". The last operation is
    // carried over, and finding nothing leaves the state as it was.
    if (installation && !this.isInstalling && this.state.stage !== "failed") {
      this.state = stateOf(installation, this.state.operation);
    }
    return installation;
  }

  async startDiagnostic(): Promise<DesensitizationDiagnostic> {
    this.lastDiagnostic = await DesensitizationDiagnostic.start(
      path.join(path.dirname(this.stateHome), "diagnostics", "desensitization"),
      this.metadata,
      "install",
    );
    return this.lastDiagnostic;
  }

  async lockHome(): Promise<InstallLock> {
    // The cleanup of the last job has to end before the lock is requested, or a new operation
    // could meet files that are still being removed.
    await this.cleanup;
    await ensureStorageDirectory(this.home);
    return acquireInstallLock(this.home);
  }

  /** Without this lock the legacy home is left alone. */
  async lockLegacy(): Promise<InstallLock | undefined> {
    const { legacyHome } = this.options;
    // The two homes may be the same directory, and that one is already covered by lockHome.
    if (legacyHome === undefined || legacyHome === this.home) return undefined;
    const status = await statusIfPresent(legacyHome);
    if (!status) return undefined;
    // Something that exists but is no directory is an error, so that a caller doesn't take it for
    // a legacy home that isn't there.
    if (!status.isDirectory()) throw new Error("DESENSITIZATION_PATH_UNAVAILABLE");
    return acquireInstallLock(legacyHome);
  }

  /** `.i-` for an installation, `.a-` for an assembly. */
  makeTemporary(kind: "i" | "a"): Promise<string> {
    // Created inside home, so that finished content can be moved to its place there by a rename.
    // mkdtemp adds random characters, which keeps simultaneous operations apart.
    return mkdtemp(path.join(this.home, `.${kind}-`));
  }

  async hasBundledDirectory(): Promise<boolean> {
    const { bundledDirectory } = this.options;
    return bundledDirectory !== undefined && isRealDirectory(bundledDirectory);
  }

  /** The engine package that came with the application. */
  bundled(): Promise<EnginePackage | undefined> {
    this.#bundled ??= this.hasBundledDirectory().then((exists) =>
      exists ? readBundledEngine(this.options.bundledDirectory ?? "") : undefined,
    );
    return this.#bundled;
  }

  /** The package of the engine that is installed, made from its component if it isn't there any more. */
  async installedEngine(manifest: EngineManifest): Promise<EnginePackage> {
    // A bundled package that can't be read counts as none, and one with another ID is passed over
    // even if it is intact.
    const bundled = await this.bundled().catch(() => undefined);
    if (bundled?.manifest.id === manifest.id) return bundled;
    // This lookup can write: when no kept package is found, the installed component is copied to
    // the place of packages.
    return (
      (await findEnginePackage(this.home, manifest)) ??
      this.keepEnginePackage({ directory: componentPath(this.home, "engine", manifest.id), manifest })
    );
  }

  /** Downloaded again where both copies are damaged, as when another program removes a file wherever it finds it. */
  async repairedEngine(manifest: EngineManifest, task: ArchiveTask): Promise<EnginePackage> {
    const { home, options } = this;
    const found = await this.installedEngine(manifest).catch(() => undefined);
    // A package in the kept place is returned only if findEnginePackage accepts it again. That
    // includes one which installedEngine copied from the component a moment ago. A package from
    // elsewhere, such as the bundled one, is returned at once.
    const isKept = found?.directory === enginePackagePath(home, manifest.id);
    if (found && (!isKept || (await findEnginePackage(home, manifest)))) return found;
    // An unreadable catalog and a missing one end the same way, because without a catalog there is
    // nothing to download from.
    const catalog = await readAcceptedCatalog(home).catch(() => undefined);
    if (!catalog) throw new Error("DESENSITIZATION_CHECKSUM_INVALID");
    const temporary = await this.makeTemporary("i");
    try {
      // The await matters: without it the finally block would remove the temporary directory while
      // the download still uses it.
      return await downloadCatalogEngine(home, catalog, temporary, task, () => undefined, options.policy);
    } finally {
      await rm(temporary, { recursive: true, force: true, maxRetries: 5 });
    }
  }

  /** Copies an engine to where packages stay. */
  async keepEnginePackage({ directory, manifest }: EnginePackage): Promise<EnginePackage> {
    const target = enginePackagePath(this.home, manifest.id);
    await mkdir(path.dirname(target), { recursive: true, mode: 0o700 });
    const temporary = await this.makeTemporary("i");
    try {
      // The package is completed in the temporary directory, manifest included, before it replaces
      // the target. A copy that fails halfway leaves the target as it was.
      const staged = path.join(temporary, "package");
      await copyInventory(directory, staged, manifest.inventory);
      await writeFile(path.join(staged, "engine.json"), compactJson(manifest), { mode: 0o600 });
      await replaceDirectory(staged, target, temporary);
    } finally {
      await rm(temporary, { recursive: true, force: true, maxRetries: 5 });
    }
    return { directory: target, manifest };
  }

  /** Proves that an installation works before it becomes active. */
  async verify(
    installation: ComponentInstallation,
    engine: EnginePackage | undefined,
    signal: AbortSignal,
    diagnostic: DesensitizationDiagnostic,
  ): Promise<void> {
    // Without an engine package there are no requirements to check, and the selftest alone
    // decides.
    if (engine) {
      await diagnostic.phase("runtime.requirements", () =>
        verifyRuntimeRequirements(installation, engine, signal, diagnostic),
      );
    }
    await diagnostic.phase("selftest", () => this.selftest(installation, signal, diagnostic));
  }

  async selftest(
    installation: ComponentInstallation,
    signal?: AbortSignal,
    diagnostic?: DesensitizationDiagnostic,
  ): Promise<void> {
    const result = await runEngine(installation, "selftest", undefined, signal, undefined, diagnostic);
    const { artifactProtocolVersion, verified, version } = result;
    // All three must hold. An installation recorded as "1.4.0" whose engine reports "1.3.9" is
    // refused, even if the engine says it is verified.
    if (artifactProtocolVersion !== 1 || verified !== true || version !== installation.version) {
      throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
    }
  }
}
