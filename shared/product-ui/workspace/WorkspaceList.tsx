/*
 * Shows workspaces as a listbox with one active option, which keys or the pointer move and which
 * Enter or a click picks. Typing narrows `found`, and `active` is worked out anew from `found` and
 * `chosen` on each render, so the highlight cannot rest on a hidden entry. The options themselves
 * take no focus: it belongs to the search field where there is one, otherwise to the list.
 * Whichever it is gets `control`, which handles the keys and names the active option through
 * `aria-activedescendant`.
 */
import { nameMatchesQuery, type Translate } from "@corvane/localization";
import Check from "lucide-react/icons/check";
import Search from "lucide-react/icons/search";
import { useEffect, useId, useRef, useState, type KeyboardEvent } from "react";
import { Avatar } from "../components/identity/Avatar.tsx";
import { isComposing } from "../components/forms/composition.ts";
import { Input } from "../components/forms/Input.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";

export interface WorkspaceEntry {
  readonly id: string;
  readonly name: string;
  readonly roleLabel?: string;
  readonly avatarUrl?: string | undefined;
}

interface WorkspaceListProps {
  readonly workspaces: readonly WorkspaceEntry[];
  readonly currentWorkspaceId?: string | undefined;
  /** The one that is being opened. */
  readonly openingId?: string | undefined;
  readonly onSelect: (workspaceId: string) => void;
  readonly translate: Translate;
  readonly className?: string;
}

/** More than anybody takes in at a glance. */
const SEARCHED_FROM = 8;

/**
 * Each step takes the active index and the last one and returns the next, with the arrows wrapping
 * around. With three entries `last` is 2, so ArrowDown at 2 gives 0 and ArrowUp at 0 gives 2.
 */
const steps: Readonly<Record<string, (at: number, last: number) => number>> = {
  ArrowDown: (at, last) => (at === last ? 0 : at + 1),
  ArrowUp: (at, last) => (at <= 0 ? last : at - 1),
  Home: () => 0,
  End: (_, last) => last,
};

/** The workspaces to choose from: with the arrow keys and Enter, and by a part of the name where they are many. */
export function WorkspaceList({
  workspaces,
  currentWorkspaceId,
  openingId,
  onSelect,
  translate: t,
  className = "",
}: WorkspaceListProps) {
  // Prefixes the element ids, so that two lists on one page do not share any.
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useState("");
  // In small letters like the names it is matched with, so that case makes no difference.
  const wanted = query.trim().toLowerCase();
  const found = workspaces.filter(({ name }) => nameMatchesQuery(name.toLowerCase(), wanted));
  // The property gives only the starting value: when it changes later, the check mark moves but
  // the highlight stays.
  const [chosen, setChosen] = useState(currentWorkspaceId);
  // Falls back to the first match when the chosen entry is filtered out, and is undefined when
  // nothing matches. `chosen` is kept meanwhile, so emptying the query can bring the earlier
  // highlight back.
  const active = found.find((workspace) => workspace.id === chosen) ?? found[0];

  // Arrow keys can move the highlight out of the visible part of the list; `nearest` scrolls no
  // further than needed, and not at all for an option already in view.
  useEffect(() => {
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }, [active?.id]);

  const searched = workspaces.length >= SEARCHED_FROM;
  // Without a search field nothing here takes the focus by itself, and the arrow keys would not
  // reach the list.
  useEffect(() => {
    if (!searched) list.current?.focus();
  }, [searched]);

  const control = {
    "aria-activedescendant": active && `${id}-${active.id}`,
    onKeyDown(event: KeyboardEvent) {
      // During composition Enter and the arrows belong to the input method, and without an active
      // option there is nothing to move from or to open.
      if (isComposing(event) || !active) return;
      const step = steps[event.key];
      // `active` is taken from `found`, so `indexOf` does find it, and `found` has at least one
      // entry here.
      if (step) setChosen(found[step(found.indexOf(active), found.length - 1)]?.id);
      else if (event.key === "Enter") onSelect(active.id);
      else return;
      // Reached only for keys handled above: the cursor in the search field and the scroll
      // position stay put, while other keys keep their usual effect.
      event.preventDefault();
    },
  };
  return (
    <div className={`flex min-h-0 flex-col ${className}`}>
      {searched && (
        <div className="relative mb-2 shrink-0">
          <Search aria-hidden="true" className="absolute top-2.5 left-2.5 size-4 text-muted" />
          <Input
            role="combobox"
            aria-expanded
            aria-controls={`${id}-list`}
            autoFocus
            aria-label={t("desktop.workspace.search")}
            placeholder={t("desktop.workspace.search")}
            className="pl-8.5"
            spellCheck={false}
            value={query}
            onChange={(event) => setQuery(event.target.value)}
            {...control}
          />
        </div>
      )}
      <div
        ref={list}
        id={`${id}-list`}
        role="listbox"
        aria-label={t("desktop.workspace.choose")}
        className="-mx-1 min-h-0 overflow-y-auto px-1 py-0.5 outline-none"
        {...(!searched && { tabIndex: 0, ...control })}
      >
        {found.map((workspace) => (
          <div
            key={workspace.id}
            id={`${id}-${workspace.id}`}
            role="option"
            aria-selected={workspace === active}
            aria-current={workspace.id === currentWorkspaceId || undefined}
            className="flex min-h-11 items-center gap-3 rounded-md px-2 py-1.5 aria-selected:bg-fill"
            onPointerMove={() => setChosen(workspace.id)}
            onClick={() => onSelect(workspace.id)}
          >
            <Avatar name={workspace.name} src={workspace.avatarUrl} shape="square" />
            <span className="min-w-0 grow">
              <span className="block truncate font-medium">{workspace.name}</span>
              {workspace.roleLabel !== undefined && (
                <span className="block truncate text-xs text-muted">{workspace.roleLabel}</span>
              )}
            </span>
            <Mark opening={workspace.id === openingId} current={workspace.id === currentWorkspaceId} />
          </div>
        ))}
      </div>
      <p role="status" className="text-center text-muted empty:hidden">
        {found.length === 0 && t("desktop.workspace.noneFound")}
      </p>
    </div>
  );
}

/**
 * The spinner takes the place of the check mark, so the current workspace shows no check while it
 * is being opened.
 */
function Mark({ opening, current }: { readonly opening: boolean; readonly current: boolean }) {
  if (opening) return <Spinner className="size-4 text-muted" />;
  return current && <Check aria-hidden="true" className="size-4 shrink-0 text-accent-ink" />;
}
