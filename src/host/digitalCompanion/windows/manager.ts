/*
 * Keeps three companion windows, a small figure that stays on top, a chat and a preview, in step
 * with the signed-in member and the current workspace. reconcile drives this: it stores the auth
 * state, loads the workspace's snapshot, then shows the figure or closes the windows. Requests
 * that name a workspace are refused unless it is the one last reconciled. Positions come from the
 * functions of placement.ts, which work on the cached display areas, so the areas are read before
 * a window is opened. The chat is placed beside the figure and is moved along with it.
 */
import type { Translate } from "@corvane/localization";
import { createTranslator } from "@corvane/localization/translator.ts";
import type {
  ContextMenuRequest,
  MenuItem,
  Rectangle,
  ShellMenus,
  ShellWindow,
} from "../../../../platform/desktop-shell/index.ts";
import type { DigitalCompanionWindowPort } from "../../../main/digitalCompanion/ports.ts";
import type { DesktopDigitalCompanionService } from "../../../main/digitalCompanion/service.ts";
import type {
  CompanionChatWindowState,
  DigitalCompanionPreviewRequest,
  DigitalCompanionSnapshot,
} from "../../../shared/digitalCompanion/types.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import {
  DESKTOP_DIGITAL_COMPANION_CHAT_WINDOW_STATE_CHANGED_CHANNEL,
  DESKTOP_DIGITAL_COMPANION_PREVIEW_CHANGED_CHANNEL,
} from "../../../shared/ipc/channels.ts";
import { sendToLiveWindow } from "../../window/sendToLiveWindow.ts";
import { CompanionWindow, type OpenWindow } from "./companionWindow.ts";
import {
  CHAT_MINIMUM,
  CHAT_SIZE,
  chatBounds,
  isWithin,
  movedPetBounds,
  newPetBounds,
  PET_SIZE,
  PREVIEW_MINIMUM,
  PREVIEW_SIZE,
  previewBounds,
} from "./placement.ts";

export interface CompanionWindowsOptions {
  readonly companion: Pick<DesktopDigitalCompanionService, "load" | "update">;
  readonly open: OpenWindow;
  readonly menus: Pick<ShellMenus, "popup">;
  /** The display that it is on is the one that the user works on. */
  readonly mainWindow: () => ShellWindow | undefined;
  readonly openApplication: (route?: string) => void;
  /** Gives a window with a conversation or a preview what such windows can do. */
  readonly configure: (window: ShellWindow, t: Translate) => void;
}

/**
 * Empty and at the origin, so without a main window the display that holds or is nearest to the
 * point 0, 0 is chosen.
 */
const MIDDLE: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

/**
 * Undefined when signed out, which equals no requested id, so #requireCurrent then refuses them.
 */
const workspaceOf = (state: DesktopAuthState) => (state.authenticated ? state.currentWorkspaceId : undefined);

/** A window holds the pictures and the page state of one member in one workspace. */
const scopeOf = (state: DesktopAuthState) =>
  state.authenticated && state.currentWorkspaceId
    ? `${state.actorId}:${state.currentWorkspaceId}`
    : undefined;

function bringForward(window: ShellWindow): void {
  if (window.minimized) window.restore();
  window.show();
  window.focus();
}

/** The companion's figure on the desktop, its chat and its preview. */
export class ShellDigitalCompanionWindowManager implements DigitalCompanionWindowPort {
  readonly #options: CompanionWindowsOptions;
  readonly #pet: CompanionWindow;
  readonly #chat: CompanionWindow;
  readonly #preview: CompanionWindow;
  /**
   * Signed out until the first reconcile, so earlier requests for a workspace are refused.
   */
  #state: DesktopAuthState = { authenticated: false };
  /**
   * During a reload for the same member and workspace the earlier snapshot stays in use.
   */
  #snapshot: DigitalCompanionSnapshot | undefined;
  /** Of all displays, as they were when the windows were last placed. */
  #areas: readonly Rectangle[] = [];
  /** Which the chat takes again when it is no longer maximised. */
  #chatSize: Pick<Rectangle, "width" | "height"> = CHAT_SIZE;
  /**
   * Number of the latest reconcile call, by which an older one notices that it has been overtaken.
   */
  #reconciliation = 0;

