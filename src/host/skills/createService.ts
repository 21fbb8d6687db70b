/*
 * Assembles the desktop skills service from the host's identity, an activity store on the given
 * file and a cache of skill folders below the temporary folder.
 */
import { tmpdir } from "node:os";
import path from "node:path";
import { createDesktopSkillsService, type DesktopSkillsService } from "../../main/skills/service.ts";
import { createAttachmentSavePort } from "../files/attachmentSaving.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { SkillActivityStore } from "./activityStore.ts";
import { skillBundles } from "./bundles.ts";
import { PersonalSkillCache } from "./materializations.ts";
import { connectedSkills } from "./tokens.ts";

/** On Linux all users share one temporary folder. */
const CACHE_FOLDER = ["corvane-personal-skills", process.getuid?.()]
  .filter((part) => part !== undefined)
  .join("-");

/**
 * The cache folder's name ends in the user's id, such as corvane-personal-skills-501; where
 * process.getuid is missing, as on Windows, the suffix falls away.
 */
export function createSkillsService(host: DesktopHost, activityFile: string): DesktopSkillsService {
  const { client, service: identity, baseUrl } = host.use(desktopAuth);
  return createDesktopSkillsService({
    client,
    identity,
    bundles: skillBundles,
    baseUrl,
    fetchImpl: fetch,
    githubToken: host.environment["GITHUB_TOKEN"],
    activity: new SkillActivityStore(activityFile),
    materializations: new PersonalSkillCache(path.join(tmpdir(), CACHE_FOLDER)),
    savePort: createAttachmentSavePort(host),
    // Looked up at each call, not when the service is made; without a provider the list is empty.
    connectedSkills: async (scope) => (await host.find(connectedSkills)?.(scope)) ?? [],
  });
}
