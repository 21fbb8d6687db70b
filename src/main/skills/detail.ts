/*
 * Reads one skill with its files, revisions and hub fields, and performs the changes to it.
 * Changes to an existing skill start in beginChange, which resolves the scope and builds the
 * leading arguments, including a tag made from the version the caller last saw. After that a
 * method either reads the skill again through get, or builds its result from the reply to the
 * change. Nothing is kept here between calls, so the caller has to bring the version each time.
 */
import { isTextSkillFile, SKILL_MANIFEST } from "@corvane/client-sdk/skills/files.ts";
import { MAX_SKILL_DESCRIPTION_LENGTH, newSkillManifest } from "@corvane/client-sdk/skills/manifest.ts";
import type { SkillDetailModel, SkillPageFile, SkillSummary } from "@corvane/client-sdk/skills/pageModels.ts";
import {
  isSkillAvatar,
  type SkillFileRecord,
  type SkillRecord,
  type WritableSkillLayer,
} from "@corvane/client-sdk/skills/records.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { bundleFile, safeImportPath, validateName } from "./bundles/bundle.ts";
import { prepareDesktopSkillFileMutation } from "./bundles/prepare.ts";
import { requireSkillIds, skillTag, type SkillServiceContext, type SkillServiceScope } from "./scope.ts";
import { pageCategory, shortActorId, skillSummary } from "./summaries.ts";

/**
 * Only text files carry their content to the page. For others it is blank, which doesn't mean that
 * the file is empty.
 */
const pageFile = (file: SkillFileRecord): SkillPageFile => ({
  ...file,
  content: isTextSkillFile(file.path, file.mediaType) ? decodeText(Buffer.from(file.content, "base64")) : "",
});

/**
 * Shared by create and update, so both hold to the same limits. Lengths are checked on the text as
 * given and trimming comes after, so trailing spaces count towards the description's limit.
 */
function checkedTexts(name: string, description: string) {
  validateName(name);
  if (description.length > MAX_SKILL_DESCRIPTION_LENGTH) throw new Error("DESKTOP_SKILL_DESCRIPTION_INVALID");
  return { name: name.trim(), description: description.trim() };
}

