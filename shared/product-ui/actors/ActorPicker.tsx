/*
 * Lets the user pick actors in a popover with a few of each category, or in the larger
 * ActorBrowser. The view state says which of the two is open, and opening takes a snapshot of
 * recent actors and of the selection that keeps the list steady. Typed text goes into a query over
 * all categories, whose groups pass through useRecentActors and become rows, then choices. Picks
 * from either view go through change, which remembers new actors before it calls onChange. The
 * selection itself belongs to the parent.
 */
import type { ActorOption } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import type { WorkActor } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import CircleDashed from "lucide-react/icons/circle-dashed";
import { useState, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { ChoiceList } from "../components/forms/Combobox.tsx";
import { useFieldControl } from "../components/forms/Field.tsx";
import { pickerTriggerClass } from "../components/forms/Select.tsx";
import { cn } from "../components/cn.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../components/overlays/Popover.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { ActorAvatar } from "./ActorAvatar.tsx";
import { ActorBrowser } from "./ActorBrowser.tsx";
import { actorKey, useRecentActors, type ActorGroup } from "./recentActors.ts";
import { includesActor, pickActor, type ActorSelection } from "./selection.ts";

/**
 * Per category, so three categories bring up to 18 actors, besides recent ones.
 */
const QUICK_PAGE_SIZE = 6;
/**
 * One constant instead of a new array on each render, so the hook gets the same reference while
 * nothing has loaded.
 */
const NO_GROUPS: readonly ActorGroup[] = [];

export interface ActorPickerProps extends ActorSelection {
  /** Names the picker and its dialog, such as "Assignee". */
  readonly label: string;
  readonly onChange: (actors: ActorOption[]) => void;
  /** A button to open it with, in place of the field. */
  readonly trigger?: ReactNode;
  /** Offers nobody under this name, such as "Unassigned". */
  readonly clearLabel?: string | undefined;
  /** Not even nobody has been chosen yet. */
  readonly isUndecided?: boolean;
  /** Offered where there is nobody but members. */
  readonly onCreateAgent?: () => void;
  /**
   * Opens the dialog at once; the quick query then stays disabled.
   */
  readonly openInMore?: boolean;
  /** Confirming the extended view returns to the quick one. */
  readonly keepOpenOnMoreConfirm?: boolean;
  readonly disabled?: boolean;
}

/** Picks members, agents, digital employees or squads: a few of each at once, or all of them in a dialog. */
export function ActorPicker(props: ActorPickerProps) {
  const { label, categories, selected, multiple, cacheKey, clearLabel, loadPage, onChange } = props;
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  const field = useFieldControl();
  // Undefined while the picker is closed.
  const [view, setView] = useState<"quick" | "more">();
  // Taken on opening and not updated by picks in the quick view. The history is part of the
  // query's key, so if it followed each remembered actor, every pick would load the list again.
  const [opening, setOpening] = useState({ history: [] as readonly WorkActor[], selected });
  const [text, setText] = useState("");
  // Trimmed, so that "an" and "an " are the same query.
  const query = text.trim();

  const found = useQuery({
    key: ["actors", "quick", cacheKey, categories, query, opening.history],
    enabled: view === "quick",
    keepPrevious: true,
    async load() {
      // One failing category must not take the others with it: what succeeded is shown, and the
      // failure appears only as incomplete.
      const pages = await Promise.allSettled(
        categories.map(async (category) => {
          // Recent actors are asked for only without a search text, each from their own category.
          const recentIds = opening.history
            .filter(({ type }) => type === category && !query)
            .map(({ id }) => id);
          const page = await loadPage({
            category,
            query,
            locale,
            page: 1,
            pageSize: QUICK_PAGE_SIZE,
            recentIds,
          });
          // Recent actors may already be on the page: items A and B with recent B and C give A, B,
          // C.
          const recent = (page.recent ?? []).filter((actor) => !includesActor(page.items, actor));
          return { type: category, actors: [...page.items, ...recent] };
        }),
      );
      const groups = pages.flatMap((page) => (page.status === "fulfilled" ? [page.value] : []));
      // The query goes along with its answer, as with keepPrevious the data may belong to an
      // earlier text. If two of three categories loaded, 2 < 3 makes it incomplete.
      return { query, groups, incomplete: groups.length < pages.length };
    },
  });
  const { groups, refresh, remember } = useRecentActors(found.data?.groups ?? NO_GROUPS);

  // Clears the text both ways, so no search is left over at the next opening. The snapshot is
  // renewed only on opening.
  const changeOpen = (open: boolean) => {
    setText("");
    if (open) setOpening({ history: refresh(), selected });
    setView(open ? (props.openInMore ? "more" : "quick") : undefined);
  };
  const change = (actors: ActorOption[]) => {
    // Only actors that were not selected before are remembered; "selected" is still the old value
    // here.
    for (const actor of actors) if (!includesActor(selected, actor)) remember(actor);
    onChange(actors);
  };

  // Until the server has responded, Enter must not pick somebody who matched only the previous text.
  const matches = ({ name }: ActorOption) =>
    found.data?.query === query || nameMatchesQuery(name.toLowerCase(), query.toLowerCase());
  // Who was selected on opening stays on top, so that rows do not move under the pointer.
  const pinned = query ? [] : opening.selected;
  // Pinned actors are taken out of the groups below, or they would appear twice. While something
  // is searched nobody is pinned, so selected actors show up among the matches.
  const rows = [
    ...pinned.map((actor) => ({ actor, group: t("actorPicker.selected") })),
    ...groups.flatMap(({ type, actors }) =>
      actors
        .filter((actor) => !includesActor(pinned, actor) && matches(actor))
        .map((actor) => ({
          actor,
          group: t(type === "RECENT" ? "actorPicker.recent" : `actorPicker.type.${type}`),
        })),
    ),
  ];
  // The value is the actor's key, by which onPick finds the row again.
  const choices = rows.map(({ actor, group }) => ({
    value: actorKey(actor),
    label: actor.name,
    icon: <ActorAvatar actor={actor} />,
    ...(actor.isViewer && { description: t("actorPicker.viewer") }),
    disabled: actor.disabled,
    group,
  }));
  const { onCreateAgent } = props;
  // Compared with false, because undefined means that nothing has loaded yet. A failed category
  // also rules it out, since there could be agents in it.
  const hasOnlyMembers =
    !query &&
    found.data?.incomplete === false &&
    found.data.groups.every(({ type, actors }) => type === "MEMBER" || actors.length === 0);
  // Its empty value belongs to no actor, so picking it finds no row and passes on an empty list.
  const nobody = {
    value: "",
    label: clearLabel ?? "",
    icon: <CircleDashed className="size-5 p-0.5 text-muted" />,
  };

  // With nobody selected, [""] marks the "nobody" entry as chosen; isUndecided passes an empty
  // list instead, so that nothing is marked. ActorBrowser is mounted only in the "more" view and
  // therefore starts each time from the current selection.
  return (
    <>
      <Popover modal open={view === "quick"} onOpenChange={changeOpen}>
        <PopoverTrigger disabled={props.disabled}>
          {props.trigger ?? (
            <button type="button" aria-label={label} {...field} className={pickerTriggerClass("default")}>
              {selected.length === 1 && selected[0] && <ActorAvatar actor={selected[0]} />}
              <span className={cn("grow truncate", selected.length === 0 && "text-muted")}>
                {format.list(selected.map(({ name }) => name)) || (clearLabel ?? t("common.select"))}
              </span>
            </button>
          )}
        </PopoverTrigger>
        <PopoverContent aria-label={label} className="actor-picker-quick flex flex-col p-0">
          <ChoiceList
            choices={clearLabel && !query ? [nobody, ...choices] : choices}
            selected={selected.length > 0 || props.isUndecided ? selected.map(actorKey) : [""]}
            loading={found.isFetching}
            onSearch={setText}
            onPick={(value) => {
              const actor = rows.find((row) => actorKey(row.actor) === value)?.actor;
              change(actor ? pickActor(selected, actor, multiple) : []);
              // Stays open for further picks if several are allowed, but closes after "nobody".
              if (!multiple || !actor) changeOpen(false);
            }}
            footer={
              // The list would take Enter for its highlighted row.
              <div className="grid" onKeyDown={(event) => event.key === "Enter" && event.stopPropagation()}>
                {found.data?.incomplete && (
                  <Button
                    tone="ghost"
                    className="justify-start text-sm text-danger-ink"
                    onClick={found.refetch}
                  >
                    {t("actorPicker.loadFailed")} · {t("common.retry")}
                  </Button>
                )}
                {onCreateAgent && hasOnlyMembers && (
                  <Button
                    tone="ghost"
                    className="justify-start font-normal"
                    onClick={() => {
                      changeOpen(false);
                      onCreateAgent();
                    }}
                  >
                    {t("agents.create.title")}
                  </Button>
                )}
                <Button tone="ghost" className="justify-start font-normal" onClick={() => setView("more")}>
                  {t("actorPicker.more")}
                </Button>
              </div>
            }
          />
        </PopoverContent>
      </Popover>
      {view === "more" && (
        <ActorBrowser
          {...props}
          title={label}
          onClose={() => changeOpen(false)}
          onConfirm={(actors) => {
            change(actors);
            setText("");
            // The quick view may stay open, so those just confirmed are pinned in place of the
            // earlier ones. The history is kept, as changeOpen is not called here.
            setOpening({ ...opening, selected: actors });
            setView(props.keepOpenOnMoreConfirm ? "quick" : undefined);
          }}
        />
      )}
    </>
  );
}
