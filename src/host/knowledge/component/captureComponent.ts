/*
 * Installs, verifies and offers the program that captures web pages. The home folder holds
 * current.json, the signed envelope of the active release, and below "packages" one directory for
 * each archive digest. An installation fetches the offered release, compares it with the active
 * one, stages and tries out the package, and writes current.json last, so that a failure before
 * that leaves the earlier release active. Outside an installation, asking for the status or the
 * program checks the files on disk again. Failures of an installation reach the caller as codes
 * that start with "source".
 */
import { chmod, lstat, mkdir, mkdtemp, rm } from "node:fs/promises";
import path from "node:path";
import type { CaptureComponentStatus } from "@corvane/client-sdk/knowledge/capture.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Capture, CaptureComponent } from "../../../main/knowledge/capture/ports.ts";
import { runProcess } from "../../desensitization/engine/childProcess.ts";
import { checkArchiveListing, extractArchive, tar } from "../../desensitization/installer/archives.ts";
import { targetUrl } from "../../desensitization/installer/catalog.ts";
import { requireDesensitizationDownloadUrl } from "../../desensitization/installer/downloadPolicy.ts";
import { downloadComponent, removeArchive } from "../../desensitization/installer/downloads.ts";
import { requireVerified, verifyDirectory } from "../../desensitization/installer/inventories.ts";
import { acquireInstallLock, releaseInstallLock } from "../../desensitization/installer/installLock.ts";
import { replaceDirectory } from "../../desensitization/installer/placement.ts";
import { compareVersions } from "../../desensitization/installer/records.ts";
import { fetchBounded } from "../../desensitization/installer/requests.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { readTextIfPresent } from "../../files/readText.ts";
import { captureProgram, programEnvironment, type InstalledCaptureComponent } from "./program.ts";
import { parseCaptureRelease, type CaptureRelease, type CaptureReleaseSource } from "./release.ts";

/**
 * One signal with this time spans the whole installation, from fetching the release to placing it.
 */
const TIMEOUT_MS = 30 * 60_000;
const MAX_RELEASE_BYTES = 8 * 1024 * 1024;
const MAX_ARCHIVE_NAMES = 150_000;

const invalid = () => new Error("sourceComponentInvalid");

/**
 * Messages that already are codes pass unchanged. Others are sorted by the words in them:
 * DESENSITIZATION_MANIFEST_INVALID contains MANIFEST and becomes sourceComponentInvalid, while one
 * with none of these words becomes sourceComponentUnavailable. The first failure is kept as the
 * cause.
 */
function installFailure(failure: unknown): Error {
  const message = String(failureField(failure, "message"));
  if (/^source[A-Za-z]+$/.test(message)) return failure as Error;
  const isInvalid = /CHECKSUM|INVENTORY|ARCHIVE|MANIFEST|DOWNGRADE/.test(message);
  return new Error(isInvalid ? "sourceComponentInvalid" : "sourceComponentUnavailable", { cause: failure });
}

interface SignedRelease {
  /**
   * Kept as received, because it is what current.json stores and what is parsed again on each
   * later reading.
   */
  readonly envelope: unknown;
  readonly release: CaptureRelease;
}

/** Installs the separately released program that captures web pages. */
export class KnowledgeCaptureComponent implements CaptureComponent {
  readonly #home: string;
  readonly #source: CaptureReleaseSource | undefined;
  /**
   * Set only while an installation runs, and so also the answer to whether one does.
   */
  #installing: Promise<CaptureComponentStatus> | undefined;
  /**
   * Up to 80 while downloading, 90 once the files are verified, 100 when the release is active.
   */
  #percent = 0;
  /**
   * The release last found whole or just installed; undefined after a check that failed.
   */
  #active: CaptureRelease | undefined;

  constructor(home: string, source?: CaptureReleaseSource) {
    this.#home = home;
    this.#source = source;
  }

  /**
   * Verifies the whole directory on each call, so a file changed since the installation makes this
   * undefined.
   */
  async current(): Promise<Capture | undefined> {
    const program = await this.#program();
    return program && captureProgram(program);
  }

