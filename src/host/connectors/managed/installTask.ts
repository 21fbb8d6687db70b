/*
 * Carries one install from its first saved state to `connected` or `failed`. The task keeps the
 * current state in memory, merges each change into it and writes the whole through the connection.
 * A provider's installer calls `presentAuthorization` if the user has to consent, announces the
 * outcome and ends with `connect`, while an error it throws goes to `recordFailure`. One abort
 * signal links the commands and the writes, so a single cancel stops both.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { mcpProblemCode } from "@corvane/client-sdk/connectors/failures.ts";
import type { ConnectorOwner } from "../../../main/connectors/ports.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { readTextIfPresent } from "../../files/readText.ts";
import { AUTHORIZATION_OPEN_FAILED, fail, INSTALL_FAILED, INSTALL_INTERRUPTED } from "./codes.ts";
import type { RunCommand } from "./command.ts";
import type { ManagedConnection } from "./connection.ts";
import type { ManagedOptions } from "./options.ts";
import { WRAPPER_FILE, type ConnectionFiles, type ManagedConnectionState } from "./state.ts";

/**
 * The keys are present with undefined on purpose: spread over a state, they overwrite an old link
 * and code, which leaving them out would not do.
 */
export const NO_AUTHORIZATION = { authorizationUrl: undefined, userCode: undefined } as const;
export const POLL_AFTER_MS = 2_000;

export const managedMcpFailureCode = (failure: unknown): string => mcpProblemCode(failure, INSTALL_FAILED);

/** Also replaces an older install's wrapper, which lacks the current checks. */
export async function writeWrapper(resources: string, { wrapper }: ConnectionFiles): Promise<void> {
  const text = await readFile(path.join(resources, WRAPPER_FILE), "utf8");
  // Writes only on a difference, so an up-to-date wrapper isn't replaced while a tool may be using
  // it.
  if ((await readTextIfPresent(wrapper)) !== text) await writeFileAtomically(wrapper, text);
}

/** An install under way. Once it is cancelled, its commands and writes throw, which ends the installer. */
export class ManagedInstallTask {
  readonly owner: ConnectorOwner;
  readonly files: ConnectionFiles;
  readonly run: RunCommand;
  readonly #controller = new AbortController();
  readonly signal = this.#controller.signal;
  readonly #connection: ManagedConnection;
  readonly #options: ManagedOptions;
  #state: ManagedConnectionState;
  #presentedUrl: string | undefined;

  constructor(
    options: ManagedOptions & { readonly run: RunCommand },
    owner: ConnectorOwner,
    connection: ManagedConnection,
    initial: ManagedConnectionState,
  ) {
    this.owner = owner;
    this.files = connection.files;
    // The signal comes after the caller's options, so an installer can't run a command that a
    // cancel doesn't reach.
    this.run = (executable, args, rest) => options.run(executable, args, { ...rest, signal: this.signal });
    this.#connection = connection;
    this.#options = options;
    this.#state = initial;
  }

  cancel(): void {
    this.#controller.abort(new Error(INSTALL_INTERRUPTED));
  }

  async save(fields: Partial<ManagedConnectionState>): Promise<void> {
    // Keeps a cancelled installer from writing over the state that a disconnect saves next.
    if (this.signal.aborted) fail(INSTALL_INTERRUPTED);
    this.#state = { ...this.#state, ...fields };
    await this.#connection.save(this.#state);
  }

  /** When the page doesn't open, the tool keeps waiting and the user can follow the link by hand. */
  async presentAuthorization(authorizationUrl: string, fields?: Partial<ManagedConnectionState>) {
    await this.save({ ...fields, state: "awaiting_authorization", authorizationUrl, errorCode: undefined });
    // A cancel may arrive during the write above. Without this second check, a page would open for
    // an install that has already ended.
    this.signal.throwIfAborted();
    // Set before the page is opened, so that closing and the announcements have the link even if
    // opening fails.
    this.#presentedUrl = authorizationUrl;
    await this.#options
      .openExternal(authorizationUrl)
      .catch(() => this.save({ errorCode: AUTHORIZATION_OPEN_FAILED }));
  }

  /** Ends a command-line tool's install. */
  async connect(): Promise<void> {
    // The wrapper has to be in place before the state says `connected`, because from then on
    // others may call it.
    await writeWrapper(this.#options.resources, this.files);
    this.#connection.markAuthorized();
    const { wrapper } = this.files;
    await this.save({ ...NO_AUTHORIZATION, errorCode: undefined, state: "connected", wrapper });
  }

  async recordFailure(failure: unknown): Promise<void> {
    // After a cancel the state belongs to whoever cancelled: a disconnect saves its own, and
    // `dispose` leaves the old one for the next start to find.
    if (this.signal.aborted) return;
    await this.save({ ...NO_AUTHORIZATION, state: "failed", errorCode: managedMcpFailureCode(failure) });
    await this.closeAuthorization();
  }

  closeAuthorization(): Promise<void> {
    return this.#withPresentedUrl((url) => this.#options.closeAuthorization?.(url));
  }

  announceVerified(): Promise<void> {
    // This method isn't async, so after a cancel it throws at the call itself instead of returning
    // a rejected promise.
    this.signal.throwIfAborted();
    return this.#withPresentedUrl((url) => this.#options.authorizationVerified?.(url, this.owner.locale));
  }

  announceCompleted(): Promise<void> {
    this.signal.throwIfAborted();
    const { workspaceId, locale } = this.owner;
    return this.#withPresentedUrl((url) =>
      this.#options.authorizationCompleted?.(url, this.#state.connectionId, workspaceId, locale),
    );
  }

  async #withPresentedUrl(notify: (url: string) => unknown): Promise<void> {
    try {
      // Without a presented page, as when the tool still had its account, there is nobody to tell
      // and nothing is called.
      if (this.#presentedUrl) await notify(this.#presentedUrl);
    } catch {
      // The connection doesn't depend on what the browser shows.
    }
  }
}
