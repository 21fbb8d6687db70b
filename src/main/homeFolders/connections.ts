/*
 * Keeps two things in step for each owner: the consent, which says which kinds of folder are
 * connected, and the local record of the folders behind those kinds. Listing, granting, revoking,
 * scanning and the check of brief files all pass through #synchronize, which loads both, derives
 * the connections from the consent and saves the record if it changed. Work that loads and then
 * saves runs in one serial queue, so two calls cannot overwrite each other's result. The private
 * methods rely on their caller being in that queue and do not enter it themselves.
 */
import { randomUUID } from "node:crypto";
import { parseTodayFolderConsent, type TodayFolderConsent } from "@corvane/client-sdk/homeFolders/consent.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import {
  FOLDER_PURPOSES,
  type FixedFolderKind,
  type FolderPurpose,
  type HomeFolderInventory,
  type HomeFolderKind,
  type VisibleFolderConnection,
} from "../../shared/homeFolders/types.ts";
import type {
  FixedFolderPaths,
  HomeFolderConnection,
  HomeFolderConsentStore,
  HomeFolderRecordStore,
  HomeFolderRoot,
  HomeFolderSystemAccess,
  ScanHomeFolder,
  WorkbenchApprovals,
} from "./ports.ts";

export interface HomeFolderPorts {
  readonly records: HomeFolderRecordStore;
  readonly directories: WorkbenchApprovals;
  /** Absolute and normalized. */
  readonly expectedPaths: FixedFolderPaths;
  readonly system: HomeFolderSystemAccess;
  /**
   * Without this store the class can still be constructed, but loading or saving a consent fails
   * with HOME_FOLDER_CONSENT_UNAVAILABLE.
   */
  readonly consents?: HomeFolderConsentStore;
  readonly scan: ScanHomeFolder;
}

/** A file that a brief names as one of its sources. */
export interface BriefFile {
  /**
   * Compared with the kinds of the connected folders, not with their paths.
   */
  readonly folder: string;
  readonly content?: unknown;
}

const OTHER = { kind: "other", scope: "already-accessible" } as const;

const deniedByMacOS = (failure: unknown): boolean =>
  isOneOf((failure as NodeJS.ErrnoException | undefined)?.code, ["EACCES", "EPERM"]);

/**
 * Compares by value, because #roots builds new objects on each call.
 */
const isSame = (one: HomeFolderRoot, other: HomeFolderRoot) =>
  one.kind === other.kind && one.path === other.path;

/**
 * The local folders that a member lets the home page list: names, times and sizes, never contents. The
 * control plane keeps the consent and is asked each time, so that one withdrawn elsewhere counts at once;
 * this computer records only which folders it stands for. None of it lets the workbench into a folder.
 */
export class DesktopHomeFolderConnections {
  readonly #ports: HomeFolderPorts;
  readonly #inOrder = createSerialQueue();

  constructor(ports: HomeFolderPorts) {
    this.#ports = ports;
  }

  list(owner: WorkbenchOwnerScope): Promise<VisibleFolderConnection[]> {
    return this.#inOrder(() => this.#listVisible(owner));
  }

  async consent(owner: WorkbenchOwnerScope): Promise<TodayFolderConsent> {
    return this.#consents().load(owner);
  }

