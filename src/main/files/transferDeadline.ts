const DEFAULT_TIMEOUT_MS = 120_000;

export interface FileTransferControl {
  /** Check it before each side effect, and pass it to the HTTP client. */
  readonly signal: AbortSignal;
  /** Call once, just before the commit request. Throws when the transfer has been aborted. */
  readonly committing: () => void;
}

/**
 * Runs an upload under a deadline. Once the commit has begun the server may already have stored the file,
 * so a cancellation is ignored and a timeout is reported as unconfirmed.
 */
export async function withFileTransferDeadline<Result>(
  operation: (control: FileTransferControl) => Promise<Result>,
  parent?: AbortSignal,
  onCommitting?: () => void,
  timeoutMs = DEFAULT_TIMEOUT_MS,
): Promise<Result> {
  const controller = new AbortController();
  const { signal } = controller;
  const aborted = Promise.withResolvers<never>();
  let isCommitting = false;

  function abort(code: string): void {
    const reason = new Error(code);
    aborted.reject(reason);
    controller.abort(reason);
  }
  function cancel(): void {
    if (!isCommitting) abort("DESENSITIZATION_PROCESS_CANCELLED");
  }
  function committing(): void {
    signal.throwIfAborted();
    isCommitting = true;
    onCommitting?.();
  }

  if (parent?.aborted) throw new Error("DESENSITIZATION_PROCESS_CANCELLED");
  parent?.addEventListener("abort", cancel, { once: true });
  const timer = setTimeout(
    () => abort(isCommitting ? "DESENSITIZATION_TRANSFER_UNCONFIRMED" : "DESENSITIZATION_TRANSFER_TIMEOUT"),
    timeoutMs,
  );
  try {
    // The operation may ignore its signal and never settle.
    return await Promise.race([aborted.promise, operation({ signal, committing })]);
  } finally {
    clearTimeout(timer);
    parent?.removeEventListener("abort", cancel);
  }
}
