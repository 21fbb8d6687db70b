/*
 * Drives a real installer against a test server and real folders, from the catalog or release
 * manifest through download, activation and repair to removal. Each test begins with its own
 * server and home, publishes an edition and then changes one thing: the catalog, an archive, the
 * files on disk or the life of the process. Besides outcomes and states, the tests look at the
 * files in the home and run the engine's self-test, so a state that only claims success isn't
 * enough.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdir, readFile, rm, symlink, truncate, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { DesensitizationInstaller } from "./installer.ts";
import { startEngineServer, type Edition } from "./testing/release.ts";
import { runEngine } from "../engine/runners.ts";

/**
 * The home is a path below a new temporary folder, so tests share no files. The helpers are bound
 * to this one installer; tests that need a restart make another from the same options.
 */
async function prepare() {
  const server = await startEngineServer();
  const home = path.join(await temporaryFolder(), "desensitization");
  const options = server.options(home);
  const installer = new DesensitizationInstaller(options);
  /** Offers an edition and installs it, as the settings page does. */
  async function update(edition: Edition) {
    await server.publishCatalog(edition);
    await installer.checkComponents(true);
    // Both start at once, as the two components depend on each other for a working installation.
    // If one fails, this rejects without waiting for the other.
    return Promise.all([installer.updateComponent("dependencies"), installer.updateComponent("engine")]);
  }
  const selftest = async () => {
    const installation = await installer.current();
    return installation && runEngine(installation, "selftest");
  };
  return { server, home, options, installer, update, selftest };
}

/**
 * Sorted because readdir promises no order.
 */
const namesIn = async (folder: string) => (await readdir(folder)).toSorted();

test("installs dependencies and engine side by side, and replaces only what has changed", async () => {
  const { server, home, installer, update, selftest } = await prepare();
  const outcomes = await update({});
  // One call ends with a download and the other with the installation; sorting leaves open which
  // is which.
  expect(outcomes.map(({ outcome }) => outcome).toSorted()).toEqual(["downloaded", "installed"]);
  expect(await selftest()).toMatchObject({ verified: true, version: "0.5.7" });
  expect(await installer.componentStatus()).toMatchObject({
    dependencies: { state: "current", currentVersion: "1.0.0", downloadBytes: 0 },
    engine: { state: "current", currentVersion: "0.5.7" },
  });
  // The first receipt byte for byte, to be found again as previous.json after the next update.
  const first = await readFile(path.join(home, "current.json"));

  // Emptied so that only the second edition's requests are counted.
  server.requests.length = 0;
  await update({ sequence: 2, dependencies: "1.1.0", engine: "0.6.0", contents: { ocr: "better" } });
  expect(await selftest()).toMatchObject({ version: "0.6.0" });
  expect(installer.state).toMatchObject({ stage: "ready", engineVersion: "0.6.0" });
  // The part before the first dash names the component: "/ocr-x.tgz" gives "/ocr".
  expect(server.requests.filter((url) => url.endsWith(".tgz")).map((url) => url.split("-")[0])).toEqual(
    expect.arrayContaining(["/ocr", "/engine"]),
  );
  // arrayContaining lets further entries pass, so the count shows that unchanged components
  // weren't fetched again.
  expect(server.requests.filter((url) => url.endsWith(".tgz"))).toHaveLength(2);
  expect(await readFile(path.join(home, "previous.json"))).toEqual(first);
  expect(await namesIn(path.join(home, "components/ocr"))).toHaveLength(2);

  await update({ sequence: 3, dependencies: "1.2.0", engine: "0.6.1", contents: { ocr: "best" } });
  // After a third version there are still two copies, so the oldest has been removed.
  expect(await namesIn(path.join(home, "components/ocr"))).toHaveLength(2);
  // Neither temporary folders, which begin with a dot, nor locks may stay behind.
  expect((await namesIn(home)).filter((name) => name.startsWith(".") || name.endsWith(".lock"))).toEqual([]);
});

