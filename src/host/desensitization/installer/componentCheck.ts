/*
 * Asks the configured source which components are on offer, and keeps either the result or an
 * error code in public fields for others to read. Callers share one running check, and a finished
 * one holds for a while before the next is made. A catalog is accepted under its own lock, after a
 * comparison with what was accepted and installed before; a plain manifest address yields
 * dependencies alone. Failures don't reject the check: they clear the results, set the error and
 * go to the failure callback.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import {
  acceptedCatalogPath,
  BASELINE_VERSION,
  fetchComponentCatalog,
  readAcceptedCatalog,
  requireCatalogProgression,
  type ComponentCatalog,
  type ComponentCatalogSource,
} from "./catalog.ts";
import type { ComponentCheckFailure, InstallerContext } from "./context.ts";
import { diagnosticFailures } from "./diagnostic.ts";
import { ownErrorCode } from "./errorCodes.ts";
import { acquireInstallLock, releaseInstallLock } from "./installLock.ts";
import { readInstallationReceipt, writeReceipt, type InstallationReceipt } from "./receipts.ts";
import { compactJson, dependenciesMatch, type ComponentRelease } from "./records.ts";
import type { ReleaseManifests } from "./releaseManifest.ts";
import { ensureStorageDirectory } from "./storage.ts";

/**
 * A good result holds for 300 seconds, a failed one for 30, so that a short outage is soon
 * forgotten.
 */
const CHECK_AGE_MS = 300_000;
const RETRY_AGE_MS = 30_000;

/**
 * Both a missing version and the two-part "0.1" count as being from before versions.
 */
const isBaseline = ({ dependenciesVersion }: InstallationReceipt) =>
  dependenciesVersion === undefined || dependenciesVersion === "0.1";

/** Finds out which components there are. Its results replace those of the check before. */
export class ComponentCheck {
  catalog: ComponentCatalog | undefined;
  error: string | undefined;
  latestDependencies: ComponentRelease | undefined;
  #running: Promise<void> | undefined;
  /**
   * Zero means not checked yet. The age is then far above both limits, so the first check runs
   * without force.
   */
  #checkedAt = 0;
  readonly #context: InstallerContext;
  readonly #manifests: ReleaseManifests;

  constructor(context: InstallerContext, manifests: ReleaseManifests) {
    this.#context = context;
    this.#manifests = manifests;
  }

  get isRunning(): boolean {
    return this.#running !== undefined;
  }

  get isRetryDue(): boolean {
    return this.error !== undefined && !this.isRunning && Date.now() - this.#checkedAt >= RETRY_AGE_MS;
  }

  async check(force = false): Promise<void> {
    const age = Date.now() - this.#checkedAt;
    // A check that is running is joined, even by a forced call. Otherwise the age decides: 40
    // seconds after a success this returns, 40 seconds after a failure it goes on.
    if (!this.#running && !force && age < (this.error === undefined ? CHECK_AGE_MS : RETRY_AGE_MS)) return;
    // The time is taken at the end, so a slow check doesn't use up its own age. Clearing the
    // promise lets the next call start a new one.
    this.#running ??= this.#run().finally(() => {
      this.#checkedAt = Date.now();
      this.#running = undefined;
    });
    await this.#running;
  }

  async #run(): Promise<void> {
    const { catalogSource, manifestUrl, onComponentCheckFailure } = this.#context.options;
    const start = performance.now();
    // Moves along with the work, so that the catch below can tell which step failed.
    let stage: ComponentCheckFailure["stage"] = catalogSource ? "catalog.download" : "dependencies.download";
    try {
      if (catalogSource) {
        const catalog = await this.#fetch(catalogSource);
        stage = "catalog.accept";
        await this.#accept(catalog);
      } else if (manifestUrl !== undefined) {
        this.latestDependencies = await this.#manifests.download(manifestUrl);
      }
      this.error = undefined;
    } catch (failure) {
      this.catalog = undefined;
      this.latestDependencies = undefined;
      const own = ownErrorCode(failure);
      this.error = own ?? "DESENSITIZATION_MANIFEST_UNAVAILABLE";
      // A SyntaxError means that an answer came but wasn't JSON, and a code other than the general
      // one means that something specific was refused. Either way the failure is reported as one
      // of validation and not of the download.
      const isAnswered =
        failure instanceof SyntaxError || this.error !== "DESENSITIZATION_MANIFEST_UNAVAILABLE";
      if (stage === "catalog.download" && isAnswered) stage = "catalog.validate";
      try {
        onComponentCheckFailure?.({
          stage,
          errorCode: this.error,
          durationMs: Math.floor(performance.now() - start),
          failures: diagnosticFailures(failure).map(({ type, code, errno, winerror }) =>
            present({ type, code, errno, winerror }),
          ),
        });
      } catch {
        // Only the record is lost.
      }
    }
  }

  #fetch(source: ComponentCatalogSource): Promise<ComponentCatalog> {
    const { options, metadata } = this.#context;
    return fetchComponentCatalog(source, options.policy, metadata.clientVersion);
  }

  async #accept(catalog: ComponentCatalog): Promise<void> {
    const { home } = this.#context;
    await ensureStorageDirectory(home);
    const lock = await acquireInstallLock(home, "catalog.lock");
    try {
      // The receipt and the accepted catalog are read under the lock, so that another holder of it
      // can't replace the accepted one between the comparison and the write. The fields are set
      // after the write, once the catalog is on record.
      const receipt = await readInstallationReceipt(home);
      requireCatalogProgression(catalog, await readAcceptedCatalog(home), receipt);
      await writeFileAtomically(acceptedCatalogPath(home), compactJson(catalog));
      this.catalog = catalog;
      this.latestDependencies = catalog.dependencies.release;
      await this.#registerBaseline(catalog, receipt);
    } finally {
      await releaseInstallLock(lock);
    }
  }

  /** Gives dependencies from before they had versions the one that the catalog has for them. */
  async #registerBaseline({ dependencies }: ComponentCatalog, receipt?: InstallationReceipt): Promise<void> {
    const { home } = this.#context;
    const isUnversioned = (each: InstallationReceipt | undefined): each is InstallationReceipt =>
      each !== undefined && isBaseline(each) && dependenciesMatch(each.release, dependencies.release);
    if (dependencies.version !== BASELINE_VERSION || !isUnversioned(receipt)) return;
    // Needs a receipt with a readable time of verification and an installation that is there.
    // During an installation it is skipped, as that writes a receipt of its own.
    if (!Date.parse(receipt.verifiedAt) || !(await this.#context.current())) return;
    if (this.#context.isInstalling) return;
    // The catalog lock is still held here, so the order is catalog lock first, then install lock.
    // Code that takes both the other way round could deadlock with this.
    const lock = await acquireInstallLock(home);
    try {
      // The receipt may have changed while this waited for the lock. Another identity means
      // another installation, which must not get this version.
      const latest = await readInstallationReceipt(home);
      if (!isUnversioned(latest) || latest.identity !== receipt.identity) return;
      await writeReceipt(home, { ...latest, dependenciesVersion: BASELINE_VERSION });
    } finally {
      await releaseInstallLock(lock);
    }
  }
}
