/*
 * Describes the HTTP operations on skills, their files and revisions, and the skill hub that
 * shares them. The schemas at the top check request bodies, and the tables below join them to
 * paths, parameter names and result types. Changes to one stored skill or file mostly carry an
 * entity tag, whereas an import carries an idempotency key because it may make a new skill.
 * Operations that carry whole skills get a larger body limit or a longer timeout, with file
 * contents counted at their base64 length plus 1 MiB for the rest.
 */
import * as z from "zod/mini";
import type { FilePreviewResponse } from "../../files/previewGrant.ts";
import {
  maxBase64Length,
  SKILL_UPLOAD_MAX_BUNDLE_BYTES,
  SKILL_UPLOAD_MAX_FILES,
} from "../../skills/files.ts";
import { MAX_SKILL_DESCRIPTION_LENGTH, MAX_SKILL_NAME_LENGTH } from "../../skills/manifest.ts";
import {
  isSkillAvatar,
  MAX_CATEGORY_NAME_LENGTH,
  MAX_CATEGORY_SORT_ORDER,
  SKILL_RESOLUTIONS,
  WRITABLE_SKILL_LAYERS,
  type CatalogSkillRecord,
  type SkillDirectoryPage,
  type SkillDirectoryQuery,
  type SkillFileRecord,
  type SkillHubCategory,
  type SkillHubEntry,
  type SkillRecord,
  type SkillRevisionRecord,
  type SkillTextChunk,
} from "../../skills/records.ts";
import { boundedString, count, integer, line, list, matching, uuid } from "../../validation/schemas.ts";
import { body, entityTag, idempotencyKey, operation, query, withEncodedFiles } from "../operation.ts";

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
/**
 * Declared with as const because a template with a substitution would otherwise have the type
 * string and lose its placeholders.
 */
const SKILL = `${WORKSPACE}/skills/{skillId}` as const;
/**
 * Hub entries live beside the skills, not below them, so a path such as
 * /skill-hub/skills/{skillId}/copies still names its skill by skillId and can take the same name
 * tuple.
 */
const HUB = `${WORKSPACE}/skill-hub` as const;

/** For every operation that carries a whole skill. */
export const MAX_SKILL_REQUEST_BYTES = maxBase64Length(SKILL_UPLOAD_MAX_BUNDLE_BYTES) + 1024 * 1024;
/**
 * Three minutes. It applies to the import, the file listings and the worker export, which can move
 * a whole bundle in one request or response.
 */
export const SKILL_TRANSFER_TIMEOUT_MS = 180_000;

const workspace = ["tenantId", "workspaceId"] as const;
/**
 * Extends the workspace names, so an operation on a skill names tenantId, workspaceId and skillId,
 * in the order of the path.
 */
const skill = [...workspace, "skillId"] as const;

/**
 * Shared by import and change, so a name accepted by one isn't refused by the other for its
 * length. Being lazy, the schema is built on first use and not when the module loads.
 */
export const skillName = z.lazy(() => line(MAX_SKILL_NAME_LENGTH));
/**
 * Takes its limit from the skill manifest, as the name does; changing it there changes both import
 * and update.
 */
export const skillDescription = z.lazy(() => boundedString(MAX_SKILL_DESCRIPTION_LENGTH));

/** The skill store checks paths, contents and counts, each with a code of its own. */
export const skillFileFields = () => ({ path: z.string(), content: z.string(), mediaType: line(200) });

/**
 * Name, description, files and resolution are required even when targetSkillId points to an
 * existing skill. The optional ids and expectedVersion are checked one by one; the schema doesn't
 * tie them to sourceKind or to each other. Each file must have approved set to true, so a single
 * file with false, or without the field, fails the whole request. The array has no limit of its
 * own here, since the skill store checks the counts.
 */
const importSchema = z.lazy(() =>
  z.object({
    layer: z.enum(WRITABLE_SKILL_LAYERS),
    categoryId: z.optional(uuid),
    targetSkillId: z.optional(uuid),
    expectedVersion: z.optional(count),
    sourceKind: z.enum(["UPLOAD", "URL", "RUNNER"]),
    source: boundedString(4096),
    runtimeId: z.optional(uuid),
    /** Importing a recording again changes the skill that it has made. */
    recordingId: z.optional(uuid),
    name: skillName,
    description: skillDescription,
    files: z.array(z.object({ ...skillFileFields(), approved: z.literal(true) })),
    resolution: z.enum(SKILL_RESOLUTIONS),
  }),
);