/** One skill: its detail and every change to it. */
export function skillDetail({ client, scope: scopeOf }: SkillServiceContext) {
  async function hubFields(
    { tenantId, workspaceId, bearer }: SkillServiceScope,
    { id, layer, name }: SkillRecord,
  ) {
    // Personal skills have no hub fields, and this returns before any hub request is made.
    if (layer !== "WORKSPACE") return { skillHubCategories: [] };
    // The name narrows the hub listing, but the entry is then picked by id, since a name alone
    // needn't point to one skill.
    const [entries, categories] = await Promise.all([
      client.listSkillHubV1(tenantId, workspaceId, name, bearer),
      client.listSkillHubCategoriesV1(tenantId, workspaceId, bearer),
    ]);
    // An older control plane doesn't tell.
    const skillHubCategories = categories.filter(({ isUsed = true }) => isUsed).map(pageCategory);
    const entry = entries.find((each) => each.id === id);
    // Without a matching entry the categories are still returned, and the market fields are
    // absent, not blank.
    if (!entry) return { skillHubCategories };
    return {
      skillHubCategories,
      addedByCurrentUser: entry.addedByCurrentUser,
      marketStatus: entry.status,
      marketControlVersion: entry.controlVersion,
      categoryId: entry.categoryId,
      categoryName: entry.categoryName,
    };
  }

  /** Without the members' names, which the pages know. */
  async function get(workspaceId: string, skillId: string): Promise<SkillDetailModel> {
    const scope = await scopeOf(workspaceId);
    requireSkillIds(skillId);
    const { tenantId, bearer } = scope;
    // Revisions are optional: a failed read becomes undefined, which the result reports as
    // revisionsAvailable false with an empty list. A skill that truly has no revisions gives true
    // with an empty list. Failing to read the skill or its files rejects the whole call.
    const [skill, files, revisions] = await Promise.all([
      client.getSkillV1(tenantId, workspaceId, skillId, bearer),
      client.listSkillFilesForDisplayV1(tenantId, workspaceId, skillId, bearer),
      client.listSkillRevisionsV1(tenantId, workspaceId, skillId, bearer).catch(() => undefined),
    ]);
    // hubFields is awaited only now because it needs the layer and name of the loaded skill.
    return {
      ...skillSummary(scope, skill),
      ownerDisplayName: shortActorId(skill.ownerActorId),
      ...(await hubFields(scope, skill)),
      files: files.map(pageFile),
      revisionsAvailable: revisions !== undefined,
      revisions: (revisions ?? []).map((each) => ({
        ...each,
        changedByDisplayName: shortActorId(each.changedBy),
      })),
      usageCount: skill.usageCount ?? 0,
      usedBy: [],
    };
  }

  /** The scope, and the arguments with which every change begins. */
  async function beginChange(workspaceId: string, skillId: string, version: number) {
    const scope = await scopeOf(workspaceId);
    // A fixed tuple, so that it can be spread as the first four arguments of the client's change
    // calls. Their order here must match those signatures.
    const target = [scope.tenantId, workspaceId, skillId, skillTag(skillId, version)] as const;
    return { scope, target, bearer: scope.bearer };
  }

  return {
    get,

    async create(
      workspaceId: string,
      layer: WritableSkillLayer,
      name: string,
      description: string,
    ): Promise<SkillSummary> {
      const scope = await scopeOf(workspaceId);
      // Checked before the manifest is written, so the manifest and the request carry the same
      // trimmed texts.
      const texts = checkedTexts(name, description);
      const files = [
        bundleFile(SKILL_MANIFEST, Buffer.from(newSkillManifest(texts.name, texts.description))),
      ];
      // The new skill goes through the import call as an upload with a single file, its manifest.
      // The resolution asks for failure on a conflict, not for a replacement.
      const request = {
        layer,
        sourceKind: "UPLOAD",
        source: "manual-create",
        ...texts,
        files,
        resolution: "FAIL",
      } as const;
      return skillSummary(
        scope,
        await client.importSkillV1(scope.tenantId, workspaceId, request, undefined, scope.bearer),
      );
    },

    async update(workspaceId: string, skillId: string, version: number, name: string, description: string) {
      const { target, bearer } = await beginChange(workspaceId, skillId, version);
      // checkedTexts runs while the arguments are being built, so invalid texts throw before the
      // request is sent.
      await client.updateSkillV1(...target, checkedTexts(name, description), bearer);
      return get(workspaceId, skillId);
    },

    async delete(workspaceId: string, skillId: string, version: number): Promise<void> {
      const { target, bearer } = await beginChange(workspaceId, skillId, version);
      await client.deleteSkillV1(...target, bearer);
    },

    async approve(workspaceId: string, skillId: string, version: number) {
      const { target, bearer } = await beginChange(workspaceId, skillId, version);
      await client.setSkillApprovalV1(...target, { approved: true }, bearer);
      return get(workspaceId, skillId);
    },

    async updateSkillEnabled(workspaceId: string, skillId: string, version: number, enabled: boolean) {
      const { scope, target, bearer } = await beginChange(workspaceId, skillId, version);
      // Answers from the reply and spares the second read that update and approve make. The caller
      // gets a summary, without files or revisions.
      return skillSummary(scope, await client.updateSkillV1(...target, { enabled }, bearer));
    },

    async updateSkillAvatar(workspaceId: string, skillId: string, version: number, avatarDataUrl: string) {
      const { scope, target, bearer } = await beginChange(workspaceId, skillId, version);
      // The check must stay ahead of the update, so that a value isSkillAvatar rejects never
      // reaches the server.
      if (!isSkillAvatar(avatarDataUrl)) throw new Error("DESKTOP_SKILL_AVATAR_INVALID");
      return skillSummary(scope, await client.updateSkillV1(...target, { avatarDataUrl }, bearer));
    },

    async upsertFile(
      workspaceId: string,
      skillId: string,
      version: number,
      path: string,
      content: string,
      mediaType: string,
      createOnly = false,
    ): Promise<SkillPageFile> {
      const { scope, target, bearer } = await beginChange(workspaceId, skillId, version);
      // When only creating, the existing files aren't fetched and the preparation sees an empty
      // list. createOnly also goes into the request, as nothing here has checked whether the path
      // is taken.
      const files = createOnly
        ? []
        : await client.listSkillFilesForDisplayV1(scope.tenantId, workspaceId, skillId, bearer);
      const file = await prepareDesktopSkillFileMutation(path, content, mediaType, files);
      return pageFile(await client.upsertSkillFileV1(...target, { ...file, createOnly }, bearer));
    },

    async deleteFile(workspaceId: string, skillId: string, version: number, path: string) {
      const { target, bearer } = await beginChange(workspaceId, skillId, version);
      // The path gets the same check as imported paths, and a bad one throws before the request.
      await client.deleteSkillFileV1(...target, { path: safeImportPath(path) }, bearer);
      return get(workspaceId, skillId);
    },
  };
}