  /**
   * Probes just the added kinds: going from [a] to [a, b] asks the system about b alone. The
   * probes come before the save, so a refusal leaves the stored consent as it was. The local
   * record follows at the next call that synchronizes.
   */
  configure(owner: WorkbenchOwnerScope, value: unknown): Promise<TodayFolderConsent> {
    return this.#inOrder(async () => {
      const consent = parseTodayFolderConsent(value);
      const { kinds: previous } = await this.#consents().load(owner);
      for (const kind of consent.kinds) {
        if (!previous.includes(kind)) await this.#requireSystemAccess(kind);
      }
      return this.#consents().save(owner, consent);
    });
  }

  grant(owner: WorkbenchOwnerScope, kind: HomeFolderKind): Promise<VisibleFolderConnection[]> {
    return this.#inOrder(async () => {
      await this.#requireSystemAccess(kind);
      // The set keeps a repeated grant from storing a kind twice.
      await this.#changeKinds(owner, (kinds) => [...new Set([...kinds, kind])]);
      return this.#listVisible(owner);
    });
  }

  revoke(owner: WorkbenchOwnerScope, kind: HomeFolderKind): Promise<VisibleFolderConnection[]> {
    return this.#inOrder(async () => {
      await this.#changeKinds(owner, (kinds) => kinds.filter((each) => each !== kind));
      return this.#listVisible(owner);
    });
  }

  async inventory(
    owner: WorkbenchOwnerScope,
    purpose: FolderPurpose = "brief",
  ): Promise<HomeFolderInventory> {
    if (!isOneOf(purpose, FOLDER_PURPOSES)) throw new Error("TODAY_SOURCE_PURPOSE_INVALID");
    // The queue is held while the roots are worked out, not during the scan, so a revoke need not
    // wait for a slow folder.
    const roots = this.#roots(owner, await this.#inOrder(() => this.#connected(owner)));
    // One scan that rejects makes the whole inventory reject.
    const scanned = await Promise.all(
      roots.map(async (root) => ({ root, result: await this.#ports.scan(root, purpose) })),
    );
    // What was revoked during the scan is dropped.
    const connections = await this.#inOrder(() => this.#synchronize(owner));
    // If A and B were scanned and B was revoked meanwhile, only A is returned. A folder granted
    // meanwhile was not scanned and is absent until the next inventory.
    const connected = this.#roots(owner, connections);
    return {
      scannedAt: new Date().toISOString(),
      roots: scanned.flatMap(({ root, result }) =>
        connected.some((each) => isSame(each, root)) ? result : [],
      ),
      otherSkipped:
        connections.some(({ kind }) => kind === "other") &&
        this.#ports.directories.approvedRoots(owner).length === 0,
    };
  }

  /** A brief may name files of connected folders, and quote none. */
  async verifyBriefFiles(owner: WorkbenchOwnerScope, files: readonly BriefFile[]): Promise<void> {
    const denied = () => new Error("HOME_FOLDER_CONTENT_SCOPE_DENIED");
    // Anything but undefined counts as a quote, even null or an empty string.
    if (files.some(({ content }) => content !== undefined)) throw denied();
    const connections = await this.#inOrder(() => this.#synchronize(owner));
    const kinds = new Set<string>(connections.map(({ kind }) => kind));
    if (!files.every(({ folder }) => kinds.has(folder))) throw denied();
  }

  #consents(): HomeFolderConsentStore {
    if (!this.#ports.consents) throw new Error("HOME_FOLDER_CONSENT_UNAVAILABLE");
    return this.#ports.consents;
  }

  /**
   * Loads, changes and saves, so it must run inside the queue. Setting the state to "configured"
   * matters as well: while it is "pending", #synchronize ignores the kinds.
   */
  async #changeKinds(
    owner: WorkbenchOwnerScope,
    change: (kinds: readonly HomeFolderKind[]) => HomeFolderKind[],
  ): Promise<void> {
    const consent = await this.#consents().load(owner);
    await this.#consents().save(owner, { ...consent, state: "configured", kinds: change(consent.kinds) });
  }

  /** Has the system ask the user for its own permission, where it has one. */
  async #requireSystemAccess(kind: HomeFolderKind): Promise<void> {
    // There is no fixed path to probe for "other"; its folders come from the workbench's
    // approvals.
    if (kind === "other") return;
    const { system, expectedPaths } = this.#ports;
    try {
      await system.verifyFixedDirectory(expectedPaths[kind]);
    } catch (cause) {
      // Only a permission error on macOS leads to the settings; a missing folder, for example, is
      // rethrown unchanged.
      if (!system.macOS || !deniedByMacOS(cause)) throw cause;
      await system.openFilesAndFoldersSettings();
      throw new Error("HOME_FOLDER_SYSTEM_DENIED", { cause });
    }
  }

  /** Brings this computer's record in line with the consent. */
  async #synchronize(owner: WorkbenchOwnerScope): Promise<readonly HomeFolderConnection[]> {
    const { records } = this.#ports;
    const recorded = await records.load(owner);
    const consent = parseTodayFolderConsent(await this.#consents().load(owner));
    // Until the member has decided, the record is returned untouched.
    if (consent.state === "pending") return recorded;
    // A recorded folder keeps its entry and bookmark, and only a newly consented kind gets a new
    // one. An older "other" entry with a path is replaced by the one without.
    const connections = consent.kinds.map((kind) =>
      kind === "other" ? OTHER : (recorded.find((each) => each.kind === kind) ?? this.#connect(kind)),
    );
    // Uses the old record and comes before the save, since a bookmark that is about to be dropped
    // is known nowhere else in this class.
    this.#revokeWorkbenchAccess(owner, recorded);
    // The comparison depends on order, so the same kinds in a new order are saved again.
    if (JSON.stringify(connections) !== JSON.stringify(recorded)) await records.save(owner, connections);
    return connections;
  }

  #connect(kind: FixedFolderKind): HomeFolderConnection {
    return { kind, path: this.#ports.expectedPaths[kind], bookmark: `home-fixed:${randomUUID()}` };
  }

  /** An older release may have approved a folder for the workbench under its bookmark. */
  #revokeWorkbenchAccess(owner: WorkbenchOwnerScope, connections: readonly HomeFolderConnection[]): void {
    for (const connection of connections) {
      if ("bookmark" in connection) this.#ports.directories.revoke(connection, owner);
    }
  }

  async #connected(owner: WorkbenchOwnerScope): Promise<readonly HomeFolderConnection[]> {
    const connections = await this.#synchronize(owner);
    // Also covers what #synchronize did not revoke: bookmarks it has just created, and the whole
    // record while the consent is pending.
    this.#revokeWorkbenchAccess(owner, connections);
    return connections;
  }

  async #listVisible(owner: WorkbenchOwnerScope): Promise<VisibleFolderConnection[]> {
    return (await this.#connected(owner)).flatMap((connection): VisibleFolderConnection[] => {
      if ("scope" in connection) return [OTHER];
      const { kind, path } = connection;
      // An older "other" entry with a path, which can remain while the consent is pending, is not
      // shown. Bookmarks are left out too.
      return kind === "other" ? [] : [{ kind, path }];
    });
  }

  #roots(owner: WorkbenchOwnerScope, connections: readonly HomeFolderConnection[]): HomeFolderRoot[] {
    return connections.flatMap((connection): HomeFolderRoot[] => {
      if (connection.kind !== "other") return [{ kind: connection.kind, path: connection.path }];
      // One "other" connection becomes as many roots as the workbench has approved, possibly none;
      // a path in an older record is ignored.
      return this.#ports.directories.approvedRoots(owner).map((path) => ({ kind: "other", path }));
    });
  }
}
