/*
 * Keeps a member's companion record on this computer and brings it in line with the control plane.
 * Reads and changes go through one queue per account, where `loadCurrent` reads the record and
 * `save` checks the scope before writing. `loadSynchronized` first synchronises the memories, then
 * applies the learning policy and finally the profile. Requests for synchronisation run outside
 * the queue, and their result is stored only if the facts haven't changed meanwhile. Unchanged
 * records are recognised by object identity in many places, so a step that changes nothing has to
 * return the object it was given.
 */
import { randomUUID } from "node:crypto";
import {
  applyMemoryRetention,
  sameValue,
  visibleActiveMemories,
} from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import {
  parseCompanionMemoryState,
  type CompanionMemoryState,
} from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import { isForgotten } from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import { isVersionConflict } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { DigitalCompanionSnapshot } from "../../shared/digitalCompanion/types.ts";
import type {
  PersonalPreferences,
  PersonalPreferencesInput,
} from "../../shared/productSettings/personalPreferences.ts";
import { createKeyedQueue } from "../../shared/async/keyedQueue.ts";
import { localScope } from "../identity/localScope.ts";
import type { CompanionFrame, SynchronizedCompanion } from "./frame.ts";
import type { CompanionPorts, CompanionScope, DigitalCompanionWindowPort } from "./ports.ts";
import { bindCompanionMemoriesToWorkspace, type StoredDigitalCompanion } from "./record.ts";
import {
  companionDirectoryBookmark,
  embeddedCompanionSessionIds,
  requireScopeIdentifier,
} from "./conversations/sessions.ts";
import {
  isAccessRefused,
  mergeIntoCloud,
  synchronizeRecord,
  withoutVisibleMemories,
} from "./memory/synchronization.ts";

export type SnapshotListener = (snapshot: DigitalCompanionSnapshot) => void;

/** What an update of the preferences sends back as it was read. */
export const personalPreferencesInput = (preferences: PersonalPreferences): PersonalPreferencesInput => ({
  aboutMe: preferences.aboutMe,
  sendBehavior: preferences.sendBehavior,
  timeZone: preferences.timeZone,
  nativeNotifications: preferences.nativeNotifications,
  digitalPartnerAvatar: preferences.digitalPartnerAvatar,
  digitalPartnerIdentity: preferences.digitalPartnerIdentity,
  digitalPartnerMission: preferences.digitalPartnerMission,
  digitalPartnerPersonality: preferences.digitalPartnerPersonality,
});

/** Conversations of the home page never become the chat window's. */
function withoutEmbeddedSessions(record: StoredDigitalCompanion): StoredDigitalCompanion {
  const embedded = embeddedCompanionSessionIds(record);
  const entries = Object.entries(record.sessions);
  const own = entries.filter(([, sessionId]) => !embedded.has(sessionId));
  // Returns the same object if nothing was removed, because `loadCurrent` takes a new one as a
  // reason to save.
  return own.length === entries.length ? record : { ...record, sessions: Object.fromEntries(own) };
}

/**
 * The companion starts switched off and with its activation pending; `followPreferences` switches
 * it on once the onboarding is complete.
 */
function defaultRecord({ locale }: CompanionScope, now: Date): StoredDigitalCompanion {
  const t = createTranslator(locale);
  return {
    schemaVersion: 2,
    enabled: false,
    memoryLearningEnabled: true,
    onboardingActivationPending: true,
    name: t("desktop.digitalCompanion.defaultName"),
    mission: t("desktop.digitalCompanion.defaultMission"),
    personality: "gentle",
    avatar: "aurora",
    memories: [],
    sessions: {},
    homeSessions: {},
    todoSessions: {},
    messageReferences: {},
    messageReferenceGroups: {},
    momentWorkLogins: {},
    messagePageActions: {},
    archivedSessionIds: [],
    learnedTurns: [],
    updatedAt: now.toISOString(),
  };
}

/** The member's profile in the control plane, where this computer's must follow it. */
function followPreferences(
  record: StoredDigitalCompanion,
  preferences: PersonalPreferences,
): StoredDigitalCompanion {
  const state = preferences.personalizationOnboardingState;
  // Switches the companion on only once. With the state "COMPLETED" and activation pending,
  // `enabled` becomes true and pending false; at the next call pending is false, so a companion
  // that was switched off since stays off. A record without the field counts as pending.
  const isActivated = state === "COMPLETED" && record.onboardingActivationPending !== false;
  return {
    ...record,
    enabled: isActivated || record.enabled,
    onboardingActivationPending: state === "PENDING",
    name: preferences.digitalPartnerIdentity.trim() || record.name,
    mission: preferences.digitalPartnerMission.trim() || record.mission,
    avatar: preferences.digitalPartnerAvatar,
    personality: preferences.digitalPartnerPersonality,
  };
}

