import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { textOf } from "@corvane/client-sdk/validation/values.ts";
import { HostThread } from "../../threads/hostThread.ts";
import type { CaptureOperations } from "./capture.thread.ts";
import { captureFailure } from "./failure.ts";

const isSourceCode = textOf(/^source[A-Za-z]+$/);

const MAX_HEAP_MEGABYTES = 256;

/** What a page and its images may do to a thread that reads them ends with that thread. */
export class PageThread {
  readonly #thread = new HostThread<CaptureOperations>("capture", import.meta.url, undefined, {
    maxOldGenerationSizeMb: MAX_HEAP_MEGABYTES,
  });

  constructor() {
    // It gets ready while the page is on its way.
    this.#thread.prepare();
  }

  /** Fails with a capture code. When the time is over or the signal fires, so does the thread's work. */
  async run<Name extends keyof CaptureOperations>(
    name: Name,
    values: Parameters<CaptureOperations[Name]>,
    remainingMs: number,
    signal: AbortSignal,
  ): Promise<Awaited<ReturnType<CaptureOperations[Name]>>> {
    const limit = AbortSignal.any([signal, AbortSignal.timeout(remainingMs)]);
    limit.addEventListener("abort", this.end);
    try {
      limit.throwIfAborted();
      return await this.#thread.call(name, ...values);
    } catch (failure) {
      if (limit.aborted) throw captureFailure("sourceTimeout");
      if (failureField(failureField(failure, "cause"), "code") === "ERR_WORKER_OUT_OF_MEMORY")
        throw captureFailure("sourceTooLarge");
      throw isSourceCode(failureField(failure, "message")) ? failure : captureFailure("sourceUnavailable");
    } finally {
      limit.removeEventListener("abort", this.end);
    }
  }

  readonly end = (): void => this.#thread.end();
}
