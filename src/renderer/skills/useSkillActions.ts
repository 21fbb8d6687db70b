/*
 * Maps the shared skill actions onto the bridge of the current workspace. Calls that go through
 * the write wrapper invalidate the cached skill queries once they settle, and then raise
 * SKILLS_CHANGED in the window; downloads, previews and lookups go straight to the bridge. Where
 * an action passes a version, it is the one the caller holds, so a caller with an old copy can
 * meet a conflict.
 */
import { keyFilesIn } from "@corvane/client-sdk/skills/keyFiles.ts";
import { useInvalidate, type QueryKey } from "@corvane/product-ui/data/invalidation.ts";
import type { SkillActions } from "@corvane/product-ui/skills/actions.ts";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { CLEANUP_COMPLETED, onSkillEvent, raiseSkillEvent, SKILLS_CHANGED } from "./events.ts";

/**
 * The list and detail keys both start with this, so invalidating it reaches both, while a longer
 * key narrows the reload.
 */
export const SKILLS_KEY = ["skills"] as const;

/** What makes the skills pages load again. */
export const skillChanges = (workspaceId: string) => [
  onWorkspaceEvents(workspaceId, ["skill", "skill_hub_category", "skill_hub_listing", "skill_preferences"]),
  onSkillEvent(CLEANUP_COMPLETED, workspaceId),
];

export function useSkillActions(): SkillActions {
  const { skills } = useWorkspaceBridge();
  const { id: workspaceId } = useWorkspace();
  const invalidate = useInvalidate();

  /** Reloads after a failure too: it may be a conflict, or an import that stopped halfway. */
  const write = <Result>(pending: Promise<Result>, key: QueryKey = SKILLS_KEY) =>
    pending.finally(async () => {
      // The caller's promise waits for this callback, so a result or an error arrives only after
      // the invalidation. If the invalidation itself rejected, its error would replace the outcome
      // and the event would not be raised.
      await invalidate(key);
      // skillChanges does not listen for this event, so raising it does not make the skills pages
      // load a second time.
      raiseSkillEvent(SKILLS_CHANGED, workspaceId);
    });

  return {
    create: (layer, { name, description }) => write(skills.create(layer, name, description)),
    importUploaded: ({ layer, resolution }, files, categoryId) =>
      write(skills.importUploaded(layer, files, resolution, categoryId)),
    importUrl: ({ layer, resolution }, source) => write(skills.importUrl(layer, source, resolution)),
    // Not wrapped in write, so looking through a runtime reloads nothing.
    discoverRuntime: async ({ runtimeId, protocolFamily }) =>
      (await skills.discoverRuntime(runtimeId, protocolFamily)).skills,
    importRuntime: ({ layer, resolution }, { runtimeId, protocolFamily }, keys) =>
      write(skills.importRuntime(layer, runtimeId, protocolFamily, keys, resolution)),

    updateSkill: ({ id, version }, { name, description }) =>
      write(skills.update(id, version, name, description)),
    updateSkillEnabled: ({ id, version }, enabled) => write(skills.updateSkillEnabled(id, version, enabled)),
    updateSkillAvatar: ({ id, version }, dataUrl) => write(skills.updateSkillAvatar(id, version, dataUrl)),
    updateBuiltinSkillAutoInvocation: (name, enabled) =>
      write(skills.updateBuiltinSkillAutoInvocation(name, enabled)),
    replaceImport: ({ id, version }, files) => write(skills.replaceUploaded(id, version, files)),
    // Only the list: the skill's own page is about to be left, and could not load.
    deleteSkill: ({ id, version }) => write(skills.delete(id, version), [...SKILLS_KEY, "list"]),
    downloadSkill: ({ id, version }) => skills.downloadPersonal(id, version),

    upsertFile: ({ id, version }, { path, content, mediaType }, createOnly) =>
      write(skills.upsertFile(id, version, path, content, mediaType, createOnly)),
    deleteFile: ({ id, version }, path) => write(skills.deleteFile(id, version, path)),
    downloadFile: ({ id }, path) => skills.downloadFile(id, path),
    loadFilePreview: ({ id }, path) => skills.loadFilePreview(id, path),

    // Asks the bridge for the skill instead of using a cached query, so the check rests on the
    // files as they are when it is called.
    keyFilesOf: async ({ id }) => keyFilesIn(await skills.get(id)),
    // The paths in leftOut are held back; with an empty list no file is.
    publishSkill: ({ id }, replaces, leftOut) => write(skills.publishPersonalSkill(id, replaces, leftOut)),
    addMarketSkill: ({ id }) => write(skills.addSkillHubSkillToPersonal(id)),
    updateFromMarket: ({ id, version }) => write(skills.updatePersonalSkillFromHub(id, version)),
    // Goes through write although it returns skills, so that the cached list and details load
    // again after the check.
    checkMarketUpdates: async () => (await write(skills.load())).skills,
    // A skill without a marketControlVersion sends -1. The default applies to undefined only, so a
    // version of 0 is sent as it is.
    assignSkillHubCategory: ({ id, marketControlVersion = -1 }, categoryId) =>
      write(skills.assignSkillHubCategory(id, marketControlVersion, categoryId)),
    createSkillHubCategory: (name, sortOrder) => write(skills.createSkillHubCategory(name, sortOrder)),
    deleteSkillHubCategory: ({ id, version }) => write(skills.deleteSkillHubCategory(id, version)),
  };
}
