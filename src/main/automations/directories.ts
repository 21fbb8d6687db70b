/*
 * Decides whether an automation may open conversations in a local directory and keeps the bindings
 * that record it for a workspace, an actor and an automation. Permission comes from a selection
 * with its bookmark, from a stored binding, or from an earlier session in the same directory,
 * which is then saved as a binding. Without a runtime, lookups find nothing, saving and forgetting
 * do nothing, and creating a directory fails.
 */
import { hash } from "node:crypto";
import path from "node:path";
import type { LocalDirectorySelection } from "@corvane/client-sdk/automations/commands.ts";
import {
  extractAutomationProfile,
  opensWorkspaceConversation,
  type AutomationProfile,
} from "@corvane/client-sdk/automations/profile.ts";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import { boundedRequired } from "./definition.ts";
import type {
  AutomationScope,
  AutomationWorkspaceConversationBinding,
  WorkspaceConversationRuntime,
} from "./scope.ts";

const MAX_PATH_LENGTH = 4096;
export const MAX_BOOKMARK_LENGTH = 65_536;
/** Definitions travel between platforms, so each accepts the paths of all. */
const LOCAL_PATH = /^(?:\/|[a-z]:[\\/]|\\\\[^\\]+\\[^\\]+)/i;

export const DIRECTORY_REQUIRED = "AUTOMATION_WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED";

/** Its code is its message too, since only that reaches a page. */
export const conversationFailure = (code: string): Error => Object.assign(new Error(code), { code });

/**
 * Returns the trimmed path, which must be absolute in the form of some platform: /home/a, C:\work,
 * c:/work and \\server\share pass, while work/a and C:work are refused.
 */
export function requiredLocalDirectoryPath(value: unknown): string {
  const directory = boundedRequired(value, MAX_PATH_LENGTH);
  if (hasControlCharacter(directory) || !LOCAL_PATH.test(directory))
    throw new Error("DESKTOP_AUTOPILOT_LOCAL_DIRECTORY_INVALID");
  return directory;
}

/**
 * Serves comparison only. One trailing separator is cut unless it is the whole path, so /a/b/../c/
 * equals /a/c and the root stays as it is. Case is ignored only where the platform separates with
 * a backslash. Symbolic links aren't resolved, so two routes to one directory count as different.
 */
const comparable = (directory: string) => {
  const normal = path.normalize(directory).replace(/(?<=.)[\\/]$/, "");
  return path.sep === "\\" ? normal.toLocaleLowerCase("en-US") : normal;
};

export const sameDirectoryPath = (one: string, other: string): boolean =>
  comparable(one) === comparable(other);

/**
 * Throws on an unusable path or a missing bookmark, so a caller can store the result as it is.
 */
export const readSelection = ({ path: directory, bookmark }: LocalDirectorySelection) => ({
  path: requiredLocalDirectoryPath(directory),
  bookmark: boundedRequired(bookmark, MAX_BOOKMARK_LENGTH),
});

/**
 * Which directories automations may use on this desktop. The cloud knows only a directory's path; the grant
 * stays where the user has chosen it.
 */
export class AutomationDirectories {
  readonly #runtime: WorkspaceConversationRuntime | undefined;

  constructor(runtime: WorkspaceConversationRuntime | undefined) {
    this.#runtime = runtime;
  }

