/*
 * Shows a dialog in which actors are searched, filtered by category, organization or creator, and
 * chosen across pages. One state object holds the filters, the page and a draft of the selection.
 * The request is derived from it on each render and is part of the query's key, so a changed
 * filter asks for another page. The draft leaves the dialog only through onConfirm; closing
 * discards it.
 */
import { buildParentTree, type TreeNode } from "@corvane/client-sdk/memberships/parentTree.ts";
import type { Organization } from "@corvane/client-sdk/memberships/records.ts";
import type { ActorOption } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import Check from "lucide-react/icons/check";
import { useState } from "react";
import { cn } from "../components/cn.ts";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { RemovableChip } from "../components/feedback/RemovableChip.tsx";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { ChoiceRow } from "../components/forms/choice.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { NumberedPagination } from "../components/lists/NumberedPagination.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { menuItemClass } from "../components/overlays/menuClasses.ts";
import { useQuery } from "../data/useQuery.ts";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { ActorAvatar } from "./ActorAvatar.tsx";
import { actorKey } from "./recentActors.ts";
import { includesActor, pickActor, resetActorPicker, type ActorSelection } from "./selection.ts";

const PAGE_SIZE = 20;
/**
 * Categories that can be narrowed by organization; the tree is shown for these alone.
 */
const IN_ORGANIZATIONS = ["MEMBER", "DIGITAL_EMPLOYEE", "SQUAD"] as const;
/**
 * Categories for which "created by me" is offered and sent.
 */
const WITH_CREATOR = ["AGENT", "DIGITAL_EMPLOYEE", "SQUAD"] as const;
const rowClass = cn(menuItemClass, "hover:bg-fill focus-visible:bg-fill disabled:opacity-45");

interface TreeProps {
  readonly nodes: readonly TreeNode<Pick<Organization, "id" | "name">>[];
  /**
   * Empty for the entry that stands for all organizations.
   */
  readonly activeId: string;
  readonly onPick: (id: string) => void;
}

/**
 * Calls itself for the children, handing activeId and onPick down unchanged. Each nested list is
 * indented by its own padding, so depth needs no counting.
 */
const OrganizationTree = ({ nodes, ...shared }: TreeProps) => (
  <ul className="[&_ul]:pl-3">
    {nodes.map(({ id, name, children }) => (
      <li key={id}>
        <button
          type="button"
          aria-pressed={id === shared.activeId}
          className={cn(rowClass, "aria-pressed:bg-accent-soft aria-pressed:text-accent-ink")}
          onClick={() => shared.onPick(id)}
        >
          <span className="truncate">{name}</span>
        </button>
        {children.length > 0 && <OrganizationTree nodes={children} {...shared} />}
      </li>
    ))}
  </ul>
);

interface ActorBrowserProps extends ActorSelection {
  readonly title: string;
  readonly onConfirm: (actors: ActorOption[]) => void;
  readonly onClose: () => void;
}

