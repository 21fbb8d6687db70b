/*
 * Brings skills into a user's or a workspace's library from uploaded files, links and runner
 * devices. The methods first resolve the workspace's scope, then check their input and gather the
 * files, and end in one shared import call; an import that is prepared first makes that call
 * later, when its install function runs. Skills on a device are requested from the control plane
 * and polled for until the device's answer is there. The instance keeps the keys of unanswered
 * imports in memory, so a retry is recognised only by the same instance.
 */
import { hash, randomUUID } from "node:crypto";
import type { WithEncodedFiles } from "@corvane/client-sdk/controlPlane/operation.ts";
import { MAX_RUNTIME_SKILL_KEY_LENGTH } from "@corvane/client-sdk/controlPlane/operations/runnerDevices.ts";
import type { SkillImportRequest } from "@corvane/client-sdk/controlPlane/operations/skills.ts";
import type { SkillUploadFile } from "@corvane/client-sdk/skills/files.ts";
import {
  skillImportSourceErrorCode,
  validateSkillImportSource,
} from "@corvane/client-sdk/skills/importSources.ts";
import { withoutKeyFiles } from "@corvane/client-sdk/skills/keyFiles.ts";
import type {
  ImportedSkill,
  RuntimeSkillDiscovery,
  SkillSummary,
} from "@corvane/client-sdk/skills/pageModels.ts";
import { SKILL_RESOLUTIONS, type WritableSkillLayer } from "@corvane/client-sdk/skills/records.ts";
import type { SkillContents } from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { isOneOf, isString } from "@corvane/client-sdk/validation/values.ts";
import { sleep } from "../../../shared/async/sleep.ts";
import { requireWorkspaceAdmin } from "../../identity/workspaceScope.ts";
import { FILE_COUNT_INVALID } from "../bundles/prepare.ts";
import type { SkillBundles } from "../ports.ts";
import { requireSkillIds, skillTag, type SkillServiceContext, type SkillServiceScope } from "../scope.ts";
import { skillAllowedActions, skillSummary } from "../summaries.ts";
import { skillContents } from "./contents.ts";
import { downloadSkillBundle } from "./download.ts";
import type { Remote } from "./remote.ts";

const MAX_LINK_LENGTH = 2000;
const MAX_RUNTIME_KEYS = 100;
const MAX_RUNTIME_READS = 46;
const RUNTIME_POLL_MS = 1000;

/**
 * An unknown resolution becomes "FAIL" instead of being passed on or raising an error here.
 */
const importResolution = (text: string) => (isOneOf(text, SKILL_RESOLUTIONS) ? text : "FAIL");

/**
 * Blank text is refused, but surrounding spaces aren't removed and count towards the length.
 */
const isFilled = (text: string, maxLength: number) => text.trim() !== "" && text.length <= maxLength;

function checkRuntime(runtimeId: string, protocolFamily: string): void {
  requireSkillIds(runtimeId);
  if (!isFilled(protocolFamily, 80)) throw new Error("DESKTOP_SKILL_PROTOCOL_INVALID");
}

/** A skill that has been read, and is installed as it was then. */
export interface PreparedSkill {
  readonly name: string;
  readonly contents: SkillContents;
  /** Files with keys, which aren't installed. */
  readonly leftOut?: readonly string[];
  /**
   * Makes the import call with the files already in memory; nothing is downloaded or read again.
   */
  readonly install: () => Promise<
    Pick<SkillSummary, "id" | "name" | "description" | "version"> & { readonly layer: string }
  >;
}

