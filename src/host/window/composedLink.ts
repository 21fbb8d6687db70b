import { createTranslator, matchLocale } from "@corvane/localization";
import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";

const MAX_SHOWN = 600;

/** Asks before a preview's link is opened that only its script knows: the address may carry what it has read. */
export async function confirmComposedLink(
  { application, dialogs }: Pick<DesktopShell, "application" | "dialogs">,
  parent: ShellWindow,
  url: string,
): Promise<boolean> {
  const t = createTranslator(matchLocale(application.preferredLanguages()));
  const open = t("desktop.workbench.preview.composedLink");
  const chosen = await dialogs.message({
    parent,
    kind: "warning",
    title: open,
    message: t("desktop.workbench.preview.composedLinkReason"),
    detail: url.length > MAX_SHOWN ? `${url.slice(0, MAX_SHOWN)}…` : url,
    buttons: [open, t("common.cancel")],
    defaultButton: 1,
    cancelButton: 1,
  });
  return chosen === 0;
}
