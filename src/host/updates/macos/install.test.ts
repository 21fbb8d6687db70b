/*
 * Runs the real install script with /bin/sh on Linux, with small shell scripts in place of the
 * macOS tools, and checks which version is left and whether it was started. A sleep process plays
 * the application whose end the script waits for. Empty marker files in the test's folder switch
 * on one fault each in those tools. The tests follow the script through the phases in its log and
 * then read the results from the folder. The last test calls the scheduling function itself, with
 * paths that it has to refuse.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmod, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { scheduleMacDmgInstall } from "./install.ts";
import { macInstallScript } from "./script.ts";

const attemptId = "0f8fad5b-d9cb-469f-a165-70867728950e";
const LIMIT = { timeout: 60_000, interval: 50 };

/** Tools of macOS that Linux lacks. A disk image is a folder here, and `open` starts the bundle's program. */
const tools = {
  hdiutil: `[ "$1" = attach ] || exec rm -rf "$2"
    [ ! -e "$FOLDER/broken-image" ] || { echo x >>"$FOLDER/broken-image"; exit 1; }
    cp -R "$2/." "$6"`,
  ditto: `[ ! -e "$FOLDER/full-disk" ] || exit 1
    if [ -e "$FOLDER/impatient-user" ]; then
      "\${2%.updating.*}/Contents/MacOS/Corvane" >/dev/null 2>&1 &
      until pgrep -f "$FOLDER.*/MacOS/Corvane$" >/dev/null; do sleep 0.1; done
    fi
    cp -R "$1" "$2"`,
  open: `echo "$2 $4" >>"$FOLDER/started"
    "$2/Contents/MacOS/Corvane" "$4" >/dev/null 2>&1 &`,
  // Nothing is removed before the new version runs.
  chflags: '[ ! -e "$FOLDER/late-signal" ] || kill -TERM "$PPID"',
  // A machine that dies once the old version is out of the way.
  mv: `/bin/mv "$@"
    case $2 in *.previous) [ ! -e "$FOLDER/power-cut" ] || kill -KILL "$PPID" ;; esac`,
};

/** A bundle whose program runs for a while, or ends at once. */
async function writeBundle(bundle: string, version: string, runs = true): Promise<void> {
  await mkdir(path.join(bundle, "Contents/MacOS"), { recursive: true });
  await writeFile(path.join(bundle, "version"), version);
  const program = path.join(bundle, "Contents/MacOS/Corvane");
  // The program either runs for about ten seconds, so that it can be seen running, or fails at
  // once. Being a shell script, it appears in the process list with its full path, which pgrep and
  // processesOf look for.
  await writeFile(
    program,
    `#!/bin/sh\n${runs ? "for each in 1 2 3 4 5 6 7 8 9 10; do sleep 1; done" : "exit 1"}\n`,
  );
  await chmod(program, 0o700);
}

/**
 * Sets up version 1.0.0 as installed and 2.0.0 in the image, then starts the script. The script
 * gets no further than waiting until endParent is called.
 */
