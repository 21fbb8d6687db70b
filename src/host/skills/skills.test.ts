/*
 * Tests the activity store, the package reader and the preparation of assigned skills, mostly on
 * real temporary folders. One helper builds a task folder with good and bad entries, another a
 * skill whose ids stay the same over several calls. Races are played out with promises that the
 * test settles itself, a clock that it sets, and an authorisation that changes the file.
 */
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { appendFile, mkdir, readdir, readFile, realpath, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { expectMode } from "../testing/fileMode.ts";
import { temporaryFolder } from "../../main/skills/testing/skillsService.ts";
import { sha256Bytes } from "../files/digests.ts";
import { SkillActivityStore } from "./activityStore.ts";
import { prepareAssignedSkillRuntime } from "./assignedSkillRuntime.ts";
import { readWorkbenchSkillUpload } from "./packageReader.ts";

test("a cleanup and a use never overlap, and an incomplete history closes nothing", async () => {
  // The store reads this variable as its clock, so the test moves time by assigning to it.
  let now = 0;
  const store = new SkillActivityStore(":memory:", () => now);
  const scope = { tenantId: "t", workspaceId: "w", actorId: "a" };
  const skill = {
    id: "s",
    name: "s",
    version: 1,
    layer: "PERSONAL",
    ownerActorId: "a",
    enabled: true,
  } as const;
  const select = () => store.page(scope, { page: 1, pageSize: 10 }, 1);
  store.observe(scope, [skill]);
  // Eight days of 86,400,000 ms go by, 691,200,000 in all, without another observation.
  now = 8 * 86_400_000;

  // Stays pending, so the use is still running when the cleanup is tried.
  const reading = Promise.withResolvers<never>();
  const failedUse = store.run(scope, skill, () => reading.promise);
  await expect(store.close(scope, select(), vi.fn())).rejects.toThrow("DESKTOP_SKILL_CLEANUP_ACTIVE_TASK");
  reading.reject(new Error("gone"));
  // The action's own error reaches the caller unchanged.
  await expect(failedUse).rejects.toThrow("gone");

  const disabling = Promise.withResolvers<{ disabledIds: string[] }>();
  const closing = store.close(scope, select(), () => disabling.promise);
  const action = vi.fn(async () => skill);
  const use = store.run(scope, skill, action);
  // The cleanup is still waiting for its result here, so the use has to hold back its action.
  expect(action).not.toHaveBeenCalled();
  disabling.resolve({ disabledIds: ["s"] });
  await Promise.all([closing, use]);

  now *= 2;
  // The catalog names the same skill twice. The selection below is made afterwards, so the refusal
  // can't come from an outdated one.
  store.observeCatalog(scope, [skill, skill]);
  await expect(store.close(scope, select(), vi.fn())).rejects.toThrow("DESKTOP_SKILL_CLEANUP_CHANGED");
  store.observe(scope, [skill]);
  // One plain observation at the current time leaves nothing idle.
  expect(select().idleCount).toBe(0);
});

async function taskFolder() {
  // The temporary folder may itself lie behind a link, so its real path is the base for the paths
  // below.
  const cwd = await realpath(await temporaryFolder());
  await mkdir(path.join(cwd, "my/scripts"), { recursive: true });
  for (const name of ["my/SKILL.md", "my/scripts/run.py", "my/.DS_Store", "notes.txt"])
    await writeFile(path.join(cwd, name), "text");
  await symlink(path.join(cwd, "my"), path.join(cwd, "link"));
  return cwd;
}

/**
 * Allows each file and returns its path unchanged, as the reader demands.
 */
const authorize = async (file: string) => ({ path: file });

test("a folder is read as an upload, unless a file changes meanwhile", async () => {
  const cwd = await taskFolder();
  const files = await readWorkbenchSkillUpload(cwd, "my", authorize);
  // Sorted, because readdir promises no order. The .DS_Store file is left out as a system file.
  expect(files.map((file) => file.path).toSorted()).toEqual(["my/SKILL.md", "my/scripts/run.py"]);
  // The scan records 4 bytes before it asks for authorisation, which adds 4, and the reader's own
  // request adds 4 more. The opened file then has 12 bytes instead of 4 and is refused.
  const growing = (file: string) => appendFile(file, "more").then(() => authorize(file));
  await expect(readWorkbenchSkillUpload(cwd, "my", growing)).rejects.toThrow(
    "WORKBENCH_RESOURCE_UNAVAILABLE",
  );
});

// "file:my" reads as a URL with a scheme. The dot stands for the task folder itself, where the
// walk meets the link.
test.each([
  ["notes.txt", "INVALID"],
  ["file:my", "INVALID"],
  ["../outside", "SCOPE_DENIED"],
  ["link/SKILL.md", "SCOPE_DENIED"],
  [".", "SCOPE_DENIED"],
])("the source %s is refused", async (source, code) => {
  await expect(readWorkbenchSkillUpload(await taskFolder(), source, authorize)).rejects.toThrow(
    `WORKBENCH_RESOURCE_${code}`,
  );
});

function assigned(files: Record<string, string>) {
  // Chosen once for each skill, so repeated calls of the returned function give the same digest.
  const [workerId, skillId] = [randomUUID(), randomUUID()];
  const raw = Object.entries({ "SKILL.md": "text", ...files }).map(([name, text]) => ({
    path: name,
    mediaType: "text/plain",
    content: btoa(text),
    sha256: sha256Bytes(text),
    skillVersion: 1,
  }));
  return (cwd: string) => prepareAssignedSkillRuntime(cwd, workerId, skillId, 1, raw);
}

test("an assigned skill is written once, and again after the folder was cleaned", async () => {
  const cwd = await temporaryFolder();
  const prepare = assigned({ "lib/scripts/run": "", "scripts.md": "" });
  // Both calls start before either ends. Folder names are random, so equal results show that they
  // shared one preparation.
  const [first, second] = await Promise.all([prepare(cwd), prepare(cwd)]);
  expect(second).toEqual({ ...first, runtimePreparation: "" });
  // The finished preparation is still in the map, so the next call has to notice that its folder
  // is gone.
  await rm(path.join(cwd, ".corvane-agentic"), { recursive: true });
  const { localSkillDirectory } = await prepare(cwd);
  expectMode(path.join(localSkillDirectory, "lib/scripts/run"), 0o500);
  expectMode(path.join(localSkillDirectory, "scripts.md"), 0o400);
});

test("an assigned skill gets nothing outside the folder, and no package from outside the registry", async () => {
  const [cwd, outside] = [await temporaryFolder(), await temporaryFolder()];
  await expect(assigned({ "../x": "" })(cwd)).rejects.toThrow("DESKTOP_ASSIGNED_SKILL_PATH_INVALID");
  // Its instructions can be followed all the same.
  const unsupported = await assigned({ "requirements.txt": "-e git+https://example.com/x" })(cwd);
  // The refused requirement becomes a text in the result, while the skill's files stay in place.
  expect(unsupported.runtimePreparation).toContain("could not be installed");
  expect((await readdir(unsupported.localSkillDirectory)).toSorted()).toEqual([
    "SKILL.md",
    "requirements.txt",
  ]);
  const linked = await temporaryFolder();
  // The hidden folder's name is already taken by a link that leads out of the workspace; the last
  // check shows that nothing was written through it.
  await symlink(outside, path.join(linked, ".corvane-agentic"));
  await expect(assigned({})(linked)).rejects.toThrow("DESKTOP_ASSIGNED_SKILL_PATH_INVALID");
  expect(await readdir(outside)).toEqual([]);
});

// Skipped where python3 can't be run, since the preparation script needs it.
test.runIf(spawnSync("python3", ["-V"]).status === 0)(
  "the package manager sees only the checked dependencies, and none of the skill's own settings",
  async () => {
    const [cwd, tools] = [await temporaryFolder(), await temporaryFolder()];
    // This npm records the settings and the package file that it sees. Its last command hides the
    // failure of cat when there is no .npmrc.
    const npm = "#!/bin/sh\nmkdir node_modules && cat .npmrc package.json > node_modules/seen\nexit 0";
    await writeFile(path.join(tools, "npm"), npm, { mode: 0o755 });
    // Its folder comes first on the search path.
    vi.stubEnv("CORVANE_AGENTIC_NODE_PATH", path.join(tools, "node"));
    // Restores the environment even if an expectation fails.
    onTestFinished(() => void vi.unstubAllEnvs());
    const dependencies = { "@acme/dates": "^2" };
    const { localSkillDirectory, runtimePreparation } = await assigned({
      ".npmrc": "git=./scripts/run",
      "package.json": JSON.stringify({ dependencies, optionalDependencies: { x: "github:acme/x" } }),
    })(cwd);
    expect(runtimePreparation).toContain("node_modules");
    const seen = await readFile(path.join(localSkillDirectory, "node_modules/seen"), "utf8");
    // Parsing would fail if .npmrc had been written in front of the JSON, and equality shows that
    // the optional GitHub dependency was dropped.
    expect(JSON.parse(seen)).toEqual({ dependencies });
  },
);
