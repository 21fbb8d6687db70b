/*
 * Declares the "skills" requests, from page loads to uploads and imports, as ordered lists of
 * argument readers. Readers that recur are built once and spread into the entries, so a skill is
 * named by the same fields in the same order wherever those tuples are used. The types given to
 * returns are erased when the code runs, so nothing here checks an answer.
 */
import type { BuiltinSkillPreferencesRecord } from "@corvane/client-sdk/controlPlane/operations/builtinSkills.ts";
import type { DocumentPreview } from "@corvane/client-sdk/files/previewGrant.ts";
import type {
  ImportedSkill,
  RuntimeSkillDiscovery,
  SkillCleanupResult,
  SkillCleanupSnapshot,
  SkillDetailModel,
  SkillGuidanceSummary,
  SkillListModel,
  SkillPageFile,
  SkillsPageModel,
  SkillSummary,
} from "@corvane/client-sdk/skills/pageModels.ts";
import type { SkillHubCategory } from "@corvane/client-sdk/skills/records.ts";
import {
  argument,
  flag,
  integer,
  optional,
  parsed,
  record,
  request,
  requestGroup,
  sentAs,
  text,
} from "../ipc/contract.ts";
import { readStringArray, readStringArrayWithoutCountLimit } from "../ipc/payload.ts";
import { readSkillLayer, readSkillUploadFiles } from "./payloadFields.ts";

/**
 * Comes first in each entry of the group, directly or through skill and skillVersion.
 */
const workspace = text("workspaceId");
/**
 * Ends skillVersion. Entries that name something else, such as a category or a personal skill, put
 * it after their own ids; assignSkillHubCategory takes expectedControlVersion in its place.
 */
const expectedVersion = integer("expectedVersion");
/**
 * The const assertion keeps this a tuple. As a plain array it would lose which reader stands at
 * which position once spread into request.
 */
const skill = [workspace, text("skillId")] as const;
/**
 * Entries add their own fields behind these, so deleteFile takes workspaceId, skillId,
 * expectedVersion and path, in that order.
 */
const skillVersion = [...skill, expectedVersion] as const;
/**
 * Required where a skill is created or imported, but an optional field of the query in loadPage.
 */
const layer = argument("layer", readSkillLayer);
const files = argument("files", readSkillUploadFiles);
/**
 * Holds no workspace, so entries put that in front; importRuntime also places the layer between
 * the two.
 */
const runtime = [text("runtimeId"), text("protocolFamily")] as const;

/**
 * Some entries treat loose input on purpose. In upsertFile a createOnly that is left out is sent
 * as false, since undefined === true is false. In importUploaded a categoryId that is not a
 * string, such as null, is read as undefined. The query of loadPage may leave out any field, while
 * that of loadCleanup needs page and pageSize.
 */
export const skillsRequests = requestGroup("skills", {
  load: request(workspace).returns<SkillsPageModel>(),
  loadPage: request(
    workspace,
    record(
      "query",
      optional(layer),
      optional(text("query")),
      optional(text("categoryId")),
      optional(integer("page")),
      optional(integer("pageSize")),
      optional(text("focusId")),
    ),
  ).returns<SkillListModel>(),
  loadGuidance: request(workspace).returns<SkillGuidanceSummary>(),
  loadPinnedSkillKeys: request(workspace).as("load-pinned-keys").returns<readonly string[]>(),
  savePinnedSkillKeys: request(
    workspace,
    argument<"keys", readonly string[]>("keys", readStringArrayWithoutCountLimit),
  )
    .as("save-pinned-keys")
    .returns<readonly string[]>(),
  updateBuiltinSkillAutoInvocation: request(workspace, text("runtimeName"), flag("enabled"))
    .as("update-builtin-auto-invocation")
    .returns<BuiltinSkillPreferencesRecord>(),
  loadCleanup: request(
    workspace,
    record("query", integer("page"), integer("pageSize"), optional(flag("refreshCatalog"))),
  ).returns<SkillCleanupSnapshot>(),
  closeIdleSkills: request(workspace, record("request", text("evaluatedAt"), text("selectionToken")))
    .as("close-idle")
    .returns<SkillCleanupResult>(),

  addSkillHubSkillToPersonal: request(workspace, text("marketSkillId")).as("add-hub-to-personal"),
  publishPersonalSkill: request(
    workspace,
    text("skillId"),
    flag("replaces"),
    argument<"leftOut", readonly string[]>("leftOut", readStringArrayWithoutCountLimit),
  ).as("publish-personal"),
  updatePersonalSkillFromHub: request(workspace, text("personalSkillId"), expectedVersion).as(
    "update-from-hub",
  ),
  createSkillHubCategory: request(workspace, text("name"), integer("sortOrder"))
    .as("create-hub-category")
    .returns<SkillHubCategory>(),
  deleteSkillHubCategory: request(workspace, text("categoryId"), expectedVersion).as("delete-hub-category"),
  assignSkillHubCategory: request(
    workspace,
    text("marketSkillId"),
    integer("expectedControlVersion"),
    text("categoryId"),
  ).as("assign-hub-category"),

  get: request(...skill).returns<SkillDetailModel>(),
  create: request(workspace, layer, text("name"), text("description")).returns<SkillSummary>(),
  update: request(...skillVersion, text("name"), text("description")).returns<SkillDetailModel>(),
  delete: request(...skillVersion),
  approve: request(...skillVersion).returns<SkillDetailModel>(),
  updateSkillEnabled: request(...skillVersion, flag("enabled"))
    .as("update-enabled")
    .returns<SkillSummary>(),
  updateSkillAvatar: request(...skillVersion, text("avatarDataUrl"))
    .as("update-avatar")
    .returns<SkillSummary>(),
  upsertFile: request(
    ...skillVersion,
    text("path"),
    text("content"),
    text("mediaType"),
    sentAs((value: boolean | undefined) => value === true, flag("createOnly")),
  ).returns<SkillPageFile>(),
  deleteFile: request(...skillVersion, text("path")).returns<SkillDetailModel>(),
  loadFilePreview: request(...skill, text("path")).returns<DocumentPreview & { readonly status: "ready" }>(),

  // False when the user cancels the save dialog.
  downloadFile: request(...skill, text("path")).returns<boolean>(),
  downloadPersonal: request(...skillVersion).returns<boolean>(),
  downloadDigitalEmployee: request(
    workspace,
    text("employeeId"),
    text("skillId"),
    expectedVersion,
  ).returns<boolean>(),

  importUploaded: request(
    workspace,
    layer,
    files,
    text("resolution"),
    optional(parsed("categoryId", (value) => (typeof value === "string" ? value : undefined))),
    optional(text("recordingId")),
  ).returns<SkillSummary>(),
  replaceUploaded: request(...skillVersion, files).returns<SkillSummary>(),
  importUrl: request(workspace, layer, text("source"), text("resolution")).returns<SkillSummary>(),
  discoverRuntime: request(workspace, ...runtime).returns<RuntimeSkillDiscovery>(),
  importRuntime: request(
    workspace,
    layer,
    ...runtime,
    argument<"skillKeys", readonly string[]>("skillKeys", readStringArray),
    text("resolution"),
  ).returns<readonly ImportedSkill[]>(),
});
