/*
 * Runs a separate Chromium process for each partition key and steers it over a pipe. `open` and
 * `openAuthorization` both get their browser from `#instance`, which reuses a live one, joins a
 * launch under way or starts another; they then attach to a tab and load the address. The cookie
 * readers and `authorizationClosed` work on a browser that is already there and start none.
 * Whatever ends a browser takes it out of `#instances` first, while `#running` keeps the process
 * until it has closed, so that `dispose` can wait for all of them.
 */
import { spawn, type ChildProcess, type SpawnOptions } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdir, rmdir } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { ostrelKeltSiteOrigin } from "@corvane/assistant-runtime/ostrel-kelt/sites.ts";
import { isString, recordsIn, valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { createKeyedQueue } from "../../../shared/async/keyedQueue.ts";
import { parseOstrelKeltBrowserCookies } from "./cookies.ts";
import { resolveChromiumExecutable } from "./executable.ts";
import { BROWSER_CLOSED, ChromiumPipeProtocol } from "./pipeProtocol.ts";
import { removeFolder, removeLeftProfiles } from "./profiles.ts";
import {
  acknowledgeOstrelKeltSourcePageOpen,
  acquireOstrelKeltAuthorizationCookieHeader,
  bringToFront,
  navigate,
  prepareOstrelKeltSourceSession,
  selectStored,
  type AuthorizationTab,
} from "./tabs.ts";

/**
 * Can be replaced, for instance to add flags. The process returned must keep the `stdio` layout
 * asked for, as the protocol runs over it.
 */
export type LaunchProcess = (
  executable: string,
  flags: readonly string[],
  options: SpawnOptions,
) => ChildProcess;

interface BrowserInstance {
  readonly child: ChildProcess;
  readonly protocol: ChromiumPipeProtocol;
  /**
   * Resolves when the process has closed and any temporary profile has been dealt with. It never
   * rejects, so it can be awaited without a handler.
   */
  readonly ended: Promise<unknown>;
  /** The page that the browser opened with has become a tab. */
  usedInitialPage: boolean;
  /**
   * The latest attempt to sign in. Attempts are told apart by this object's identity, not by the
   * tab's id.
   */
  authorizationPage?: AuthorizationTab;
}

const EXIT_TIMEOUT_MS = 3000;
const CLOSED_POLL_MS = 500;

/**
 * The key becomes a folder name, so separators and dots must not get into it.
 */
const isPartitionKey = (key: string) => /^[0-9a-f]{64}$/.test(key);

/**
 * Checks both values before any browser is involved, and throws the code that fits the caller.
 */
function externalTarget(address: string, partitionKey: string, code: string): string {
  if (ostrelKeltSiteOrigin(address) === undefined || !isPartitionKey(partitionKey)) throw new Error(code);
  return new URL(address).href;
}

/**
 * `killed` is set as soon as a signal has been sent, so a browser that is being ended isn't handed
 * out again while its process lingers.
 */
const isAlive = ({ child, protocol }: BrowserInstance) =>
  child.exitCode === null && child.signalCode === null && !child.killed && !protocol.closed;

/**
 * Never resolves, so it is of use only in a race. It misses a signal that was aborted earlier,
 * which the caller has to check first.
 */
const rejectOnAbort = (signal: AbortSignal) =>
  new Promise<never>((_resolve, reject) =>
    signal.addEventListener("abort", () => reject(signal.reason as Error), { once: true }),
  );

async function listTargets(protocol: ChromiumPipeProtocol): Promise<readonly ValueRecord[]> {
  const { targetInfos } = await protocol.command("Target.getTargets");
  return recordsIn(targetInfos);
}

async function attachChromiumTarget(
  instance: BrowserInstance,
): Promise<{ readonly targetId: string; readonly sessionId: string }> {
  const { protocol } = instance;
  let targetId: unknown;
  // The browser starts with one blank page. The first caller takes it over, so that no empty tab
  // stays beside the real one; later callers get a new tab.
  if (!instance.usedInitialPage) {
    targetId = (await listTargets(protocol)).find(({ type }) => type === "page")?.["targetId"];
    if (targetId !== undefined) instance.usedInitialPage = true;
  }
  targetId ??= (await protocol.command("Target.createTarget", { url: "about:blank" }))["targetId"];
  // With `flatten`, the tab's commands go over the same pipe, marked with the session id.
  const attached = await protocol.command("Target.attachToTarget", { flatten: true, targetId });
  const sessionId = valueAt(attached, "sessionId");
  if (!isString(targetId) || !targetId || !isString(sessionId) || !sessionId)
    throw new Error("OSTREL_KELT_EXTERNAL_BROWSER_TARGET_FAILED");
  return { targetId, sessionId };
}

async function openChromiumTarget(instance: BrowserInstance, url: string, cookieHeader: string) {
  const { targetId, sessionId } = await attachChromiumTarget(instance);
  const cookies = parseOstrelKeltBrowserCookies(cookieHeader);
  // The session gets its cookies before the page is opened, so that the first request can already
  // carry the login.
  await prepareOstrelKeltSourceSession(instance.protocol, sessionId, url, cookies);
  return acknowledgeOstrelKeltSourcePageOpen(instance.protocol, sessionId, targetId, url);
}

/**
 * A Chrome or Edge of its own, in which people sign in to the office platform: it shares nothing with the
 * everyday one. Each partition key has its process and its profile. Cookies are read here and nowhere else.
 */
export class OstrelKeltExternalBrowser {
  readonly #profileRoot: string;
  readonly #instanceRoot: string;
  readonly #launchProcess: LaunchProcess;
  readonly #temporaryProfile: boolean;
  /**
   * Browsers that have answered and can be used, by partition key.
   */
  readonly #instances = new Map<string, BrowserInstance>();
  /**
   * Launches under way, shared by calls for the same key that arrive before the browser is ready.
   */
  readonly #launches = new Map<string, Promise<BrowserInstance>>();
  readonly #authorizations = createKeyedQueue();
  /** All that were started, until they have ended. */
  readonly #running = new Map<Promise<unknown>, ChildProcess>();
  #disposed = false;

  constructor(profileRoot: string, launchProcess: LaunchProcess = spawn, temporaryProfile = false) {
    this.#profileRoot = profileRoot;
    // Process id and random part keep the profiles of two running applications apart, as Chromium
    // doesn't let two processes share one.
    this.#instanceRoot = path.join(profileRoot, `${process.pid}-${randomUUID()}`);
    this.#launchProcess = launchProcess;
    this.#temporaryProfile = temporaryProfile;
  }

  async open(
    address: string,
    cookieHeader: string,
    partitionKey: string,
  ): Promise<{ readonly title: string; readonly url: string }> {
    const url = externalTarget(address, partitionKey, "OSTREL_KELT_TODO_URL_INVALID");
    // Without a usable cookie the page couldn't be opened as the member, so no browser is started.
    if (parseOstrelKeltBrowserCookies(cookieHeader).length === 0)
      throw new Error("OSTREL_KELT_SESSION_INVALID");
    const instance = await this.#instance(partitionKey);
    try {
      return await openChromiumTarget(instance, url, cookieHeader);
    } catch (failure) {
      // Ends the whole browser, with any other tabs of this key. The next call starts afresh
      // instead of meeting a half-prepared session.
      this.#discard(partitionKey, instance);
      throw failure;
    }
  }

  /**
   * Goes to the address in the key's one tab for signing in, which a repeated call brings back. Two at once would
   * both take the browser's first tab, and one of them be refused the address to which the other is going.
   */
  async openAuthorization(address: string, partitionKey: string, signal?: AbortSignal): Promise<void> {
    const url = externalTarget(address, partitionKey, "OSTREL_KELT_AUTHORIZATION_URL_INVALID");
    await this.#authorizations(partitionKey, () => {
      // The signal may have been aborted while the call waited in the queue.
      signal?.throwIfAborted();
      const opening = this.#openAuthorization(url, partitionKey, signal);
      // The next attempt needn't wait for a page that nobody wants any more.
      return signal ? Promise.race([opening, rejectOnAbort(signal)]) : opening;
    });
  }

  async #openAuthorization(url: string, partitionKey: string, signal?: AbortSignal): Promise<void> {
    const instance = await this.#instance(partitionKey);
    let tab: AuthorizationTab | undefined;
    try {
      // Launches are shared and don't stop on abort, so this is checked again after each wait,
      // before a tab is taken.
      signal?.throwIfAborted();
      const { protocol, authorizationPage: earlier } = instance;
      // A person may have closed the earlier tab while the browser lives on, so its id is looked
      // up before its session is used again.
      const isOpen =
        earlier && (await listTargets(protocol)).some(({ targetId }) => targetId === earlier.targetId);
      const { sessionId, targetId } = isOpen ? earlier : await attachChromiumTarget(instance);
      signal?.throwIfAborted();
      // A new object even for a reused tab: it marks this attempt and starts with the flag
      // cleared.
      const page: AuthorizationTab = { sessionId, targetId, completingWorkflow: false };
      tab = page;
      // Has to be set before the navigation, because `authorizationCookieHeader` finds the tab
      // here and may set its flag while the page is still loading. An aborted load is then
      // expected.
      instance.authorizationPage = page;
      await navigate(
        protocol,
        sessionId,
        url,
        (reason) => reason === "net::ERR_ABORTED" && page.completingWorkflow,
      );
      bringToFront(protocol, sessionId, targetId);
    } catch (failure) {
      // A later attempt may be using the browser already.
      const isLatest = tab === undefined || instance.authorizationPage === tab;
      // Say attempt A is aborted and B takes over the tab: when A's navigation fails later, the
      // stored page is B's, and the browser stays open for B. An aborted attempt leaves the
      // browser running in any case.
      if (!signal?.aborted && isLatest) this.#discard(partitionKey, instance);
      throw failure;
    }
  }

  async authorizationCookieHeader(
    origin: string,
    partitionKey: string,
    signal: AbortSignal,
  ): Promise<string> {
    // Called for its checks alone; the address it returns isn't needed.
    externalTarget(origin, partitionKey, "OSTREL_KELT_BASE_URL_INVALID");
    const { protocol, authorizationPage: tab } = this.#instances.get(partitionKey) ?? {};
    if (!protocol || protocol.closed || !tab) throw new Error(BROWSER_CLOSED);
    tab.completingWorkflow = true;
    return acquireOstrelKeltAuthorizationCookieHeader(protocol, tab, origin, signal);
  }

  /** Until a person has closed the key's tab for signing in, or the whole browser. */
  async authorizationClosed(partitionKey: string, signal: AbortSignal): Promise<void> {
    // Polls twice a second. A listing that fails counts as no tabs at all, which is how a browser
    // that has quit shows up.
    for (;;) {
      const instance = this.#instances.get(partitionKey);
      const tab = instance?.authorizationPage;
      const targets = instance ? await listTargets(instance.protocol).catch(() => []) : [];
      signal.throwIfAborted();
      const isOpen = targets.some(({ targetId }) => targetId === tab?.targetId);
      // Opened again meanwhile, it has another tab.
      const isSame = this.#instances.get(partitionKey)?.authorizationPage === tab;
      // A launch under way means that somebody is trying again, so the sign-in isn't over although
      // no tab can be seen.
      if (!isOpen && isSame && !this.#launches.has(partitionKey)) {
        // Without a window it is about to end, and would take the next attempt's tab along.
        if (instance && !targets.some(({ type }) => type === "page")) {
          this.#discard(partitionKey, instance);
          await instance.ended;
        }
        return;
      }
      // Rejects on abort, which ends the loop.
      await delay(CLOSED_POLL_MS, undefined, { signal });
    }
  }

  async cookieHeader(origin: string, partitionKey: string): Promise<string> {
    externalTarget(origin, partitionKey, "OSTREL_KELT_BASE_URL_INVALID");
    const instance = this.#instances.get(partitionKey);
    if (!instance || !isAlive(instance)) throw new Error(BROWSER_CLOSED);
    // Reads the cookies of the whole browser; `selectStored` then narrows them to the origin.
    const { cookies } = await instance.protocol.command("Storage.getCookies");
    return selectStored(cookies, origin);
  }

  /** Closes the key's browser and deletes its profile, with all logins in it. */
  async forget(partitionKey: string): Promise<void> {
    // A browser that is still starting is awaited, or it would appear after the logins were meant
    // to be gone. A failed launch leaves nothing to close.
    const instance =
      this.#instances.get(partitionKey) ?? (await this.#launches.get(partitionKey)?.catch(() => undefined));
    if (instance) this.#discard(partitionKey, instance);
    // The profile goes only after the process, which could otherwise still write to it.
    await instance?.ended;
    // Without this check, a key such as ".." would delete a folder outside this run's own.
    if (isPartitionKey(partitionKey))
      await removeFolder(path.join(this.#instanceRoot, partitionKey)).catch(() => undefined);
  }

  /** For good. Resolves when the browsers have ended and their profiles are gone. */
  async dispose(): Promise<void> {
    // Set before anything is awaited, so that launches under way see it at their next check and
    // give up.
    this.#disposed = true;
    for (const [key, instance] of this.#instances) this.#discard(key, instance);
    // Those that are still starting are no instances yet.
    for (const [ended, child] of this.#running) stop(child, ended);
    // Launches come first, then processes: a launch that hasn't started its process yet can't add
    // one after this, so the list of running ones is final.
    await Promise.allSettled(this.#launches.values());
    await Promise.all(this.#running.keys());
    await removeFolder(this.#instanceRoot).catch(() => undefined);
  }

  #discard(partitionKey: string, instance: BrowserInstance): void {
    // A newer browser may have taken the key meanwhile, and must keep its entry.
    if (this.#instances.get(partitionKey) === instance) this.#instances.delete(partitionKey);
    end(instance);
  }

  async #instance(partitionKey: string): Promise<BrowserInstance> {
    if (this.#disposed) throw new Error(BROWSER_CLOSED);
    const known = this.#instances.get(partitionKey);
    if (known && isAlive(known)) return known;
    if (known) this.#discard(partitionKey, known);
    // Nothing is awaited between this lookup and the `set` below, so two calls can't both launch
    // for one key.
    const launch =
      this.#launches.get(partitionKey) ??
      this.#launch(partitionKey)
        .then((instance) => {
          // Disposal may fall between the browser's first answer and this callback.
          if (this.#disposed) {
            end(instance);
            throw new Error(BROWSER_CLOSED);
          }
          // Entered here before `finally` drops the launch, so the key is in at least one of the
          // two maps throughout. `authorizationClosed` relies on that.
          this.#instances.set(partitionKey, instance);
          return instance;
        })
        .finally(() => this.#launches.delete(partitionKey));
    this.#launches.set(partitionKey, launch);
    return launch;
  }

  async #launch(partitionKey: string): Promise<BrowserInstance> {
    const executable = await resolveChromiumExecutable();
    await removeLeftProfiles(this.#profileRoot);
    // A temporary profile gets a new name for each launch, so a browser that is still closing
    // can't get in the way of its successor.
    const profile = path.join(this.#instanceRoot, this.#temporaryProfile ? randomUUID() : partitionKey);
    await mkdir(profile, { recursive: true, mode: 0o700 });
    // Disposal during the waits above found no process to stop. From here until `#follow` has
    // registered the child nothing is awaited, so `dispose` can't miss it.
    if (this.#disposed) throw new Error(BROWSER_CLOSED);
    // `--remote-debugging-pipe` makes Chromium read commands from descriptor 3 and write answers
    // to 4, the two pipes at the end of `stdio`.
    const child = this.#launchProcess(
      executable,
      [
        `--user-data-dir=${profile}`,
        "--remote-debugging-pipe",
        // On Windows it may start itself anew for these reasons, and lose the pipe.
        "--edge-skip-compat-layer-relaunch",
        "--do-not-de-elevate",
        "--no-first-run",
        "--no-default-browser-check",
        "--disable-background-mode",
        "--new-window",
        "about:blank",
      ],
      { detached: false, stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"], windowsHide: false },
    );
    // Registered before the protocol is set up, so that a process whose start fails is waited for
    // too.
    const ended = this.#follow(child, profile);
    try {
      const protocol = new ChromiumPipeProtocol(child);
      const instance: BrowserInstance = { child, protocol, ended, usedInitialPage: false };
      // Proves that the browser answers before anyone gets the instance.
      await protocol.command("Browser.getVersion").catch((failure: unknown) => {
        protocol.close();
        throw failure;
      });
      return instance;
    } catch (failure) {
      child.kill();
      throw failure;
    }
  }

  /** Until the process has ended and, in temporary mode, its profile is gone. */
  #follow(child: ChildProcess, profile: string): Promise<unknown> {
    const ended = once(child, "close")
      // A program that can't be started has no end either.
      .catch(() => undefined)
      .then(async () => {
        // A lasting profile stays for the key's next browser, until `forget` or `dispose` removes
        // it.
        if (!this.#temporaryProfile) return;
        await removeFolder(profile).catch(() => undefined);
        // `rmdir` removes only an empty folder, so it fails harmlessly while other profiles are in
        // use.
        await rmdir(this.#instanceRoot).catch(() => undefined);
      })
      .finally(() => this.#running.delete(ended));
    this.#running.set(ended, child);
    return ended;
  }
}

function end({ child, protocol, ended }: BrowserInstance): void {
  protocol.close();
  stop(child, ended);
}

function stop(child: ChildProcess, ended: Promise<unknown>): void {
  // Keeps a second call from starting another timer.
  if (child.killed) return;
  child.kill();
  // A browser that ignores the first signal is killed outright after three seconds, so that
  // waiting for its end doesn't hang.
  const timer = setTimeout(() => child.kill("SIGKILL"), EXIT_TIMEOUT_MS);
  void ended.finally(() => clearTimeout(timer));
}