  /** An earlier conversation in the directory counts as the user's permission to work there. */
  async findWorkspaceConversationBinding(
    { workspaceId, actorId }: AutomationScope,
    automationId: string,
    directory: string | undefined,
  ): Promise<AutomationWorkspaceConversationBinding | undefined> {
    if (!this.#runtime || !directory) return undefined;
    const { store, workbench } = this.#runtime;
    const stored = await store.load(workspaceId, actorId, automationId);
    // A stored binding counts only while it names the directory asked for. Once the automation's
    // path has changed, the search goes on among the sessions.
    if (stored && sameDirectoryPath(stored.directory, directory)) return stored;
    const sessions = await workbench.listSessions(workspaceId);
    // Sessions without a bookmark are passed over, because a binding has to carry one.
    const earlier = sessions.find(
      (session) => session.directoryBookmark && sameDirectoryPath(session.directory, directory),
    );
    if (!earlier) return undefined;
    // Path and bookmark are both taken from the session, so they stay a pair even if the caller
    // spells the path differently.
    const binding = {
      workspaceId,
      actorId,
      automationId,
      directory: earlier.directory,
      bookmark: earlier.directoryBookmark,
    };
    // From now on the store answers for this directory, and the sessions needn't be listed again.
    await store.save(binding);
    return binding;
  }

  /**
   * Resolves if the directory may be used and otherwise rejects. A selection is judged by itself,
   * with no way back to the store: it has to name the profile's directory and carry a bookmark. It
   * isn't saved here, since a new automation may have no id yet; saveWorkspaceConversationBinding
   * does that.
   */
  async requireWorkspaceConversationDirectory(
    scope: AutomationScope,
    automationId: string | undefined,
    isNeeded: boolean,
    directory: string | undefined,
    selection?: LocalDirectorySelection,
  ): Promise<void> {
    if (!isNeeded) return;
    if (!directory) throw conversationFailure(DIRECTORY_REQUIRED);
    if (selection) {
      if (!sameDirectoryPath(requiredLocalDirectoryPath(selection.path), directory))
        throw conversationFailure(DIRECTORY_REQUIRED);
      boundedRequired(selection.bookmark, MAX_BOOKMARK_LENGTH);
      return;
    }
    // Without an id there is nothing to look up, so an automation that doesn't exist yet needs a
    // selection.
    const binding =
      automationId && (await this.findWorkspaceConversationBinding(scope, automationId, directory));
    if (!binding) throw conversationFailure(DIRECTORY_REQUIRED);
  }

  requireWorkspaceConversationBinding(
    scope: AutomationScope,
    automationId: string | undefined,
    profile: AutomationProfile | undefined,
    selection?: LocalDirectorySelection,
  ): Promise<void> {
    return this.requireWorkspaceConversationDirectory(
      scope,
      automationId,
      opensWorkspaceConversation(profile),
      profile?.localDirectoryPath,
      selection,
    );
  }

  /**
   * Fetches the automation first, so the check uses the profile in its present description and not
   * one that the caller holds. The parsed profile is returned with the record, which spares a
   * second parse.
   */
  async requireExistingWorkspaceConversationBinding(scope: AutomationScope, automationId: string) {
    const automation = await scope.api.getAutomationV1(automationId);
    const profile = extractAutomationProfile(automation.description);
    await this.requireWorkspaceConversationBinding(scope, automationId, profile);
    return { ...automation, profile };
  }

  async saveWorkspaceConversationBinding(
    { tenantId, workspaceId, actorId }: AutomationScope,
    automationId: string,
    selection: LocalDirectorySelection,
  ): Promise<void> {
    if (!this.#runtime) return;
    const { path: directory, bookmark } = readSelection(selection);
    // Approval comes before saving, so a directory that is refused leaves no new binding behind.
    await this.#runtime.directories.approve(
      { path: directory, bookmark },
      { tenantId, workspaceId, actorId },
    );
    await this.#runtime.store.save({ workspaceId, actorId, automationId, directory, bookmark });
  }

  /** A request that is repeated gets the same one, or it would ask for another automation. */
  async createOwnDirectory(
    { tenantId, workspaceId, actorId }: AutomationScope,
    idempotencyKey: string,
  ): Promise<LocalDirectorySelection> {
    if (!this.#runtime) throw conversationFailure(DIRECTORY_REQUIRED);
    // Encoding the three values as a JSON array keeps their borders: "a" and "bc" give another
    // digest than "ab" and "c". The first 16 hex digits become part of the name, so the same
    // request leads to the same name, without the key's own characters in it.
    const digest = hash("sha256", JSON.stringify([workspaceId, actorId, idempotencyKey]));
    const owner = { tenantId, workspaceId, actorId };
    return this.#runtime.directories.createManagedAndApprove(owner, `automation-${digest.slice(0, 16)}`);
  }

  /** A damaged store must be noticed before the cloud is changed, not after. */
  async requireReadableStore({ workspaceId, actorId }: AutomationScope): Promise<void> {
    // The list itself isn't used; what counts is that a failed read rejects here.
    await this.#runtime?.store.list(workspaceId, actorId);
  }

  async forget({ workspaceId, actorId }: AutomationScope, automationId: string): Promise<void> {
    await this.#runtime?.store.delete(workspaceId, actorId, automationId);
  }
}