/** Skills from uploads, links and runner devices. */
export function skillImports(
  { client, scope: scopeOf }: SkillServiceContext,
  remote: Remote,
  bundles: SkillBundles,
) {
  /** Keys of imports that ended without an answer. The same import again then makes no second skill. */
  const unanswered = new Map<string, string>();

  async function importSkill(
    scope: SkillServiceScope,
    request: WithEncodedFiles<SkillImportRequest>,
  ): Promise<SkillSummary> {
    const { actorId, tenantId, workspaceId, bearer } = scope;
    // Any other import finds by its name or its recording what the first attempt has made.
    const canDouble =
      request.resolution === "RENAME" &&
      request.recordingId === undefined &&
      !(request.files instanceof Blob);
    // The fingerprint covers the user, the workspace and the whole request, so changing one file
    // makes it a different import. A Blob turns into "{}" as JSON, and two different archives
    // would look the same; that is why Blobs are excluded above. Hashing keeps the files' content
    // out of the map.
    const attempt = canDouble ? hash("sha256", JSON.stringify([actorId, workspaceId, request])) : undefined;
    const key = attempt && (unanswered.get(attempt) ?? randomUUID());
    // Stored before the call, so that a throw leaves the key behind for the next attempt.
    if (attempt && key) unanswered.set(attempt, key);
    const skill = await client.importSkillV1(tenantId, workspaceId, request, key, bearer);
    // Reached only after an answer. Importing the same files again on purpose then gets a new key,
    // and so can make a second skill.
    if (attempt) unanswered.delete(attempt);
    return skillSummary(scope, skill);
  }

  async function waitForRuntimeSkillRequest(scope: SkillServiceScope, runtimeId: string, requestId: string) {
    const { tenantId, workspaceId, bearer } = scope;
    // The wait after each read is one second, so 46 reads give a device about 46 seconds plus the
    // time of the calls themselves.
    for (let reads = 0; reads < MAX_RUNTIME_READS; reads += 1) {
      const request = await client.getRuntimeLocalSkillRequestV1(
        tenantId,
        workspaceId,
        runtimeId,
        requestId,
        bearer,
      );
      // A failed request is returned, not thrown, because the callers turn its message into their
      // own error.
      if (request.status === "COMPLETED" || request.status === "FAILED") return request;
      await sleep(RUNTIME_POLL_MS);
    }
    throw new Error("DESKTOP_SKILL_RUNTIME_TIMEOUT");
  }

  async function readLink(link: string) {
    if (link.length > MAX_LINK_LENGTH) throw new Error("DESKTOP_SKILL_URL_INVALID");
    const checked = validateSkillImportSource(link);
    if (!checked.valid) throw new Error(skillImportSourceErrorCode(checked.error));
    const source = checked.normalizedSource;
    // The normalized address is both what gets downloaded and what is recorded as the source, so
    // the two can't differ.
    return { sourceKind: "URL" as const, source, ...(await downloadSkillBundle(remote, source, bundles)) };
  }

  const readUpload = async (files: readonly SkillUploadFile[]) => ({
    sourceKind: "UPLOAD" as const,
    ...(await bundles.fromUpload(files)),
  });

  return {
    /** For the user's own library, from a link or files. */
    async prepareImport(
      workspaceId: string,
      from: string | readonly SkillUploadFile[],
      resolution: string,
    ): Promise<PreparedSkill> {
      const scope = await scopeOf(workspaceId);
      // Links start with an empty list of left-out files, while an upload brings its own. The list
      // is taken off here because the rest of the bundle is spread into the import request.
      const { leftOut, ...bundle } = isString(from)
        ? { leftOut: [], ...(await readLink(from)) }
        : await readUpload(from);
      // Checked again because a download can take a while; if this rejects, no prepared skill is
      // handed out.
      await scope.verify();
      return {
        name: bundle.name,
        contents: await skillContents(bundle.files, bundles),
        leftOut,
        // The user may take longer than a token lasts.
        install: async () =>
          importSkill(await scopeOf(workspaceId), {
            layer: "PERSONAL",
            ...bundle,
            resolution: importResolution(resolution),
          }),
      };
    },

    async importUploaded(
      workspaceId: string,
      layer: WritableSkillLayer,
      files: readonly SkillUploadFile[],
      resolution: string,
      category?: string,
      recordingId?: string,
    ): Promise<SkillSummary> {
      const scope = await scopeOf(workspaceId);
      if (recordingId !== undefined) requireSkillIds(recordingId);
      // This and the checks below run before the files are read, so a refused upload costs no
      // work.
      if (layer === "WORKSPACE") requireWorkspaceAdmin(scope, "DESKTOP_SKILL_HUB_OWNER_REQUIRED");
      // An empty or blank category counts as none, and is then allowed for any layer.
      const categoryId = category?.trim() || undefined;
      if (categoryId !== undefined) {
        requireSkillIds(categoryId);
        if (layer !== "WORKSPACE") throw new Error("DESKTOP_SKILL_HUB_CATEGORY_INVALID");
      }
      // The left-out files aren't reported by this method; they are removed so that they don't end
      // up in the request.
      const { leftOut: _, ...upload } = await readUpload(files);
      return importSkill(scope, {
        layer,
        categoryId,
        ...upload,
        recordingId,
        resolution: importResolution(resolution),
      });
    },

    async replaceUploaded(
      workspaceId: string,
      skillId: string,
      expectedVersion: number,
      files: readonly SkillUploadFile[],
    ): Promise<SkillSummary> {
      const scope = await scopeOf(workspaceId);
      skillTag(skillId, expectedVersion);
      // Refused before the skill is looked up, so a replacement with nothing in it makes no
      // request.
      if (files.length === 0) throw new Error(FILE_COUNT_INVALID);
      const skill = await client.getSkillV1(scope.tenantId, workspaceId, skillId, scope.bearer);
      // Catches an outdated page before the files are read. The expected version is sent with the
      // import as well, since the skill can still change between this read and that call.
      if (skill.version !== expectedVersion) throw new Error("DESKTOP_SKILL_REPLACE_VERSION_CHANGED");
      if (skill.layer === "BUILTIN" || !skillAllowedActions(scope, skill).includes("UPDATE")) {
        throw new Error("KNOWLEDGE_FORBIDDEN");
      }
      const { leftOut: _, ...upload } = await readUpload(files);
      // The layer is taken from the stored skill, so a replacement can't be used to ask for a move
      // to another one.
      const replaced = await importSkill(scope, {
        layer: skill.layer,
        targetSkillId: skillId,
        expectedVersion,
        ...upload,
        resolution: "REPLACE",
      });
      // The import has already happened at this point; the error reports the mismatch but undoes
      // nothing.
      if (replaced.id !== skillId) throw new Error("DESKTOP_SKILL_REPLACE_TARGET_CHANGED");
      return replaced;
    },

    async importUrl(
      workspaceId: string,
      layer: WritableSkillLayer,
      link: string,
      resolution: string,
    ): Promise<SkillSummary> {
      const scope = await scopeOf(workspaceId);
      const bundle = await readLink(link);
      // Comes between the slow download and the import, so a rejection here means that nothing is
      // written.
      await scope.verify();
      return importSkill(scope, {
        layer,
        ...bundle,
        resolution: importResolution(resolution),
      });
    },

    async discoverRuntime(
      workspaceId: string,
      runtimeId: string,
      protocolFamily: string,
    ): Promise<RuntimeSkillDiscovery> {
      const scope = await scopeOf(workspaceId);
      checkRuntime(runtimeId, protocolFamily);
      const { tenantId, bearer } = scope;
      // This call only starts the scan and returns an id; the list of skills comes from the
      // polling below.
      const { id } = await client.requestRuntimeLocalSkillListV1(
        tenantId,
        workspaceId,
        runtimeId,
        { protocolFamily },
        bearer,
      );
      const { status, errorMessage, skills = [] } = await waitForRuntimeSkillRequest(scope, runtimeId, id);
      // An empty message from the device is replaced by the general code too.
      if (status !== "COMPLETED") throw new Error(errorMessage || "DESKTOP_SKILL_SCAN_FAILED");
      return { runtimeId, protocolFamily, skills };
    },

    /** A failure ends it; the skills before that one stay imported. */
    async importRuntime(
      workspaceId: string,
      layer: WritableSkillLayer,
      runtimeId: string,
      protocolFamily: string,
      skillKeys: readonly string[],
      resolution: string,
    ): Promise<ImportedSkill[]> {
      const scope = await scopeOf(workspaceId);
      checkRuntime(runtimeId, protocolFamily);
      // The count is taken before duplicates are removed, so 101 copies of one key are refused.
      // One bad key refuses the whole list before any request is made.
      const areKeys = skillKeys.every((key) => isFilled(key, MAX_RUNTIME_SKILL_KEY_LENGTH));
      if (!areKeys || skillKeys.length < 1 || skillKeys.length > MAX_RUNTIME_KEYS) {
        throw new Error("DESKTOP_SKILL_KEYS_INVALID");
      }
      const { tenantId, bearer } = scope;
      const imported: ImportedSkill[] = [];
      // A repeated key is imported once, at its first place. The keys are handled one after
      // another, so the result keeps that order.
      for (const skillKey of new Set(skillKeys)) {
        const requested = { protocolFamily, skillKey };
        const { id } = await client.requestRuntimeLocalSkillImportV1(
          tenantId,
          workspaceId,
          runtimeId,
          requested,
          bearer,
        );
        const { status, errorMessage, bundle } = await waitForRuntimeSkillRequest(scope, runtimeId, id);
        // A completed request without a bundle has nothing to import, and is treated as failed.
        if (status !== "COMPLETED" || !bundle)
          throw new Error(errorMessage || "DESKTOP_SKILL_RUNTIME_IMPORT_FAILED");
        // Files with keys are taken out before the import call, so their content isn't sent with
        // it. Each result carries its own list of them for the caller to show.
        const { files, leftOut } = withoutKeyFiles(bundle.files);
        imported.push({
          ...(await importSkill(scope, {
            layer,
            sourceKind: "RUNNER",
            source: bundle.sourcePath,
            runtimeId,
            name: bundle.name,
            description: bundle.description,
            files: files.map((file) => ({ ...file, approved: true })),
            resolution: importResolution(resolution),
          })),
          leftOut,
        });
      }
      return imported;
    },
  };
}
