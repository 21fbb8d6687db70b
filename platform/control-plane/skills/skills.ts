/*
 * Wires the skill operations, migrations, services and the preview route into the control plane. A
 * handler for library skills first gets the skill through readable or writable, which check the
 * rights, and then passes it or its id to the store, which checks none. Handlers that make several
 * writes wrap them in one transaction, inside which the store opens its own. Skills of workers are
 * kept by a service of their own and appear here just for the export.
 */
import { skillOperations } from "@corvane/client-sdk/controlPlane/operations/skills.ts";
import { isTextSkillFile } from "@corvane/client-sdk/skills/files.ts";
import { MAX_SKILL_READ_CHARS } from "@corvane/client-sdk/skills/records.ts";
import { skillTextWindow } from "@corvane/client-sdk/skills/textWindow.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { documentSources } from "../documents/services.ts";
import { executionResources } from "../executions/services.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, controlPlaneModule, requireVersion, type WorkspaceCaller } from "../module.ts";
import { provide } from "../services.ts";
import { parseCount } from "../storage/paging.ts";
import { hubListings } from "./hub.ts";
import { importSkill } from "./importSkill.ts";
import { skillLibrary } from "./library.ts";
import { findSkillDocument, previewGrant, PREVIEWS_PATH, sendPreview } from "./previews.ts";
import { workerSkillExporters, workerSkills } from "./services.ts";
import { skillMigrations, skillRecords } from "./store.ts";
import { createWorkerSkills, executionSkills } from "./workerSkills.ts";

/**
 * The same code that the store builds from its KNOWLEDGE prefix, so a client sees one conflict
 * code wherever the mismatch is found.
 */
const VERSION_CONFLICT = "KNOWLEDGE_VERSION_CONFLICT";

