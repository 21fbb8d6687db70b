import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import type { DirectorySelection } from "../../shared/directories/types.ts";
import { currentWorkbenchAccess } from "../identity/ownerAccess.ts";
import { canonicalPath, projectPathKey, samePath, within } from "./paths.ts";
import type { DirectoryPort, LegacyProjectLookup, ProjectGrantStore } from "./ports.ts";
import { parseRuntimeConfig, type RuntimeConfig } from "./runtimeConfig.ts";

const UNAVAILABLE = "DIRECTORY_UNAVAILABLE";
const SCOPE_DENIED = "DIRECTORY_SCOPE_DENIED";

interface Approval extends DirectorySelection {
  readonly ownerSlot: string;
}

interface CheckedSelection {
  readonly selection: DirectorySelection;
  readonly realRoot: string;
}

function ignoreUnavailable(error: unknown): undefined {
  if (!(error instanceof Error) || error.message !== UNAVAILABLE) throw error;
}

function requireBookmark(bookmark: string): void {
  if (bookmark.trim() === "") throw new Error("DIRECTORY_BOOKMARK_INVALID");
}

/**
 * The one gate for every local directory that a session works in. Approvals are held in memory, each for
 * one owner and one bookmark; only project folders outlive a restart, as grants.
 */
export class DirectoryAuthorizer {
  readonly requiresOwner: boolean;
  readonly #port: DirectoryPort;
  readonly #protectedRoots: readonly string[];
  readonly #projectGrants: ProjectGrantStore | undefined;
  readonly #findLegacyProject: LegacyProjectLookup | undefined;
  readonly #approvals = new Map<string, Approval>();
  /** The real root that a grant recorded, by approval key; null when it was looked up and there is none. */
  readonly #projectRoots = new Map<string, string | null>();
  readonly #updateProject = createSerialQueue();

  constructor(
    port: DirectoryPort,
    requiresOwner = false,
    protectedRoots: readonly string[] = [],
    projectGrants?: ProjectGrantStore,
    findLegacyProject?: LegacyProjectLookup,
  ) {
    this.requiresOwner = requiresOwner;
    this.#port = port;
    this.#protectedRoots = protectedRoots.map(canonicalPath);
    this.#projectGrants = projectGrants;
    this.#findLegacyProject = findLegacyProject;
  }

  /** An expected path that this owner has approved before, and that is still usable, opens no picker. */
  async pickAndApprove(
    owner = currentWorkbenchAccess()?.owner,
    expectedPath?: string,
  ): Promise<DirectorySelection | null> {
    const ownerSlot = this.#ownerSlot(owner);
    const expected = this.#expectedRoot(expectedPath);
    for (const [key, approval] of this.#approvals) {
      if (expected === undefined) break;
      if (approval.ownerSlot !== ownerSlot || !samePath(approval.path, expected)) continue;
      if (await this.#isStillUsable(owner, key, approval)) {
        return { path: approval.path, bookmark: approval.bookmark };
      }
    }
    const picked = await this.#selectDirectory(expected);
    if (!picked) return null;
    this.approve(picked.selection, owner);
    return picked.selection;
  }

