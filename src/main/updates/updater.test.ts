/*
 * Takes the updater through its states with a fake port, from the first check to the handoff, and
 * through ways in which the steps can fail. Helpers build an updater at version 1.2.3 with a
 * default offer of 2.0.0, and record the state kinds and installation events in the order they
 * arrive. The tests compare these records, the error codes and the calls on the port with what
 * they expect.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { UpdateReleaseNotes } from "../../shared/updates/types.ts";
import { UpdateInstallerError } from "../../shared/updates/errors.ts";
import type { UpdateManifest } from "./manifest.ts";
import {
  DesktopUpdater,
  type DesktopUpdaterOptions,
  type UpdateInstallEvent,
  type UpdatePort,
} from "./updater.ts";

/**
 * 64 hexadecimal digits, the length that a manifest's digest must have.
 */
const digest = "ab".repeat(32);

const offer = (version: string, changes: Partial<UpdateManifest> = {}): UpdateManifest => ({
  version,
  channel: "stable",
  assetUrl: "https://releases.example/app.dmg",
  sha256: digest,
  ...changes,
});

const text = { title: "New", summary: "Faster", details: "Everything is faster." };
const notes = (version: string): UpdateReleaseNotes => ({
  version,
  locales: { "zh-CN": text, "en-US": text, "ja-JP": text, "ko-KR": text },
});

/**
 * What a test passes replaces the default, function by function and option by option. The fakes
 * stay spies, so a test can swap their behaviour later.
 */
function create(port: Partial<UpdatePort> = {}, options: Partial<DesktopUpdaterOptions> = {}) {
  // The default download returns the digest in upper case, so a successful run also shows that
  // case doesn't matter.
  const fake = {
    fetchManifest: vi.fn(port.fetchManifest ?? (async () => offer("2.0.0"))),
    download: vi.fn(
      port.download ?? (async () => ({ file: "/cache/app.dmg", sha256: digest.toUpperCase() })),
    ),
    install: vi.fn(port.install ?? (async () => undefined)),
    rollback: vi.fn(async () => undefined),
  } satisfies UpdatePort;
  const events: string[] = [];
  const updater = new DesktopUpdater(fake, {
    currentVersion: "1.2.3",
    now: () => new Date(0),
    onInstallEvent: ({ stage, status, reason }: UpdateInstallEvent) =>
      void events.push([stage, status, reason].filter(Boolean).join(" ")),
    ...options,
  });
  const kinds: string[] = [];
  updater.subscribe(({ state }) => void kinds.push(state.kind));
  return { updater, port: fake, kinds, events };
}

/**
 * Stops before the installation, with the manifest and the verified file in place.
 */
async function ready(...options: Parameters<typeof create>) {
  const made = create(...options);
  await made.updater.check("stable");
  await made.updater.download();
  return made;
}

const failing = (code: string) => async () => {
  throw new Error(code);
};

test("an update is checked, downloaded and installed in order, and never twice at once", async () => {
  const { updater, port, kinds, events } = create({}, { beforeInstall: async () => undefined });
  // The refusal must also release the busy flag, or the checks below would fail.
  await expect(updater.download()).rejects.toThrow("UPDATE_NOT_CHECKED");
  // Same channel: the second call joins the first, hence a single fetch. Another channel can't
  // share the result and is refused.
  const checks = [updater.check("stable"), updater.check("stable")];
  expect(() => updater.configure(updater.snapshot().preferences)).toThrow("UPDATE_BUSY");
  await expect(updater.check("beta")).rejects.toThrow("UPDATE_BUSY");
  expect(await Promise.all(checks)).toEqual(Array(2).fill({ kind: "available", version: "2.0.0" }));
  expect(port.fetchManifest).toHaveBeenCalledOnce();
  // There is an offer by now, but no file.
  await expect(updater.install()).rejects.toThrow("UPDATE_NOT_READY");

  expect(await updater.download()).toEqual({ kind: "ready", version: "2.0.0" });
  expect(await updater.install()).toEqual({ kind: "restarting", version: "2.0.0" });
  expect(port.install).toHaveBeenCalledWith("/cache/app.dmg", "2.0.0");
  expect(kinds).toEqual(["checking", "available", "downloading", "ready", "installing", "restarting"]);
  expect(events).toEqual([
    "preparation started",
    "preparation completed",
    "handoff started",
    "handoff completed",
  ]);
  // The offer carried no notes, and the snapshot leaves the undefined field out.
  expect(updater.snapshot()).not.toHaveProperty("latestReleaseNotes");
});

// A prerelease counts as older than its release, so 1.2.3-beta.1 is no update for 1.2.3, while
// 1.2.4-alpha.beta is one. The failed rows each break one rule of the manifest: build metadata in
// the version, a wrong channel, a short digest, an unreadable date, or notes for another version.
test.each<[version: string, state: string, changes: Partial<UpdateManifest>]>([
  ["1.2.3", "up-to-date", {}],
  ["1.2.3-beta.1", "up-to-date", {}],
  ["1.2.4-alpha.beta", "available", {}],
  ["0.9.0", "up-to-date", {}],
  ["2.0.0+build.5", "failed", {}],
  ["2.0.0", "failed", { channel: "beta" }],
  ["2.0.0", "failed", { sha256: "ab" }],
  ["2.0.0", "failed", { publishedAt: "soon" }],
  ["2.0.0", "failed", { latestReleaseNotes: notes("1.9.0") }],
  ["2.0.0", "failed", { currentReleaseNotes: notes("2.0.0") }],
  ["2.0.0", "available", { currentReleaseNotes: notes("1.2.3"), latestReleaseNotes: notes("2.0.0") }],
])("an offer of %s can lead to %s", async (version, state, changes) => {
  const { updater } = create({ fetchManifest: async () => offer(version, changes) });
  // An invalid manifest makes the check reject as well as enter the failed state, so the rejection
  // is caught before the state is compared.
  await updater.check("stable").catch((failure: Error) => {
    expect(failure.message).toBe("UPDATE_MANIFEST_INVALID");
  });
  expect(updater.state.kind).toBe(state);
});

