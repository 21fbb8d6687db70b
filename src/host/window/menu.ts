/*
 * Holds the table of the application's own menu commands and builds the translated menu bar from
 * it. A row's command is also the key by which the bar picks it, and a click hands that command to
 * the dispatch function given at installation. Editing entries carry a role and a label instead of
 * a click handler, so they never pass through dispatch. Labels are translated while the bar is
 * built, so another language needs another installation.
 */
import type { MessageKey, Translate } from "@corvane/localization";
import type { MenuItem, MenuRole, ShellMenus } from "../../../platform/desktop-shell/index.ts";
import type { ShellCommand } from "../../shared/shell/types.ts";

interface MenuCommand {
  readonly command: ShellCommand;
  readonly labelKey: MessageKey;
  readonly accelerator?: string;
}

/**
 * The literal types are kept on purpose: DesktopMenuCommand is derived from these rows, so
 * removing one that the bar still uses fails to compile. A new row shows up in the bar only once
 * an item for it is added below.
 */
export const desktopMenu = [
  { command: "tab.new", labelKey: "desktop.native.menu.newTab", accelerator: "CmdOrCtrl+T" },
  { command: "tab.close", labelKey: "desktop.native.menu.closeTab", accelerator: "CmdOrCtrl+W" },
  { command: "tab.next", labelKey: "desktop.native.menu.nextTab", accelerator: "Ctrl+Tab" },
  { command: "tab.previous", labelKey: "desktop.native.menu.previousTab", accelerator: "Ctrl+Shift+Tab" },
  {
    command: "overlay.workspace",
    labelKey: "desktop.native.menu.switchWorkspace",
    accelerator: "CmdOrCtrl+K",
  },
  { command: "view.immersive", labelKey: "desktop.native.menu.immersive" },
  { command: "app.check-updates", labelKey: "desktop.native.menu.checkUpdates" },
] as const satisfies readonly MenuCommand[];

type DesktopMenuCommand = (typeof desktopMenu)[number]["command"];

/**
 * The keys are menu roles, checked against MenuRole, and they limit which roles editItem accepts.
 */
const editLabels = {
  undo: "desktop.native.edit.undo",
  redo: "desktop.native.edit.redo",
  cut: "desktop.native.edit.cut",
  copy: "desktop.native.edit.copy",
  paste: "desktop.native.edit.paste",
  "select-all": "desktop.native.edit.selectAll",
} as const satisfies Partial<Record<MenuRole, MessageKey>>;

/**
 * There is no click handler here; the role tells the shell what the entry does.
 */
export const editItem = (role: keyof typeof editLabels, t: Translate): MenuItem => ({
  role,
  label: t(editLabels[role]),
});

/** The menu bar. Commands go to the window that installed it last. */
export function installApplicationMenu(
  menus: ShellMenus,
  platform: NodeJS.Platform,
  t: Translate,
  dispatch: (command: ShellCommand) => void,
): void {
  const commands = new Map<DesktopMenuCommand, MenuCommand>(desktopMenu.map((row) => [row.command, row]));
  const item = (command: DesktopMenuCommand): MenuItem => {
    // The cast holds because the map is filled from the same rows that DesktopMenuCommand is
    // derived from, so a lookup always finds one.
    const { labelKey, accelerator } = commands.get(command) as MenuCommand;
    // The accelerator key is left out altogether when a row has none, as with view.immersive,
    // instead of being set to undefined.
    return { label: t(labelKey), click: () => dispatch(command), ...(accelerator ? { accelerator } : {}) };
  };
  // Added on macOS only, where the first menu of the bar belongs to the application. Elsewhere the
  // bar starts with the file menu and has no about or quit entry.
  const application: MenuItem = {
    label: "Corvane",
    submenu: [
      { role: "about", label: t("desktop.native.menu.about") },
      "separator",
      { role: "quit", label: t("desktop.native.menu.quit") },
    ],
  };
  menus.setApplicationMenu([
    ...(platform === "darwin" ? [application] : []),
    { label: t("desktop.native.menu.file"), submenu: [item("tab.new"), item("tab.close")] },
    {
      label: t("desktop.native.menu.edit"),
      submenu: [
        editItem("undo", t),
        editItem("redo", t),
        "separator",
        editItem("cut", t),
        editItem("copy", t),
        editItem("paste", t),
        "separator",
        editItem("select-all", t),
      ],
    },
    {
      label: t("desktop.native.menu.navigation"),
      submenu: [item("tab.previous"), item("tab.next"), item("overlay.workspace")],
    },
    { label: t("desktop.native.menu.view"), submenu: [item("view.immersive")] },
    { label: t("desktop.native.menu.help"), submenu: [item("app.check-updates")] },
  ]);
}
