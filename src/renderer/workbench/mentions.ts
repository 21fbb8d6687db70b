/*
 * Supplies the composer with groups of mention candidates and a load state for each category. One
 * query reads the roster; only when it has failed does a second one walk the directory of digital
 * employees and fill their group alone. Both results are reduced to a pair of data and state,
 * built into groups and ordered for the place that shows them. Opening the menu or retrying a
 * category invalidates the queries behind it.
 */
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import {
  mentionCategory,
  type MentionCategory,
  type WorkbenchMentionCandidate,
  type WorkbenchMentionGroup,
} from "@corvane/client-sdk/messages/mentionTokens.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type {
  MentionRosterEntry,
  MentionRoster as WorkspaceMentionRoster,
} from "@corvane/client-sdk/workItems/collaboration.ts";
import type { Translate } from "@corvane/localization";
import type { Locale } from "@corvane/localization/locales.ts";
import type { MentionRoster } from "@corvane/product-ui/composer/suggestions.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { useQuery, type AsyncState } from "@corvane/product-ui/data/useQuery.ts";
import { untilIdle } from "@corvane/product-ui/data/whenIdle.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useMemo, useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

const ROSTER = ["workbenchMentions", "roster"] as const;
/**
 * The query adds the locale to this key, while the invalidations below name only the common
 * beginning.
 */
const DIRECTORY = ["workbenchMentions", "directory"] as const;

async function loadDigitalEmployeeMentionCandidates(
  agents: DesktopBridgeApi["agents"],
  workspaceId: string,
  locale: Locale,
) {
  const query = {
    locale,
    pageSize: 50,
    query: "",
    segment: "ALL",
    availability: "ALL",
    sort: "NAME",
  } as const;
  // Keyed by id, so an employee who turns up on two pages, as when the list shifts between reads,
  // is offered once: in the first position, with the data read last.
  const employees = new Map<string, Agent>();
  // Starts with one page and then follows the total in each answer: 120 employees at 50 a page
  // take three reads, one after another. A total of 0 ends the loop after the first. One failed
  // read rejects the whole load, so no partial list is returned.
  for (let page = 1, lastPage = 1; page <= lastPage; page += 1) {
    const { items, totalPages } = await agents.loadDigitalEmployeePage(workspaceId, { ...query, page });
    for (const item of items) if (item.lifecycle === "ACTIVE") employees.set(item.id, item);
    lastPage = totalPages;
  }
  return [...employees.values()];
}

/** A source that has failed offers nothing, not what it knew before. */
function sourceOf<Data>({ data, error, isFetching }: AsyncState<Data>) {
  // The error is tested first because data from an earlier success may still be present. While a
  // new attempt runs, the state is "loading" again.
  if (error !== undefined) return [undefined, isFetching ? "loading" : "error"] as const;
  return [data, data === undefined ? "loading" : "ready"] as const;
}

/** By kind, in the order in which the composer lists them. */
export function homeMentionGroups(
  roster: Partial<WorkspaceMentionRoster> | undefined,
  workspaceId: string,
  t: Translate,
): WorkbenchMentionGroup[] {
  type Kind = Pick<WorkbenchMentionGroup, "type" | "category">;
  // `kind` is spread into the group and into each candidate, so the two agree. A missing list
  // gives an empty group, not an absent one.
  const group = (label: string, kind: Kind, entries: readonly MentionRosterEntry[] = []) => ({
    label,
    ...kind,
    values: entries.map(({ id, name, avatarObjectId, onlineState, roleTitle }): WorkbenchMentionCandidate => {
      // An object id of blanks alone counts as no avatar.
      const avatarUrl = avatarObjectId?.trim() ? inlineContentUrl(workspaceId, avatarObjectId) : undefined;
      return { id, name, ...kind, ...present({ avatarUrl, onlineState, roleTitle: roleTitle || undefined }) };
    }),
  });
  return [
    group(t("actorPicker.type.MEMBER"), { type: "MEMBER" }, roster?.members),
    group(t("quickActions.agents"), { type: "AGENT" }, roster?.agents),
    group(
      t("desktop.workbench.digitalEmployees"),
      { type: "AGENT", category: "DIGITAL_EMPLOYEE" },
      roster?.digitalEmployees,
    ),
    group(t("quickActions.squads"), { type: "SQUAD" }, roster?.squads),
    group(t("quickActions.orchestrations"), { type: "ORCHESTRATION" }, roster?.orchestrations),
  ];
}

/**
 * Who can be mentioned in the composer. Where the roster fails, digital employees come from their directory, which
 * takes a read for every fifty. Members do nothing by themselves: a task, a reminder or a text may be about them.
 */
export function useDesktopWorkbenchMentions(place: "workbench" | "home" = "workbench"): MentionRoster {
  const { workItems, agents } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const t = useTranslate();
  const locale = useLocale();
  const invalidate = useInvalidate();
  // The home opens often, and few of its messages mention anybody.
  const [enabled, setEnabled] = useState(place === "workbench");
  const rosterQuery = useQuery({
    key: ROSTER,
    enabled,
    async load() {
      // Part of the load itself, so later reads wait for an idle moment too.
      await untilIdle();
      return workItems.loadMentionRoster(workspaceId);
    },
  });
  const [roster, rosterState] = sourceOf(rosterQuery);
  // False while the roster is still loading, so the directory is not read alongside it.
  const needsDirectory = rosterQuery.error !== undefined;
  const [directory, directoryState] = sourceOf(
    useQuery({
      key: [...DIRECTORY, locale],
      enabled: enabled && needsDirectory,
      load: () => loadDigitalEmployeeMentionCandidates(agents, workspaceId, locale),
    }),
  );

  return useMemo(() => {
    // After a roster failure only digital employees are passed on, and the other four groups come
    // out empty.
    const groups = homeMentionGroups(
      needsDirectory ? { digitalEmployees: directory } : roster,
      workspaceId,
      t,
    );
    // Rearranges the groups for the workbench. A category missing from this list would disappear
    // there but still show at home.
    const inWorkbench = (["AGENT", "SQUAD", "DIGITAL_EMPLOYEE", "ORCHESTRATION", "MEMBER"] as const).flatMap(
      (category) => groups.filter((group) => mentionCategory(group) === category),
    );
    return {
      mentionGroups: place === "home" ? groups : inWorkbench,
      mentionLoadStates: {
        MEMBER: rosterState,
        AGENT: rosterState,
        SQUAD: rosterState,
        ORCHESTRATION: rosterState,
        DIGITAL_EMPLOYEE: needsDirectory ? directoryState : rosterState,
      },
      // At home this enables the queries for the first time; in the workbench they are already
      // enabled and are only invalidated.
      onOpenMentionMenu() {
        setEnabled(true);
        void invalidate(ROSTER, DIRECTORY);
      },
      // Digital employees can come from either source, so both are invalidated; the other
      // categories have only the roster.
      onRetryMentionCategory: (category: MentionCategory) =>
        void (category === "DIGITAL_EMPLOYEE" ? invalidate(ROSTER, DIRECTORY) : invalidate(ROSTER)),
    };
  }, [roster, rosterState, needsDirectory, directory, directoryState, workspaceId, t, invalidate, place]);
}
