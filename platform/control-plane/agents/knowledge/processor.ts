import { setImmediate } from "node:timers/promises";
import { extractChunks } from "../../documents/text/extraction.ts";
import { JobQueue } from "../../documents/text/jobQueue.ts";
import { contentPath } from "../../files/contentStore.ts";
import type { ControlPlane } from "../../module.ts";
import { serviceKey } from "../../services.ts";
import { buildGraph } from "./graph.ts";
import { insertChunk, sources, type Source, type SourceFields } from "./store.ts";

const CHUNKS_PER_TRANSACTION = 50;

/** Turns sources into chunks, one source at a time. */
export class KnowledgeProcessor {
  readonly #plane: ControlPlane;
  readonly #jobs = new JobQueue();

  constructor(plane: ControlPlane) {
    this.#plane = plane;
  }

  /** Takes up what a restart interrupted. */
  resume(): void {
    const rows = this.#plane.sql
      .all`SELECT data FROM knowledge_sources WHERE data ->> 'status' = 'PROCESSING'`;
    for (const row of rows) this.enqueue(JSON.parse(row["data"] as string) as Source);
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

  stop(): Promise<void> {
    return this.#jobs.stop();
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
    plane.sql.run`DELETE FROM knowledge_chunks WHERE source_id = ${source.id}`;
    for (let start = 0; start < chunks.length; start += CHUNKS_PER_TRANSACTION) {
      plane.transaction(() => {
        for (const [index, chunk] of chunks.slice(start, start + CHUNKS_PER_TRANSACTION).entries()) {
          insertChunk(plane, source, start + index, chunk);
        }
      });
      await setImmediate();
      if (!isWanted()) return;
    }
    plane.transaction(() => {
      plane.sql.run`DELETE FROM knowledge_graph WHERE source_id = ${source.id}`;
      buildGraph(plane, source, chunks);
      this.#finish(source, { status: "READY", chunkCount: chunks.length });
    });
  }
}

export const knowledgeProcessor = serviceKey<KnowledgeProcessor>("knowledgeProcessor");