  async createManagedAndApprove(owner?: WorkbenchOwnerScope, name?: string): Promise<DirectorySelection> {
    this.#ownerSlot(owner);
    if (!this.#port.createManagedDirectory) throw new Error("DIRECTORY_MANAGED_CREATE_UNAVAILABLE");
    const { path, bookmark } = await this.#port.createManagedDirectory(name);
    const selection = { path: canonicalPath(path), bookmark };
    const realRoot = await this.#checkedRoot(selection);
    this.approve(selection, owner);
    // The files of a task that is not sent yet wait there, maybe until after a restart.
    if (owner) await this.#projectGrants?.save(owner, projectPathKey(selection.path), { bookmark, realRoot });
    return selection;
  }

  /** For selections that the host itself has stored; never for one that a page names. */
  approve({ path, bookmark }: DirectorySelection, owner?: WorkbenchOwnerScope): void {
    const root = canonicalPath(path);
    this.#requireUnprotected(root);
    requireBookmark(bookmark);
    const approval = { path: root, bookmark, ownerSlot: this.#ownerSlot(owner) };
    this.#approvals.set(this.#approvalKey(bookmark, owner), approval);
  }

  revoke({ bookmark }: Pick<DirectorySelection, "bookmark">, owner?: WorkbenchOwnerScope): void {
    const key = this.#approvalKey(bookmark, owner);
    this.#approvals.delete(key);
    this.#projectRoots.delete(key);
  }

  approvedRoots(owner: WorkbenchOwnerScope): string[] {
    const slot = this.#ownerSlot(owner);
    const own = this.#approvals.values().filter(({ ownerSlot }) => ownerSlot === slot);
    return [...new Set(own.map(({ path }) => path))];
  }

  /** The real path of a location inside the root that the bound owner has approved under this bookmark. */
  async authorize(path: string, bookmark: string): Promise<string> {
    const owner = currentWorkbenchAccess()?.owner;
    const key = this.#approvalKey(bookmark, owner);
    const approval = this.#approvals.get(key);
    if (!approval) throw new Error(SCOPE_DENIED);
    const realRoot = await this.#realPath(approval.path);
    await this.#requireGrantedRoot(owner, key, approval, realRoot);
    const candidate = await this.#realPath(canonicalPath(path));
    this.#requireUnprotected(realRoot);
    this.#requireUnprotected(candidate);
    // The approval may have been revoked or replaced during the waits above.
    if (this.#approvals.get(key)?.path !== approval.path || !within(realRoot, candidate)) {
      throw new Error(SCOPE_DENIED);
    }
    return candidate;
  }

  /** Like `authorize`, for a directory to work in. A deleted managed directory is created again. */
  async authorizeDirectory(path: string, bookmark: string): Promise<string> {
    const attempt = async () => {
      const real = await this.authorize(path, bookmark);
      await this.#requireUsable(real);
      return real;
    };
    const directory = await attempt().catch(ignoreUnavailable);
    if (directory !== undefined) return directory;
    // A concurrent request may have restored it first; only the second attempt can tell.
    await this.restoreApprovedRoot(path, bookmark).catch(ignoreUnavailable);
    return attempt();
  }

  async restoreApprovedRoot(path: string, bookmark: string): Promise<void> {
    const root = this.#approvals.get(this.#approvalKey(bookmark))?.path;
    if (root === undefined) throw new Error(SCOPE_DENIED);
    const candidate = canonicalPath(path);
    this.#requireUnprotected(root);
    this.#requireUnprotected(candidate);
    // Never a sub-path: a link on the way to it could make a directory appear outside the root.
    if (!samePath(root, candidate)) throw new Error(UNAVAILABLE);
    if ((await this.#port.inspect(root)).exists || !this.#port.createDirectory) throw new Error(UNAVAILABLE);
    await this.#port.createDirectory(root, bookmark).catch(() => {
      throw new Error(UNAVAILABLE);
    });
  }

  /** Restores a project's grant; null when there is none, or when the folder now leads elsewhere. */
  async resolveProject(owner: WorkbenchOwnerScope, path: string): Promise<DirectorySelection | null> {
    const root = canonicalPath(path);
    this.#requireUnprotected(root);
    const grants = this.#requireGrants();
    return this.#updateProject(async () => {
      const grant = await grants.load(owner, projectPathKey(root));
      if (grant === null) return null;
      const legacy = grant ? null : await this.#findLegacyProject?.(owner, root);
      const bookmark = (grant ?? legacy)?.bookmark;
      if (!bookmark?.trim() || (legacy && !samePath(canonicalPath(legacy.path), root))) return null;

      const selection = { path: root, bookmark };
      const realRoot = await this.#checkedRoot(selection).catch(() => undefined);
      // A legacy selection recorded no real root, so only a folder that is no link is adopted.
      if (realRoot === undefined || !samePath(realRoot, grant?.realRoot ?? root)) {
        const key = this.#approvalKey(bookmark, owner);
        this.#approvals.delete(key);
        if (grant) this.#projectRoots.set(key, grant.realRoot);
        return null;
      }
      if (!grant) await grants.save(owner, projectPathKey(root), { bookmark, realRoot });
      return this.#approveProject({ selection, realRoot }, owner);
    });
  }

