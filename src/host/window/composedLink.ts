import { createTranslator, matchLocale } from "@corvane/localization";
import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";

const REASONS = {
  agent: "desktop.workbench.composedLinkReason",
  preview: "desktop.workbench.preview.composedLinkReason",
} as const;

/** What the user has seen and opened tells nobody more a second time. */
const opened = new Set<string>();

/** Asks before a link is opened whose address only an agent, or a preview's script, knows: it may carry what they have read. */
export async function confirmComposedLink(
  { application, dialogs }: Pick<DesktopShell, "application" | "dialogs">,
  parent: ShellWindow,
  url: string,
  composer: keyof typeof REASONS,
): Promise<boolean> {
  if (opened.has(url)) return true;
  const t = createTranslator(matchLocale(application.preferredLanguages()));
  const open = t("desktop.workbench.preview.composedLink");
  const chosen = await dialogs.message({
    parent,
    kind: "warning",
    title: open,
    message: t(REASONS[composer]),
    // Whole, as what it gives away may stand at its end.
    detail: url,
    buttons: [open, t("common.cancel")],
    defaultButton: 1,
    cancelButton: 1,
  });
  if (chosen !== 0) return false;
  opened.add(url);
  return true;
}
