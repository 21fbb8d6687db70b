import { isFilledText, isOneOf, isString, isUuid, valueAt } from "../validation/values.ts";

export const isFinishedRunStatus = (status: string): boolean =>
  isOneOf(status, ["COMPLETED", "FAILED", "CANCELLED", "TIMED_OUT"]);

const EXECUTION_STATES = new Map<string, string>([
  ["COMPLETED", "SUCCEEDED"],
  ["TIMED_OUT", "EXPIRED"],
  ["WAITING", "AWAITING_INPUT"],
]);

/** A run's status as executions call theirs, for whatever shows both. */
export const runExecutionState = (status: string): string => EXECUTION_STATES.get(status) ?? status;

interface RunNode {
  readonly status: string;
  readonly outputs: Readonly<Record<string, unknown>>;
}

/** The nodes of a run's debug view that wait for a person. */
export function pendingRunInputNodes<Node extends RunNode>(
  view: { readonly run: { readonly status: string }; readonly nodes: readonly Node[] } | undefined,
): Node[] {
  if (!view || isFinishedRunStatus(view.run.status) || view.run.status === "CANCELLING") return [];
  return view.nodes.filter(
    ({ status, outputs }) =>
      isOneOf(status, ["WAITING", "PAUSED", "RUNNING"]) && isString(outputs["pending_input_request_id"]),
  );
}

/** Whether an agent of this run waits for just this answer. */
export function orchestrationHumanInputMatches(
  view: Parameters<typeof pendingRunInputNodes>[0],
  request: { readonly requestId: string; readonly attemptId: string; readonly status: string },
  attemptId: string,
  requestId: string,
): boolean {
  const isPending =
    request.requestId === requestId && request.attemptId === attemptId && request.status === "PENDING";
  return (
    isPending &&
    pendingRunInputNodes(view).some(
      ({ outputs }) => outputs["task_id"] === attemptId && outputs["pending_input_request_id"] === requestId,
    )
  );
}

/** A file that a page gives to a run. */
export interface ManualRunAttachment {
  /** The entry's value that the file belongs to: "files", or a field's name. */
  readonly key: string;
  readonly fileName: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

export const MAX_RUN_ATTACHMENTS = 5;
export const MAX_RUN_ATTACHMENT_BYTES = 25 * 1024 * 1024;

interface RunInput {
  readonly runId?: string | undefined;
  readonly inputSummary?: unknown;
  /** File ids by the key under which a message lists them. */
  readonly messageAttachments?: Readonly<Record<string, string>> | undefined;
}

const listed = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** In lower case: the files that runs took as input, which their message need not show again. */
export function collectRunInputAttachmentIds(runs: readonly RunInput[]): Set<string> {
  return new Set(
    runs.flatMap(({ runId, inputSummary, messageAttachments = {} }) => {
      if (!runId) return [];
      const fields = listed(valueAt(inputSummary, "fields")).filter(
        (field) => valueAt(field, "type") === "attachment",
      );
      const ids = [valueAt(inputSummary, "files"), ...fields.map((field) => valueAt(field, "value"))]
        .flatMap(listed)
        .flatMap((file) => {
          const id = valueAt(file, "id");
          return isFilledText(valueAt(file, "name")) && isUuid(id) ? id.toLowerCase() : [];
        });
      const keys = Object.entries(messageAttachments).flatMap(([key, id]) =>
        ids.includes(id.toLowerCase()) ? key.toLowerCase() : [],
      );
      return [...ids, ...keys];
    }),
  );
}
