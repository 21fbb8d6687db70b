/*
 * Answers a page's request for display media with a message box that has one button for each
 * offered source. A request gets through only from the main window's page, after a user gesture,
 * for video and with no other box open. The sources are then listed, sorted and cut, and the
 * pressed button is mapped back by its index; a refusal, a cancelled box and a failure all give
 * undefined.
 */
import { createTranslator, type Locale } from "@corvane/localization";
import type {
  DisplaySource,
  ShellDialogs,
  ShellDisplayMedia,
  ShellWindow,
} from "../../../../platform/desktop-shell/index.ts";

const MAX_VISIBLE_SOURCES = 24;
const MAX_LABEL = 80;

export interface DisplayMediaOptions {
  readonly displayMedia: ShellDisplayMedia;
  readonly dialogs: Pick<ShellDialogs, "message">;
  readonly locale: () => Locale;
  readonly mainWindow: () => ShellWindow | undefined;
}

const isScreen = ({ id }: DisplaySource) => id.startsWith("screen:");

/** Screens before windows, each by name. */
const prioritizeSources = (sources: readonly DisplaySource[]): DisplaySource[] =>
  sources
    .toSorted(
      (one, other) => Number(isScreen(other)) - Number(isScreen(one)) || one.name.localeCompare(other.name),
    )
    .slice(0, MAX_VISIBLE_SOURCES);

/** As the buttons of a message box, in which a single ampersand would mark an access key. */
function uniqueLabels(sources: readonly DisplaySource[]): string[] {
  const counts = new Map<string, number>();
  return sources.map(({ id, name }) => {
    // Runs before the cut, so the limit of 80 counts a doubled ampersand as two. A name of nothing
    // but control characters ends up empty and gives way to the ID.
    const plain = name.replace(/\p{Cc}/gu, " ").replaceAll("&", "&&");
    const label = plain.trim().slice(0, MAX_LABEL) || id;
    const count = (counts.get(label) ?? 0) + 1;
    counts.set(label, count);
    // Two sources named "Notes" become "Notes" and "Notes (2)".
    return count === 1 ? label : `${label} (${count})`;
  });
}

async function selectDisplaySource(
  { displayMedia, dialogs, locale }: DisplayMediaOptions,
  parent: ShellWindow,
): Promise<DisplaySource | undefined> {
  const all = await displayMedia.sources();
  const shown = prioritizeSources(all);
  if (shown.length === 0) return undefined;
  const t = createTranslator(locale());
  const chosen = await dialogs.message({
    parent,
    kind: "info",
    title: t("workflowRecorder.sourcePicker.title"),
    message: t("workflowRecorder.sourcePicker.message"),
    detail:
      all.length > shown.length
        ? t("workflowRecorder.sourcePicker.limited", { count: shown.length })
        : t("workflowRecorder.sourcePicker.detail"),
    buttons: [...uniqueLabels(shown), t("common.cancel")],
    defaultButton: 0,
    cancelButton: shown.length,
  });
  // Buttons and `shown` share their order. Cancel has the index one past the last source, so it
  // reads undefined.
  return shown[chosen];
}

/** Lets the user choose what the main window's page films, where the web view doesn't do so itself. */
export function installWorkflowRecorderDisplayMediaHandler(options: DisplayMediaOptions): void {
  let isPicking = false;
  options.displayMedia.handle(async ({ page, userGesture, video }) => {
    const window = options.mainWindow();
    if (isPicking || !userGesture || !video || !window || window.destroyed || page !== window.page)
      return undefined;
    // Set before the first await, so a second request can't slip in while the sources are being
    // listed.
    isPicking = true;
    try {
      return await selectDisplaySource(options, window);
    } catch {
      return undefined;
    } finally {
      isPicking = false;
    }
  });
}
