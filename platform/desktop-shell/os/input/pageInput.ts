import type { DevToolsSession } from "../../browser/devtools.ts";
import { builtScript } from "../../builtScripts.ts";
import type { ContextMenuRequest, KeyInput, MenuRole } from "../../interface.ts";
import type { InputMessage, InputRules, MenuContent } from "./contract.ts";
import { consumedCombinations } from "./keys.ts";

/** The script world of the shell in each frame. */
const WORLD = "shell";
const BINDING = "shellInput";

/** No rule of a document forbids calls, which reach any server. Local pages make none, and may hold private data. */
const WITHOUT_CALLS = `if (self !== top && !origin.startsWith("https:"))
  for (const name of ["RTCPeerConnection", "webkitRTCPeerConnection"]) delete globalThis[name];`;

export interface PageInputEvents {
  key(input: KeyInput): void;
  accelerator(combination: string): void;
  contextMenu(request: ContextMenuRequest): void;
  /** The user asked an embedded frame for a new window. */
  newWindow(url: string, opener?: string): void;
}

/** Editing, as the browser names it to its pages. */
const editing: Partial<Record<MenuRole, string>> = {
  undo: "undo",
  redo: "redo",
  cut: "cut",
  copy: "copy",
  paste: "paste",
  "select-all": "selectAll",
};

/** The shell's script in one frame. */
interface FrameWorld {
  readonly session: DevToolsSession;
  readonly contextId: number;
}

/** Keys and context menus of one page, in all its frames. */
export class PageInput {
  /** The page's magnification. */
  zoom = 1;
  readonly #page: DevToolsSession;
  readonly #mainFrame: string;
  readonly #events: PageInputEvents;
  /** Each process that draws a part of the page, with the number of the script that it has. */
  readonly #processes = new Map<DevToolsSession, Promise<string | undefined>>();
  /** The embedded frame that requested a context menu. */
  #menuFrame: FrameWorld | undefined;
  #focusModal: (() => void) | undefined;
  #rules: InputRules = { consumed: [], accelerators: [], held: false };

  constructor(page: DevToolsSession, mainFrame: string, events: PageInputEvents) {
    this.#page = page;
    this.#mainFrame = mainFrame;
    this.#events = events;
  }

  /** Called for the page, and for each frame that the browser runs in a process of its own. */
  watch(process: DevToolsSession): void {
    process.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name !== BINDING) return;
      const frame = { session: process, contextId: executionContextId };
      // The page is gone.
      this.#handleMessage(JSON.parse(payload), frame).catch(() => undefined);
    });
    process.on("Page.windowOpen", ({ url, userGesture }) => {
      if (userGesture && !url.startsWith("about:")) void this.#openFromScript(process, url);
    });
    process.on("detached", () => this.#processes.delete(process));
    process.post("Page.addScriptToEvaluateOnNewDocument", { source: WITHOUT_CALLS, runImmediately: true });
    process.post("Runtime.addBinding", { name: BINDING, executionContextName: WORLD });
    this.#processes.set(process, this.#install(process));
  }

  consumeKeys(consumes: (input: KeyInput) => boolean): void {
    this.#applyRules({ ...this.#rules, consumed: consumedCombinations(consumes) });
  }

  setAccelerators(accelerators: readonly string[]): void {
    this.#applyRules({ ...this.#rules, accelerators });
  }

  /** Blocks the page's input while a callback is set; the callback focuses the modal dialog. */
  hold(focusModal: (() => void) | undefined): void {
    this.#focusModal = focusModal;
    this.#applyRules({ ...this.#rules, held: focusModal !== undefined });
  }

  /** Focuses the modal dialog that blocks the page, if there is one. */
  focusModal(): void {
    this.#focusModal?.();
  }

  /** Resolves with the index of the chosen entry, or null. */
  async openMenu(content: MenuContent): Promise<number | null> {
    const frame = this.#menuFrame;
    this.#menuFrame = undefined;
    if (frame) await call(frame, "lendKeys", true);
    try {
      return (await call(await this.#topFrame(), "openMenu", content)) as number | null;
    } finally {
      if (frame) await call(frame, "lendKeys", false).catch(() => undefined);
    }
  }

  /** Does what the browser's own menu would do, with the user's rights. */
  edit(role: MenuRole): void {
    const command = editing[role];
    if (command) this.#page.post("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] });
  }

  #applyRules(rules: InputRules): void {
    this.#rules = rules;
    for (const [process, before] of this.#processes) {
      this.#processes.set(process, this.#install(process));
      void before.then((identifier) => {
        if (identifier) process.post("Page.removeScriptToEvaluateOnNewDocument", { identifier });
      });
    }
  }

  /** The script is installed once per frame, however often the rules change. */
  async #install(process: DevToolsSession): Promise<string | undefined> {
    const source = `if (!globalThis.shellFrame) {\n${builtScript("frame")}\n}\nshellFrame.use(${JSON.stringify(this.#rules)});`;
    const options = { source, worldName: WORLD, runImmediately: true };
    const added = await process
      .send("Page.addScriptToEvaluateOnNewDocument", options)
      // The frame is gone.
      .catch(() => undefined);
    return added?.identifier;
  }

  /** An earlier click anywhere counts as the user's, so scripts of local pages may open nothing. */
  async #openFromScript(process: DevToolsSession, url: string): Promise<void> {
    if (process !== this.#page) {
      const { frameTree } = await process.send("Page.getFrameTree").catch(() => ({ frameTree: undefined }));
      const opener = URL.parse(frameTree?.frame.url);
      if (!opener || !/^https?:$/.test(opener.protocol) || opener.hostname.endsWith(".localhost")) return;
    }
    this.#events.newWindow(url);
  }

  async #handleMessage(message: InputMessage, frame: FrameWorld): Promise<void> {
    if ("consumed" in message) this.#events.key(message.consumed);
    else if ("accelerator" in message) this.#events.accelerator(message.accelerator);
    else if ("newWindow" in message) this.#events.newWindow(message.newWindow, message.opener);
    else if ("held" in message) this.focusModal();
    else if ("menuKey" in message) await call(await this.#topFrame(), "pressInMenu", message.menuKey);
    else if ("menuLeft" in message) await call(await this.#topFrame(), "closeMenu");
    else {
      const { contextMenu, embedded } = message;
      const { x, y } = contextMenu;
      this.#menuFrame = embedded ? frame : undefined;
      const place = embedded ? await call(await this.#topFrame(), "toPage", x, y, this.zoom) : {};
      this.#events.contextMenu({ ...contextMenu, ...(place as object) });
    }
  }

  async #topFrame(): Promise<FrameWorld> {
    const session = this.#page;
    const world = { frameId: this.#mainFrame, worldName: WORLD };
    const { executionContextId } = await session.send("Page.createIsolatedWorld", world);
    return { session, contextId: executionContextId };
  }
}

/** Calls a function of the shell's script in a frame. */
async function call(
  { session, contextId }: FrameWorld,
  name: string,
  ...values: readonly unknown[]
): Promise<unknown> {
  const list = values.map((value) => JSON.stringify(value)).join(", ");
  const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
    expression: `shellFrame.${name}(${list})`,
    contextId,
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}
