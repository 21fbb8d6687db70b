/*
 * Connects companion memory to the control plane: its tables, the services it provides and the
 * handlers for the client's operations. Whole-list reads and writes go through the fact store,
 * while the other requests pass through `answer`, which picks a function by `operation`. A
 * whole-list update is checked and stored in one transaction, and the lists before and after it
 * then go to the wish comparison. That service is stopped by the function that `start` returns.
 */
import { companionMemoryOperations } from "@corvane/client-sdk/controlPlane/operations/companionMemory.ts";
import {
  MAX_MEMORY_DOCUMENT_BYTES,
  type CompanionMemoryRequest,
} from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import { isRecord, isString, ownValue, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { authorizeUpload } from "../files/fileStore.ts";
import { fileOwnerKinds, isUploader } from "../files/owners.ts";
import { controlPlaneModule, requireVersion, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { provide } from "../services.ts";
import {
  advanceSources,
  documentsMigration,
  MEMORY_DOCUMENT,
  readSourceState,
  registerDocument,
} from "./documents.ts";
import { editFacts } from "./edits.ts";
import {
  asText,
  changeFacts,
  factsMigration,
  keepForgotten,
  parseFacts,
  readFacts,
  readHead,
  revisionOf,
} from "./facts.ts";
import { extractCandidates, learningMigration, learnTurns } from "./learning.ts";
import { createFolder, libraryMigration, placeTopic, readLibraryPage } from "./library.ts";
import { migrateProfile, readMemoryState, setLearning } from "./profile.ts";
import { WishComparison, wishComparison } from "./wishComparison.ts";

/**
 * The result is `unknown` because some cases answer at once, such as `readSourceState`, and others
 * with a promise, such as `advanceSources`. An operation without a case here would be answered
 * with `undefined`.
 */
function answer(plane: ControlPlane, caller: WorkspaceCaller, request: CompanionMemoryRequest): unknown {
  switch (request.operation) {
    case "state":
      return readMemoryState(plane, caller);
    case "set-learning":
      return setLearning(plane, caller, request);
    case "edit":
      // Throws on a conflict or an unknown fact, so the state is answered just when the whole
      // request has gone through.
      editFacts(plane, caller, request);
      return readMemoryState(plane, caller);
    case "learn":
    // Both go the same way. The operation isn't passed on, so `learnTurns` can tell old messages
    // from new ones by the session id and the turns alone.
    case "learn-history":
      return learnTurns(plane, caller, request.sourceSessionId, request.turns);
    case "library-page":
      return readLibraryPage(plane, caller, request);
    case "library-place":
      return placeTopic(plane, caller, request);
    case "library-category-create":
      return createFolder(plane, caller, request);
    case "migrate-profile":
      return migrateProfile(plane, caller, request);
    case "source-sync-state":
    case "source-sync-import":
      return readSourceState(plane, caller);
    case "source-sync-advance":
      return advanceSources(plane, caller, request.version);
    // Kept on the desktop, which never sends it.
    case "discard-local-conflicts":
      return {};
  }
}

/** What members' companions remember. Nobody else can read it, the workspace's owner included. */
export const companionMemory = controlPlaneModule({
  name: "companion memory",
  operations: companionMemoryOperations,
  migrations: {
    "create-facts": factsMigration,
    "create-learned-turns": learningMigration,
    "create-library": libraryMigration,
    "create-documents": documentsMigration,
  },
  provides: [
    provide(wishComparison, (plane) => new WishComparison(plane)),
    provide(fileOwnerKinds, () => ({
      type: MEMORY_DOCUMENT,
      maxBytes: MAX_MEMORY_DOCUMENT_BYTES,
      canRead: isUploader,
    })),
  ],
  start: (plane) => () => plane.service(wishComparison).stop(),
  handlers: (plane) => ({
    getTodayCompanionMemoriesV1: (caller) => {
      // Reading can store a list in which facts have lapsed, and that raises the version. The head
      // is therefore read afterwards, so that the version fits the list.
      const facts = readFacts(plane, caller);
      return { memories: asText(facts), version: readHead(plane, caller).version };
    },

    updateTodayCompanionMemoriesV1(caller, _workspaceId, tag, { memories: text }) {
      const { before, facts, version } = plane.transaction(() => {
        const next = parseFacts(caller, text);
        // Taken before the change, because `changeFacts` hands back the new list alone and the
        // comparison needs both.
        const known = readFacts(plane, caller).map(({ memory }) => memory);
        const changed = changeFacts(plane, caller, (memories) => {
          // Checked inside the change, once lapsed facts are stored. If the desktop saw version 3
          // and a lapse has since made it 4, its list is out of date and must not replace the
          // current one.
          requireVersion(tag, readHead(plane, caller).version);
          return keepForgotten(memories, next);
        });
        return { before: known, facts: changed, version: readHead(plane, caller).version };
      });
      const after = facts.map(({ memory }) => memory);
      // Begun after the transaction, so a refused write starts no comparison. The answer doesn't
      // wait for it.
      plane.service(wishComparison).begin(caller, before, after);
      return { memories: asText(facts), version };
    },

    syncTodayCompanionFactsV1: (caller, _workspaceId, { known: text }) => {
      const parsed = parseJson(text);
      // Text that holds no object counts as knowing nothing, and the desktop gets every fact.
      const known = isRecord(parsed) ? parsed : {};
      const facts = readFacts(plane, caller).map((fact) => ({ ...fact, revision: revisionOf(fact) }));
      const changed = facts.filter(({ memory, revision }) => {
        const revisionThere = ownValue(known, memory.id);
        return !isString(revisionThere) || revisionThere !== revision;
      });
      // The manifest names unchanged facts too, so a desktop can see which of its own are gone. If
      // it knows a1 at its current revision and b1 at an older one, `changed` holds b1 and the
      // manifest both.
      return {
        manifest: JSON.stringify(
          Object.fromEntries(facts.map(({ memory, revision }) => [memory.id, revision])),
        ),
        changed: asText(changed),
        version: readHead(plane, caller).version,
      };
    },

    requestCompanionMemoryV1: (caller, _workspaceId, request) => answer(plane, caller, request),

    extractPersonalCompanionMemoriesV2: async (
      caller,
      _tenantId,
      _workspaceId,
      { turns, existingMemories },
    ) => ({
      candidates: await extractCandidates(plane, caller, turns, existingMemories),
    }),

    authorizeCompanionMemoryUploadV1: (caller, _workspaceId, request) =>
      authorizeUpload(plane, caller, { type: MEMORY_DOCUMENT, id: caller.actorId }, request),

    registerCompanionMemoryDocumentV1: (caller, _workspaceId, { fileId }) =>
      registerDocument(plane, caller, fileId),
  }),
});