  constructor(options: CompanionWindowsOptions) {
    this.#options = options;
    // map gives an array of unknown length; the cast tells the compiler that all three fields are
    // filled.
    [this.#pet, this.#chat, this.#preview] = [1, 2, 3].map(() => new CompanionWindow(options.open)) as [
      CompanionWindow,
      CompanionWindow,
      CompanionWindow,
    ];
  }

  /**
   * May be called again while an earlier call is still loading; the latest call decides what is
   * shown.
   */
  async reconcile(state: DesktopAuthState): Promise<void> {
    const own = ++this.#reconciliation;
    // Done before the load, so that the windows of the former member or workspace do not stay open
    // while it runs.
    if (scopeOf(state) !== scopeOf(this.#state)) this.#closeAll();
    this.#state = state;
    const workspaceId = workspaceOf(state);
    if (workspaceId === undefined) return this.#closeAll();
    const snapshot = await this.#options.companion.load(workspaceId);
    // If call 1 loads longer than call 2, it finds the counter at 2 and leaves the newer snapshot
    // alone.
    if (own !== this.#reconciliation) return;
    this.#snapshot = snapshot;
    // A disabled companion keeps its snapshot, so openChat can report it as disabled and not as
    // unavailable.
    if (snapshot.enabled) await this.#showPet(snapshot);
    else this.#closeWindows();
  }

  async openChat(workspaceId: string): Promise<void> {
    this.#requireCurrent(workspaceId);
    const snapshot = this.#snapshot;
    // Missing while the first load for this workspace is running, or after it failed.
    if (snapshot?.workspaceId !== workspaceId) throw new Error("DIGITAL_COMPANION_WINDOW_STATE_UNAVAILABLE");
    if (!snapshot.enabled) throw new Error("DIGITAL_COMPANION_DISABLED");
    await this.#readAreas();
    // Asked before open, because afterwards a new window could not be told from an earlier one.
    const isNew = !this.#chat.isOpen;
    // On a work area of 1920 by 1040 at the origin, a new figure stands at 1748, 838. The chat
    // then gets x = 1748 - 420 - 10 = 1318. Level with the figure, y would be 647, but the lower
    // edge limits it to 1040 - 560 - 8 = 472.
    const place = chatBounds(this.#areas, this.#petBounds(), CHAT_SIZE);
    const window = await this.#chat.open({
      surface: "digital-companion-chat",
      title: snapshot.name,
      ...CHAT_SIZE,
      ...place,
      minimumWidth: CHAT_MINIMUM.width,
      minimumHeight: CHAT_MINIMUM.height,
      created: (chat) => {
        this.#configure(chat);
        this.#followChat(chat);
      },
    });
    // The window may have been closed while it was opening.
    if (window.destroyed) return;
    // An earlier chat keeps the size that the user gave it and only returns to the figure's side.
    if (!isNew) this.#placeChat();
    bringForward(window);
  }

  chatWindowState(): CompanionChatWindowState {
    return { maximized: this.#chat.current?.maximized ?? false };
  }

  minimizeChatWindow(): void {
    this.#requireChat().minimize();
  }

  /** The new state is pushed once the window has reached it, too. */
  toggleChatMaximize(): CompanionChatWindowState {
    const chat = this.#requireChat();
    const maximized = !chat.maximized;
    if (maximized) chat.maximize();
    else chat.unmaximize();
    // Taken from the request and not read back, since the window may not have reached the new
    // state yet.
    return { maximized };
  }

  openApplication(route?: string): void {
    this.#options.openApplication(route);
  }

  async openPreview(workspaceId: string, request: DigitalCompanionPreviewRequest): Promise<void> {
    this.#requireCurrent(workspaceId);
    await this.#readAreas();
    // On a work area of 1024 by 700 at the origin, the preview keeps its width of 960, but its
    // height shrinks to 700 - 2 * 16 = 668, which puts it at 32, 16.
    const place = previewBounds(this.#areas, this.#pet.current?.bounds ?? this.#userBounds());
    const isNew = !this.#preview.isOpen;
    const window = await this.#preview.open({
      surface: "digital-companion-preview",
      title: request.kind === "file" ? request.name : request.title,
      ...PREVIEW_SIZE,
      ...place,
      minimumWidth: PREVIEW_MINIMUM.width,
      minimumHeight: PREVIEW_MINIMUM.height,
      created: this.#configure,
    });
    if (window.destroyed) return;
    // A page that was still loading has read the service's last request, or an earlier one.
    sendToLiveWindow(window, DESKTOP_DIGITAL_COMPANION_PREVIEW_CHANGED_CHANNEL, request);
    // A preview that was already open returns to its standard size and place; with no display
    // known it stays where it is.
    if (!isNew && place) window.setBounds(place);
    bringForward(window);
  }

  closePreview(): void {
    this.#preview.close();
  }

  closeChat(): void {
    this.#chat.close();
  }

  /**
   * Works on the cached areas, so a drag does not wait for a display query. On a work area of 1920
   * by 1040 at the origin, a move to -50, 2000 ends at 8, 854, since the figure keeps 8 from the
   * edges.
   */
  movePet(workspaceId: string, position: { readonly x: number; readonly y: number }): void {
    this.#requireCurrent(workspaceId);
    const pet = this.#pet.current;
    if (!pet) return;
    pet.setBounds(movedPetBounds(this.#areas, position));
    this.#placeChat();
  }

  /** Displays may have come or gone since the last drag. */
  petDragged(window: ShellWindow): void {
    // Not awaited: a failed query is caught in #readAreas and leaves the earlier areas in place.
    if (window === this.#pet.current) void this.#readAreas();
  }

  async #showPet({ name }: DigitalCompanionSnapshot): Promise<void> {
    // A figure that is already there keeps the place to which it was dragged.
    if (this.#pet.isOpen) {
      this.#pet.current?.show();
      return;
    }
    // Without areas newPetBounds gives undefined, and the figure would open with a size but no
    // position.
    await this.#readAreas();
    await this.#pet.open({
      surface: "digital-companion-pet",
      title: name,
      ...PET_SIZE,
      ...newPetBounds(this.#areas, this.#userBounds()),
      frameless: { alwaysOnTop: true },
      created: (window) => void window.page.on("context-menu", (request) => this.#showMenu(window, request)),
    });
  }

  #showMenu(window: ShellWindow, { x, y }: ContextMenuRequest): void {
    // Fixed when the menu opens. If the workspace changes before the user chooses, openChat
    // refuses the old id and does not open the new workspace's chat.
    const workspaceId = workspaceOf(this.#state);
    if (workspaceId === undefined) return;
    const t = this.#translate();
    // Nobody waits for what a menu does.
    const inBackground = (action: () => Promise<unknown>) => () => void action().catch(() => undefined);
    const items: MenuItem[] = [
      {
        label: t("desktop.digitalCompanion.openChat"),
        click: inBackground(() => this.openChat(workspaceId)),
      },
      "separator",
      {
        label: t("desktop.digitalCompanion.disableDesktopDisplay"),
        click: inBackground(() => this.#disable(workspaceId)),
      },
      { label: t("desktop.native.tray.show"), click: () => this.openApplication() },
    ];
    this.#options.menus.popup(window, items, { x, y });
  }

  #translate = (): Translate => createTranslator(this.#state.authenticated ? this.#state.locale : "zh-CN");

  /** The window's menus speak the account's language of the moment, which may change while it is open. */
  #configure = (window: ShellWindow): void =>
    this.#options.configure(window, (key, ...values) => this.#translate()(key, ...values));

  /**
   * Reads the profile afresh, as the snapshot may be older. enabled counts as true unread, because
   * the figure with this menu is shown for enabled companions only. No window is closed here; that
   * follows when reconcile loads a disabled snapshot.
   */
  async #disable(workspaceId: string): Promise<void> {
    const { companion } = this.#options;
    const { name, mission, personality, avatar } = await companion.load(workspaceId);
    const seen = { enabled: true, name, mission, personality, avatar };
    await companion.update(workspaceId, { ...seen, enabled: false }, seen);
  }

  #requireCurrent(workspaceId: string): void {
    if (workspaceId !== workspaceOf(this.#state)) throw new Error("DIGITAL_COMPANION_WINDOW_SCOPE_DENIED");
  }

  #requireChat(): ShellWindow {
    const chat = this.#chat.current;
    if (!chat) throw new Error("DIGITAL_COMPANION_WINDOW_UNAVAILABLE");
    return chat;
  }

  #closeWindows(): void {
    for (const window of [this.#pet, this.#chat, this.#preview]) window.close();
  }

  /**
   * Drops the snapshot too, so that nothing of the former member or workspace can be opened from
   * it.
   */
  #closeAll(): void {
    this.#snapshot = undefined;
    this.#closeWindows();
  }

  #publishChatState(): void {
    const chat = this.#chat.current;
    if (chat)
      sendToLiveWindow(
        chat,
        DESKTOP_DIGITAL_COMPANION_CHAT_WINDOW_STATE_CHANGED_CHANNEL,
        this.chatWindowState(),
      );
  }

  #followChat(chat: ShellWindow): void {
    // A new chat starts from the standard size, not from what its predecessor was resized to.
    this.#chatSize = CHAT_SIZE;
    chat.on("bounds", (bounds) => {
      // On its way from and to its largest size, a window may already or still count as a normal one.
      const fits = this.#areas.some((area) => isWithin(area, bounds));
      // On a work area of 1920 by 1040, sizes up to 1904 by 1024 are remembered. Bounds of 1920 by
      // 1040 that arrive before maximized turns true are ignored; otherwise the chat would later
      // be restored to nearly the full display.
      if (fits && !chat.maximized) this.#chatSize = bounds;
    });
    chat.on("maximize", () => this.#publishChatState());
    chat.on("unmaximize", () => {
      // Waits for the event, since #placeChat does nothing while the chat is maximised. The figure
      // may have moved in the meantime.
      this.#placeChat();
      this.#publishChatState();
    });
  }

  #placeChat(): void {
    const chat = this.#chat.current;
    // Moving the figure must not pull a chat out of its maximised or full-screen state.
    if (!chat || chat.maximized || chat.fullScreen) return;
    const place = chatBounds(this.#areas, this.#petBounds(), this.#chatSize);
    if (place) chat.setBounds(place);
  }

  #liveMainWindow(): ShellWindow | undefined {
    const window = this.#options.mainWindow();
    // Comparing with false rules out a missing window as well as a destroyed one.
    return window?.destroyed === false ? window : undefined;
  }

  #userBounds = (): Rectangle => this.#liveMainWindow()?.bounds ?? MIDDLE;

  /** Without a figure, where a new one would stand. */
  #petBounds = (): Rectangle =>
    this.#pet.current?.bounds ?? newPetBounds(this.#areas, this.#userBounds()) ?? MIDDLE;

  async #readAreas(): Promise<void> {
    // Either window can answer, as the areas cover all displays. With neither, the earlier areas
    // stay.
    const window = this.#pet.current ?? this.#liveMainWindow();
    // A window that closes meanwhile knows no displays.
    this.#areas = (await window?.workAreas().catch(() => undefined)) ?? this.#areas;
  }
}
