import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { list } from "../validation/schemas.ts";
import { isOneOf } from "../validation/values.ts";

/** Screen commands: the agent asks the conversation screen to open or close a part of itself. */
export const WORKBENCH_UI_METHOD = "corvane/session/workbench_ui";

/** Pages that open in place of the conversation. */
export const WORKBENCH_SECTIONS = [
  "assistant",
  "intelligence",
  "skills",
  "mcpHub",
  "wiki",
  "runtime",
  "settings",
] as const;
export type WorkbenchSection = (typeof WORKBENCH_SECTIONS)[number];

/** Whatever takes the place of what the user is looking at. */
const WORKBENCH_PAGES = [...WORKBENCH_SECTIONS, "archived", "conversation"] as const;

export const WORKBENCH_UI_ACTIONS = ["open", "close"] as const;
export const WORKBENCH_UI_TARGETS = [
  ...WORKBENCH_PAGES,
  "home",
  "meeting_recording",
  "outputs",
  "preview",
  "share",
  "sidebar",
] as const;

export const isWorkbenchPage = (target: string): target is (typeof WORKBENCH_PAGES)[number] =>
  isOneOf(target, WORKBENCH_PAGES);

const commandSchema = z.lazy(() =>
  z.strictObject({ action: z.enum(WORKBENCH_UI_ACTIONS), target: z.enum(WORKBENCH_UI_TARGETS) }),
);

/** `components` holds the state of the parts that the screen can report on after the command. */
export const workbenchUiResultSchema = z.lazy(() =>
  z.strictObject({
    status: z.enum(["applied", "unavailable"]),
    components: list(
      z.strictObject({ target: z.enum(WORKBENCH_UI_TARGETS), open: z.boolean() }),
      WORKBENCH_UI_TARGETS.length,
    ),
  }),
);

export type WorkbenchUiCommand = z.infer<typeof commandSchema>;
export type WorkbenchUiResult = z.infer<typeof workbenchUiResultSchema>;

export const parseWorkbenchUiCommand = (value: unknown): WorkbenchUiCommand =>
  parse(commandSchema, value, "WORKBENCH_UI_INPUT_INVALID");

export const parseWorkbenchUiResult = (value: unknown): WorkbenchUiResult =>
  parse(workbenchUiResultSchema, value, "WORKBENCH_UI_RESULT_INVALID");

export interface WorkbenchUiRequest {
  readonly id: string;
  readonly command: WorkbenchUiCommand;
  /** In epoch milliseconds. A screen must not execute the command after this. */
  readonly expiresAt: number;
}

/** No screen responds while the conversation is not displayed, and the turn must not hang on that. */
export const WORKBENCH_UI_TIMEOUT_MS = 15_000;

const EXPIRED = "WORKBENCH_UI_REQUEST_EXPIRED";

/** Holds one session's screen commands until the screen responds. */
export class WorkbenchUiRequestBroker {
  readonly #entries = new Map<
    string,
    { readonly request: WorkbenchUiRequest; readonly resolve: (result: WorkbenchUiResult) => void }
  >();

  /** The response rejects when the signal fires or the request expires. */
  register(
    command: WorkbenchUiCommand,
    signal: AbortSignal,
  ): WorkbenchUiRequest & { readonly response: Promise<WorkbenchUiResult> } {
    const request = { id: crypto.randomUUID(), command, expiresAt: Date.now() + WORKBENCH_UI_TIMEOUT_MS };
    const response = new Promise<WorkbenchUiResult>((resolve, reject) => {
      const release = () => {
        clearTimeout(timer);
        signal.removeEventListener("abort", expire);
        this.#entries.delete(request.id);
      };
      const expire = () => {
        release();
        reject(new Error(EXPIRED));
      };
      const timer = setTimeout(expire, WORKBENCH_UI_TIMEOUT_MS);
      if (signal.aborted) return expire();
      signal.addEventListener("abort", expire);
      this.#entries.set(request.id, {
        request,
        resolve(result) {
          release();
          resolve(result);
        },
      });
    });
    return { ...request, response };
  }

  pending(): WorkbenchUiRequest[] {
    return [...this.#entries.values()].map(({ request }) => request);
  }

  /** A malformed result is rejected and leaves the request pending. */
  resolve(requestId: string, result: unknown): void {
    const entry = this.#entries.get(requestId);
    if (!entry) throw new Error(EXPIRED);
    entry.resolve(parseWorkbenchUiResult(result));
  }
}
