import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import type {
  MentionCategory,
  WorkbenchMentionCandidate,
  WorkbenchMentionGroup,
} from "@corvane/client-sdk/messages/mentionTokens.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { MentionRosterEntry } from "@corvane/client-sdk/workItems/collaboration.ts";
import type { MentionRoster } from "@corvane/product-ui/composer/suggestions.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { useQuery, type AsyncState } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useMemo } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

const ROSTER = ["workbenchMentions", "roster"] as const;
const DIRECTORY = ["workbenchMentions", "directory"] as const;

async function loadDigitalEmployeeMentionCandidates(agents: DesktopBridgeApi["agents"], workspaceId: string) {
  const query = { pageSize: 50, query: "", segment: "ALL", availability: "ALL", sort: "NAME" } as const;
  const employees = new Map<string, Agent>();
  for (let page = 1, lastPage = 1; page <= lastPage; page += 1) {
    const { items, totalPages } = await agents.loadDigitalEmployeePage(workspaceId, { ...query, page });
    for (const item of items) if (item.lifecycle === "ACTIVE") employees.set(item.id, item);
    lastPage = totalPages;
  }
  return [...employees.values()];
}

/** In the roster's order, then the directory's. The directory's fields are newer. */
function mergeDigitalEmployeeMentionCandidates(
  ...sources: readonly (readonly WorkbenchMentionCandidate[])[]
) {
  const merged = new Map<string, WorkbenchMentionCandidate>();
  for (const candidate of sources.flat())
    merged.set(candidate.id, { ...merged.get(candidate.id), ...candidate });
  return [...merged.values()];
}

/** A source that has failed offers nothing, not what it knew before. */
function sourceOf<Data>({ data, error, isFetching }: AsyncState<Data>) {
  if (error !== undefined) return [undefined, isFetching ? "loading" : "error"] as const;
  return [data, data === undefined ? "loading" : "ready"] as const;
}

/** Who can be mentioned in the composer. Digital employees come from two sources, so either may fail. */
export function useDesktopWorkbenchMentions(): MentionRoster {
  const { workItems, agents } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const t = useTranslate();
  const invalidate = useInvalidate();
  const [roster, rosterState] = sourceOf(
    useQuery({ key: ROSTER, load: () => workItems.loadMentionRoster(workspaceId) }),
  );
  const [directory, directoryState] = sourceOf(
    useQuery({ key: DIRECTORY, load: () => loadDigitalEmployeeMentionCandidates(agents, workspaceId) }),
  );

  return useMemo(() => {
    type Kind = Pick<WorkbenchMentionGroup, "type" | "category">;
    const candidates = (kind: Kind, entries: readonly MentionRosterEntry[] = []) =>
      entries.map(({ id, name, avatarObjectId, onlineState, roleTitle }): WorkbenchMentionCandidate => {
        const avatarUrl = avatarObjectId?.trim() ? inlineContentUrl(workspaceId, avatarObjectId) : undefined;
        return {
          id,
          name,
          ...kind,
          ...present({ avatarUrl, onlineState, roleTitle: roleTitle || undefined }),
        };
      });
    const group = (label: string, kind: Kind, entries?: readonly MentionRosterEntry[]) => ({
      label,
      ...kind,
      values: candidates(kind, entries),
    });
    const employee = { type: "AGENT", category: "DIGITAL_EMPLOYEE" } as const;
    const employees = mergeDigitalEmployeeMentionCandidates(
      candidates(employee, roster?.digitalEmployees),
      candidates(employee, directory),
    );
    return {
      mentionGroups: [
        group(t("quickActions.agents"), { type: "AGENT" }, roster?.agents),
        group(t("quickActions.squads"), { type: "SQUAD" }, roster?.squads),
        { label: t("desktop.workbench.digitalEmployees"), ...employee, values: employees },
        group(t("quickActions.orchestrations"), { type: "ORCHESTRATION" }, roster?.orchestrations),
      ],
      mentionLoadStates: {
        AGENT: rosterState,
        SQUAD: rosterState,
        ORCHESTRATION: rosterState,
        DIGITAL_EMPLOYEE: employees.length > 0 ? "ready" : directoryState,
      },
      onOpenMentionMenu: () => void invalidate(ROSTER, DIRECTORY),
      onRetryMentionCategory: (category: MentionCategory) =>
        void invalidate(category === "DIGITAL_EMPLOYEE" ? DIRECTORY : ROSTER),
    };
  }, [roster, rosterState, directory, directoryState, workspaceId, t, invalidate]);
}