test("refuses a catalog that is forged, foreign, expired or older, and keeps the engine", async () => {
  const { server, home, installer, update, selftest } = await prepare();
  // Sequence 5 is what the cases are measured against: 4 is older, and a second 5 with other
  // versions is refused as well.
  await update({ sequence: 5, dependencies: "1.1.0", engine: "0.6.0" });
  const accepted = await readFile(path.join(home, "catalog-accepted.json"), "utf8");
  const newer = { sequence: 6, dependencies: "1.2.0", engine: "0.7.0" };
  // Each case has an edition, changes to the envelope around it and the end of the expected code.
  // In the last two, engine 0.5.9 is older than the installed 0.6.0, and dependencies 1.1.0 keep
  // their version but not their contents.
  const cases: [Edition, object, string][] = [
    [newer, { signature: Buffer.alloc(64).toString("base64") }, "CHECKSUM_INVALID"],
    [newer, { payload: accepted.replace("0.6.0", "0.9.0") }, "CHECKSUM_INVALID"],
    [newer, { signature: "a_-=" }, "MANIFEST_INVALID"],
    [{ ...newer, catalog: { target: "win32-arm64" } }, {}, "MANIFEST_INVALID"],
    [{ ...newer, catalog: { expiresAt: "2020-01-01T00:00:00Z" } }, {}, "RELEASE_EXPIRED"],
    [{ ...newer, catalog: { minimumClientVersion: "9.0.0" } }, {}, "ENGINE_UPDATE_REQUIRED"],
    [{ ...newer, sequence: 4 }, {}, "DOWNGRADE_DENIED"],
    [{ ...newer, sequence: 5 }, {}, "DOWNGRADE_DENIED"],
    [{ ...newer, engine: "0.5.9" }, {}, "DOWNGRADE_DENIED"],
    [{ ...newer, dependencies: "1.1.0", contents: { ocr: "other" } }, {}, "DOWNGRADE_DENIED"],
  ];
  for (const [edition, envelope, code] of cases) {
    await server.publishCatalog(edition, envelope);
    // The check itself doesn't reject; a refusal shows in the component status.
    await installer.checkComponents(true);
    const errorCode = `DESENSITIZATION_${code}`;
    expect(await installer.componentStatus()).toMatchObject({ engine: { state: "failed", errorCode } });
  }
  await expect(installer.updateComponent("engine")).rejects.toThrow("DESENSITIZATION_DOWNGRADE_DENIED");
  // After all the refusals, the accepted catalog must be unchanged to the letter.
  expect(await readFile(path.join(home, "catalog-accepted.json"), "utf8")).toBe(accepted);
  expect(await selftest()).toMatchObject({ version: "0.6.0" });
});

/**
 * Lets a case tamper with the folder of the ocr component. The expected codes aren't the
 * checksum's, so it is the later look at the contents that has to catch the change.
 */
const change = (write: (folder: string) => Promise<unknown>) => ({ change: { ocr: write } });

test.each<[string, Edition, string]>([
  [
    "a changed file",
    change((folder) => writeFile(path.join(folder, "ocr/模型.txt"), "OCR")),
    "DESENSITIZATION_INVENTORY_INVALID",
  ],
  [
    "an added file",
    change((folder) => writeFile(path.join(folder, "sitecustomize.py"), "")),
    "DESENSITIZATION_INVENTORY_INVALID",
  ],
  [
    "a link out of the component",
    change((folder) => symlink("/etc", path.join(folder, "etc"))),
    "DESENSITIZATION_ARCHIVE_INVALID",
  ],
])("refuses %s", async (_, edition, code) => {
  const { server, installer } = await prepare();
  await server.publishCatalog(edition);
  await expect(installer.updateComponent("dependencies")).rejects.toThrow(code);
  // The stage is missing and not failed, because nothing was installed before; the failure is kept
  // as the last operation.
  expect(installer.state).toMatchObject({
    stage: "missing",
    operation: { outcome: "failed", errorCode: code },
  });
  const { dependencies } = await installer.componentStatus();
  expect(dependencies).toMatchObject({ state: "failed", errorCode: code });
});

test("keeps the old engine when the new one fails its self-test", async () => {
  const { home, installer, update, selftest } = await prepare();
  await update({});
  const receipt = await readFile(path.join(home, "current.json"));
  await expect(update({ sequence: 2, engine: "0.6.0", isWorking: false })).rejects.toThrow(
    "DESENSITIZATION_ENGINE_UPDATE_REQUIRED",
  );
  // Promise.all rejects with the first failure while the other call may still be at work, so the
  // home is looked at only once both have ended.
  await vi.waitFor(() => expect(installer.isInstalling).toBe(false));
  expect(await selftest()).toMatchObject({ verified: true, version: "0.5.7" });
  expect(await readFile(path.join(home, "current.json"))).toEqual(receipt);
  // Shows that the self-test was what stopped the update, which the error code alone doesn't say.
  expect(installer.lastDiagnostic?.summary).toMatchObject({ stage: "selftest" });
});

