/*
 * Shows a palette that searches resources while the user types and lists fitting commands with
 * them. The typed text becomes the query after a short pause, the query is loaded through
 * useQuery, and the entries of all groups are merged into one map from id to action. An answer
 * counts as current only if its query equals the words in the field; until then the earlier
 * results stay visible but can't be opened. An Enter pressed in that time is remembered and opens
 * the first entry once the answer is there.
 */
import {
  MAX_SEARCH_QUERY_LENGTH,
  resourceRoute,
  type NavigationSearchResponse,
  type ResourceReference,
} from "@corvane/client-sdk/navigation/resources.ts";
import { Command } from "cmdk";
import Search from "lucide-react/icons/search";
import { useEffect, useEffectEvent, useState, type KeyboardEvent, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { isComposing } from "../components/forms/composition.ts";
import { useLineGuard } from "../components/forms/Input.tsx";
import { excessError } from "../components/forms/limits.ts";
import { TextProblem } from "../components/forms/TextProblem.tsx";
import { decorativeIcon, type Icon } from "../components/icon.tsx";
import { Dialog, DialogContent, DialogTitle } from "../components/overlays/Dialog.tsx";
import { useReturnFocus } from "../components/overlays/useReturnFocus.ts";
import { highlightSearchMatches } from "../components/text/highlightSearchMatches.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { errorMessage } from "../data/errorMessage.ts";
import { useQuery } from "../data/useQuery.ts";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { RESOURCE_ICONS } from "../navigation/resourceIcons.ts";

/**
 * Each change of the text starts this wait anew, so fast typing leads to one search instead of one
 * for each letter.
 */
const DEBOUNCE_MS = 150;

export interface PaletteCommand {
  readonly id: string;
  readonly label: string;
  readonly icon: Icon;
  readonly run: () => void;
}

export interface ProductSearchCommandProps {
  /** Listed below the results, where their label contains the query. */
  readonly commands: readonly PaletteCommand[];
  /** Lead on to other pages with the same words. */
  readonly otherSearches: (words: string) => readonly PaletteCommand[];
  readonly load: (query: string) => Promise<NavigationSearchResponse>;
  readonly onNavigate: (route: string) => void;
  readonly onClose: () => void;
}

const itemClass =
  "flex min-h-9 cursor-default items-center gap-2.5 rounded-md px-2.5 py-1.5 data-[selected=true]:bg-fill";

/**
 * Gives false for an empty list, so that no heading stands without entries.
 */
const group = (title: string, items: readonly ReactNode[]) =>
  items.length > 0 && (
    <Command.Group key={title} heading={<div className="px-2.5 pt-2 pb-1 text-xs text-muted">{title}</div>}>
      {items}
    </Command.Group>
  );

/** The search palette; mount it to open it. */
export function ProductSearchCommand({
  commands,
  otherSearches,
  load,
  onNavigate,
  onClose,
}: ProductSearchCommandProps) {
  const t = useTranslate();
  const locale = useLocale();
  const [text, setText] = useState("");
  // Text that an input method is still composing is unfinished and must not be searched.
  const [composing, setComposing] = useState(false);
  const [query, setQuery] = useState("");
  const problem = excessError(text, MAX_SEARCH_QUERY_LENGTH, t);
  // While this is true no search is scheduled and the query keeps its last value. It turns false
  // when the composition ends or the text is short enough again, which runs the effect below.
  const isWaiting = composing || problem !== undefined;
  useEffect(() => {
    const timer = isWaiting ? undefined : setTimeout(() => setQuery(text.trim()), DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [text, isWaiting]);

  const { data, error, isFetching, refetch } = useQuery({
    key: ["navigation", "search", query],
    // The query is stored with its answer because keepPrevious can leave the data of an earlier
    // query in place; isOutdated needs to know which one it belongs to.
    load: async () => ({ query, ...(await load(query)) }),
    keepPrevious: true,
    staleMs: 0,
  });
  const returnFocus = useReturnFocus();
  const { results = [], recent = [] } = data ?? {};
  const words = text.trim();
  // Every label contains the empty string, so an empty field lists all commands.
  const matching = commands.filter(({ label }) => label.toLowerCase().includes(words.toLowerCase()));
  const elsewhere = words === "" ? [] : otherSearches(words);
  // Compares with the words in the field, not with the query, so it turns true at the first new
  // letter. With the answer for "pla" shown, typing "plan" makes it outdated before the pause has
  // ended. It is also true before the first answer, when data is undefined.
  const isOutdated = data?.query !== words;
  // A failed search is an answer too, provided that it was for the words now in the field.
  // Otherwise the status line would go on saying that it is loading.
  const isAnswered = !isOutdated || (error !== undefined && query === words);

  // New results start with their first entry selected; Enter must never open one of the previous query.
  const actions = new Map([
    ...(isOutdated ? [] : [...results, ...recent]).map(
      ({ id, type }) => [id, () => onNavigate(resourceRoute(type, id))] as const,
    ),
    ...[...matching, ...elsewhere].map(({ id, run }) => [id, run] as const),
  ]);
  // A Map keeps the order of insertion, so this is the topmost entry: a result, then a recent one,
  // then a command. It is "" when the list is empty.
  const [first = ""] = actions.keys();
  // Identifies the list by its ids and their order. A choice is kept together with this text.
  const among = [...actions.keys()].join();
  const [choice, setChoice] = useState<{ readonly among: string; readonly value: string }>();
  // A choice counts only in the list it was made in. If "b" was chosen among "a,b" and the list
  // becomes "c,b", the selection goes back to the first entry, "c".
  const value = choice?.among === among ? choice.value : first;
  // Closes the palette first and then runs the action. An id that has no action just closes it.
  const choose = (id: string) => {
    onClose();
    actions.get(id)?.();
  };

  /** For which words Enter was pressed before their results came. */
  const [entered, setEntered] = useState<string>();
  // Typing on after Enter changes the words, so the remembered Enter no longer fits and nothing is
  // opened.
  const isAwaited = !isOutdated && entered === words;
  // As an effect event it reads the newest first entry when it runs, without being a dependency.
  // The effect below thus runs when isAwaited changes and not with each change of the list.
  const openBest = useEffectEvent(() => choose(first));
  useEffect(() => {
    if (isAwaited) openBest();
  }, [isAwaited]);
  function onKeyDown(event: KeyboardEvent): void {
    // Enter is left to cmdk once the answer is there, or if the user has moved to an entry other
    // than the first: that one was picked on purpose and opens at once.
    if (event.key !== "Enter" || isComposing(event) || isAnswered || value !== first) return;
    // cmdk skips an event whose default is prevented. Without this it would open the selected
    // entry, for instance a command, before the results have come.
    event.preventDefault();
    setEntered(words);
    // Starts the search without the rest of the pause. Text that is too long isn't sent even on
    // Enter.
    if (!isWaiting) setQuery(words);
  }

  // Marks the words that the shown results were found with, which may differ from those typed
  // since.
  const mark = (part: string) => highlightSearchMatches({ locale, query: data?.query ?? "", text: part });
  const command = ({ id, label, icon }: PaletteCommand) => (
    <Command.Item key={id} value={id} className={itemClass} onSelect={choose}>
      {decorativeIcon(icon, "text-muted")}
      <span className="truncate">{label}</span>
    </Command.Item>
  );
  // Outdated entries are disabled because they are missing from `actions`, so selecting one would
  // close the palette and lead nowhere.
  const resource = ({ id, type, title }: ResourceReference, time: string, snippet?: string) => (
    <Command.Item key={id} value={id} disabled={isOutdated} className={itemClass} onSelect={choose}>
      {decorativeIcon(RESOURCE_ICONS[type], "text-muted")}
      <span className="min-w-0 grow">
        <span className="block truncate">{mark(title)}</span>
        {snippet && <span className="block truncate text-sm text-muted">{mark(snippet)}</span>}
      </span>
      <RelativeTime value={time} className="shrink-0 text-xs text-muted" />
    </Command.Item>
  );

  // The dialog is open for as long as it is mounted, so a change of its state can only mean
  // closing. The filter of cmdk is off because it would match the text against the item values,
  // which are ids here. The retry button stops its key events, as Enter on it would otherwise
  // reach the palette's handler as well.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        className="mt-[14vh] max-h-[72vh] max-w-160 [&>button]:top-2.5 [&>button]:right-3"
        onCloseAutoFocus={(event) => {
          // The page that was chosen may have taken the focus already.
          if (document.activeElement === document.body) returnFocus(event);
          else event.preventDefault();
        }}
      >
        <DialogTitle className="sr-only">{t("quickActions.searchTitle")}</DialogTitle>
        <Command
          loop
          shouldFilter={false}
          vimBindings={false}
          label={t("quickActions.searchTitle")}
          value={value}
          onValueChange={(next) => setChoice({ among, value: next })}
          onKeyDown={onKeyDown}
          className="flex min-h-0 flex-col"
        >
          <div className="flex shrink-0 items-center gap-2.5 border-b border-line pr-12 pl-4 text-muted">
            {isFetching ? <Spinner /> : <Search aria-hidden="true" className="size-4 shrink-0" />}
            <Command.Input
              placeholder={t("quickActions.searchPlaceholder")}
              {...useLineGuard({})}
              className="h-12 w-full text-ink outline-none placeholder:text-muted/80"
              value={text}
              onValueChange={setText}
              onCompositionStart={() => setComposing(true)}
              onCompositionEnd={() => setComposing(false)}
            />
            {problem !== undefined && <TextProblem text={problem} />}
          </div>
          {error !== undefined && (
            <Alert
              className="mx-1.5 mt-1.5"
              action={
                <Button size="compact" onClick={refetch} onKeyDown={(event) => event.stopPropagation()}>
                  {t("common.retry")}
                </Button>
              }
            >
              {errorMessage(error, { fallback: "quickActions.searchFailed" }, t)}
            </Alert>
          )}
          {results.length + recent.length + matching.length === 0 && error === undefined && (
            <p role="status" className="px-8 pt-5 pb-3 text-center text-balance text-muted">
              {t(isAnswered ? "quickActions.searchEmpty" : "common.loading")}
            </p>
          )}
          <Command.List
            label={t("quickActions.searchResults")}
            // The arrow keys also show the line below the last result.
            className="max-h-104 min-h-0 scroll-pt-1.5 scroll-pb-11 overflow-y-auto p-1.5"
          >
            {group(
              t("quickActions.searchResults"),
              results.map((each) => resource(each, each.updatedAt, each.snippet)),
            )}
            {data?.hasMore && !isOutdated && (
              <p className="px-2.5 py-2 text-sm text-muted">{t("common.moreResults")}</p>
            )}
            {group(
              t("quickActions.searchRecent"),
              recent.map((each) => resource(each, each.accessedAt)),
            )}
            {group(t("quickActions.searchCommands"), matching.map(command))}
            {group(t("quickActions.searchOther"), elsewhere.map(command))}
          </Command.List>
          <p
            aria-hidden="true"
            className="flex shrink-0 gap-4 border-t border-line px-4 py-2 text-xs text-muted"
          >
            <span>↑↓ {t("quickActions.searchHint.select")}</span>
            <span>Enter {t("common.open")}</span>
            <span>Esc {t("common.close")}</span>
          </p>
        </Command>
      </DialogContent>
    </Dialog>
  );
}