export const skills = controlPlaneModule({
  name: "skills",
  operations: skillOperations,
  migrations: skillMigrations,
  provides: [
    provide(workerSkills, createWorkerSkills),
    provide(executionResources, (plane) => (execution, worker) => ({
      skills: executionSkills(plane, execution, worker),
    })),
    provide(documentSources, (plane) => (id) => findSkillDocument(plane, id)),
  ],
  rawRoutes: (plane) => ({ [`GET ${PREVIEWS_PATH}`]: sendPreview(plane) }),
  handlers: (plane) => {
    const { store, readable, writable, ofLayer } = skillLibrary(plane);

    // For reads that must match a version the client already knows. The version is put in quotes
    // to form a tag, so 3 is compared as "3" with its quotes.
    function atVersion(caller: WorkspaceCaller, skillId: string, expectedVersion = "") {
      const skill = readable(caller, skillId);
      requireVersion(`"${expectedVersion}"`, skill.version, VERSION_CONFLICT);
      return skill;
    }

    return {
      listSkillsV1(caller) {
        // One grouped query instead of a count for each skill. It covers the whole workspace, so
        // copies that belong to workers count as well. Skills without a source form a group under
        // null, which no skill id matches.
        const rows = plane.sql.all`SELECT data ->> '$.sourceSkillId' AS id, count(*) AS copies
          FROM skills WHERE workspace_id = ${caller.workspaceId} GROUP BY 1`;
        const copies = new Map(rows.map((row) => [row["id"], Number(row["copies"])]));
        return [...ofLayer(caller, "PERSONAL"), ...ofLayer(caller, "WORKSPACE")].map((skill) => ({
          ...skill,
          usageCount: copies.get(skill.id) ?? 0,
        }));
      },

      // Repeats the rule of isReadableBy in SQL, so the two must change together. Sorting by layer
      // puts PERSONAL before WORKSPACE, the order that the other lists build by hand.
      listSkillNamesV1: ({ workspaceId, actorId }) =>
        plane.sql.all`SELECT id, data ->> '$.name' AS name FROM skills
          WHERE workspace_id = ${workspaceId} AND data ->> '$.ownerWorkerId' IS NULL
            AND (data ->> '$.layer' = 'WORKSPACE' OR data ->> '$.ownerActorId' = ${actorId})
          ORDER BY data ->> '$.layer', position` as unknown as { id: string; name: string }[],

      // Avatars are embedded as data URLs, so they are dropped to keep the list small.
      listSkillSummariesV1: (caller) =>
        [...ofLayer(caller, "PERSONAL"), ...ofLayer(caller, "WORKSPACE")].map(
          ({ avatarDataUrl: _avatarDataUrl, ...skill }) => skill,
        ),

      getSkillV1(caller, _tenantId, _workspaceId, skillId) {
        const skill = readable(caller, skillId);
        return {
          ...skill,
          usageCount: skillRecords.count(plane, caller, { where: { sourceSkillId: skill.id } }),
        };
      },

      importSkillV1: (caller, _tenantId, _workspaceId, request) =>
        plane.transaction(() => importSkill(plane, caller, request)),

      // The store's find lowercases the id it is given, but update does not. That is why the id of
      // the found skill is passed on, here and in the handlers below.
      updateSkillV1: (caller, _tenantId, _workspaceId, skillId, tag, change) =>
        store.update(caller, writable(caller, skillId).id, tag, change),

      deleteSkillV1: (caller, _tenantId, _workspaceId, skillId, tag) =>
        plane.transaction(() => {
          // Layer and name are read before the removal, because the listing and the audit entry
          // need them afterwards. A personal skill has neither, so the work ends early for it.
          const { id, layer, name } = writable(caller, skillId);
          store.remove(caller, id, tag);
          if (layer !== "WORKSPACE") return;
          hubListings.remove(plane, caller, { id, tag: null, eventType: "SkillWithdrawn" });
          recordAudit(plane, caller, {
            action: "skill.withdrawn",
            targetType: "skill",
            targetId: id,
            targetDisplayName: name,
          });
        }),

      /** Files are approved by whoever imports or saves them, so this only confirms the version. */
      setSkillApprovalV1(caller, _tenantId, _workspaceId, skillId, tag) {
        // Nothing is written, yet a hub skill still asks for the right to manage the hub.
        const skill = writable(caller, skillId);
        requireVersion(tag, skill.version, VERSION_CONFLICT);
        return skill;
      },

      listSkillRevisionsV1: (caller, _tenantId, _workspaceId, skillId) =>
        store.revisions(readable(caller, skillId)),

      closeIdleDesktopSkillsV1: (caller, _tenantId, _workspaceId, { skills: candidates }) =>
        plane.transaction(() => {
          const versions = new Map(candidates.map(({ id, version }) => [id, version]));
          // A skill that changed after the client looked stays on: a candidate at version 4 no
          // longer matches a skill at version 5. As this comparison runs in the same transaction,
          // the updates can pass null for the tag. Each one raises the version, so sending the
          // same list again switches nothing off.
          const idle = ofLayer(caller, "PERSONAL").filter(
            ({ id, version, enabled }) => enabled && versions.get(id) === version,
          );
          return { disabledIds: idle.map(({ id }) => store.update(caller, id, null, { enabled: false }).id) };
        }),

      listSkillFilesV1: (caller, _tenantId, _workspaceId, skillId) => store.files(readable(caller, skillId)),

      listSkillFilesForDisplayV1: (caller, _tenantId, _workspaceId, skillId) =>
        store.filesForDisplay(readable(caller, skillId)),

      // All stored files are marked as approved, so the difference from listSkillFilesV1 is the
      // version check.
      listApprovedSkillFilesV1: (caller, _tenantId, _workspaceId, skillId, { expectedVersion }) =>
        store.files(atVersion(caller, skillId, expectedVersion)),

      readSkillTextFileV1(caller, _tenantId, _workspaceId, skillId, request) {
        // Pinning the version keeps a text that is read in several windows from changing between
        // them.
        const skill = atVersion(caller, skillId, request.expectedVersion);
        const file = store.file(skill, request.path ?? "");
        const { path, mediaType, sha256, skillVersion } = file;
        if (!isTextSkillFile(path, mediaType)) throw new ApiError(415, "KNOWLEDGE_FILE_NOT_TEXT");
        const text = decodeText(Buffer.from(file.content, "base64"));
        const offset = parseCount(request.offset ?? "", "offset");
        const maxChars = parseCount(request.maxChars ?? "", "maxChars");
        // An offset equal to the length is allowed, so a reader may ask once more at the end: with
        // 100 characters, 100 passes and 101 fails.
        if (offset > text.length || maxChars < 1 || maxChars > MAX_SKILL_READ_CHARS) {
          throw new ApiError(416, "KNOWLEDGE_READ_RANGE_INVALID");
        }
        // The window may hold fewer characters than asked for, so nextOffset below adds what was
        // returned. If 10 come back from offset 90, it is 100, which the check above still
        // accepts.
        const window = skillTextWindow(text, offset, maxChars);
        return {
          path,
          mediaType,
          sha256,
          skillVersion,
          files: store.paths(skill),
          ...window,
          nextOffset: offset + window.returnedChars,
        };
      },

      getSkillFilePreviewV1(caller, _tenantId, _workspaceId, skillId, path) {
        const skill = readable(caller, skillId);
        // The caller's rights are checked here, when the link is made. The route that serves it
        // knows no caller.
        return previewGrant(plane, skill, store.file(skill, path));
      },

      upsertSkillFileV1: (caller, _tenantId, _workspaceId, skillId, tag, file) =>
        store.upsertFile(caller, writable(caller, skillId).id, tag, file, file.createOnly),

      // The store returns the changed skill; void drops it, as this operation has no result.
      deleteSkillFileV1: (caller, _tenantId, _workspaceId, skillId, tag, { path }) =>
        void store.deleteFile(caller, writable(caller, skillId).id, tag, path),

      exportWorkerSkillV1(caller, _tenantId, _workspaceId, workerId, skillId) {
        // One exporter that agrees is enough. With none provided, some returns false and every
        // export is refused. The check comes before the lookup, so a refused caller does not learn
        // whether the skill exists.
        if (!plane.services(workerSkillExporters).some((mayExport) => mayExport(caller, workerId))) {
          throw new ApiError(403, "AGENT_SKILL_ACCESS_DENIED");
        }
        return plane.service(workerSkills).get(caller, workerId, skillId);
      },
    };
  },
});