async function install({ runs = true, marker = "" } = {}) {
  const folder = await temporaryFolder();
  // Each of these characters means something in a pattern.
  const target = path.join(folder, "Apps (1) [new]+ & <more>", "Corvane.app");
  const image = path.join(folder, "2.0.0.dmg");
  await writeBundle(target, "1.0.0");
  await writeBundle(path.join(image, "Corvane.app"), "2.0.0", runs);
  await mkdir(path.join(folder, "bin"));
  for (const [name, script] of Object.entries(tools)) {
    await writeFile(path.join(folder, "bin", name), `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  }
  // The tools above look for this name under $FOLDER.
  if (marker) await writeFile(path.join(folder, marker), "");

  const script = path.join(folder, "install.sh");
  await writeFile(script, macInstallScript);
  // Its process id is what the script waits for, so killing it stands for the application having
  // quit.
  const parent = spawn("sleep", ["60"]);
  // The test's bin folder comes first in PATH, so its tools win over the system's. HOME keeps the
  // launch agent inside the test's folder, where the power cut test reads it.
  const environment = {
    ...process.env,
    PATH: `${folder}/bin:${process.env["PATH"]}`,
    FOLDER: folder,
    HOME: folder,
  };
  // The same order as in scheduleMacDmgInstall; the script knows its arguments by position only.
  const values = [String(parent.pid), image, target, attemptId, "1.0.0", "2.0.0"];
  const run = () => spawn("/bin/sh", [script, ...values], { env: environment, stdio: "inherit" });
  const helper = run();
  // Listened for at once, because the event comes a single time and a test may ask for it only
  // after the script has ended.
  const exited = once(helper, "exit");
  onTestFinished(() => {
    parent.kill("SIGKILL");
    helper.kill("SIGKILL");
    // Programs started by the script outlive it; they are found by the folder in their command
    // line.
    for (const pid of processesOf(folder)) process.kill(pid, "SIGKILL");
  });
  // Before the first line is written there is no log, and an empty text lets phase keep polling.
  const log = () => readFile(path.join(folder, "install-macos-update.log"), "utf8").catch(() => "");
  return {
    exited,
    folder,
    script,
    helper,
    run,
    log,
    phase: (name: string) => vi.waitFor(async () => expect(await log()).toContain(`phase=${name}`), LIMIT),
    endParent: () => parent.kill("SIGKILL"),
    async outcome() {
      const [code] = await exited;
      const version = await readFile(path.join(target, "version"), "utf8");
      const started = await readFile(path.join(folder, "started"), "utf8").catch(() => "");
      // The open tool adds one line for each start, so the number of lines is the number of
      // starts.
      return { code, version, started: started.split("\n").filter(Boolean).length };
    },
    beside: () => readdir(path.dirname(target)),
  };
}

function processesOf(text: string): number[] {
  const { execFileSync } = process.getBuiltinModule("node:child_process");
  // With -ww long command lines aren't cut off, which could hide the folder. The empty headers
  // leave only rows such as "4711 /bin/sh ...", from which parseInt takes the leading number.
  return execFileSync("ps", ["-ww", "-eo", "pid=,args="], { encoding: "utf8" })
    .split("\n")
    .filter((line) => line.includes(text))
    .map((line) => Number.parseInt(line, 10));
}

const linuxTest = test.skipIf(process.platform !== "linux");

linuxTest("the new version takes over, or else the old one runs again", async () => {
  // Two starts mean that the new version was tried, ended at once, and the old one was started
  // again. Code 143 is 128 + 15, an end by SIGTERM; it comes when the new version already runs, so
  // 2.0.0 stays. With "impatient-user" the old version is opened again during the copying, and the
  // update has to give way.
  const cases = [
    [{}, { code: 0, version: "2.0.0", started: 1 }],
    [{ runs: false }, { code: 1, version: "1.0.0", started: 2 }],
    [{ marker: "broken-image" }, { code: 1, version: "1.0.0", started: 1 }],
    [{ marker: "full-disk" }, { code: 1, version: "1.0.0", started: 1 }],
    [{ marker: "impatient-user" }, { code: 1, version: "1.0.0", started: 1 }],
    [{ marker: "late-signal" }, { code: 143, version: "2.0.0", started: 1 }],
  ] as const;
  await Promise.all(
    cases.map(async ([options, outcome]) => {
      const attempt = await install(options);
      await attempt.phase("wait-parent");
      // Nothing may be started while the application to be replaced still runs.
      expect(await readdir(attempt.folder)).not.toContain("started");
      attempt.endParent();
      expect(await attempt.outcome(), await attempt.log()).toEqual(outcome);
      // A new version that didn't keep running is left beside the application under this name.
      const failed = outcome.started === 2 ? ["Corvane.app.failed"] : [];
      expect(await attempt.beside()).toEqual(["Corvane.app", ...failed]);
      // The lock, the script and the launch agent have to be gone after success and failure alike.
      const left = (await readdir(attempt.folder, { recursive: true })).filter((name) =>
        /lock|\.sh$|plist$/.test(name),
      );
      expect(left).toEqual([]);
    }),
  );
});

linuxTest("a helper that is ended in any phase leaves a working version, and starts it", async () => {
  const phases = ["wait-parent", "mount-image", "stage-app", "replace-app", "launch-app", "finish-install"];
  await Promise.all(
    phases.map(async (phase) => {
      const attempt = await install();
      // The later phases are reached only once the parent has ended. For "wait-parent" it has to
      // live until the signal is sent, and is ended afterwards.
      if (phase !== "wait-parent") attempt.endParent();
      await attempt.phase(phase);
      attempt.helper.kill("SIGTERM");
      attempt.endParent();
      const { version, started } = await attempt.outcome();
      // Which version remains depends on how far the script had come; both are acceptable as long
      // as one is complete and started.
      expect(["1.0.0", "2.0.0"], phase).toContain(version);
      expect(started, await attempt.log()).toBeGreaterThan(0);
      expect((await attempt.beside()).filter((name) => /previous|updating/.test(name))).toEqual([]);
    }),
  );
});

linuxTest("after a power cut between the versions, the next login restores the old one", async () => {
  const attempt = await install({ marker: "power-cut" });
  attempt.endParent();
  // The mv tool kills the script with SIGKILL right after the old bundle was moved away, so no
  // cleanup of the script can run and no Corvane.app is left.
  await attempt.exited;
  expect(await attempt.beside()).not.toContain("Corvane.app");

  const agents = path.join(attempt.folder, "Library/LaunchAgents");
  const [name = ""] = await readdir(agents);
  const agent = await readFile(path.join(agents, name), "utf8");
  // Undoes the XML escapes of the property list, which the target's path needs because of its &
  // and <more>. The ampersand comes last, or "&amp;lt;" would wrongly end up as "<".
  const values = [...agent.matchAll(/<string>(.*?)<\/string>/gs)].map(([, text = ""]) =>
    text.replaceAll("&lt;", "<").replaceAll("&gt;", ">").replaceAll("&amp;", "&"),
  );
  // The first string isn't part of the command; the second is the program and the others are its
  // arguments.
  const [, shell = "", ...rest] = values;
  // Runs without the test's PATH and FOLDER, so the command has to bring along everything that it
  // needs.
  expect((await once(spawn(shell, rest), "exit"))[0]).toBe(0);
  expect(await attempt.outcome()).toMatchObject({ version: "1.0.0" });
  expect(await readdir(agents)).toEqual([]);

  // By now another program has the dead helper's number.
  await writeFile(path.join(attempt.folder, "install-macos-update.lock/pid"), String(process.pid));
  // With the marker still there, the mv tool would kill this run as well.
  await rm(path.join(attempt.folder, "power-cut"));
  expect((await once(attempt.run(), "exit"))[0]).toBe(0);
  // The exit code isn't compared, because outcome reports that of the first helper, which was
  // killed.
  expect(await attempt.outcome()).toMatchObject({ version: "2.0.0" });
});

linuxTest("a second helper leaves the first one alone", async () => {
  const attempt = await install();
  await attempt.phase("wait-parent");
  await writeFile(`${attempt.script}.copy`, macInstallScript);
  const [code] = await once(attempt.run(), "exit");
  // Finding an update under way is no failure, so the second helper ends with 0 while the first
  // still waits.
  expect(code).toBe(0);
  expect(await attempt.log()).toContain("is updating already");
  attempt.endParent();
  expect(await attempt.outcome()).toMatchObject({ code: 0, version: "2.0.0" });
});

test("nothing is begun for what is no bundle, or can't be replaced", async () => {
  const folder = await temporaryFolder();
  const installation = {
    attemptId,
    cacheRoot: folder,
    currentVersion: "1.0.0",
    targetVersion: "2.0.0",
    image: path.join(folder, "a.dmg"),
    processId: process.pid,
  };
  // One is a folder without the .app ending, the other has the ending but doesn't exist.
  for (const applicationPath of [folder, path.join(folder, "missing.app")]) {
    await expect(scheduleMacDmgInstall({ ...installation, applicationPath })).rejects.toThrow(
      "UPDATE_APPLICATION_PATH_INVALID",
    );
  }
  // The script is written only after the checks, so a refusal leaves no trace in the cache.
  expect(await readdir(folder)).toEqual([]);
});
