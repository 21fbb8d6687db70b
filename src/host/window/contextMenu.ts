import type { Translate } from "@corvane/localization";
import type {
  ContextMenuRequest,
  DesktopShell,
  MenuItem,
  ShellWindow,
} from "../../../platform/desktop-shell/index.ts";
import { isSafeExternalUrl } from "../../main/shell/externalUrls.ts";
import { editItem } from "./menu.ts";

interface LinkActions {
  open(url: string, opener?: string): void;
  copy(url: string): void;
}

type Target = Omit<ContextMenuRequest, "x" | "y">;

export function contextMenuItems(target: Target, t: Translate, link: LinkActions): readonly MenuItem[] {
  const { editable, linkUrl } = target;
  const items: MenuItem[] = [];
  if (editable && target.canCut) items.push(editItem("cut", t));
  if (target.canCopy && target.selectedText.trim()) items.push(editItem("copy", t));
  if (editable && target.canPaste) items.push(editItem("paste", t));
  if (editable && target.canSelectAll) items.push(editItem("select-all", t));
  if (!isSafeExternalUrl(linkUrl)) return items;
  if (items.length > 0) items.push("separator");
  items.push(
    { label: t("desktop.native.context.openLink"), click: () => link.open(linkUrl, target.linkOpener) },
    { label: t("desktop.native.context.copyLink"), click: () => link.copy(linkUrl) },
  );
  return items;
}

export function installContextMenu(
  { clipboard, menus }: Pick<DesktopShell, "clipboard" | "menus">,
  window: ShellWindow,
  t: Translate,
  openLink: LinkActions["open"],
): void {
  const copy = (url: string) => void clipboard.writeText(url).catch(() => undefined);
  window.page.on("context-menu", ({ x, y, ...target }) => {
    const items = contextMenuItems(target, t, { open: openLink, copy });
    if (items.length > 0) menus.popup(window, items, { x, y });
  });
}