  /** A failure of `verifyOwner`, which runs after the user has chosen, leaves everything as it was. */
  async pickProject(
    owner: WorkbenchOwnerScope,
    expectedPath?: string,
    verifyOwner?: () => Promise<void>,
  ): Promise<DirectorySelection | null> {
    const grants = this.#requireGrants();
    // Outside the queue: the user may take long.
    const picked = await this.#selectDirectory(this.#expectedRoot(expectedPath));
    if (!picked) return null;
    const { selection, realRoot } = picked;
    const pathKey = projectPathKey(selection.path);
    return this.#updateProject(async () => {
      const previous = await grants.load(owner, pathKey);
      await verifyOwner?.();
      await grants.save(owner, pathKey, { bookmark: selection.bookmark, realRoot });
      if (previous) this.revoke(previous, owner);
      return this.#approveProject(picked, owner);
    });
  }

  /** Records a revocation, so that an older session cannot bring the grant back. */
  async forgetProject(owner: WorkbenchOwnerScope, path: string): Promise<void> {
    const grants = this.#projectGrants;
    if (!grants) return;
    const pathKey = projectPathKey(canonicalPath(path));
    await this.#updateProject(async () => {
      const previous = await grants.load(owner, pathKey);
      await grants.save(owner, pathKey, null);
      if (previous) this.revoke(previous, owner);
    });
  }

  async loadRuntimeConfig(path: string, bookmark: string): Promise<RuntimeConfig> {
    return parseRuntimeConfig(await this.#port.readText(await this.authorize(path, bookmark), bookmark));
  }

  #ownerSlot(owner = currentWorkbenchAccess()?.owner): string {
    if (owner) return workbenchOwnerKey(owner);
    if (this.requiresOwner) throw new Error("WORKBENCH_OWNER_REQUIRED");
    return "legacy";
  }

  #approvalKey(bookmark: string, owner?: WorkbenchOwnerScope): string {
    return JSON.stringify([this.#ownerSlot(owner), bookmark]);
  }

  #requireGrants(): ProjectGrantStore {
    if (!this.#projectGrants) throw new Error("IPC_CAPABILITY_UNAVAILABLE");
    return this.#projectGrants;
  }

  #approveProject({ selection, realRoot }: CheckedSelection, owner: WorkbenchOwnerScope): DirectorySelection {
    this.approve(selection, owner);
    this.#projectRoots.set(this.#approvalKey(selection.bookmark, owner), realRoot);
    return selection;
  }

  #expectedRoot(expectedPath: string | undefined): string | undefined {
    if (expectedPath === undefined) return undefined;
    const root = canonicalPath(expectedPath);
    this.#requireUnprotected(root);
    return root;
  }

  async #selectDirectory(expected: string | undefined): Promise<CheckedSelection | null> {
    // One that may not be read can be chosen again, but not one that has been moved or deleted.
    if (expected !== undefined)
      await this.#port.realPath(expected).catch((failure: NodeJS.ErrnoException) => {
        if (failure.code === "ENOENT") throw new Error("DIRECTORY_UNAVAILABLE", { cause: failure });
      });
    const picked = await this.#port.pickDirectory(expected);
    if (!picked) return null;
    const selection = { path: canonicalPath(picked.path), bookmark: picked.bookmark };
    if (expected !== undefined && !samePath(expected, selection.path)) {
      throw new Error("DIRECTORY_SELECTION_MISMATCH");
    }
    requireBookmark(selection.bookmark);
    return { selection, realRoot: await this.#checkedRoot(selection) };
  }

  async #isStillUsable(owner: WorkbenchOwnerScope | undefined, key: string, approval: Approval) {
    try {
      await this.#requireGrantedRoot(owner, key, approval, await this.#checkedRoot(approval));
      return this.#approvals.has(key);
    } catch {
      return false;
    }
  }

  /** Fails when a project's folder resolves elsewhere than when it was granted. */
  async #requireGrantedRoot(
    owner: WorkbenchOwnerScope | undefined,
    key: string,
    approval: Approval,
    realRoot: string,
  ): Promise<void> {
    const recorded = await this.#projectRootForBookmark(owner, key, approval);
    if (recorded !== null && !samePath(recorded, realRoot)) throw new Error(UNAVAILABLE);
  }

  /** A session may continue before the project list has restored its grant, so this reads it on demand. */
  async #projectRootForBookmark(
    owner: WorkbenchOwnerScope | undefined,
    key: string,
    { path, bookmark }: DirectorySelection,
  ): Promise<string | null> {
    if (owner && this.#projectGrants && !this.#projectRoots.has(key)) {
      const grant = await this.#projectGrants.load(owner, projectPathKey(path));
      if (!this.#projectRoots.has(key)) {
        this.#projectRoots.set(key, grant?.bookmark === bookmark ? grant.realRoot : null);
      }
    }
    return this.#projectRoots.get(key) ?? null;
  }

  async #checkedRoot({ path, bookmark }: DirectorySelection): Promise<string> {
    this.#requireUnprotected(path);
    const check = async () => {
      await this.#requireUsable(path);
      const realRoot = await this.#realPath(path);
      this.#requireUnprotected(realRoot);
      return realRoot;
    };
    return this.#port.withBookmark?.(bookmark, check) ?? check();
  }

  /** No error text, path or errno of the platform leaves the gate. */
  async #realPath(path: string): Promise<string> {
    const real = await this.#port.realPath(path).catch(() => undefined);
    if (real === undefined) throw new Error(UNAVAILABLE);
    const canonical = canonicalPath(real);
    // A POSIX name may hold a backslash or end in a space. Its canonical form then names another entry,
    // which could be a link that leads out of the root.
    if (real.startsWith("/") && real !== canonical) throw new Error(UNAVAILABLE);
    return canonical;
  }

  async #requireUsable(path: string): Promise<void> {
    const { exists, directory, readable, writable } = await this.#port.inspect(path);
    if (!(exists && directory && readable && writable)) throw new Error(UNAVAILABLE);
  }

  #requireUnprotected(path: string): void {
    if (this.#protectedRoots.some((root) => within(root, path))) {
      throw new Error("DIRECTORY_INSTALLATION_ROOT_DENIED");
    }
  }
}
