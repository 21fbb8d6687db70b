/*
 * Tests which companion windows exist, for whom, and where they stand, using fake windows that
 * record their bounds and messages. `open` builds a manager whose dependencies are all fakes and
 * returns handles to look into them; the tests drive it with `reconcile`, which takes the current
 * sign-in state, and then emit window events by hand. The last test calls the placement functions
 * directly, without a manager.
 */
import { expect, test } from "vitest";
import type { MenuItem } from "../../../../platform/desktop-shell/index.ts";
import type { DigitalCompanionSnapshot } from "../../../shared/digitalCompanion/types.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import { fakeWindow } from "../../testing/fakeShell.ts";
import type { SurfaceOptions } from "../../window/surfaceWindow.ts";
import { ShellDigitalCompanionWindowManager } from "./manager.ts";
import { chatBounds, movedPetBounds, previewBounds } from "./placement.ts";

const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 };
const SECOND = { x: 1920, y: 0, width: 1280, height: 720 };
const PROFILE = { name: "Aurora", mission: "Help", personality: "calm", avatar: "sprout" };

function open(enabled = true) {
  // Keeps destroyed windows too, so its length tells how many were ever opened, while `live`
  // leaves them out.
  const opened: (ReturnType<typeof fakeWindow> & { surface: string })[] = [];
  const updates: object[] = [];
  // A promise stored under a workspace holds up the loading of its companion; the others load at
  // once.
  const loads = new Map<string, Promise<unknown>>();
  let menu: readonly MenuItem[] = [];
  const snapshot = (workspaceId: string) =>
    ({ workspaceId, enabled, ...PROFILE }) as unknown as DigitalCompanionSnapshot;
  const manager = new ShellDigitalCompanionWindowManager({
    companion: {
      load: async (workspaceId) => {
        await loads.get(workspaceId);
        return snapshot(workspaceId);
      },
      // Records the change but goes on answering with the original `enabled`.
      update: async (workspaceId, update) => {
        updates.push(update);
        return snapshot(workspaceId);
      },
    },
    open: async ({ surface, created, ...options }: SurfaceOptions) => {
      const window = Object.assign(fakeWindow(options), { surface });
      opened.push(window);
      created?.(window);
      return window;
    },
    menus: { popup: (_window, items) => void (menu = items) },
    mainWindow: () => fakeWindow(),
    openApplication: () => undefined,
    configure: () => undefined,
  });
  // The kind of window is the third part of the surface's name between dashes.
  const live = () => opened.filter(({ destroyed }) => !destroyed).map(({ surface }) => surface.split("-")[2]);
  // The latest one, as an earlier window of the same kind may have been destroyed.
  const windowOf = (name: string) => opened.findLast(({ surface }) => surface.endsWith(name))!;
  return { manager, opened, updates, loads, live, windowOf, menu: () => menu };
}

const signedIn = (actorId: string, workspaceId = "design"): DesktopAuthState => ({
  ...testSignedInState([workspaceId]),
  actorId,
  currentWorkspaceId: workspaceId,
});

test("each member's windows go with them, and the latest change of workspace counts", async () => {
  const { manager, loads, live, opened } = open();
  await manager.reconcile(signedIn("ann"));
  await manager.openChat("design");
  await manager.openPreview("design", { kind: "file", name: "a.md", path: "a.md" });
  expect(live()).toEqual(["pet", "chat", "preview"]);
  // The same state again must not open anything: there are still three windows.
  await manager.reconcile(signedIn("ann"));
  expect(opened).toHaveLength(3);

  const slow = Promise.withResolvers<void>();
  loads.set("slow", slow.promise);
  const overtaken = manager.reconcile(signedIn("ben", "slow"));
  // Checked before the new member's companion has loaded: the previous member's windows don't wait
  // for that.
  expect(live()).toEqual([]);
  await manager.reconcile(signedIn("ben", "sales"));
  // The overtaken load ends last, and must neither add a second figure nor make "slow" the current
  // workspace.
  slow.resolve();
  await overtaken;
  expect(live()).toEqual(["pet"]);
  await expect(manager.openChat("slow")).rejects.toThrow("DIGITAL_COMPANION_WINDOW_SCOPE_DENIED");
  await manager.reconcile({ authenticated: false });
  expect(live()).toEqual([]);
});

