import type { CaptureStage, CaptureWarning } from "@corvane/client-sdk/knowledge/capture.ts";
import { captureWebPage } from "@corvane/client-sdk/knowledge/captureWebPage.ts";
import type { KnowledgeCenterClient, KnowledgeUploadPrivacy } from "@corvane/client-sdk/knowledge/client.ts";
import type { KnowledgeDocument, KnowledgeLimits } from "@corvane/client-sdk/knowledge/records.ts";
import { knowledgeMediaMaximumBytes } from "@corvane/client-sdk/files/uploadLimits.ts";
import { isOneOf, isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { createStore, type Store } from "../../data/store.ts";
import type { AddableFile } from "./requests.ts";

const MEBIBYTE = 1024 * 1024;

export interface AddingRow {
  readonly id: string;
  /** The file's name, or the page's address until its title is known. */
  readonly name: string;
  readonly source: AddableFile | { readonly url: string };
  readonly state: "waiting" | "running" | "saved" | "failed";
  readonly startedAt?: number;
  readonly stage?: CaptureStage;
  readonly warnings?: readonly CaptureWarning[];
  readonly error?: unknown;
  /** Another attempt would end the same. */
  readonly isRefused?: true;
  /** It has arrived, and only has to become a document of this library. */
  readonly uploaded?: { readonly sourceId: string; readonly libraryId: string } | undefined;
  readonly documentId?: string;
  readonly reviewerRequired?: boolean;
}

export interface AddingTarget {
  readonly libraryId: string;
  readonly folderId: string | null;
  /** Whether a library's documents stay drafts, go to the reviewers or are published at once. */
  readonly publication: (typeof PUBLICATIONS)[number];
}

export interface AddingOutcome {
  readonly saved: readonly AddingRow[];
  readonly failed: number;
  /** How many others are left: put on the list meanwhile, or refused when they were chosen. */
  readonly left: number;
}

export interface Adding {
  readonly store: Store<{
    readonly rows: readonly AddingRow[];
    readonly isRunning: boolean;
    /** Somebody has the dialog open. */
    readonly isShown: boolean;
    /** Where the last ones went. */
    readonly target?: AddingTarget;
  }>;
  readonly add: (sources: readonly AddingRow["source"][], limits: KnowledgeLimits | undefined) => void;
  readonly remove: (row: AddingRow) => void;
  readonly clear: () => void;
  /** Uploads what waits or has failed, one after the other, or only the given one. */
  readonly run: (
    target: AddingTarget,
    privacy: Pick<KnowledgeUploadPrivacy, "desensitizationContextId" | "desensitizationEnabled">,
    only?: AddingRow,
  ) => Promise<AddingOutcome>;
  /** What is under way ends as soon as it can; the rest waits. */
  readonly stop: () => void;
}

/** The code of what is known to be refused, so that nobody waits for an upload to hear it. */
function refusalOf({ name, byteSize }: AddableFile, limits: KnowledgeLimits | undefined): string | undefined {
  const extension = /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? "";
  if (limits && !limits.allowedExtensions.includes(extension)) return "uploadTypeError";
  if (byteSize === 0) return "uploadEmptyError";
  const maximum = knowledgeMediaMaximumBytes(name) ?? (limits?.maximumDocumentMb ?? Infinity) * MEBIBYTE;
  return byteSize !== undefined && byteSize > maximum ? "uploadSizeError" : undefined;
}

const PUBLICATIONS = ["draft", "submit", "publish"] as const;

function readTarget(key: string): { readonly target?: AddingTarget } {
  const stored = parseJson(localStorage.getItem(key) ?? "");
  if (!isRecord(stored)) return {};
  const { libraryId, folderId, publication } = stored;
  const isTarget =
    isString(libraryId) && (folderId === null || isString(folderId)) && isOneOf(publication, PUBLICATIONS);
  return isTarget ? { target: { libraryId, folderId, publication } } : {};
}

/** A draft stays one. Of anything else, the next version isn't left lying because other files were last kept as drafts. */
const targetOf = ({ libraryId, folderId, reviewStatus }: KnowledgeDocument): AddingTarget => ({
  libraryId,
  folderId,
  publication: reviewStatus === "draft" ? "draft" : "submit",
});

/** What is added becomes new documents, or the next version of `replaced`. */
export function createAdding(client: KnowledgeCenterClient, replaced?: KnowledgeDocument): Adding {
  const targetKey = `cvn.knowledge.target.v1:${client.scope.workspaceId}:${client.scope.actorId}`;
  const store: Adding["store"] = createStore<ReturnType<Adding["store"]["get"]>>({
    rows: [],
    isRunning: false,
    isShown: false,
    ...(replaced ? { target: targetOf(replaced) } : readTarget(targetKey)),
  });
  let abort = new AbortController();
  const change = (id: string, changes: Partial<AddingRow>) =>
    store.set({ rows: store.get().rows.map((row) => (row.id === id ? { ...row, ...changes } : row)) });
  const discard = ({ uploaded, state }: AddingRow) => {
    if (uploaded && state !== "saved")
      void client.api.discardKnowledgeSources({ sourceIds: [uploaded.sourceId] }).catch(() => undefined);
  };

  /** Another version is in the way of this one, but other tags or another place aren't. */
  async function replacedVersion({ id, revision, rowVersion }: NonNullable<typeof replaced>) {
    const current = await client.api.getKnowledgeDocument(id);
    return { id, rowVersion: current.revision === revision ? current.rowVersion : rowVersion };
  }

  async function upload(
    { id, source }: AddingRow,
    { libraryId, publication }: AddingTarget,
    privacy: KnowledgeUploadPrivacy,
    signal: AbortSignal,
  ): Promise<string> {
    const maintenance = publication === "publish";
    if ("url" in source) {
      const { source: captured, summary } = await captureWebPage(client, {
        url: source.url,
        libraryId,
        maintenance,
        privacy,
        signal,
        onStatus: ({ stage }) => change(id, { stage }),
      });
      change(id, { name: captured.title, warnings: summary.warnings });
      return captured.sourceId;
    }
    const file = await source.read();
    signal.throwIfAborted();
    const uploaded = await client.upload(file, libraryId, maintenance, signal, {
      ...privacy,
      source: "local",
    });
    return uploaded.sourceId;
  }

  async function save(
    row: AddingRow,
    target: AddingTarget,
    privacy: KnowledgeUploadPrivacy,
    signal: AbortSignal,
  ) {
    const { libraryId, folderId, publication } = target;
    // A repeated import of the same source finds the document that a lost response has hidden.
    const earlier = row.uploaded?.libraryId === libraryId ? row.uploaded : undefined;
    if (!earlier) discard(row);
    const sourceId = earlier?.sourceId ?? (await upload(row, target, privacy, signal));
    change(row.id, { uploaded: { sourceId, libraryId } });
    signal.throwIfAborted();
    const { saved, failed } = await client.api.importKnowledgeSources({
      libraryId,
      folderId,
      maintenance: publication === "publish",
      submit: publication === "submit",
      items: [{ sourceId, ...(replaced && { replaces: await replacedVersion(replaced) }) }],
    });
    const [document] = saved;
    if (document) {
      const { documentId, reviewerRequired } = document;
      change(row.id, { state: "saved", documentId, reviewerRequired });
      return;
    }
    const code = failed[0]?.code ?? "error";
    // It is gone from the server, so that the next attempt has to upload it again.
    if (code === "previewExpired") change(row.id, { uploaded: undefined });
    if (!replaced || code !== "conflict") throw new Error(code);
    change(row.id, { isRefused: true });
    throw new Error("newerVersion");
  }

  return {
    store,
    add(sources, limits) {
      const rows = sources.map((source): AddingRow => {
        const refusal = "url" in source ? undefined : refusalOf(source, limits);
        return {
          id: crypto.randomUUID(),
          name: "url" in source ? source.url : source.name,
          source,
          ...(refusal
            ? { state: "failed", error: new Error(refusal), isRefused: true }
            : { state: "waiting" }),
        };
      });
      store.set({ rows: [...store.get().rows, ...rows] });
    },
    remove(row) {
      discard(row);
      store.set({ rows: store.get().rows.filter(({ id }) => id !== row.id) });
    },
    clear() {
      store.get().rows.forEach(discard);
      store.set({ rows: [] });
    },
    async run(target, privacy, only) {
      abort = new AbortController();
      const { signal } = abort;
      try {
        if (!replaced) localStorage.setItem(targetKey, JSON.stringify(target));
      } catch {
        // A full storage only forgets it.
      }
      const open = store.get().rows.filter(({ state, isRefused }) => state !== "saved" && !isRefused);
      const chosen = open.filter(({ id }) => !only || id === only.id);
      store.set({
        isRunning: true,
        target,
        rows: store.get().rows.map((row) => (chosen.includes(row) ? { ...row, state: "waiting" } : row)),
      });
      for (const { id } of chosen) {
        // It may have been removed meanwhile.
        const row = store.get().rows.find((each) => each.id === id);
        if (!row || signal.aborted) continue;
        change(id, { state: "running", startedAt: Date.now(), error: undefined });
        try {
          await save(row, target, privacy, signal);
        } catch (error) {
          change(id, signal.aborted ? { state: "waiting" } : { state: "failed", error });
        }
      }
      store.set({ isRunning: false });
      const isChosen = ({ id }: AddingRow) => chosen.some((row) => row.id === id);
      const { rows } = store.get();
      const ended = rows.filter(isChosen);
      return {
        saved: ended.filter(({ state }) => state === "saved"),
        // What was stopped waits again.
        failed: ended.filter(({ state }) => state === "failed").length,
        left: signal.aborted
          ? 0
          : rows.filter((row) => (row.state === "waiting" || row.isRefused) && !isChosen(row)).length,
      };
    },
    stop: () => abort.abort(new Error("sourceCancelled")),
  };
}