  async status(): Promise<CaptureComponentStatus> {
    // An installation may be replacing the files, so the last known release is reported meanwhile.
    // The status that #installOnce returns also comes this way, with the release it has just set.
    if (!this.#installing) await this.#program();
    return {
      installed: this.#active !== undefined,
      installing: this.#installing !== undefined,
      percent: this.#percent,
      available: this.#source !== undefined,
      browserSupported: this.#active?.browser !== undefined,
      ...(this.#active && { version: this.#active.version }),
    };
  }

  /** Calls during an installation share it. */
  install(): Promise<CaptureComponentStatus> {
    // Clearing the field at the end, after failures too, lets the next call start a new attempt
    // instead of getting the old outcome.
    this.#installing ??= this.#installOnce()
      .catch((failure) => {
        throw installFailure(failure);
      })
      .finally(() => (this.#installing = undefined));
    return this.#installing;
  }

  #directory({ archive }: CaptureRelease): string {
    // Named by the digest, so a release with another archive never lands in the directory of the
    // active one.
    return path.join(this.#home, "packages", archive.sha256);
  }

  #programOf(directory: string, { node, entry, browser }: CaptureRelease): InstalledCaptureComponent {
    return {
      node: path.join(directory, node),
      entry: path.join(directory, entry),
      ...(browser && { browser: path.join(directory, browser.executable) }),
    };
  }

  /** The program, if it is whole. */
  async #program(): Promise<InstalledCaptureComponent | undefined> {
    // A missing source, an unreadable current.json and a release that is refused all count as not
    // installed here, rather than as a failure.
    const active = this.#source && (await this.#activeRelease(this.#source).catch(() => undefined));
    const directory = active && this.#directory(active.release);
    const isWhole = active && directory && (await verifyDirectory(directory, active.release.inventory));
    this.#active = isWhole ? active.release : undefined;
    return isWhole ? this.#programOf(directory, active.release) : undefined;
  }

  /**
   * Undefined means that nothing was installed yet. Other failures go to the caller: #program
   * ignores them, but #installOnce ends with them.
   */
  async #activeRelease(source: CaptureReleaseSource): Promise<SignedRelease | undefined> {
    const text = await readTextIfPresent(path.join(this.#home, "current.json"));
    if (text === undefined) return undefined;
    const envelope: unknown = JSON.parse(text);
    return { envelope, release: parseCaptureRelease(envelope, source, true) };
  }

  async #installOnce(): Promise<CaptureComponentStatus> {
    const source = this.#source;
    if (!source) throw new Error("sourceComponentUnavailable");
    const url = targetUrl(source.url);
    // Checked before anything is written or requested.
    requireDesensitizationDownloadUrl(url, source.policy);
    this.#percent = 0;
    const signal = AbortSignal.timeout(TIMEOUT_MS);
    await mkdir(this.#home, { recursive: true, mode: 0o700 });
    // The lock keeps other installers out of the same home folder; any failure to get it is
    // reported as sourceBusy.
    const lock = await acquireInstallLock(this.#home).catch((cause) => {
      throw new Error("sourceBusy", { cause });
    });
    try {
      const offered = await this.#fetchRelease(source, url, signal);
      // Read while the lock is held, so that the comparison is with the release this installation
      // will really replace.
      const active = await this.#activeRelease(source);
      if (active) requireProgression(active, offered);
      await this.#place(offered.release, source, signal);
      // This is the switch to the new release. It comes after the package is in place, so
      // current.json never names a directory that hasn't been filled yet.
      await writeFileAtomically(path.join(this.#home, "current.json"), JSON.stringify(offered.envelope));
      this.#active = offered.release;
      this.#percent = 100;
      return await this.status();
    } finally {
      await releaseInstallLock(lock);
    }
  }

  async #fetchRelease(
    source: CaptureReleaseSource,
    url: string,
    signal: AbortSignal,
  ): Promise<SignedRelease> {
    const options = { maxBytes: MAX_RELEASE_BYTES, timeoutMs: TIMEOUT_MS, signal };
    const body = await fetchBounded(url, options).catch((cause) => {
      // A release text over the size limit is a fault of the release and not of the connection, so
      // it gets the other code.
      const isTooLarge = failureField(cause, "message") === "DESENSITIZATION_MANIFEST_INVALID";
      throw new Error(isTooLarge ? "sourceComponentInvalid" : "sourceComponentUnavailable", { cause });
    });
    const envelope = parseJson(Buffer.from(body).toString("utf8"));
    return { envelope, release: parseCaptureRelease(envelope, source) };
  }

  /** Nothing of the archive runs, or becomes executable, that the signed inventory doesn't name. */
  async #place(
    release: CaptureRelease,
    { policy }: CaptureReleaseSource,
    signal: AbortSignal,
  ): Promise<void> {
    const { archive, inventory } = release;
    // The download counts for 80 of the 100 percent: half of the archive's bytes show as 40.
    const file = await downloadComponent(
      this.#home,
      archive,
      signal,
      (bytes) => (this.#percent = Math.floor((bytes / archive.bytes) * 80)),
      policy,
    );
    const temporary = await mkdtemp(path.join(this.#home, "stage-"));
    try {
      const names = await tar({ signal }, "-tzf", file);
      const listed = names.split(/\r?\n/).filter(Boolean);
      // A name listed twice would let a later entry overwrite an earlier one. For a, b, a the set
      // has 2 names and the list 3, so the archive is refused.
      if (new Set(listed).size < listed.length) throw invalid();
      // Done before unpacking. Directories may go unnamed, but each file has to be in the
      // inventory, and hasOwn keeps names like "constructor" from matching an inherited property.
      checkArchiveListing(
        names,
        await tar({ signal }, "-tvzf", file),
        MAX_ARCHIVE_NAMES,
        (name, isDirectory) => isDirectory || Object.hasOwn(inventory, name),
      );
      const staged = path.join(temporary, "package");
      await extractArchive({ signal }, file, staged);
      // lstat doesn't follow links, so a link under a listed name is refused, and a missing file
      // makes it throw. The mode comes from the inventory and not from the archive.
      for (const [name, { mode }] of Object.entries(inventory)) {
        const staged_ = path.join(staged, name);
        if (!(await lstat(staged_)).isFile()) throw invalid();
        await chmod(staged_, mode);
      }
      await requireVerified(staged, inventory, { signal });
      this.#percent = 90;
      // The first time that anything of the package runs, and therefore only after its contents
      // have been verified.
      await requireWorking(this.#programOf(staged, release), signal);
      const target = this.#directory(release);
      await mkdir(path.dirname(target), { recursive: true });
      // A target that is already whole stays untouched, as when the same release is installed
      // again; a damaged one is replaced.
      if (!(await verifyDirectory(target, inventory, { signal })))
        await replaceDirectory(staged, target, temporary);
      await removeArchive(this.#home, archive);
    } finally {
      // Runs after failures as well. With `force`, a folder that is already gone is no failure.
      await rm(temporary, { recursive: true, force: true, maxRetries: 5 });
    }
  }
}

const payloadOf = ({ envelope }: SignedRelease) => valueAt(envelope, "payload");

/**
 * Neither the sequence nor the version may go down, and an equal sequence must bring the very same
 * payload. With sequence 1 and version 1.0.0 active, an offer of 1 and 1.0.1 is refused, 2 and
 * 1.0.0 is accepted, and the same release again passes, which allows a repair.
 */
function requireProgression(active: SignedRelease, offered: SignedRelease): void {
  const [old, next] = [active.release, offered.release];
  const isStepBack = next.sequence < old.sequence || compareVersions(next.version, old.version) < 0;
  const isOther = next.sequence === old.sequence && payloadOf(active) !== payloadOf(offered);
  if (isStepBack || isOther) throw invalid();
}

async function requireWorking(program: InstalledCaptureComponent, signal: AbortSignal): Promise<void> {
  const env = programEnvironment(program);
  const output = await runProcess(program.node, [program.entry, "--self-test"], { signal, env });
  // One line that reports readiness with protocol 1 is enough, wherever it stands in the output.
  const isReady = output.split("\n").some((line) => {
    const event = parseJson(line);
    return valueAt(event, "event") === "ready" && valueAt(event, "protocol") === 1;
  });
  if (!isReady) throw invalid();
}
