/*
 * Puts a skill's files into a task's sandbox and describes the result. A request is checked
 * against the control plane, by worker for an assigned skill or by layer for one from the library.
 * The files are then read in memory, uploaded one by one and, where there are scripts, made
 * executable through the terminal. An upload that the proxy doesn't take goes through the terminal
 * as well. Results are shared by request, so that the same skill is staged once while its
 * materializer lives, unless staging fails.
 */
import type { InvocationContext } from "@corvane/client-sdk/agents/workers.ts";
import { sandboxUploadForm } from "@corvane/client-sdk/cloud/sandbox.ts";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  SKILL_DEPENDENCIES_MISSING,
  skillDependencyPreparationScript,
  skillRuntimeDependencies,
  skillRuntimePreparationResult,
} from "@corvane/client-sdk/skills/dependencies.ts";
import type { SkillResource } from "@corvane/client-sdk/skills/resourceBundle.ts";
import { isCount, isSameId, textOf } from "@corvane/client-sdk/validation/values.ts";
import { cloudWorkbenchSessionDirectory } from "@corvane/client-sdk/workbench/cloudSessions.ts";
import type { CloudSkillMaterializationRequest as SkillRequest } from "../../../main/agentRuntime/executionHost.ts";
import { skillOperations } from "../../../main/agents/skills/ownedSkills.ts";
import { blobInParts } from "../../../main/files/blobInParts.ts";
import { readSkillResources, sha256Hex } from "../../../main/skills/bundles/resources.ts";
import { skillBundles } from "../../skills/bundles.ts";
import { discardBody, readRecord } from "../sandboxApi.ts";
import { boundedSignal, proxyRequest, type LeaseAccess } from "./leaseAccess.ts";
import { DesktopCloudSandboxTerminal } from "./terminal.ts";

const ERROR_PREFIX = "DESKTOP_CLOUD_SKILL";
/** In base64, well within the length of one command. */
const TERMINAL_CHUNK_BYTES = 48 * 1024;

/**
 * The id becomes part of a folder's path, so slashes and dots must not get through.
 */
const isId = textOf(/^[0-9a-f-]{36}$/i);
const scopeDenied = () => new Error(`${ERROR_PREFIX}_SCOPE_DENIED`);
/**
 * Makes one shell word of any text. A quote inside closes the string, adds an escaped quote and
 * opens it again: it's becomes 'it'\''s'.
 */
const quoted = (text: string) => `'${text.replaceAll("'", String.raw`'\''`)}'`;

export interface CloudSkillMaterialization {
  readonly id: string;
  readonly name: string;
  readonly version: number;
  readonly cloudSkillDirectory: string;
  readonly files: readonly (Omit<SkillResource, "bytes"> & { readonly executable: boolean })[];
  /**
   * Empty for a skill from the library and for one without dependencies.
   */
  readonly runtimePreparation: string;
  /**
   * Taken over the JSON of the list of files, so it changes with a path, a type, a digest, a size,
   * an executable flag or the order.
   */
  readonly manifestSha256: string;
}

/** Puts skills into the sandbox. Their files pass through the host's memory only, and are verified there. */
export class DesktopCloudSkillMaterializer {
  readonly #access: LeaseAccess;
  readonly #client: ControlPlaneClient;
  readonly #terminal: DesktopCloudSandboxTerminal;
  /**
   * A finished staging stays here and answers later requests. Only a failed one is removed, which
   * lets the next request try again.
   */
  readonly #pending = new Map<string, Promise<CloudSkillMaterialization>>();

  constructor(access: LeaseAccess, client: ControlPlaneClient) {
    this.#access = access;
    this.#client = client;
    this.#terminal = new DesktopCloudSandboxTerminal(access);
  }