/**
 * Derived from the schema, so callers follow a change to it at compile time; approved has the
 * literal type true, not boolean.
 */
export type SkillImportRequest = z.infer<typeof importSchema>;

/**
 * A field left out differs from one that is sent: { enabled: false } holds just the switch, and an
 * empty object passes too. Layer and category aren't part of it; the category has an operation of
 * its own in the hub's table.
 */
const changeSchema = z.lazy(() =>
  z.object({
    name: z.optional(skillName),
    description: z.optional(skillDescription),
    enabled: z.optional(z.boolean()),
    avatarDataUrl: z.optional(matching(isSkillAvatar)),
  }),
);

/**
 * All three fields are required. The range of sortOrder is symmetric about zero, so negative
 * positions are allowed as well.
 */
const categorySchema = z.lazy(() =>
  z.object({
    name: line(MAX_CATEGORY_NAME_LENGTH),
    sortOrder: integer(-MAX_CATEGORY_SORT_ORDER, MAX_CATEGORY_SORT_ORDER),
    enabled: z.boolean(),
  }),
);

/**
 * Adds the time of the last change to the shared category type. Creating a category returns this
 * form, and the listing extends it with isUsed.
 */
type StoredCategory = SkillHubCategory & { readonly updatedAt: string };

/**
 * Approval accepts only true, so this body can't express a withdrawal. Closing idle skills takes
 * up to 10,000 pairs of id and version in place of one entity tag, and returns the ids that it
 * switched off; a caller finds the skipped ones by comparing the two lists. Text is read in chunks
 * by offset and maxChars, with expectedVersion sent each time to say which version the chunk
 * should come from.
 */
export const skillOperations = {
  /** The caller's personal skills and the workspace's. */
  listSkillsV1: operation(`GET ${WORKSPACE}/skills`, ...workspace).returns<readonly CatalogSkillRecord[]>(),
  /** The same skills, for whoever only offers them. */
  listSkillNamesV1: operation(`GET ${WORKSPACE}/skill-names`, ...workspace).returns<
    readonly Pick<SkillRecord, "id" | "name">[]
  >(),
  /** The same skills without their pictures, for agents, which are told of them with each message. */
  listSkillSummariesV1: operation(`GET ${WORKSPACE}/skill-summaries`, ...workspace).returns<
    readonly Omit<SkillRecord, "avatarDataUrl">[]
  >(),
  getSkillV1: operation(`GET ${SKILL}`, ...skill).returns<
    SkillRecord & Partial<Pick<CatalogSkillRecord, "usageCount">>
  >(),
  importSkillV1: operation(
    `POST ${WORKSPACE}/skills:import`,
    ...workspace,
    withEncodedFiles(body(importSchema)),
    idempotencyKey,
  )
    .maxBody(MAX_SKILL_REQUEST_BYTES)
    .timeout(SKILL_TRANSFER_TIMEOUT_MS)
    .returns<SkillRecord>(),
  updateSkillV1: operation(`PATCH ${SKILL}`, ...skill, entityTag, body(changeSchema)).returns<SkillRecord>(),
  deleteSkillV1: operation(`DELETE ${SKILL}`, ...skill, entityTag),
  setSkillApprovalV1: operation(
    `PUT ${SKILL}/approval`,
    ...skill,
    entityTag,
    body(z.lazy(() => z.object({ approved: z.literal(true) }))),
  ).returns<SkillRecord>(),
  listSkillRevisionsV1: operation(`GET ${SKILL}/revisions`, ...skill).returns<
    readonly SkillRevisionRecord[]
  >(),
  /** Switches off those of the caller's personal skills that still have the given version. */
  closeIdleDesktopSkillsV1: operation(
    `POST ${WORKSPACE}/skills:close-idle`,
    ...workspace,
    body(z.lazy(() => z.object({ skills: list(z.object({ id: uuid, version: count }), 10_000) }))),
  ).returns<{ readonly disabledIds: readonly string[] }>(),

  listSkillFilesV1: operation(`GET ${SKILL}/files`, ...skill)
    .timeout(SKILL_TRANSFER_TIMEOUT_MS)
    .returns<readonly SkillFileRecord[]>(),
  /** The same records, with an empty content for all but text files. */
  listSkillFilesForDisplayV1: operation(`GET ${SKILL}/display-files`, ...skill)
    .timeout(SKILL_TRANSFER_TIMEOUT_MS)
    .returns<readonly SkillFileRecord[]>(),
  listApprovedSkillFilesV1: operation(
    `GET ${SKILL}/approved-files`,
    ...skill,
    query<{ expectedVersion: number }>(),
  )
    .timeout(SKILL_TRANSFER_TIMEOUT_MS)
    .returns<readonly SkillFileRecord[]>(),
  readSkillTextFileV1: operation(
    `GET ${SKILL}/text`,
    ...skill,
    query<{ path: string; expectedVersion: number; offset: number; maxChars: number }>(),
  ).returns<SkillTextChunk>(),
  getSkillFilePreviewV1: operation(`GET ${SKILL}/preview`, ...skill, "path").returns<FilePreviewResponse>(),
  upsertSkillFileV1: operation(
    `PUT ${SKILL}/files`,
    ...skill,
    entityTag,
    body(z.lazy(() => z.object({ ...skillFileFields(), createOnly: z.boolean() }))),
  )
    .maxBody(MAX_SKILL_REQUEST_BYTES)
    .returns<SkillFileRecord>(),
  deleteSkillFileV1: operation(
    `POST ${SKILL}/files:delete`,
    ...skill,
    entityTag,
    body(z.lazy(() => z.object({ path: z.string() }))),
  ),
  exportWorkerSkillV1: operation(
    `GET ${WORKSPACE}/worker-skills/{workerId}/{skillId}`,
    ...workspace,
    "workerId",
    "skillId",
  )
    .timeout(SKILL_TRANSFER_TIMEOUT_MS)
    .returns<SkillRecord & { readonly files: readonly SkillFileRecord[] }>(),
};

