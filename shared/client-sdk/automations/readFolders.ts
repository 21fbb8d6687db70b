import * as z from "zod/mini";
import { pathsIn, withoutPaths } from "../text/namedPaths.ts";
import { boundedString, list } from "../validation/schemas.ts";
import { isTextList } from "../validation/values.ts";
import { extractAutomationProfile, stripAutomationProfile, type AutomationProfile } from "./profile.ts";

/** The folders that an automation's runs may read besides their own: those that its user has typed or agreed to. */

export const readFoldersSchema = z.lazy(() => list(boundedString(1_000), 50));

/** What counts as typed by its creator. */
export function automationUserText(description: string): string {
  const runbook = stripAutomationProfile(description);
  const { readFolders } = extractAutomationProfile(description) ?? {};
  // Other programs write profiles, too.
  return isTextList(readFolders) ? [withoutPaths(runbook), ...readFolders].join("\n") : runbook;
}

/** The folders that its user has named since an agent wrote the instructions come to those of the profile. */
export function withTypedFolders<Profile extends Pick<AutomationProfile, "readFolders">>(
  profile: Profile,
  before: string,
  after: string,
): Profile {
  if (!profile.readFolders) return profile;
  const typed = pathsIn(after).filter((path) => !before.includes(/^\S+/.exec(path)?.[0] ?? path));
  return { ...profile, readFolders: [...profile.readFolders, ...typed] };
}