  async materialize(request: SkillRequest): Promise<CloudSkillMaterialization> {
    this.#access.signal.throwIfAborted();
    const { layer, squadInvocation, workerId, skillId, expectedVersion } = request;
    // Holds what decides which skill is read and from where. The skill's id is lowercased, so that
    // two spellings of it share one staging.
    const key = JSON.stringify([layer, squadInvocation, workerId, skillId.toLowerCase(), expectedVersion]);
    const staging =
      this.#pending.get(key) ??
      this.#stage(request).catch((failure: unknown) => {
        this.#pending.delete(key);
        throw failure;
      });
    this.#pending.set(key, staging);
    return staging;
  }

  close(): Promise<void> {
    return this.#terminal.close();
  }

  async #readAssigned({ skillId, expectedVersion, workerId, workerKind, squadInvocation }: SkillRequest) {
    if (!isId(workerId)) throw scopeDenied();
    const { tenantId, workspaceId, accessToken } = await this.#access.holder.identity();
    const path = [tenantId, workspaceId, workerId, skillId] as const;
    const options = { signal: this.#access.signal, parseJson: skillBundles.parseJson };
    // Within a squad's invocation the skill is read through that invocation, otherwise through the
    // worker's own kind, which is AGENT unless stated.
    const invocation = squadInvocation as InvocationContext | undefined;
    const skill = await (invocation
      ? this.#client.getInvocationSkillV1(...path, { invocation }, accessToken, options)
      : skillOperations(this.#client, workerKind ?? "AGENT").get(...path, accessToken, options));
    const isRequested = isSameId(skill.id, skillId) && isSameId(skill.agentId, workerId);
    // The answer must be the skill that was asked for. If version 3 is expected and the server now
    // has 4, the request is refused instead of quietly using the newer one.
    if (!isRequested || skill.version !== expectedVersion || !skill.enabled) throw scopeDenied();
    return { name: skill.name, files: skill.files, scope: `assigned/${workerId.toLowerCase()}` };
  }

  async #readFromLibrary({ skillId, expectedVersion, layer }: SkillRequest) {
    const { tenantId, workspaceId, actorId, accessToken } = await this.#access.holder.identity();
    const path = [tenantId, workspaceId, skillId] as const;
    const options = { signal: this.#access.signal, parseJson: skillBundles.parseJson };
    const skill = await this.#client.getSkillV1(...path, accessToken, options);
    // A personal skill must belong to the current actor. For another layer, a workspace skill and
    // a built-in one are both accepted.
    const isOfLayer =
      layer === "PERSONAL"
        ? skill.layer === "PERSONAL" && isSameId(skill.ownerActorId ?? undefined, actorId)
        : ["WORKSPACE", "BUILTIN"].includes(skill.layer);
    if (!isSameId(skill.id, skillId) || !skill.enabled || skill.version !== expectedVersion || !isOfLayer)
      throw scopeDenied();
    // Names the version again, because the skill could have changed since the request above.
    const files = await this.#client.listApprovedSkillFilesV1(
      ...path,
      { expectedVersion },
      accessToken,
      options,
    );
    // One file without approval refuses the whole skill.
    if (!files.every(({ approved }) => approved)) throw scopeDenied();
    return { name: skill.name, files, scope: "automatic" };
  }

  async #stage(request: SkillRequest): Promise<CloudSkillMaterialization> {
    const { skillId, expectedVersion, layer } = request;
    // Comes before any request, since both values go into addresses and into the folder's path.
    if (!isId(skillId) || !isCount(expectedVersion)) throw scopeDenied();
    const isAssigned = layer === "ASSIGNED";
    const skill = await (isAssigned ? this.#readAssigned(request) : this.#readFromLibrary(request));
    // Reads all files before the first is sent, so a failure here leaves the sandbox untouched.
    const resources = readSkillResources(skill.files, {
      expectedVersion,
      requireApproved: !isAssigned,
      errorPrefix: ERROR_PREFIX,
    });
    const files = resources.map(({ path, mediaType, sha256, size }) => ({
      path,
      mediaType,
      sha256,
      size,
      executable: path.startsWith("scripts/"),
    }));
    const id = skillId.toLowerCase();
    // Commands start in the session's directory. A version has its own folder, so that no old file lingers.
    const folder = `.corvane-skills/${skill.scope}/${id}/v${expectedVersion}`;
    // The full path serves the uploads and chmod, while the dependency script gets the relative
    // one.
    const cloudSkillDirectory = `${cloudWorkbenchSessionDirectory(this.#access.sessionId)}/${folder}`;
    for (const { path, bytes } of resources) await this.#put(`${cloudSkillDirectory}/${path}`, bytes);
    if (files.some(({ executable }) => executable))
      await this.#terminal.execute(`chmod -R u+x ${quoted(`${cloudSkillDirectory}/scripts`)}`);
    return {
      id,
      name: skill.name,
      version: expectedVersion,
      cloudSkillDirectory,
      files,
      runtimePreparation: isAssigned ? await this.#installDependencies(folder, resources) : "",
      manifestSha256: sha256Hex(JSON.stringify(files)),
    };
  }

  /**
   * A failed installation doesn't fail the skill: the result then says that dependencies are
   * missing. Only an abort is passed on, since the task is over by then.
   */
  async #installDependencies(folder: string, resources: readonly SkillResource[]): Promise<string> {
    try {
      const dependencies = skillRuntimeDependencies(resources);
      if (!dependencies.length) return "";
      const script = skillDependencyPreparationScript(folder, dependencies);
      return skillRuntimePreparationResult(await this.#terminal.execute(`python3 -I -c ${quoted(script)}`));
    } catch {
      this.#access.signal.throwIfAborted();
      return SKILL_DEPENDENCIES_MISSING;
    }
  }

  async #put(path: string, bytes: Uint8Array): Promise<void> {
    const body = sandboxUploadForm(path, await blobInParts(bytes));
    // Made for each file, so that a skill with many files doesn't have to fit into one time limit.
    const signal = boundedSignal(this.#access);
    const response = await proxyRequest(this.#access, "file-upload", { method: "POST", body, signal });
    if (response.ok) {
      // A successful status isn't enough. An answer without success set to true fails the skill,
      // and the terminal isn't tried.
      if ((await readRecord(response))["success"] !== true) throw new Error(`${ERROR_PREFIX}_UPLOAD_FAILED`);
      return;
    }
    discardBody(response);
    // Only these two statuses lead to the terminal. After any other, the failure is reported with
    // its status.
    if (response.status !== 400 && response.status !== 404)
      throw new Error(`${ERROR_PREFIX}_UPLOAD_FAILED:${response.status}`);
    await this.#putThroughTerminal(path, bytes);
  }

  /** For a sandbox whose proxy takes no such file. */
  async #putThroughTerminal(path: string, bytes: Uint8Array): Promise<void> {
    const file = quoted(path);
    // Empties the file before anything is appended, so that remains of an earlier try don't end up
    // in it. This also creates a file of zero bytes, for which the loop below doesn't run.
    await this.#terminal.execute(`mkdir -p ${quoted(path.slice(0, path.lastIndexOf("/")))} && : > ${file}`);
    // The chunks must be appended in order, so each command is awaited. 100,000 bytes go as
    // 49,152, 49,152 and 1,696; a full chunk is 65,536 characters in base64, whose alphabet needs
    // no quoting in the shell.
    for (let start = 0; start < bytes.length; start += TERMINAL_CHUNK_BYTES) {
      const chunk = Buffer.from(bytes.subarray(start, start + TERMINAL_CHUNK_BYTES)).toString("base64");
      await this.#terminal.execute(`printf %s ${chunk} | base64 -d >> ${file}`);
    }
  }
}