test("a companion that isn't shown has no chat", async () => {
  const { manager, live } = open(false);
  await manager.reconcile(signedIn("ann"));
  expect(live()).toEqual([]);
  await expect(manager.openChat("design")).rejects.toThrow("DIGITAL_COMPANION_DISABLED");
  // This one throws at once instead of rejecting, hence the wrapping function.
  expect(() => manager.minimizeChatWindow()).toThrow("DIGITAL_COMPANION_WINDOW_UNAVAILABLE");
});

test("the chat follows the figure, and has its size again after it was maximised", async () => {
  const { manager, windowOf } = open();
  await manager.reconcile(signedIn("ann"));
  await manager.openChat("design");
  const [pet, chat] = [windowOf("pet"), windowOf("chat")];
  // 24 pixels from the right and bottom edges: 1920 - 148 - 24 = 1748 and 1080 - 178 - 24 = 878.
  expect(pet.bounds).toEqual({ x: 1748, y: 878, width: 148, height: 178 });
  manager.movePet("design", { x: 900, y: 400 });
  // Left of the figure with a gap of 10, so 900 - 10 - 420 = 470, and centred on its height: 400 +
  // 89 - 280 = 209.
  expect(chat.bounds).toEqual({ x: 470, y: 209, width: 420, height: 560 });

  // The user resizes the chat; this size has to survive the maximising below.
  chat.emit("bounds", (chat.bounds = { x: 300, y: 200, width: 500, height: 600 }));
  expect(manager.toggleChatMaximize()).toEqual({ maximized: true });
  // The fake window doesn't report this by itself, so the test emits what a real one would.
  chat.emit("maximize");
  chat.emit("bounds", (chat.bounds = SCREEN));
  manager.movePet("design", { x: 800, y: 400 });
  // Moving the figure leaves a maximised chat alone, but its new place counts afterwards: 800 - 10
  // - 500 = 290 and 489 - 300 = 189.
  expect(chat.bounds).toEqual(SCREEN);
  manager.toggleChatMaximize();
  chat.emit("unmaximize");
  expect(chat.bounds).toEqual({ x: 290, y: 189, width: 500, height: 600 });
  expect(chat.sent.map(([, state]) => state)).toEqual([{ maximized: true }, { maximized: false }]);
});

test("the figure's menu hides it, and changes nothing else of the companion", async () => {
  const { manager, windowOf, menu, updates } = open();
  await manager.reconcile(signedIn("ann"));
  windowOf("pet").page.emit("context-menu", { x: 5, y: 5 } as never);
  const hide = menu()[2];
  if (typeof hide === "object") hide.click?.();
  // The click gives no promise to wait for, so the updates are polled. The whole profile is sent
  // along with `enabled`.
  await expect.poll(() => updates).toEqual([{ enabled: false, ...PROFILE }]);
});

test("windows stay on the screen that the figure is on", () => {
  const areas = [SCREEN, SECOND];
  const pet = { x: 10, y: 500, width: 148, height: 178 };
  // Where there is no room on its left, the chat covers the figure.
  expect(chatBounds(areas, pet, { width: 420, height: 560 })).toMatchObject({ x: 8, y: 309 });
  // At 1900 most of the figure's width, 128 of 148, is on the second screen, so it goes there, 8
  // pixels from the edge: 1920 + 8.
  expect(movedPetBounds(areas, { x: 1900, y: 400 })).toMatchObject({ x: 1928, y: 400 });
  expect(movedPetBounds(areas, { x: -400, y: -90 })).toMatchObject({ x: 8, y: 8 });
  const small = { x: 0, y: 0, width: 400, height: 480 };
  // A window too large for the screen shrinks to leave 8 pixels on each side, so 400 - 16 = 384;
  // the preview leaves 16, so 400 - 32 = 368.
  expect(chatBounds([small], pet, { width: 420, height: 560 })).toMatchObject({ width: 384, height: 464 });
  expect(previewBounds([small], pet)).toEqual({ x: 16, y: 16, width: 368, height: 448 });
});
