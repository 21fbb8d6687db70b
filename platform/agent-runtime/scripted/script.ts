/**
 * A script is a JSON file for tests and demonstrations. It says what the runtime does instead of its
 * work, by method:
 *
 *     {
 *       "session/prompt": [
 *         [{ "say": "Hello" }, { "wait": 200 }, { "say": " there" }],
 *         [{ "request": "corvane/session/list_personal_skills" }, { "say": "$answer" }],
 *         [{ "silent": true }]
 *       ],
 *       "session/cancel": [[]]
 *     }
 *
 * Each method has a list of plays, one for each call that a session makes; its last one is repeated.
 * A play is a list of steps. A method that isn't named works as ever, and so does one whose play ends
 * without "answer" or "fail"; a prompt then ends with "end_turn". A cancellation ends the play of a
 * prompt, but here the script has it ignored.
 *
 * Every "$answer" in later steps stands for the answer to the last "request": {"result": …} or
 * {"error": …}. "$session" stands for the id of the session.
 */
import { readFileSync } from "node:fs";

export type Step =
  /** Text of the agent's answer. */
  | { readonly say: unknown }
  /** Text of the agent's thoughts. */
  | { readonly think: string }
  /** The `update` of a `session/update`, verbatim. */
  | { readonly update: object }
  /** A request to the client; the session's id is added. `withdrawAfter` takes it back after that many ms. */
  | { readonly request: string; readonly params?: object; readonly withdrawAfter?: number }
  /** Requests a permission with the usual options; the response is `$answer`. */
  | { readonly permission: string }
  /** This many numbered updates, as fast as they are consumed, or at a given rate. */
  | { readonly flood: number; readonly perSecond?: number }
  /** Milliseconds. */
  | { readonly wait: number }
  /** Never responds. A prompt still ends when it is cancelled, unless cancellations are ignored. */
  | { readonly silent: true }
  /** Writes a string to standard output, verbatim. */
  | { readonly write: string }
  /** Writes a string to standard error. */
  | { readonly complain: string }
  /** The result of the call, verbatim. */
  | { readonly answer: unknown }
  /** Responds with an error. */
  | { readonly fail: string; readonly code?: number; readonly data?: unknown }
  /** Ends the runtime at once. */
  | { readonly exit: number };

export type Script = Readonly<Record<string, readonly (readonly Step[])[]>>;

export const readScript = (file: string): Script => JSON.parse(readFileSync(file, "utf8")) as Script;
