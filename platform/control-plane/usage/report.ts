/*
 * Builds the usage report of a workspace: totals, days, a ranked page of entities, the place of a
 * chosen one and the models without a price. usageReport reads the sums by day and by subject. It
 * applies the same filters to both, for the entity in SQL on the days and in memory on the
 * subjects. rank then groups the subjects by entity, and the reader from entityReader names them.
 */
import type { UnpricedModel, UsageDay, UsageReport } from "@corvane/client-sdk/usage/report.ts";
import type { UsageAttribution, UsageReportQuery } from "@corvane/client-sdk/usage/reportQuery.ts";
import { modelLabels } from "../models/labels.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";
import { entityReader } from "./names.ts";
import {
  addUp,
  entityOf,
  figuresOf,
  selectUsage,
  totalTokens,
  type Range,
  type SubjectSums,
  type Sums,
} from "./sums.ts";

const DAY_MS = 86_400_000;

/**
 * The SQL counterpart of entityOf. Both must give the same id for a subject, or the days would
 * cover other calls than the rows.
 */
const entityColumns: Readonly<Record<UsageAttribution, Fragment>> = {
  ORIGIN: fragment`actor_id`,
  AGENT: fragment`worker_id`,
  PROJECT: fragment`project_id`,
  RUNTIME: fragment`runtime_id`,
  MODEL: fragment`provider || '/' || model`,
};

/**
 * Adds the days without usage as zeros, since the database returns none for them.
 */
function everyDay({ from, to }: Range, used: readonly (Sums & { readonly date: string })[]): UsageDay[] {
  const byDate = new Map(used.map((day) => [day.date, day]));
  // Dates alone are parsed as UTC, where no day is longer or shorter for a clock change. The end
  // is excluded: 2026-05-01 to 2026-05-08 makes 7 days.
  const length = (Date.parse(to) - Date.parse(from)) / DAY_MS;
  return Array.from({ length }, (_, index) => {
    const date = new Date(Date.parse(from) + index * DAY_MS).toISOString().slice(0, 10);
    return { date, ...figuresOf(byDate.get(date) ?? addUp([])) };
  });
}

function unpricedModels(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  used: readonly SubjectSums[],
): UnpricedModel[] {
  const labelOf = modelLabels(plane, caller);
  const unpriced = used.filter(({ unpricedTokens }) => unpricedTokens > 0);
  // The same model occurs in a subject for each actor, agent or project that used it, so the parts
  // are added up before sorting.
  return [...Map.groupBy(unpriced, entityOf.MODEL).values()]
    .map((parts) => {
      const [{ provider, model }] = parts as [SubjectSums];
      return { provider, model: labelOf(provider, model).name, tokens: addUp(parts).unpricedTokens };
    })
    .toSorted((one, other) => other.tokens - one.tokens);
}

const measures: Readonly<Record<UsageReportQuery["sort"], (used: Sums) => number>> = {
  cost: ({ cost }) => cost,
  tokens: totalTokens,
  time: ({ elapsedMillis }) => elapsedMillis,
};

/**
 * Ties go to the entity with more tokens and then to the lower id. That makes the order definite,
 * so that no row shows up on two pages.
 */
function rank(
  used: readonly SubjectSums[],
  attribution: UsageAttribution,
  { sort, direction }: Pick<UsageReportQuery, "sort" | "direction">,
): { readonly id: string; readonly used: Sums }[] {
  const measure = measures[sort];
  // Turns the chosen measure alone; the tie-breakers keep their direction. For costs of 3 and 1,
  // descending gives -1 × (3 - 1) = -2, and 3 comes first.
  const sign = direction === "asc" ? 1 : -1;
  return [...Map.groupBy(used, entityOf[attribution])]
    .map(([id, parts]) => ({ id, used: addUp(parts) }))
    .toSorted(
      (one, other) =>
        sign * (measure(one.used) - measure(other.used)) ||
        totalTokens(other.used) - totalTokens(one.used) ||
        (one.id < other.id ? -1 : 1),
    );
}

export async function usageReport(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  query: UsageReportQuery,
): Promise<UsageReport> {
  const { attribution, module, entityId = "", source, page, pageSize } = query;
  const usage = await selectUsage(plane, caller, query);
  const isFromSource = source === "ALL" ? undefined : fragment`source = ${source}`;
  // Not yet narrowed to the entity, as its place can be told only among all the others.
  const all = usage.bySubject(isFromSource);
  const isEntity = module !== "ALL" && fragment`${entityColumns[module]} = ${entityId}`;
  // Without a filter this passes undefined, which lets byDay use the smaller table of whole days.
  // TRUE fills the gap when there is an entity but no source.
  const days = usage.byDay(
    isEntity ? fragment`${isFromSource ?? fragment`TRUE`} AND ${isEntity}` : isFromSource,
  );
  const used = module === "ALL" ? all : all.filter((subject) => entityOf[module](subject) === entityId);

  const read = entityReader(plane, caller, attribution);
  const search = query.search.trim().toLowerCase();
  const entities = rank(used, attribution, query);
  // An entity without a name matches no search. Names are read for all entities here, but without
  // a search just for those on the page.
  const found =
    search === "" ? entities : entities.filter(({ id }) => read(id).name?.toLowerCase().includes(search));
  // The search narrows the rows and their count, not the totals or days. The place is always
  // counted from the highest, whichever way the rows are sorted, and skips usage without an
  // entity. An entity that has no usage gets place 0, from an index of -1.
  return {
    attribution,
    totals: figuresOf(addUp(days)),
    days: everyDay(query, days),
    rows: found
      .slice((page - 1) * pageSize, page * pageSize)
      .map((entity) => ({ ...read(entity.id), ...figuresOf(entity.used) })),
    total: found.length,
    ranking:
      module === "ALL"
        ? []
        : [
            {
              ...entityReader(plane, caller, module)(entityId),
              place:
                rank(all, module, { ...query, direction: "desc" })
                  .filter(({ id }) => id !== "")
                  .findIndex(({ id }) => id === entityId) + 1,
            },
          ],
    unpricedModels: unpricedModels(plane, caller, used),
  };
}