/**
 * Skills pass both ways here: a hub skill is copied to a personal one, and a personal one is
 * published, wholly or in part. Publishing needs an explicit replaces, true or false. Writes to
 * categories ask for the ADMIN role, while listing them sets no role of its own.
 */
export const skillHubOperations = {
  listSkillHubV1: operation(`GET ${HUB}/skills`, ...workspace, "query").returns<readonly SkillHubEntry[]>(),
  /** For whoever shows the skills page by page. */
  querySkillDirectoryV1: operation(
    `GET ${WORKSPACE}/skill-directory`,
    ...workspace,
    query<SkillDirectoryQuery>(),
  ).returns<SkillDirectoryPage>(),
  getSkillHubGuidanceSummaryV1: operation(`GET ${HUB}/guidance`, ...workspace).returns<{
    /**
     * The summary's only field, so a caller gets the number without loading the skills.
     */
    readonly enabledPersonalCount: number;
  }>(),
  addSkillHubSkillToPersonalV1: operation(`POST ${HUB}/skills/{skillId}/copies`, ...skill)
    .creates()
    .returns<SkillRecord>(),
  /** Of a personal skill. Without `replaces`, it fails for a name that the hub has. */
  publishSkillV1: operation(
    `POST ${SKILL}/publication`,
    ...skill,
    body(z.lazy(() => z.object({ replaces: z.boolean() }))),
  ).returns<SkillRecord>(),
  /** Servers that don't know it refuse it. As a field of the other one, they would overlook it and publish all. */
  publishSkillPartlyV1: operation(
    `POST ${SKILL}/partial-publication`,
    ...skill,
    body(
      z.lazy(() => z.object({ replaces: z.boolean(), leftOut: list(z.string(), SKILL_UPLOAD_MAX_FILES) })),
    ),
  ).returns<SkillRecord>(),
  updatePersonalSkillFromSkillHubV1: operation(
    `POST ${SKILL}/hub-update`,
    ...skill,
    entityTag,
  ).returns<SkillRecord>(),
  listSkillHubCategoriesV1: operation(`GET ${HUB}/categories`, ...workspace).returns<
    readonly (StoredCategory & {
      /** At least one of the hub's skills has it. */
      readonly isUsed?: boolean;
    })[]
  >(),
  createSkillHubCategoryV1: operation(`POST ${HUB}/categories`, ...workspace, body(categorySchema))
    .creates()
    .role("ADMIN")
    .returns<StoredCategory>(),
  deleteSkillHubCategoryV1: operation(
    `DELETE ${HUB}/categories/{categoryId}`,
    ...workspace,
    "categoryId",
    entityTag,
  ).role("ADMIN"),
  assignSkillHubCategoryV1: operation(
    `PUT ${HUB}/skills/{skillId}/category`,
    ...skill,
    entityTag,
    body(z.lazy(() => z.object({ categoryId: uuid }))),
  ).role("ADMIN"),
};
