/*
 * Gives an agent's session its operations on skills: listing, reading, materializing, changing,
 * and installing from the hub. Calls that reach the control plane first turn the workspace id into
 * a scope that holds the tenant, the actor and the bearer. A personal skill can be a connected
 * one, which comes with its files and a fixed version, or a record on the control plane; reading,
 * materializing and approving look among the connected ones first. Callers name the version they
 * expect, and a mismatch is an error, so a session never silently gets another version than it
 * asked for.
 */
import { isTextSkillFile } from "@corvane/client-sdk/skills/files.ts";
import { SKILL_HUB_SOURCE_PREFIX } from "@corvane/client-sdk/skills/importSources.ts";
import { isValidSkillName, MAX_SKILL_DESCRIPTION_LENGTH } from "@corvane/client-sdk/skills/manifest.ts";
import {
  MAX_SKILL_READ_CHARS,
  type SkillRecord,
  type SkillTextChunk,
} from "@corvane/client-sdk/skills/records.ts";
import { isRequestedWindow, skillTextWindow } from "@corvane/client-sdk/skills/textWindow.ts";
import {
  MAX_LISTED_SKILLS,
  type WorkbenchHubSkill,
  type WorkbenchSkillResourceChunk,
  type WorkbenchSkillSummary,
} from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { isCount, isSameId, isTextList, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import { agentCatalog } from "./agentCatalog.ts";
import { safeImportPath, validateName } from "./bundles/bundle.ts";
import { readSkillResources } from "./bundles/resources.ts";
import { skillContents } from "./imports/contents.ts";
import type { PreparedSkill } from "./imports/imports.ts";
import {
  CONNECTED_SKILL_VERSION,
  connectedSkillFiles,
  type ConnectedSkills,
  type SkillActivity,
  type SkillBundles,
  type SkillMaterializations,
} from "./ports.ts";
import { requireSkillIds, skillTag, type SkillServiceContext, type SkillServiceScope } from "./scope.ts";

/**
 * Both constants are the first part of error codes, as in DESKTOP_PERSONAL_SKILL_VERSION_CHANGED.
 */
const PERSONAL = "DESKTOP_PERSONAL_SKILL";
const WORKSPACE = "DESKTOP_WORKSPACE_SKILL";

export interface WorkbenchSkillPorts {
  readonly activity: SkillActivity;
  readonly bundles: SkillBundles;
  readonly materializations: SkillMaterializations;
  readonly connectedSkills: ConnectedSkills;
}

/**
 * A tuple, so that both read methods and `checkRead` take the same arguments in the same order.
 */
type ReadArguments = [
  skillId: string,
  expectedVersion: number,
  resource: string,
  offset: number,
  maxChars: number,
];

/**
 * The cut comes last, so the limit counts cleaned text: "a \n b" is first reduced to "a b", and
 * line breaks never reach the list.
 */
const oneLine = (text: string) => text.replace(/\s+/g, " ").trim().slice(0, MAX_SKILL_DESCRIPTION_LENGTH);

/**
 * The id is put in lower case, so that one skill has one spelling in results. The layer comes from
 * the caller because records spell it in capitals.
 */
const identityOf = <Layer extends string>(
  { id, name, version }: Pick<SkillRecord, "id" | "name" | "version">,
  layer: Layer,
) => ({
  id: id.toLowerCase(),
  layer,
  name: name.trim(),
  version,
});

/**
 * The id stays as it is, since `findConnected` compares it exactly; a changed spelling would not
 * be found again.
 */
const connectedIdentity = ({ id, name }: { id: string; name: string }) =>
  ({ id, layer: "personal", name, version: CONNECTED_SKILL_VERSION }) as const;

/** Those that can be used come before the disabled ones, which must not push them out of the list. */
function firstByName<Skill extends { readonly name: string; readonly enabled?: boolean }>(
  skills: readonly Skill[],
  locale: string,
): Skill[] {
  const collator = new Intl.Collator(locale);
  // Only an explicit `false` counts as disabled. Skills without the field, such as connected ones,
  // rank with the enabled ones.
  const isDisabled = ({ enabled }: Skill) => Number(enabled === false);
  // Disabled "a" against enabled "z" gives 1 - 0 = 1, so "z" goes first; names decide only when
  // that difference is 0. `toSorted` leaves the caller's array alone, and the cut must follow the
  // sort or it would drop arbitrary skills.
  return skills
    .toSorted((one, other) => isDisabled(one) - isDisabled(other) || collator.compare(one.name, other.name))
    .slice(0, MAX_LISTED_SKILLS);
}

function checkRead(...[skillId, expectedVersion, resource, offset, maxChars]: ReadArguments) {
  // The result is dropped: the call is here to reject an unusable id or version before any request
  // is made.
  skillTag(skillId, expectedVersion);
  const path = safeImportPath(resource);
  // `maxChars` may run from 1 up to and including the limit. The offset can't be held against the
  // length of the text yet, because that is known only once the file is read.
  if (!isCount(offset) || !isCount(maxChars) || maxChars < 1 || maxChars > MAX_SKILL_READ_CHARS) {
    throw new Error("DESKTOP_SKILL_READ_RANGE_INVALID");
  }
  return { path, expectedVersion, offset, maxChars };
}

/**
 * Holds the control plane's answer against the request before an agent sees it: same path, same
 * version, a text file, and a hash of 64 hex digits. Then the window itself must fit what was
 * asked for.
 */
function checkedWindow(prefix: string, chunk: SkillTextChunk, requested: ReturnType<typeof checkRead>) {
  const { path, mediaType, content, offset, returnedChars, totalChars, hasMore, nextOffset, files } = chunk;
  const isResource =
    path === requested.path &&
    chunk.skillVersion === requested.expectedVersion &&
    isTextSkillFile(path, mediaType) &&
    /^[0-9a-f]{64}$/i.test(chunk.sha256);
  if (!isResource) throw new Error(`${prefix}_RESOURCE_UNAVAILABLE`);
  // With an offset of 100 and 50 returned characters, `nextOffset` must be 150. This holds for the
  // last chunk too, although the result then leaves the field out.
  if (
    !isRequestedWindow(chunk, requested.offset, requested.maxChars) ||
    nextOffset !== offset + returnedChars
  ) {
    throw new Error(`${prefix}_RESOURCE_RANGE_INVALID`);
  }
  // Spreading `false` adds nothing, so `nextOffset` is present only when there is more to read,
  // and `files` only when it is a proper list of texts.
  return {
    resource: path,
    content,
    offset,
    returnedChars,
    totalChars,
    hasMore,
    ...(hasMore && { nextOffset }),
    ...(isTextList(files) && { files }),
  };
}

/**
 * Tests the record that came back, not the id that was sent, so an answer about another skill or
 * another owner is refused.
 */
const isOwnPersonal = (scope: SkillServiceScope, skill: SkillRecord, skillId: string) =>
  isSameId(skill.id, skillId) && skill.layer === "PERSONAL" && isSameId(skill.ownerActorId, scope.actorId);

/**
 * Needs an exact match: a newer version is refused just like an older one.
 */
function requireVersion(prefix: string, version: number, expected: number): void {
  if (version !== expected) throw new Error(`${prefix}_VERSION_CHANGED`);
}

/** What an agent's session does with skills. Every use checks the skill on the control plane again. */
export function workbenchSkillPort(
  { client, scope: scopeOf }: SkillServiceContext,
  ports: WorkbenchSkillPorts,
) {
  // Made once for the port, so that both listings go through the same loader.
  const loadCatalog = agentCatalog({ client });
  const { activity, materializations, connectedSkills } = ports;

  // Asks for the connected skills anew on each call, so one that has since been disconnected is no
  // longer found.
  const findConnected = async (scope: SkillServiceScope, skillId: string) =>
    (await connectedSkills(scope)).find(({ id }) => id === skillId);

  // Loads a skill and proves that it is the actor's own at the expected version. "use" also needs
  // it to be enabled; "change" does not, as a disabled skill must still be open to preview,
  // enabling and deletion. Ownership is tested first, so for another person's skill the error says
  // nothing about its version.
  async function ownSkill(
    scope: SkillServiceScope,
    skillId: string,
    version: number,
    purpose: "use" | "change",
  ) {
    const skill = await client.getSkillV1(scope.tenantId, scope.workspaceId, skillId, scope.bearer);
    if (!isOwnPersonal(scope, skill, skillId) || (purpose === "use" && !skill.enabled)) {
      throw new Error(`${PERSONAL}_SCOPE_DENIED`);
    }
    requireVersion(PERSONAL, skill.version, version);
    return skill;
  }

  // Returns the leading arguments that the update, delete and approval calls share. The tag states
  // the version in the write itself, not just in the read before it. It is made first, so a
  // malformed version fails without a request.
  async function beginChange(scope: SkillServiceScope, skillId: string, version: number) {
    const target = [scope.tenantId, scope.workspaceId, skillId, skillTag(skillId, version)] as const;
    return { target, skill: await ownSkill(scope, skillId, version, "change") };
  }

  // Does not check who owns the skill. The preview does that beforehand through `ownSkill`, while
  // hub entries are read without it, as they belong to others.
  async function readContents(scope: SkillServiceScope, skillId: string, expectedVersion: number) {
    const { tenantId, workspaceId, bearer } = scope;
    const { parseJson } = ports.bundles;
    const query = { expectedVersion };
    const files = await client.listApprovedSkillFilesV1(tenantId, workspaceId, skillId, query, bearer, {
      parseJson,
    });
    return skillContents(files, ports.bundles);
  }

  return {
    /**
     * Disabled skills too, so that the agent can enable one. A bad record costs only itself. Where it is urgent, the
     * list may be the last known one.
     */
    async listPersonalForWorkbench(workspaceId: string, isUrgent = false): Promise<WorkbenchSkillSummary[]> {
      const scope = await scopeOf(workspaceId);
      // The two loads run side by side, and a failure of either fails the whole list.
      const [catalog, connected] = await Promise.all([loadCatalog(scope, isUrgent), connectedSkills(scope)]);
      // Skipped for an urgent list, which may be out of date and so must not count as an
      // observation.
      if (!isUrgent) activity.observeCatalog(scope, catalog);
      const published = new Map(
        catalog
          .filter(({ layer, enabled }) => layer === "WORKSPACE" && enabled)
          .map((skill) => [skill.id, skill]),
      );
      // Names the workspace skill that a personal copy was made from when their versions differ. A
      // copy of version 2 gets the name once the source is at 3, and nothing while both are at 2.
      // A source that is gone or disabled also gives nothing, as it isn't in `published`.
      const newerSourceOf = ({ sourceSkillId = "", sourceVersion }: SkillRecord) => {
        const source = published.get(sourceSkillId);
        return source?.version === sourceVersion ? undefined : source?.name;
      };
      const own = catalog
        .filter(({ layer, ownerActorId }) => layer === "PERSONAL" && ownerActorId === scope.actorId)
        .filter(({ id, version, name }) => isUuid(id) && isCount(version) && isValidSkillName(name))
        .map((skill) =>
          present({
            ...identityOf(skill, "personal" as const),
            description: oneLine(skill.description),
            enabled: skill.enabled,
            sourceMarketSkillId: skill.sourceSkillId,
            newerSource: newerSourceOf(skill),
          }),
        );
      const local = connected.map((skill) => ({
        ...connectedIdentity(skill),
        description: skill.description,
      }));
      // Merged before sorting, so the list limit covers connected and stored skills together.
      return firstByName([...local, ...own], scope.locale);
    },

    async listWorkspaceForWorkbench(workspaceId: string, isUrgent = false): Promise<WorkbenchSkillSummary[]> {
      const skills = (await loadCatalog(await scopeOf(workspaceId), isUrgent))
        .filter(({ layer, enabled }) => layer === "WORKSPACE" && enabled)
        .map((skill) => {
          // Both calls are made for their checks alone. Unlike in the personal list, a record that
          // one of them rejects fails the whole listing.
          skillTag(skill.id, skill.version);
          validateName(skill.name);
          return { ...identityOf(skill, "workspace" as const), description: oneLine(skill.description) };
        });
      return firstByName(skills, "zh-CN");
    },

    async readPersonalForWorkbench(
      workspaceId: string,
      ...read: ReadArguments
    ): Promise<WorkbenchSkillResourceChunk> {
      const scope = await scopeOf(workspaceId);
      const [skillId, version] = read;
      const requested = checkRead(...read);
      const connected = await findConnected(scope, skillId);
      if (connected) {
        // A connected skill is answered from its own files, without the control plane and outside
        // `activity.run`.
        const files = connectedSkillFiles(connected);
        const file = files.find(({ path }) => path === requested.path);
        const text = file && isTextSkillFile(file.path, file.mediaType) ? decodeText(file.bytes) : undefined;
        // An offset equal to the length is allowed: for a text of 10 characters 10 passes and 11
        // fails. An unknown path, a file that isn't text and a wrong version all give the same
        // error.
        if (version !== CONNECTED_SKILL_VERSION || text === undefined || requested.offset > text.length) {
          throw new Error(`${PERSONAL}_RESOURCE_UNAVAILABLE`);
        }
        return {
          ...connectedIdentity(connected),
          resource: requested.path,
          ...skillTextWindow(text, requested.offset, requested.maxChars),
          files: files.map(({ path }) => path),
        };
      }
      return activity.run(scope, { id: skillId.toLowerCase(), version }, async () => {
        // Started without waiting. The empty `catch` below only marks a rejection as handled in
        // case `ownSkill` throws first; awaiting `chunk` later still throws the read's own error.
        const chunk = client.readSkillTextFileV1(
          scope.tenantId,
          workspaceId,
          skillId,
          requested,
          scope.bearer,
        );
        // Both reads run at once, but what is wrong with the skill is reported first.
        chunk.catch(() => undefined);
        const skill = await ownSkill(scope, skillId, version, "use");
        return {
          ...identityOf(skill, "personal" as const),
          ...checkedWindow(PERSONAL, await chunk, requested),
        };
      });
    },

    async readWorkspaceForWorkbench(
      workspaceId: string,
      ...read: ReadArguments
    ): Promise<WorkbenchSkillResourceChunk> {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      const [skillId, version] = read;
      const requested = checkRead(...read);
      const skill = await client.getSkillV1(tenantId, workspaceId, skillId, bearer);
      // Builtin skills can be read here as well, and are reported with the "workspace" layer. The
      // test comes before the file is requested, so a refused skill costs no read.
      if (
        !isSameId(skill.id, skillId) ||
        !skill.enabled ||
        (skill.layer !== "WORKSPACE" && skill.layer !== "BUILTIN")
      ) {
        throw new Error(`${WORKSPACE}_SCOPE_DENIED`);
      }
      requireVersion(WORKSPACE, skill.version, version);
      const chunk = await client.readSkillTextFileV1(tenantId, workspaceId, skillId, requested, bearer);
      return { ...identityOf(skill, "workspace" as const), ...checkedWindow(WORKSPACE, chunk, requested) };
    },

    async materializePersonalForWorkbench(
      workspaceId: string,
      scopeId: string,
      skillId: string,
      expectedVersion: number,
    ) {
      requireSkillIds(scopeId);
      skillTag(skillId, expectedVersion);
      const scope = await scopeOf(workspaceId);
      const connected = await findConnected(scope, skillId);
      if (connected) {
        requireVersion(PERSONAL, CONNECTED_SKILL_VERSION, expectedVersion);
        // Each path is replaced by its checked form before the files are handed over to be
        // materialized.
        const files = connectedSkillFiles(connected).map((file) => ({
          ...file,
          path: safeImportPath(file.path),
        }));
        return {
          ...connectedIdentity(connected),
          ...(await materializations.connected(scopeId, skillId, files)),
        };
      }
      // The same lower-case id goes to the activity and to the materializations, so that spelling
      // can't split one skill into two.
      const wanted = { id: skillId.toLowerCase(), version: expectedVersion };
      return activity.run(scope, wanted, async () => {
        // Runs on every call, ahead of the materializations, so a copy from an earlier call can't
        // be used once the skill is disabled, changed or no longer the actor's.
        const skill = await ownSkill(scope, skillId, expectedVersion, "use");
        // The download is passed as a function, which leaves it to the port whether the files have
        // to be fetched.
        const directory = await materializations.personal(scopeId, wanted, async () => {
          const files = await client.listApprovedSkillFilesV1(
            scope.tenantId,
            workspaceId,
            skillId,
            { expectedVersion },
            scope.bearer,
            { parseJson: ports.bundles.parseJson },
          );
          return readSkillResources(files, { expectedVersion, requireApproved: true, errorPrefix: PERSONAL });
        });
        return { ...identityOf(skill, "personal"), ...directory };
      });
    },

    // Takes the `scopeId` that was given when materializing; no workspace or session is needed.
    releasePersonalMaterializations: (scopeId: string) => materializations.release(scopeId),

    async deletePersonalForWorkbench(workspaceId: string, skillId: string, version: number) {
      const scope = await scopeOf(workspaceId);
      const { target, skill } = await beginChange(scope, skillId, version);
      await client.deleteSkillV1(...target, scope.bearer);
      // Comes from the record read before the deletion. The version is left out, as there is none
      // to refer to any more.
      const { id, layer, name } = identityOf(skill, "personal");
      return { id, layer, name };
    },

    /** All that a skill would do once it is switched on. */
    async previewPersonalForWorkbench(workspaceId: string, skillId: string, expectedVersion: number) {
      const scope = await scopeOf(workspaceId);
      // "change" lets a disabled skill through, which is the usual state to preview. The contents
      // are requested only after this check has passed.
      const { name } = await ownSkill(scope, skillId, expectedVersion, "change");
      return { name, contents: await readContents(scope, skillId, expectedVersion) };
    },

    async setPersonalEnabledForWorkbench(
      workspaceId: string,
      skillId: string,
      version: number,
      enabled: boolean,
    ) {
      const scope = await scopeOf(workspaceId);
      const { target } = await beginChange(scope, skillId, version);
      const updated = await client.updateSkillV1(...target, { enabled }, scope.bearer);
      // Built from the updated record, so the caller gets the version to name in its next change.
      return { ...identityOf(updated, "personal"), enabled: updated.enabled };
    },

    /** For agent runtimes that still ask for an approval. */
    async approvePersonalForWorkbench(workspaceId: string, skillId: string, version: number) {
      const scope = await scopeOf(workspaceId);
      skillTag(skillId, version);
      const connected = await findConnected(scope, skillId);
      // Nothing is stored for a connected skill: with the right version, its identity is the whole
      // answer.
      if (connected) {
        requireVersion(PERSONAL, CONNECTED_SKILL_VERSION, version);
        return connectedIdentity(connected);
      }
      const { target } = await beginChange(scope, skillId, version);
      const approved = await client.setSkillApprovalV1(...target, { approved: true }, scope.bearer);
      // Approval may keep or raise the version but not lower it: for a request at 4, an answer of
      // 4 or 5 passes and 3 fails.
      if (!isOwnPersonal(scope, approved, skillId) || approved.version < version) {
        throw new Error(`${PERSONAL}_APPROVAL_INVALID`);
      }
      return identityOf(approved, "personal");
    },

    async searchSkillHubForWorkbench(workspaceId: string, query: string): Promise<WorkbenchHubSkill[]> {
      const { tenantId, bearer, locale } = await scopeOf(workspaceId);
      const entries = await client.listSkillHubV1(tenantId, workspaceId, query.trim(), bearer);
      // Filtered before the list is cut, so unpublished entries take up no places.
      const published = entries.filter(({ status }) => status === "PUBLISHED");
      return firstByName(published, locale).map(({ id, name, description, addedByCurrentUser }) => ({
        source: SKILL_HUB_SOURCE_PREFIX + id,
        name,
        description: oneLine(description),
        installed: addedByCurrentUser,
      }));
    },

    async prepareSkillHubForWorkbench(workspaceId: string, entryId: string): Promise<PreparedSkill> {
      const scope = await scopeOf(workspaceId);
      const { tenantId, bearer } = scope;
      requireSkillIds(entryId);
      // The version read here fixes both the contents shown and what `install` accepts later.
      const { name, version } = await client.getSkillV1(tenantId, workspaceId, entryId, bearer);
      return {
        name,
        contents: await readContents(scope, entryId, version),
        // `this` is the object that the method was called on, so call it as a method of the port
        // or of an object that its methods were spread into. Taken off on its own, it would fail
        // when `install` runs.
        install: () => this.installSkillHubForWorkbench(workspaceId, entryId, version),
      };
    },

    /** With a version, only that one. */
    async installSkillHubForWorkbench(workspaceId: string, entryId: string, version?: number) {
      const { tenantId, bearer } = await scopeOf(workspaceId);
      requireSkillIds(entryId);
      const skill = await client.addSkillHubSkillToPersonalV1(tenantId, workspaceId, entryId, bearer);
      // The source's version is known only from the finished copy, so a wrong one is undone
      // afterwards. If 3 was previewed and the copy reports 4, the copy is deleted and the caller
      // gets the version error.
      if (version !== undefined && skill.sourceVersion !== version) {
        // The tag needs the copy's own version, which is separate from its `sourceVersion`.
        const tag = skillTag(skill.id, skill.version);
        await client.deleteSkillV1(tenantId, workspaceId, skill.id, tag, bearer);
        throw new Error(`${PERSONAL}_VERSION_CHANGED`);
      }
      return { ...identityOf(skill, skill.layer.toLowerCase()), description: skill.description };
    },
  };
}

export type WorkbenchSkillPort = ReturnType<typeof workbenchSkillPort>;
