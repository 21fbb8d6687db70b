/*
 * Writes a skill's files into a hidden workspace folder named by their digest, and returns the
 * place together with a text about its dependencies. The exported function checks its input, works
 * out the folder and looks it up in a map shared by the whole process, so that callers with the
 * same content wait for one promise. Only when nothing usable is held does it start a preparation,
 * which writes the tree first and then runs a Python script in it. A failed installation still
 * gives a usable result, while a failed write or an abort rejects.
 */
import { access, mkdtemp, realpath } from "node:fs/promises";
import path from "node:path";
import {
  SKILL_DEPENDENCIES_MISSING,
  skillDependencyPreparationScript,
  skillRuntimeDependencies,
  skillRuntimePreparationResult,
  type SkillDependency,
} from "@corvane/client-sdk/skills/dependencies.ts";
import type { SkillResource } from "@corvane/client-sdk/skills/resourceBundle.ts";
import { readSkillResources } from "../../main/skills/bundles/resources.ts";
import {
  desktopDocumentRuntimeConfigured,
  prepareDesktopDocumentEnvironment,
} from "../documents/documentRuntime.ts";
import { sha256Bytes } from "../files/digests.ts";
import { createAgenticChildEnvironment } from "../processes/childEnvironment.ts";
import { executeFile } from "../processes/programs.ts";
import { createHiddenFolder } from "../workbench/files/hiddenArea.ts";
import { writeSkillTree } from "./skillTree.ts";

const PATH_INVALID = "DESKTOP_ASSIGNED_SKILL_PATH_INVALID";
/**
 * Takes 36 hex digits and hyphens, the length of a written UUID.
 */
const ID = /^[0-9a-f-]{36}$/i;

export interface AssignedSkillRuntime {
  readonly localSkillDirectory: string;
  /** For the agent; empty when the skill has no dependencies. */
  readonly runtimePreparation: string;
}

/** A reader of several files must not wait for the same failure each time. */
const RETRY_MS = 5 * 60_000;

/** By the real path of each bundle's folder. */
const preparations = new Map<string, Promise<AssignedSkillRuntime>>();

async function installDependencies(
  directory: string,
  items: readonly SkillDependency[],
  signal?: AbortSignal,
) {
  const nodePath = process.env["CORVANE_AGENTIC_NODE_PATH"] || process.execPath;
  const base = createAgenticChildEnvironment(process.env, nodePath);
  // Programs that the script looks up by name are found beside Node first. On Linux,
  // /opt/n/bin/node with a PATH of /usr/bin gives /opt/n/bin:/usr/bin.
  base["PATH"] = path.dirname(nodePath) + path.delimiter + (base["PATH"] ?? "");
  const env = desktopDocumentRuntimeConfigured()
    ? await prepareDesktopDocumentEnvironment(base, ["python"], { signal })
    : base;
  const python = env["CORVANE_AGENTIC_PYTHON_PATH"] || (process.platform === "win32" ? "python" : "python3");
  const script = skillDependencyPreparationScript(directory, items);
  // With -I, Python ignores its own environment variables and the user's packages, and doesn't
  // import from the current folder.
  const { stdout } = await executeFile(python, ["-I", "-c", script], {
    // Windows takes a program from the current folder first, and the skill may be anybody's.
    cwd: path.dirname(nodePath),
    env,
    signal,
    windowsHide: true,
  });
  return skillRuntimePreparationResult(stdout);
}

async function prepare(
  folder: string,
  files: readonly SkillResource[],
  signal?: AbortSignal,
): Promise<AssignedSkillRuntime> {
  // Each attempt gets a new folder, since writeSkillTree fails on a file that exists.
  const created = await mkdtemp(path.toNamespacedPath(path.join(folder, "files-")));
  // Only the random name is taken over, so the returned path lacks the Windows namespace prefix.
  const directory = path.join(folder, path.basename(created));
  // The match is on a part of the path: lib/scripts/run becomes executable, scripts.md doesn't.
  await writeSkillTree(directory, files, (file) => (file.path.includes("scripts/") ? 0o500 : 0o400));
  try {
    const dependencies = skillRuntimeDependencies(files);
    const runtimePreparation =
      dependencies.length > 0 ? await installDependencies(directory, dependencies, signal) : "";
    return { localSkillDirectory: directory, runtimePreparation };
  } catch {
    // An abort has to reject; otherwise it would be held as a failed installation until the retry
    // time is over.
    signal?.throwIfAborted();
    return { localSkillDirectory: directory, runtimePreparation: SKILL_DEPENDENCIES_MISSING };
  }
}

/** Puts a worker's skill into a session's working folder, once for each content, and installs what it needs. */
export async function prepareAssignedSkillRuntime(
  workspace: string,
  workerId: string,
  skillId: string,
  version: number,
  rawFiles: unknown,
  signal?: AbortSignal,
): Promise<AssignedSkillRuntime> {
  signal?.throwIfAborted();
  if (!ID.test(workerId) || !ID.test(skillId)) throw new Error(PATH_INVALID);
  const files = readSkillResources(rawFiles, {
    expectedVersion: version,
    errorPrefix: "DESKTOP_ASSIGNED_SKILL",
  });
  // The order of the files counts too. Another version, path or file hash leads to another folder,
  // so an older tree is not overwritten.
  const digest = sha256Bytes(
    JSON.stringify([workerId, skillId, version, files.map((file) => [file.path, file.sha256])]),
  );
  const folder = await createHiddenFolder(
    await realpath(workspace),
    ["runtime", "skills", digest],
    PATH_INVALID,
  );

  // The map is read again after each wait, because another caller may have replaced the entry
  // meanwhile. Nothing is awaited between the last empty lookup and the set below, so two callers
  // can't both start a preparation.
  for (let held = preparations.get(folder); held; held = preparations.get(folder)) {
    const prepared = await held;
    // The user may have cleaned the working folder since.
    const exists = await access(prepared.localSkillDirectory).then(
      () => true,
      () => false,
    );
    if (exists) return prepared;
    if (preparations.get(folder) === held) preparations.delete(folder);
  }
  const preparation = prepare(folder, files, signal);
  preparations.set(folder, preparation);
  // Compares first, so that a late timer leaves a newer preparation in place.
  const forget = () => preparations.get(folder) === preparation && preparations.delete(folder);
  preparation.then(({ runtimePreparation }) => {
    // The network may be back by then.
    if (runtimePreparation === SKILL_DEPENDENCIES_MISSING) setTimeout(forget, RETRY_MS).unref();
  }, forget);
  return preparation;
}