test("one text for all languages becomes the release notes", async () => {
  const fetchManifest = async () => offer("2.0.0", { releaseNotes: " Faster \n" });
  const { updater } = create({ fetchManifest });
  await updater.check("stable");
  expect(updater.snapshot().latestReleaseNotes?.locales["ko-KR"]).toEqual({
    title: "Corvane 2.0.0",
    summary: "Faster",
    details: "Faster",
  });
});

test("a background check that finds no server keeps a verified download", async () => {
  const { updater, port } = await ready();
  const before = updater.snapshot();
  port.fetchManifest.mockImplementation(failing("UPDATE_MANIFEST_FETCH_FAILED"));
  // Background checks drop the offer only once a new manifest has passed.
  await expect(updater.check("stable", "automatic")).rejects.toThrow("UPDATE_MANIFEST_FETCH_FAILED");
  expect(updater.snapshot()).toEqual(before);

  // The same failure in the foreground costs the offer: it was forgotten before the fetch began.
  await expect(updater.check("stable")).rejects.toThrow("UPDATE_MANIFEST_FETCH_FAILED");
  expect(updater.state).toMatchObject({ kind: "failed", reason: "UPDATE_MANIFEST_FETCH_FAILED" });
  await expect(updater.install()).rejects.toThrow("UPDATE_NOT_CHECKED");
});

test("a background download returns to the offer after a passing failure only", async () => {
  const { updater, port } = create({ download: failing("UPDATE_DOWNLOAD_INCOMPLETE") });
  await updater.check("stable");
  await expect(updater.download("automatic")).rejects.toThrow("UPDATE_DOWNLOAD_INCOMPLETE");
  expect(updater.state).toEqual({ kind: "available", version: "2.0.0" });
  // Interactive downloads resolve to a failed state instead of rejecting. The manifest survives,
  // so each round can download without a new check. The second message is no update code and is
  // replaced by the general one.
  for (const [outcome, reason] of [
    [failing("UPDATE_HASH_MISMATCH"), "UPDATE_HASH_MISMATCH"],
    [failing("/home/ann: no space left"), "UPDATE_DOWNLOAD_FAILED"],
    [async () => ({ file: "/cache/a", sha256: "cd".repeat(32) }), "UPDATE_HASH_MISMATCH"],
  ] as const) {
    port.download.mockImplementation(outcome);
    expect(await updater.download()).toEqual({ kind: "failed", reason, rollbackAllowed: false });
  }
});

test("a download that goes on begins at the percentage that it had reached", async () => {
  const progress: unknown[] = [];
  const { updater } = create({
    download: async (_manifest, onProgress) => {
      onProgress(40);
      throw new Error("UPDATE_DOWNLOAD_FAILED");
    },
  });
  await updater.check("stable");
  updater.subscribe(({ state }) => state.kind === "downloading" && progress.push(state.progress));
  await updater.download();
  await updater.download();
  // The first download enters at 0 and reports 40; the second enters at 40 and reports 40 again.
  expect(progress).toEqual([0, 40, 40, 40]);
});

test("whatever stops an installation, the services return and the reason stays", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const recoverAfterInstallFailure = vi.fn(async () => undefined);
  const never = () => new Promise<void>(() => undefined);

  const hung = await ready({}, { beforeInstall: never, recoverAfterInstallFailure });
  const timedOut = hung.updater.install();
  // Passes the default limit of 60 seconds and leaves time for the recovery that follows.
  await vi.advanceTimersByTimeAsync(61_000);
  expect(await timedOut).toMatchObject({ reason: "UPDATE_PREPARATION_TIMEOUT", rollbackAllowed: false });
  expect(hung.port.install).not.toHaveBeenCalled();
  expect(recoverAfterInstallFailure).toHaveBeenCalledOnce();

  const events: UpdateInstallEvent[] = [];
  const refused = await ready(
    {
      install: async () => {
        throw new UpdateInstallerError("handoff-timeout");
      },
    },
    {
      recoverAfterInstallFailure: never,
      onInstallEvent(event) {
        events.push(event);
        // A listener that throws on each event must not change the outcome.
        throw new Error("disk full");
      },
    },
  );
  const unrecovered = refused.updater.install();
  await vi.advanceTimersByTimeAsync(61_000);
  // The failed recovery replaces the installer's reason in the state; the handoff event below
  // still carries it.
  expect(await unrecovered).toMatchObject({ reason: "UPDATE_RECOVERY_FAILED" });
  expect(events.find(({ stage, status }) => stage === "handoff" && status === "failed")).toMatchObject({
    reason: "UPDATE_INSTALLER_HANDOFF_FAILED",
    installerFailure: { cause: "handoff-timeout" },
  });
});

test("without a version to return to there is no rollback, and disabled updates do nothing", async () => {
  const { updater } = create();
  // A rollback needs a failure that allows it, and `fail` allows it only while restarting with a
  // rollback version.
  updater.fail("UPDATE_INSTALL_FAILED");
  await expect(updater.rollback()).rejects.toThrow("UPDATE_ROLLBACK_DENIED");
  const disabled = create({}, { enabled: false });
  await expect(disabled.updater.check("stable")).rejects.toThrow("UPDATE_DISABLED");
});