/** What a synchronisation may change. */
const factsOf = ({ memories, factCursor }: StoredDigitalCompanion) => ({
  memories,
  ...(factCursor && { factCursor }),
});

/**
 * Exactly the fields that `followPreferences` sets. One that is added there but missing here would
 * not be saved when it alone changes.
 */
const profileKeys = [
  "enabled",
  "onboardingActivationPending",
  "name",
  "mission",
  "avatar",
  "personality",
] as const;

const hasSameProfile = (one: StoredDigitalCompanion, other: StoredDigitalCompanion) =>
  profileKeys.every((key) => one[key] === other[key]);

export function createCompanionFrame(ports: CompanionPorts): CompanionFrame & {
  readonly listeners: Set<SnapshotListener>;
  readonly setWindowPort: (windows: DigitalCompanionWindowPort) => void;
} {
  const { identity, store, preferences, reportFailure } = ports;
  const { isSilent = () => false, onForgotten = () => undefined } = ports;
  // Clock and ids can be supplied by the caller, which makes both predictable.
  const now = ports.now ?? (() => new Date());
  const createId = ports.createId ?? randomUUID;
  const listeners = new Set<SnapshotListener>();
  const knownSessions = new Map<string, CompanionScope>();
  const inOrder = createKeyedQueue();
  const scopeOf = localScope(identity, { denied: "DIGITAL_COMPANION_SCOPE_DENIED", isForAll: true });
  let windows: DigitalCompanionWindowPort | undefined;

  // The key has no workspace, so changes from two workspaces of the same member also wait for each
  // other. A step must not call `load` or `mutate` for its own account, as it would wait for
  // itself; it uses `loadCurrent`.
  const serialize = <Result>({ tenantId, actorId }: CompanionScope, step: () => Promise<Result>) =>
    inOrder(`${tenantId}:${actorId}`, step);

  async function save(scope: CompanionScope, record: StoredDigitalCompanion, before = record): Promise<void> {
    // Another member may have signed in while the step waited.
    await scope.verify();
    // Stored before anyone is told, so `onForgotten` hears only of what has been written.
    await store.save(scope, record);
    // Compared by identity, so changed memories must come in a new array. Without `before` the
    // record is compared with itself and nothing is reported.
    if (record.memories === before.memories) return;
    // Only newly forgotten memories are reported: if `a` was forgotten before and now `a` and `b`
    // are, the listener gets `b` alone.
    const known = new Set(before.memories.filter(isForgotten).map(({ id }) => id));
    const forgotten = record.memories.filter((memory) => isForgotten(memory) && !known.has(memory.id));
    if (forgotten.length > 0) onForgotten(forgotten.map(({ id }) => id));
  }

  /** Only inside the account's queue. */
  async function loadCurrent(scope: CompanionScope, maintain: boolean): Promise<StoredDigitalCompanion> {
    const stored = await store.load(scope);
    if (!stored) {
      const record = defaultRecord(scope, now());
      // Without `maintain` the default record is returned but not written.
      if (maintain) await save(scope, record);
      return record;
    }
    const bound = bindCompanionMemoriesToWorkspace(withoutEmbeddedSessions(stored), scope.workspaceId);
    const record = maintain ? applyMemoryRetention(bound, now()) : bound;
    // Writes only if one of the steps above returned a new object. `before` isn't passed, so this
    // save reports nothing to `onForgotten`.
    if (record !== stored) await save(scope, record);
    return record;
  }

  // Facts that the preferences list as pending are left out, even if the record shows them as
  // active.
  async function recallableFacts(scope: CompanionScope, record: StoredDigitalCompanion) {
    const pending = new Set(
      await preferences.pendingCompanionMemoryFactIds(scope.workspaceId, scope.actorId),
    );
    return visibleActiveMemories(record, scope, now()).filter(({ id }) => !pending.has(id));
  }

  /** The next call brings the files up to date, so a failure of this one loses nothing. */
  async function updateMirror(scope: CompanionScope, record: StoredDigitalCompanion): Promise<void> {
    try {
      // Called for its effect on the files; the result isn't used.
      await store.readMarkdown(scope, "", await recallableFacts(scope, record), []);
    } catch (failure) {
      reportFailure("COMPANION_MEMORY_FILE_SYNC_FAILED", failure);
    }
  }

  // Applies `change` to the record as it is when its turn comes, not as the caller last saw it.
  // With `preserve` a missing record isn't created beforehand and no retention is applied.
  const mutate: CompanionFrame["mutate"] = (scope, change, preserve = false) =>
    serialize(scope, async () => {
      const current = await loadCurrent(scope, !preserve);
      const result = await change(current);
      // A change cancels itself by returning the record it was given: nothing is sent or written.
      if (result === current) return current;
      const hasNewMemories = result.memories !== current.memories;
      // The control plane comes before the local save, so if it fails, the record here stays as it
      // was. Changes without new memories don't need it at all.
      const merged = hasNewMemories ? await mergeIntoCloud(preferences, scope, current, result) : result;
      // Saves against `current`, so that memories forgotten by this change are reported.
      await save(scope, merged, current);
      if (hasNewMemories) await updateMirror(scope, merged);
      return merged;
    });

  const load = (scope: CompanionScope) => serialize(scope, () => loadCurrent(scope, true));

  /** False if the record's facts have changed while the control plane was asked. */
  async function synchronizeOnce(scope: CompanionScope): Promise<boolean> {
    const before = await load(scope);
    // Outside the queue: without a connection all other changes would wait for an answer that never comes.
    const synchronized = await synchronizeRecord(preferences, scope, before);
    // The same object means that there is nothing new to store.
    if (synchronized === before) return true;
    return serialize(scope, async () => {
      const current = await loadCurrent(scope, true);
      // Compared by value, since the record has been loaded again and its objects may be new ones.
      const isUnchanged = sameValue(factsOf(current), factsOf(before));
      // Takes over the facts alone. A name or avatar changed during the request stays as it is in
      // `current`.
      if (isUnchanged) await save(scope, { ...current, ...factsOf(synchronized) }, current);
      return isUnchanged;
    });
  }

  async function synchronize(scope: CompanionScope): Promise<void> {
    try {
      // Starts over with the new facts whenever a local change came in between: if a memory is
      // added during the first request, that answer is dropped and a second request includes it.
      while (!(await synchronizeOnce(scope)));
    } catch (failure) {
      // The removal is awaited and reports its own failures, so the caller still gets the refusal.
      if (isAccessRefused(failure)) await removeRevoked(scope);
      throw failure;
    }
  }

  /** Removes the copy of what the member may not read any more; the refusal itself is what the caller sees. */
  const removeRevoked = (scope: CompanionScope) =>
    serialize(scope, async () => {
      // Loaded without upkeep, so that no default record is created and no retention is applied on
      // this path.
      const current = await loadCurrent(scope, false);
      const record = withoutVisibleMemories(current, scope);
      if (record === current) return;
      await store.save(scope, record);
      // With empty lists, so the files get no facts from the record either.
      await store.readMarkdown(scope, "", [], []);
    }).catch((failure: unknown) => reportFailure("COMPANION_MEMORY_FILE_SYNC_FAILED", failure));

  async function followPolicy(
    scope: CompanionScope,
    record: StoredDigitalCompanion,
    policy: CompanionMemoryState,
  ): Promise<StoredDigitalCompanion> {
    const { learningEnabled, version } = policy;
    // Version 0 stands for a policy that nobody has set yet. With learning paused here, the pause
    // is sent and the record stays. At version 3 with learning enabled, the same record would be
    // switched on instead, as the policy then decides.
    if (version === 0 && !record.memoryLearningEnabled) {
      // A pause from before there was a policy stays one.
      const request = { operation: "set-learning", enabled: false, version } as const;
      await preferences.companionMemoryRequest(scope.workspaceId, scope.actorId, request);
      return record;
    }
    if (record.memoryLearningEnabled === learningEnabled) return record;
    return mutate(scope, (current) => ({ ...current, memoryLearningEnabled: learningEnabled }));
  }

  async function followProfile(
    scope: CompanionScope,
    record: StoredDigitalCompanion,
    profile: PersonalPreferences,
  ): Promise<StoredDigitalCompanion> {
    const followed = followPreferences(record, profile);
    // Fills a blank name or mission at the control plane with the one used here. The update
    // carries the other preferences as they were read, and `expectedVersion` makes it fail if they
    // have changed since.
    if (profile.digitalPartnerIdentity.trim() === "" || profile.digitalPartnerMission.trim() === "")
      await preferences
        .updatePersonalPreferences(scope.workspaceId, {
          ...personalPreferencesInput(profile),
          digitalPartnerIdentity: followed.name,
          digitalPartnerMission: followed.mission,
          expectedVersion: profile.version,
        })
        .catch((failure: unknown) => {
          // Another desktop has saved meanwhile; the next synchronisation sees what is still missing.
          if (!isVersionConflict(failure)) throw failure;
        });
    // Avoids a write, and a new `updatedAt`, when the profile already agrees.
    if (hasSameProfile(record, followed)) return record;
    // Applies the profile again to the record of that moment, since `followed` was built from one
    // that may be out of date.
    const next = await mutate(scope, (current) => ({
      ...followPreferences(current, profile),
      updatedAt: now().toISOString(),
    }));
    // Whoever has just introduced themselves gets to see their companion.
    if (next.enabled && !record.enabled) void reconcileWindows();
    return next;
  }

  async function reconcileWindows(): Promise<void> {
    try {
      // Until a window port is set, nothing happens here, and the local status isn't even asked
      // for.
      await windows?.reconcile(await identity.localStatus());
    } catch (failure) {
      // The profile is saved, and the next change of identity tries the windows again.
      reportFailure("DIGITAL_COMPANION_WINDOW_RECONCILE_FAILED", failure);
    }
  }

  return {
    defaultModel: async () => undefined,
    ...ports,
    isSilent,
    onForgotten,
    now,
    createId,
    listeners,
    knownSessions,
    mutate,
    recallableFacts,
    // A function, because the port is set only after the frame exists.
    windows: () => windows,
    reconcileWindows,
    setWindowPort(port) {
      windows = port;
    },

    async scope(workspaceId) {
      requireScopeIdentifier(workspaceId, "DIGITAL_COMPANION_WORKSPACE_INVALID");
      return scopeOf(workspaceId);
    },

    load,

    async loadSynchronized(scope): Promise<SynchronizedCompanion> {
      const { workspaceId, actorId, locale } = scope;
      // A prompt waits for all three, so they are asked for at once.
      const profile = preferences.getPersonalPreferences(workspaceId).catch(() => undefined);
      // Started before the synchronisation but awaited after it. The empty handler below keeps a
      // refusal from counting as unhandled if `synchronize` throws first; the later `await` still
      // throws it.
      const state = preferences.companionMemoryRequest(workspaceId, actorId, { operation: "state", locale });
      state.catch(() => undefined);
      await synchronize(scope);
      const policy = parseCompanionMemoryState(await state);
      const read = await profile;
      // Loaded again, as the synchronisation may have changed the facts. The policy goes first,
      // and the profile then builds on the record it returns.
      const record = await followPolicy(scope, await load(scope), policy);
      // The profile on this computer serves while the control plane's can't be read.
      return { policy, record: read ? await followProfile(scope, record, read).catch(() => record) : record };
    },

    async refreshMemoryFiles(scope) {
      // Failures reach the caller here, unlike in `updateMirror`, which only reports them.
      await synchronize(scope);
      await store.readMarkdown(scope, "", await recallableFacts(scope, await load(scope)), []);
    },

    snapshot(scope, record) {
      const { workspaceId, tenantId, actorId } = scope;
      const { enabled, memoryLearningEnabled, name, mission, personality, avatar, updatedAt } = record;
      // The chat's session in this workspace. If there is none, the snapshot lacks the field
      // altogether.
      const sessionId = record.sessions[workspaceId];
      return {
        workspaceId,
        tenantId,
        actorId,
        enabled,
        memoryLearningEnabled,
        name,
        mission,
        personality,
        avatar,
        memories: visibleActiveMemories(record, scope, now()),
        runtimeDirectory: store.runtimeDirectory(scope),
        runtimeDirectoryBookmark: companionDirectoryBookmark(scope),
        ...(sessionId !== undefined && { sessionId }),
        updatedAt,
      };
    },

    publish(snapshot) {
      // Calls the listeners one after the other and returns the snapshot, so that a caller can
      // publish and return in one step.
      for (const listener of listeners) listener(snapshot);
      return snapshot;
    },

    async attachmentRequest(scope) {
      const { workspaceId, tenantId, actorId } = scope;
      // The directory must exist before it is approved, and the approval holds for this member in
      // this workspace.
      const directory = await store.prepareRuntimeDirectory(scope);
      const directoryBookmark = companionDirectoryBookmark(scope);
      const { directories } = await ports.workbench();
      directories.approve(
        { path: directory, bookmark: directoryBookmark },
        { workspaceId, tenantId, actorId },
      );
      return { workspaceId, directory, directoryBookmark };
    },
  };
}
