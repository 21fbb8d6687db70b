/*
 * Reads the skills of one worker, either as a list of the enabled ones or as a window of one text
 * file. With an invocation, both go through the client's invocation calls, otherwise through the
 * operations for the worker's kind. A read checks ownership, version, encoding and hash before it
 * cuts the text. To read on, a caller sends nextOffset back as offset with the same expected
 * version.
 */
import { createHash } from "node:crypto";
import { AGENT_SKILL_MAX_FILE_BYTES } from "@corvane/client-sdk/agents/limits.ts";
import type { OwnedSkill, OwnedSkillFile } from "@corvane/client-sdk/agents/ownedSkills.ts";
import type { InvocationContext, WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { isCanonicalSkillBase64, isTextSkillFile } from "@corvane/client-sdk/skills/files.ts";
import { isCount, isSameId } from "@corvane/client-sdk/validation/values.ts";
import type { SkillBundles } from "../../skills/ports.ts";
import { requireUuid, requireVersion, type AgentServiceScope, type AgentsContext } from "../context.ts";
import { skillOperations } from "./ownedSkills.ts";
import { skillResourcePath } from "./uploadFiles.ts";

/**
 * Largest maxChars a read accepts, in UTF-16 code units like the length of a string.
 */
const MAX_WINDOW_LENGTH = 200_000;

export type SkillSummary = Pick<OwnedSkill, "id" | "name" | "description" | "version">;

/** Lays a skill's files out in a conversation's folder, so that its scripts can run. */
export type AssignedSkillPreparer = (
  workspace: string,
  workerId: string,
  skillId: string,
  version: number,
  files: readonly OwnedSkillFile[],
  signal?: AbortSignal,
) => Promise<{ readonly localSkillDirectory: string; readonly runtimePreparation: string }>;

/** One window of a text file of a skill that a worker has. */
interface AssignedSkillRead {
  readonly workspaceId: string;
  readonly workerId: string;
  readonly skillId: string;
  /**
   * A read fails once the skill has another version, so windows from different versions can't be
   * joined by mistake.
   */
  readonly expectedVersion: number;
  readonly resource: string;
  readonly offset: number;
  readonly maxChars: number;
  readonly kind?: WorkerKind | undefined;
  /**
   * When present, it decides how the skill is looked up, and kind has no effect.
   */
  readonly invocation?: InvocationContext | undefined;
  /** Where to lay the skill's files out. */
  readonly runtimeWorkspace?: string | undefined;
  readonly signal?: AbortSignal | undefined;
}

const failure = (reason: string, cause?: unknown) => new Error(`DESKTOP_AGENT_SKILL_${reason}`, { cause });

function verifiedText({ content, decoded, sha256 }: OwnedSkillFile): string {
  if (!isCanonicalSkillBase64(content, AGENT_SKILL_MAX_FILE_BYTES)) throw failure("CONTENT_INVALID");
  // Bytes that come already decoded are used as they are, and the hash below is computed over them
  // too.
  const bytes = decoded?.bytes ?? Buffer.from(content, "base64");
  if (createHash("sha256").update(bytes).digest("hex") !== sha256.toLowerCase())
    throw failure("RESOURCE_INVALID");
  try {
    // With fatal, malformed UTF-8 throws instead of becoming replacement characters. The decoder
    // drops a leading byte order mark, so offsets count from the text after it.
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch (cause) {
    throw failure("RESOURCE_INVALID", cause);
  }
}

/** A worker's own skills, for the workbench turn in which it takes part. */
export const assignedSkills = (
  { client, target }: AgentsContext,
  prepareRuntime: AssignedSkillPreparer,
  { parseJson }: SkillBundles,
) => ({
  async resolveSkillSummaries(
    { tenantId, workspaceId, bearer }: AgentServiceScope,
    workerId: string,
    kind: WorkerKind,
    invocation?: InvocationContext,
  ): Promise<SkillSummary[]> {
    requireUuid(workerId);
    const worker = [tenantId, workspaceId, workerId] as const;
    const listed = invocation
      ? client.listInvocationSkillsV1(...worker, { invocation }, bearer)
      : skillOperations(client, kind).list(...worker, bearer);
    // A failed call becomes UNAVAILABLE, with the original error kept as its cause.
    const skills = await listed.catch((cause: unknown) => Promise.reject(failure("UNAVAILABLE", cause)));
    return skills
      .filter(({ enabled }) => enabled)
      .map(({ id, name, description, version, agentId }) => {
        // One enabled entry with another worker's id or an invalid version fails the whole list.
        // Disabled entries are filtered out first and aren't checked.
        if (agentId !== workerId || !isCount(version)) throw failure("SUMMARY_INVALID");
        return { id, name, description, version };
      });
  },

  /** The file is verified on every read. */
  async readAssignedSkill({
    workspaceId,
    workerId,
    skillId,
    expectedVersion,
    resource,
    offset,
    maxChars,
    kind = "AGENT",
    invocation,
    runtimeWorkspace,
    signal,
  }: AssignedSkillRead) {
    const { path, bearer } = await target(workspaceId, workerId, skillId);
    requireVersion(expectedVersion);
    // Both sides of the search are in lower case, so "skill.md" finds SKILL.md; the result gives
    // the stored path.
    const wanted = skillResourcePath(resource).toLowerCase();
    if (!isCount(offset) || !isCount(maxChars) || maxChars < 1 || maxChars > MAX_WINDOW_LENGTH) {
      throw failure("READ_RANGE_INVALID");
    }
    const skill = await (invocation
      ? client.getInvocationSkillV1(...path, { invocation }, bearer, { parseJson })
      : skillOperations(client, kind).get(...path, bearer, { parseJson }));
    // A disabled skill is refused with the same code as one that belongs to another worker.
    if (!isSameId(skill.id, skillId) || !isSameId(skill.agentId, workerId) || !skill.enabled)
      throw failure("SCOPE_DENIED");
    if (skill.version !== expectedVersion) throw failure("VERSION_CHANGED");
    const file = skill.files.find((each) => each.path.toLowerCase() === wanted);
    // If no file was found, the optional chaining yields undefined, which differs from the
    // expected version, so the later conditions can rely on file.
    if (
      file?.skillVersion !== expectedVersion ||
      !isTextSkillFile(file.path, file.mediaType) ||
      !/^[0-9a-f]{64}$/i.test(file.sha256)
    ) {
      throw failure("RESOURCE_UNAVAILABLE");
    }
    const text = verifiedText(file);
    // An offset equal to the length is allowed and gives an empty window with hasMore false; only
    // one beyond it is refused.
    if (text.includes("\0") || offset > text.length) throw failure("READ_RANGE_INVALID");
    const content = text.slice(offset, offset + maxChars);
    // For ten characters read 4 at a time from offset 4, this is 8 and hasMore is true. The next
    // window returns two characters and reaches 10, so nextOffset is left out.
    const nextOffset = offset + content.length;
    const hasMore = nextOffset < text.length;
    // The files are laid out only after the checks above have passed, and only if a folder was
    // given. If that step fails, the whole read fails.
    return {
      id: skillId.toLowerCase(),
      layer: "assigned" as const,
      name: skill.name.trim(),
      version: skill.version,
      resource: file.path,
      content,
      ...(runtimeWorkspace !== undefined &&
        (await prepareRuntime(runtimeWorkspace, workerId, skillId, expectedVersion, skill.files, signal))),
      offset,
      returnedChars: content.length,
      totalChars: text.length,
      hasMore,
      ...(hasMore && { nextOffset }),
      files: skill.files.map(({ path }) => path),
    };
  },
});
