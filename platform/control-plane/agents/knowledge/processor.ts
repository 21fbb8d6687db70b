import type { KnowledgePassage } from "@corvane/client-sdk/agents/knowledge.ts";
import { setImmediate } from "node:timers/promises";
import { extractChunks } from "../../documents/text/extraction.ts";
import { JobQueue } from "../../documents/text/jobQueue.ts";
import { Rereader } from "../../documents/text/rereading.ts";
import { contentPath } from "../../files/contentStore.ts";
import type { ControlPlane } from "../../module.ts";
import { serviceKey } from "../../services.ts";
import { buildGraph } from "./graph.ts";
import {
  dropUnfinishedChunks,
  finishChunks,
  indexChunk,
  insertUnfinishedChunk,
  listChunks,
  passageOf,
  sources,
  type Source,
  type SourceFields,
} from "./store.ts";

const CHUNKS_PER_TRANSACTION = 50;
/** Of a text's last letters, enough to find where it ends in its file. */
const END_LENGTH = 40;

/** Turns sources into chunks, one source at a time. */
export class KnowledgeProcessor {
  readonly #plane: ControlPlane;
  readonly #jobs = new JobQueue();
  readonly #rereader: Rereader<Source>;

  constructor(plane: ControlPlane) {
    this.#plane = plane;
    this.#rereader = new Rereader(plane, "knowledge_sources", (source, signal) =>
      this.#readAgain(source, signal),
    );
  }

  /** Takes up what a restart interrupted. */
  resume(): void {
    const rows = this.#plane.sql
      .all`SELECT data FROM knowledge_sources WHERE data ->> 'status' = 'PROCESSING'`;
    for (const row of rows) this.enqueue(JSON.parse(row["data"] as string) as Source);
    this.#rereader.resume();
  }

  enqueue(source: Source): void {
    this.#jobs.enqueue(source.id, async (signal) => {
      // The source may also go with its employee or its workspace.
      const isWanted = () => !signal.aborted && sources.find(this.#plane, source, source.id) !== undefined;
      try {
        if (isWanted()) await this.#process(source, signal, isWanted);
      } catch (failure) {
        console.error("[control-plane] A knowledge source could not be processed.", failure);
        if (isWanted())
          this.#finish(source, { status: "FAILED", failureCode: "KNOWLEDGE_SOURCE_PROCESSING_FAILED" });
      }
    });
  }

  cancel(sourceId: string): void {
    this.#jobs.cancel(sourceId);
  }

  async stop(): Promise<void> {
    await Promise.all([this.#jobs.stop(), this.#rereader.stop()]);
  }

  #finish(source: Source, outcome: Partial<SourceFields>): void {
    sources.update(
      this.#plane,
      source,
      { id: source.id, tag: null, eventType: "KnowledgeSourceProcessed" },
      outcome,
    );
  }

  async #process(source: Source, signal: AbortSignal, isWanted: () => boolean): Promise<void> {
    const plane = this.#plane;
    const result = await extractChunks(
      { content: contentPath(plane, source.fileId), mediaType: source.mediaType },
      signal,
    );
    if (!isWanted()) return;
    if ("failure" in result) {
      const failureCode = `KNOWLEDGE_SOURCE_${result.failure}`;
      return this.#finish(source, { status: "FAILED", failureCode });
    }
    const { chunks } = result;
    if (!(await this.#replaceChunks(source, chunks, isWanted))) return;
    plane.transaction(() => {
      plane.sql.run`DELETE FROM knowledge_graph WHERE source_id = ${source.id}`;
      buildGraph(plane, source, chunks);
      this.#finish(source, { status: "READY", chunkCount: chunks.length });
    });
  }

  /** Whether it was wanted to its end. Until then the old text stays, whatever ends the process. */
  async #replaceChunks(
    source: Source,
    chunks: readonly KnowledgePassage[],
    isWanted: () => boolean,
  ): Promise<boolean> {
    const plane = this.#plane;
    dropUnfinishedChunks(plane, source);
    for (let start = 0; start < chunks.length; start += CHUNKS_PER_TRANSACTION) {
      plane.transaction(() => {
        for (const [index, chunk] of chunks.slice(start, start + CHUNKS_PER_TRANSACTION).entries()) {
          insertUnfinishedChunk(plane, source, start + index, chunk);
        }
      });
      await setImmediate();
      if (!isWanted()) return false;
    }
    plane.transaction(() => finishChunks(plane, source));
    return true;
  }

  /** Passages that people have put right, or taken out, stay as they are and are only indexed anew. */
  async #readAgain(queued: Source, signal: AbortSignal): Promise<void> {
    const plane = this.#plane;
    const source = sources.find(plane, queued, queued.id);
    if (signal.aborted || (source?.status !== "READY" && source?.status !== "FAILED")) return;
    // Every change to a passage gives its source a new version, too.
    const isWanted = () =>
      !signal.aborted && sources.find(plane, source, source.id)?.version === source.version;
    const old = listChunks(plane, source);
    const isEdited =
      old.some(({ version, ordinal }, index) => version > 1 || ordinal !== index) ||
      (old.length === 0 && source.status === "READY");
    const result = isEdited
      ? undefined
      : await extractChunks(
          { content: contentPath(plane, source.fileId), mediaType: source.mediaType },
          signal,
        );
    // What was readable before stays.
    if (result && "failure" in result) return;
    const isKept = !result || (await goesOn(result.chunks, old.at(-1)?.content ?? ""));
    const isDone = isKept
      ? await this.#indexAgain(source, isWanted)
      : await this.#replaceChunks(source, result.chunks, isWanted);
    if (!isDone) return this.#readAgain(source, signal);
    if (isKept) return;
    const { status, chunkCount } = source;
    if (status === "FAILED") {
      plane.sql.run`DELETE FROM knowledge_graph WHERE source_id = ${source.id}`;
      buildGraph(plane, source, result.chunks);
    }
    if (status === "FAILED" || chunkCount !== result.chunks.length)
      this.#finish(source, { status: "READY", failureCode: null, chunkCount: result.chunks.length });
  }

  async #indexAgain(source: Source, isWanted: () => boolean): Promise<boolean> {
    const { sql } = this.#plane;
    const positions = sql.all`SELECT position FROM knowledge_chunks WHERE source_id = ${source.id}`;
    for (const { position } of positions) {
      const chunk = sql.get`SELECT * FROM knowledge_chunks WHERE position = ${position as number}`;
      if (chunk) indexChunk(this.#plane, position as number, passageOf(chunk));
      await setImmediate();
      if (!isWanted()) return false;
    }
    return true;
  }
}

const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, "");

/** Whether a file goes on where its stored text ends: whoever took out the last passage has left no other trace. */
async function goesOn(chunks: readonly KnowledgePassage[], last: string): Promise<boolean> {
  const end = lettersOf(last).slice(-END_LENGTH);
  let after = "";
  for (const [index, { content }] of end === "" ? [] : chunks.toReversed().entries()) {
    const text = lettersOf(content) + after;
    const start = text.lastIndexOf(end);
    if (start !== -1) return start + end.length < text.length;
    after = text.slice(0, END_LENGTH);
    // oxlint-disable-next-line no-await-in-loop -- requests come first
    if (index % CHUNKS_PER_TRANSACTION === 0) await setImmediate();
  }
  return false;
}

export const knowledgeProcessor = serviceKey<KnowledgeProcessor>("knowledgeProcessor");
