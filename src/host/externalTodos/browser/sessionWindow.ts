import { ostrelKeltSiteOrigin } from "@corvane/assistant-runtime/ostrel-kelt/sites.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import type { Dispose } from "../../../../platform/desktop-shell/index.ts";
import { hasWorkflowSession } from "./cookies.ts";
import { selectStored } from "./tabs.ts";

/** A cookie as the shell's storage has it. */
interface PartitionCookie {
  readonly name: string;
  readonly value: string;
  readonly domain?: string;
  readonly path?: string;
  readonly secure?: boolean;
  readonly expirationDate?: number;
}

/** A window's storage, which lasts. */
export interface PartitionSession {
  readonly cookies: {
    get(url: string): Promise<readonly PartitionCookie[]>;
    onChanged(listener: () => void): Dispose;
  };
}

/** Not shown yet. Its title stays as it was made, and its page opens no windows. */
export interface SessionWindow {
  readonly destroyed: boolean;
  load(url: string): Promise<void>;
  onLoaded(listener: () => void): void;
  onClosed(listener: () => void): void;
  /** Whether the page may go to an address. */
  allowNavigation(rule: (url: string) => boolean): void;
  show(): void;
  destroy(): void;
}

const CANCELLED = "OSTREL_KELT_WORKFLOW_LOGIN_CANCELLED";

/** Signs in to the platform in a window of the application, which shows only when a login is needed. */
export class ShellOstrelKeltWorkflowSessionBrowser {
  readonly #createWindow: (partition: string, title: string) => SessionWindow;
  readonly #sessionOf: (partition: string) => PartitionSession;

  constructor(
    createWindow: (partition: string, title: string) => SessionWindow,
    sessionOf: (partition: string) => PartitionSession,
  ) {
    this.#createWindow = createWindow;
    this.#sessionOf = sessionOf;
  }

  async acquire(
    origin: string,
    partitionKey: string,
    locale: Locale,
    verify: (cookieHeader: string) => Promise<boolean>,
    signal: AbortSignal,
  ): Promise<string> {
    const site = ostrelKeltSiteOrigin(origin);
    const isBare = site !== undefined && !/[?#]/.test(origin);
    if (!isBare || !/^[0-9a-f]{64}$/.test(partitionKey)) throw new Error("OSTREL_KELT_BASE_URL_INVALID");
    signal.throwIfAborted();
    const root = `${site}/`;
    const partition = `persist:ostrel-kelt-workflow-${partitionKey}`;
    const { cookies } = this.#sessionOf(partition);
    const title = createTranslator(locale)("externalTodos.workflowLoginTitle", { origin: site });
    const window = this.#createWindow(partition, title);

    const acquired = Promise.withResolvers<string>();
    let isOpen = true;
    const finish = (end: () => void) => {
      isOpen = false;
      end();
    };
    const cancel = () => finish(() => acquired.reject(new Error(CANCELLED)));

    async function pass(): Promise<void> {
      const stored = await cookies.get(root);
      const known = stored.map(({ domain = "", expirationDate: expires, ...rest }) => ({
        ...rest,
        domain,
        expires,
      }));
      const header = selectStored(known, root);
      if (!hasWorkflowSession(header) || !(await verify(header))) return;
      if (signal.aborted) cancel();
      else finish(() => acquired.resolve(header));
    }

    let running: Promise<void> | undefined;
    let isStale = false;
    async function passes(): Promise<void> {
      do {
        isStale = false;
        await pass();
      } while (isStale && isOpen);
    }
    /** However many changes come meanwhile, one more look is enough. */
    async function check(): Promise<void> {
      if (!isOpen) return;
      isStale = true;
      running ??= passes()
        .catch((failure: unknown) => finish(() => acquired.reject(failure)))
        .finally(() => (running = undefined));
      await running;
    }

    const unsubscribe = cookies.onChanged(() => void check());
    signal.addEventListener("abort", cancel, { once: true });
    window.onClosed(cancel);
    window.allowNavigation((url) => URL.canParse(url) && /^https?:$/.test(new URL(url).protocol));
    window.onLoaded(() => void check());
    // The home page: opening a workflow could mark a to-do as read.
    window.load(root).then(
      async () => {
        await check();
        if (isOpen && !window.destroyed) window.show();
      },
      () => finish(() => acquired.reject(new Error("OSTREL_KELT_REQUEST_FAILED"))),
    );
    try {
      return await acquired.promise;
    } finally {
      unsubscribe();
      signal.removeEventListener("abort", cancel);
      if (!window.destroyed) window.destroy();
    }
  }
}
