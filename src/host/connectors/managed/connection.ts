import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { readTextIfPresent } from "../../files/readText.ts";
import { AUTH_REQUIRED, INSTALL_FAILED, INSTALL_TIMEOUT } from "./codes.ts";
import { connectionFiles, parseState, type ConnectionFiles, type ManagedConnectionState } from "./state.ts";

const AUTHORIZATION_CACHE_MS = 60_000;

type State = ManagedConnectionState;

/** One owner's connection to one provider: its state file, and what is remembered until quit. */
export class ManagedConnection {
  readonly providerId: string;
  readonly files: ConnectionFiles;
  /** Starts and disconnects take turns. */
  readonly lifecycle = createSerialQueue();
  /** The digest of the tool catalog that has been prepared for the bridge. */
  toolCatalog: Promise<string> | undefined;
  isSavingToolSettings = false;
  readonly #writes = createSerialQueue();
  readonly #reportFailure: (failure: unknown) => void;
  #authorizedAt = -Infinity;
  #checking: Promise<boolean> | undefined;
  #reportedText: string | undefined;

  constructor(directory: string, providerId: string, reportFailure: (failure: unknown) => void) {
    this.providerId = providerId;
    this.files = connectionFiles(directory);
    this.#reportFailure = reportFailure;
  }

  /** A malformed file counts as none: it would else fail every other connector, and could never be replaced. */
  async read(): Promise<State | undefined> {
    const text = await readTextIfPresent(this.files.state);
    if (text === undefined) return undefined;
    const state = parseState(parseJson(text));
    if (state?.providerId === this.providerId) return state;
    if (text !== this.#reportedText) this.#reportFailure(new Error(INSTALL_FAILED));
    this.#reportedText = text;
    return undefined;
  }

  save(state: State): Promise<void> {
    return this.#writes(() => this.#write(state));
  }

  /** No other write comes between the read and the change. Without a change, nothing is written. */
  update(change: (state: State) => Partial<State> | undefined): Promise<State | undefined> {
    return this.#writes(async () => {
      const state = await this.read();
      const fields = state && change(state);
      if (!fields) return state;
      await this.#write({ ...state, ...fields });
      return { ...state, ...fields };
    });
  }

  markAuthorized(): void {
    this.#authorizedAt = Date.now();
  }

  forget(): void {
    this.#authorizedAt = -Infinity;
    this.toolCatalog = undefined;
  }

  /** Concurrent callers share one check. */
  async isAuthorized(check: () => Promise<void>): Promise<boolean> {
    if (Date.now() - this.#authorizedAt < AUTHORIZATION_CACHE_MS) return true;
    return (this.#checking ??= this.#check(check).finally(() => (this.#checking = undefined)));
  }

  async #check(check: () => Promise<void>): Promise<boolean> {
    try {
      await check();
      this.markAuthorized();
      return true;
    } catch (failure) {
      // A tool that timed out or didn't start has said nothing about the account.
      const code = failureCode(failure);
      if (code === INSTALL_TIMEOUT || code === INSTALL_FAILED) return false;
      await this.update(({ state }) =>
        state === "connected" ? { state: "reauthorization_required", errorCode: AUTH_REQUIRED } : undefined,
      );
      return false;
    }
  }

  #write(state: State): Promise<void> {
    return writeFileAtomically(this.files.state, JSON.stringify(state));
  }
}