// The phases lie in unpacking, putting in place and switching the receipt, so the kill hits
// before, during and near the end of the change.
test.each(["extract.ocr", "install.ocr", "activate.receipt"])(
  "a kill during %s leaves the old engine, and the next start cleans up",
  async (phase) => {
    const { server, home, installer, update, selftest } = await prepare();
    await update({});
    await server.publishCatalog({
      sequence: 2,
      dependencies: "1.1.0",
      engine: "0.6.0",
      contents: { ocr: "2" },
    });
    const program = path.join(import.meta.dirname, "testing/killedInstaller.ts");
    // Takes a process of its own, because a kill must end it without any cleanup. The options
    // travel as JSON.
    const child = spawn(process.execPath, [program, phase, JSON.stringify(server.options(home))], {
      stdio: "inherit",
    });
    // once gives the exit code and the signal; null with SIGKILL means that the child was killed
    // and didn't end by itself.
    expect(await once(child, "exit")).toEqual([null, "SIGKILL"]);
    // The lock that stays behind shows that the kill came in the middle of an installation.
    expect(await namesIn(home)).toContain("install.lock");

    await installer.activateBundled();
    expect(await selftest()).toMatchObject({ verified: true, version: "0.5.7" });
    // Activation has to clear away temporary folders, half-written files and the dead process's
    // lock.
    expect((await namesIn(home)).filter((name) => /^\.|\.tmp$|\.lock$/.test(name))).toEqual([]);
    await installer.checkComponents(true);
    // What was interrupted can be done again and now goes through.
    await Promise.all([installer.updateComponent("dependencies"), installer.updateComponent("engine")]);
    expect(await selftest()).toMatchObject({ verified: true, version: "0.6.0" });
  },
);

test("goes on with a cut download after a cancellation", async () => {
  const { server, installer } = await prepare();
  await server.publishCatalog({ contents: { hanlp: "x".repeat(1000) } });
  const sent = Promise.withResolvers<void>();
  // Answers the hanlp archive with a single byte and never ends the response, so the download
  // hangs until it is cancelled. Returning false leaves other requests to the server.
  server.state.respond = ({ url }, response) => {
    if (!url?.startsWith("/hanlp") || !url.endsWith(".tgz")) return false;
    response.writeHead(200, { ETag: '"a"' }).write("\u001f", () => sent.resolve());
    return true;
  };
  const update = installer.updateComponent("dependencies");
  await sent.promise;
  // A byte that was sent needn't have arrived, so the cancellation waits until the installer has
  // counted it.
  await vi.waitFor(() => expect(installer.state.downloadedBytes).toBe(1));
  await installer.cancel("dependencies");
  // A cancelled update resolves with its outcome and doesn't reject.
  expect(await update).toEqual({ outcome: "cancelled" });
  server.state.respond = undefined;
  // The outcome is downloaded and not installed, as no engine has been asked for.
  expect(await installer.updateComponent("dependencies")).toEqual({ outcome: "downloaded" });
});

test("installs, refreshes and repairs from the release manifest where there is no catalog", async () => {
  const { server, home, options } = await prepare();
  await server.publishManifest();
  // Without a catalog source, the installer works from the release manifest.
  const installer = new DesensitizationInstaller({ ...options, catalogSource: undefined });
  const stopped = installer.install();
  // Cancels right after the start, before anything is installed, so the state goes back to missing
  // without an error code.
  await installer.cancel();
  expect(await stopped).toEqual({ outcome: "cancelled" });
  expect(installer.state).toEqual({ stage: "missing", percent: 0, operation: { outcome: "cancelled" } });

  const run = installer.install();
  // A call during a run gets the promise of that run, so its repair mode has no effect and the
  // outcome below is installed.
  expect(installer.install("repair")).toBe(run);
  await expect(installer.updateComponent("engine")).rejects.toThrow("DESENSITIZATION_BUSY");
  expect(await run).toEqual({ outcome: "installed" });

  await server.publishManifest({ sequence: 2 });
  // The higher sequence brings the same contents, so only the receipt is refreshed.
  expect(await installer.install()).toEqual({ outcome: "unchanged" });
  const installation = await installer.current();
  // Breaks a file without touching the receipt, so the repair has to replace something and
  // beforeApply is called.
  await writeFile(installation?.python ?? "", "broken");
  const beforeApply = vi.fn<() => Promise<void>>();
  expect(await installer.install("repair", { beforeApply })).toEqual({ outcome: "repaired" });
  expect(beforeApply).toHaveBeenCalledOnce();
  expect(await runEngine((await installer.current())!, "selftest")).toMatchObject({ verified: true });

  // Sequence 1 is below the 2 accepted above, even though that release changed nothing.
  await server.publishManifest({ sequence: 1 });
  await expect(installer.install()).rejects.toThrow("DESENSITIZATION_DOWNGRADE_DENIED");
  // The refused release leaves a working installation, so the stage stays ready and only the
  // operation failed.
  expect(installer.state).toMatchObject({ stage: "ready", operation: { outcome: "failed" } });

  await installer.uninstall(true);
  expect(await installer.current()).toBeUndefined();
  // Diagnostics outlive the removal.
  expect(await namesIn(home)).toEqual(["diagnostics"]);
});