/** The picker's extended view: one category at a time, page by page. Open while it is mounted. */
export function ActorBrowser(props: ActorBrowserProps) {
  const { title, categories, multiple, cacheKey, loadPage, loadOrganizations, onConfirm, onClose } = props;
  const t = useTranslate();
  const locale = useLocale();
  // The props are read only on the first render. Later changes to them do not touch the draft, so
  // a fresh start needs a new mount.
  const [state, setState] = useState(() => resetActorPicker(props));
  const { category, selection, query, page } = state;
  // Page 1 stands before the change, so a new query or category starts at the first page, while a
  // change that names a page wins: { page: 3 } leads to page 3. The selection is kept, which lets
  // actors be gathered from several searches.
  const filter = (change: Partial<typeof state>) => setState({ ...state, page: 1, ...change });
  // Bypasses filter, since choosing somebody must not lead back to page 1.
  const pick = (actor: ActorOption) =>
    setState({ ...state, selection: pickActor(selection, actor, multiple) });

  const organizations = useQuery({
    key: ["actors", "organizations"],
    load: async () => (await loadOrganizations?.()) ?? [],
    enabled: loadOrganizations !== undefined,
  });
  // Also empty while the organizations are loading, if there is no loader, or if none exist. The
  // navigation is then left out.
  const tree = isOneOf(category, IN_ORGANIZATIONS) ? buildParentTree(organizations.data ?? [], locale) : [];
  // The chosen organization stays in the state but counts only while a tree is shown. Going from
  // squads to agents drops it from the request, and going back applies it again.
  const organizationId = tree.length > 0 ? state.organizationId : undefined;
  const hasCreator = isOneOf(category, WITH_CREATOR);
  // Filters that don't apply are left out altogether. The empty id of "all organizations" is falsy
  // and so adds nothing, and createdByMe stays in the state unsent where the category has no
  // creator. The message for an empty list reads this object too: it says "no results" if
  // something narrows the list, and "nothing to choose" otherwise.
  const request = {
    category,
    query,
    locale,
    page,
    pageSize: PAGE_SIZE,
    ...(organizationId && { organizationId, includeDescendants: true }),
    ...(hasCreator && state.createdByMe && { createdByMe: true }),
  };
  // The whole request is in the key, so whatever alters it, down to the page or the locale, makes
  // another query. cacheKey tells apart pickers that would send equal requests to different
  // loaders.
  const found = useQuery({
    key: ["actors", "page", cacheKey, request],
    load: () => loadPage(request),
    keepPrevious: true,
  });

  // With multiple choice an empty selection can be confirmed, which is how everybody is removed; a
  // single choice needs somebody. Enter in the search field is stopped because in a form it would
  // submit. The chips pass true to pickActor even for a single choice, since removing relies on
  // its way of treating several. They show the whole draft, also actors that are not on the
  // current page. Until a first answer is there, the pagination counts 0.
  return (
    <FormDialog
      size="large"
      title={title}
      submitLabel={t("common.confirm")}
      submitDisabled={!multiple && selection.length === 0}
      onSubmit={() => onConfirm(selection)}
      onClose={onClose}
    >
      <div className="actor-picker-dialog grid grid-cols-1 gap-3">
        <div className="flex flex-wrap items-center gap-2">
          <SearchField
            className="w-40 grow"
            placeholder={t("actorPicker.search")}
            value={query}
            onValueChange={(text) => filter({ query: text })}
            onKeyDown={(event) => event.key === "Enter" && event.preventDefault()}
          />
          {categories.length > 1 && (
            <SegmentedControl
              aria-label={t("actorPicker.category")}
              value={category}
              choices={categories.map((type) => ({ value: type, label: t(`actorPicker.type.${type}`) }))}
              onValueChange={(type) => filter({ category: type })}
            />
          )}
          {hasCreator && (
            <Checkbox checked={state.createdByMe} onCheckedChange={(createdByMe) => filter({ createdByMe })}>
              {t("actorPicker.createdByMe")}
            </Checkbox>
          )}
        </div>
        <div className="flex h-80 rounded-lg border border-line">
          {tree.length > 0 && (
            <nav
              aria-label={t("actorPicker.organizations")}
              className="w-52 shrink-0 overflow-y-auto border-r border-line p-1"
            >
              <OrganizationTree
                nodes={[{ id: "", name: t("actorPicker.allOrganizations"), children: [] }, ...tree]}
                activeId={organizationId ?? ""}
                onPick={(id) => filter({ organizationId: id })}
              />
            </nav>
          )}
          <div className="min-w-0 grow overflow-y-auto p-1">
            <AsyncView query={found}>
              {({ items }) =>
                items.length === 0 ? (
                  <p className="py-10 text-center text-muted">
                    {t(
                      query || request.organizationId || request.createdByMe
                        ? "common.noResults"
                        : "common.nothingToChoose",
                    )}
                  </p>
                ) : (
                  items.map((actor) => (
                    <button
                      key={actorKey(actor)}
                      type="button"
                      aria-pressed={includesActor(selection, actor)}
                      disabled={actor.disabled}
                      className={cn(rowClass, "group")}
                      onClick={() => pick(actor)}
                    >
                      <ActorAvatar actor={actor} size="small" />
                      <ChoiceRow
                        choice={{
                          value: actor.id,
                          label: actor.name,
                          description: [actor.isViewer && t("actorPicker.viewer"), actor.description]
                            .filter(Boolean)
                            .join(" · "),
                        }}
                      />
                      <Check
                        aria-hidden="true"
                        className="invisible size-3.5 shrink-0 text-accent-ink group-aria-pressed:visible"
                      />
                    </button>
                  ))
                )
              }
            </AsyncView>
          </div>
        </div>
        <NumberedPagination
          page={page}
          pageSize={PAGE_SIZE}
          pageSizes={[]}
          total={found.data?.total ?? 0}
          onChange={(paging) => filter({ page: paging.page })}
        />
        <div role="group" aria-label={t("actorPicker.selected")} className="flex min-h-7 flex-wrap gap-1.5">
          {selection.map((actor) => (
            <RemovableChip
              key={actorKey(actor)}
              removeLabel={t("actorPicker.remove", { name: actor.name })}
              onRemove={() => setState({ ...state, selection: pickActor(selection, actor, true) })}
            >
              <ActorAvatar actor={actor} />
              <span className="truncate">{actor.name}</span>
            </RemovableChip>
          ))}
        </div>
      </div>
    </FormDialog>
  );
}
