import { readdir, readFile, stat } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import {
  MAX_RUNTIME_SKILL_KEY_LENGTH,
  MAX_RUNTIME_SKILLS,
  type RuntimeRequestResult,
  type RuntimeRequestTask,
} from "@corvane/client-sdk/controlPlane/operations/runnerDevices.ts";
import {
  importMediaType,
  isSkillUploadSystemPath,
  SKILL_MANIFEST,
  SKILL_UPLOAD_MAX_BUNDLE_BYTES,
  SKILL_UPLOAD_MAX_FILES,
  SKILL_UPLOAD_MAX_TEXT_FILE_BYTES,
  type SkillFileInput,
} from "@corvane/client-sdk/skills/files.ts";
import { readSkillManifest, toSkillName } from "@corvane/client-sdk/skills/manifest.ts";
import type { RuntimeLocalSkill } from "@corvane/client-sdk/skills/records.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { isBoundedErrorCode } from "@corvane/client-sdk/validation/values.ts";
import { backOff, persist, type Runner } from "./runner.ts";

/** Where agent tools keep skills, under the home folder. The shared folder serves all of them. */
const SHARED_FOLDER = ".agents/skills";
const TOOL_FOLDERS: ReadonlyMap<string, string> = new Map([
  ["CLAUDE_CODE", ".claude/skills"],
  ["CODEX", ".codex/skills"],
  ["CV_AGENT", ".corvane-agentic-cli/skills"],
  ["GEMINI", ".gemini/skills"],
]);

async function describeSkill(key: string): Promise<RuntimeLocalSkill | undefined> {
  const sourcePath = path.join(homedir(), key);
  const manifest = path.join(sourcePath, SKILL_MANIFEST);
  const stats = await stat(manifest);
  if (!stats.isFile() || stats.size > SKILL_UPLOAD_MAX_TEXT_FILE_BYTES) return undefined;
  const { name: given, description } = readSkillManifest(decodeText(await readFile(manifest)));
  const name = toSkillName(given) || toSkillName(path.basename(key));
  return name && key.length <= MAX_RUNTIME_SKILL_KEY_LENGTH
    ? { key, name, description, sourcePath }
    : undefined;
}

async function listSkills(protocolFamily: string): Promise<RuntimeLocalSkill[]> {
  const skills: RuntimeLocalSkill[] = [];
  for (const folder of [TOOL_FOLDERS.get(protocolFamily) ?? [], SHARED_FOLDER].flat()) {
    for (const name of await readdir(path.join(homedir(), folder)).catch(() => [])) {
      const skill = await describeSkill(`${folder}/${name}`).catch(() => undefined);
      if (skill) skills.push(skill);
    }
  }
  return skills.slice(0, MAX_RUNTIME_SKILLS);
}

/** Links inside the skill are left out: they could point at any of the user's files. */
async function readSkillFiles(root: string): Promise<SkillFileInput[]> {
  const files: SkillFileInput[] = [];
  let total = 0;
  async function visit(prefix: string): Promise<void> {
    for (const entry of await readdir(path.join(root, prefix), { withFileTypes: true })) {
      const name = prefix + entry.name;
      if (isSkillUploadSystemPath(name) || entry.name === "node_modules") continue;
      if (entry.isDirectory()) await visit(`${name}/`);
      if (!entry.isFile()) continue;
      total += (await stat(path.join(root, name))).size;
      if (total > SKILL_UPLOAD_MAX_BUNDLE_BYTES) throw new Error("DESKTOP_SKILL_BUNDLE_TOO_LARGE");
      if (files.length >= SKILL_UPLOAD_MAX_FILES) throw new Error("DESKTOP_SKILL_TOO_MANY_FILES");
      files.push({
        path: name,
        mediaType: importMediaType(name),
        content: await readFile(path.join(root, name), "base64"),
      });
    }
  }
  await visit("");
  return files;
}

async function perform({ protocolFamily, skillKey }: RuntimeRequestTask): Promise<RuntimeRequestResult> {
  const skills = await listSkills(protocolFamily);
  if (skillKey === undefined) return { skills };
  // A key is looked up, never used as a path.
  const skill = skills.find(({ key }) => key === skillKey);
  if (!skill) throw new Error("RUNTIME_SKILL_NOT_FOUND");
  return { bundle: { ...skill, files: await readSkillFiles(skill.sourcePath) } };
}

/** Lists and sends this computer's skills when its owner asks, until the signal aborts. */
export async function serveLocalSkills({ client, identity }: Runner, signal: AbortSignal): Promise<void> {
  for (let failures = 0; !signal.aborted;) {
    try {
      const { task } = await client.claimRuntimeRequestV2(...identity, { signal });
      failures = 0;
      if (!task) continue;
      const result = await perform(task).catch(({ message }: Error) => ({
        errorMessage: isBoundedErrorCode(message) ? message : "DESKTOP_SKILL_RUNTIME_IMPORT_FAILED",
      }));
      await persist(() => client.completeRuntimeRequestV2(...identity, task.id, result, { signal }), signal);
    } catch (failure) {
      // The claim loop reports the connection's health.
      failures += 1;
      await backOff(failure, failures, signal).catch(() => {});
    }
  }
}