test("an installation without one of its files still says its version, and only a repair mends it", async () => {
  const { home, options, update } = await prepare();
  await update({});
  const installer = new DesensitizationInstaller(options);
  const installation = await installer.current();
  await rm(installation!.python);
  // Takes cli.py from both places that keep copies of the engine, so neither is complete.
  for (const copies of ["components/engine", "engine-packages"])
    for (const id of await readdir(path.join(home, copies))) await rm(path.join(home, copies, id, "cli.py"));
  await installer.checkComponents();
  const { dependencies } = await installer.componentStatus();
  // The version comes from the records, so it is known even though files are gone.
  expect(dependencies).toMatchObject({ currentVersion: "1.0.0" });
  // An update doesn't stand in for a repair: it is refused while the installation is incomplete.
  await expect(installer.updateComponent("dependencies")).rejects.toThrow("DESENSITIZATION_NOT_READY");
  expect(await installer.install("repair")).toEqual({ outcome: "repaired" });
  expect(await runEngine((await installer.current())!, "selftest")).toMatchObject({ verified: true });
});

test("a file that was cut off shows at the start, a changed one when the engine has failed; a repair mends both", async () => {
  const { home, options, update } = await prepare();
  await update({});
  const [id = ""] = await readdir(path.join(home, "components/ocr"));
  const model = path.join(home, "components/ocr", id, "ocr/模型.txt");
  // A new installer over the same home acts as a restart, with nothing remembered from the last
  // one.
  const start = async () => {
    const installer = new DesensitizationInstaller(options);
    await installer.activateBundled();
    return installer;
  };
  // This text gets past the check at the start; findDamage is what notices it, and from then on
  // there is no current installation.
  await writeFile(model, "OCR");
  const installer = await start();
  expect(await installer.current()).toMatchObject({ version: "0.5.7" });
  expect(await installer.findDamage()).toBe(true);
  expect(await installer.current()).toBeUndefined();

  // Cut to one byte, the file is noticed at the start without findDamage.
  await truncate(model, 1);
  const restarted = await start();
  expect(await restarted.current()).toBeUndefined();
  expect((await restarted.componentStatus()).engine).toMatchObject({ currentVersion: "0.5.7" });
  expect(await restarted.install("repair")).toEqual({ outcome: "repaired" });
  expect(await restarted.current()).toMatchObject({ version: "0.5.7" });
  expect(await restarted.findDamage()).toBe(false);
});

test("damaged records of what is installed keep nobody from installing it again", async () => {
  const { home, options, update } = await prepare();
  await update({});
  for (const name of ["current.json", "selected-components.json", "catalog-accepted.json"])
    await truncate(path.join(home, name), 40);
  const installer = new DesensitizationInstaller(options);
  // Unreadable records count as nothing installed and not as a failure, so a normal installation
  // can follow.
  expect((await installer.componentStatus()).engine).toMatchObject({ state: "missing" });
  await Promise.all([installer.updateComponent("dependencies"), installer.updateComponent("engine")]);
  expect(await runEngine((await installer.current())!, "selftest")).toMatchObject({ verified: true });
});

test("takes over an installation from its earlier place, and repairs it without a release manifest", async () => {
  const { options, home: legacyHome, update } = await prepare();
  await update({});
  const home = path.join(path.dirname(legacyHome), "short");
  // Without a manifest address, the repair below has to use the release that the receipt holds.
  const installer = new DesensitizationInstaller({ ...options, home, legacyHome, manifestUrl: undefined });
  await installer.activateBundled();
  const installation = await installer.current();
  expect(installation?.directory.startsWith(home)).toBe(true);
  // The installation is taken over without removing the receipt in the earlier place.
  expect(await namesIn(legacyHome)).toContain("current.json");

  await writeFile(installation!.python, "broken");
  expect(await installer.install("repair")).toEqual({ outcome: "repaired" });
  // Uses the installation from before the repair, so the files must have been mended in the same
  // directory.
  expect(await runEngine(installation!, "selftest")).toMatchObject({ verified: true });
});
