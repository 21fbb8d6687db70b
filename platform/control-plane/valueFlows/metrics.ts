import { amountIn } from "@corvane/client-sdk/text/amounts.ts";
import { dateIn } from "@corvane/client-sdk/usage/reportQuery.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import type { ValueFlowMetricSnapshot } from "@corvane/client-sdk/valueFlows/records.ts";
import { foldText } from "../agents/services.ts";
import type { ControlPlane } from "../module.ts";
import type { PublishedFlow } from "./store.ts";

export const createSamples = `
  CREATE TABLE value_flow_samples (
    position INTEGER PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    published_id TEXT NOT NULL,
    local_date TEXT NOT NULL,
    metric_id TEXT NOT NULL,
    value REAL NOT NULL
  ) STRICT;
  CREATE INDEX value_flow_samples_of_workspace ON value_flow_samples (workspace_id);
  CREATE INDEX value_flow_samples_of_flow ON value_flow_samples (published_id, local_date, metric_id)`;

const MAX_SNAPSHOTS = 2000;
/** Sums of larger ones could become infinite. */
const MAX_VALUE = 1e15;

/** As in "2.5 hours" and "45 分钟". */
const UNIT_WORD = /(?<=\d)\s*\p{L}+\.?$/u;

/** "1.250" and "1.250 Stück", which are more than a thousand wherever decimals come after a comma. */
const GROUPED_WITH_POINT = /^([-+]?[1-9]\d{0,2})\.(\d{3})(?:\s*\p{Script=Latin}+\.?)?$/u;
const DECIMAL_COMMA_ZONES =
  /^Europe\/(?!Dublin|Gibraltar|Guernsey|Isle_of_Man|Jersey|London|Malta|Vaduz|Zurich)/;

function readNumber(text: string, timeZone: string): number {
  const grouped = DECIMAL_COMMA_ZONES.test(timeZone) && GROUPED_WITH_POINT.exec(text);
  if (grouped) return Number(`${grouped[1]}${grouped[2]}`);
  const amount = amountIn(text);
  return Number.isNaN(amount) ? amountIn(text.replace(UNIT_WORD, "")) : amount;
}

function toNumber(value: unknown, timeZone: string): number | undefined {
  const text = isString(value) ? readNumber(value.trim(), timeZone) : Number.NaN;
  const number = typeof value === "number" ? value : text;
  return Math.abs(number) <= MAX_VALUE ? number : undefined;
}

/** People type the names; one that is another metric's own is left to that. */
function enteredUnder(
  entered: Readonly<Record<string, unknown>>,
  name: string,
  names: readonly string[],
): unknown {
  if (Object.hasOwn(entered, name)) return entered[name];
  const isMeant = (key: string) => foldText(key) === foldText(name) && !names.includes(key);
  return Object.entries(entered).find(([key]) => isMeant(key))?.[1];
}

/** Whatever number people enter under a metric's name, as an input or as evidence, is a sample of it. */
export function recordSamples(
  plane: ControlPlane,
  { id, workspaceId, metrics, timeZone }: PublishedFlow,
  entered: Readonly<Record<string, unknown>>,
): void {
  const date = dateIn(timeZone, new Date(plane.now()), 0);
  const names = metrics.map(({ name }) => name);
  for (const { id: metricId, name } of metrics) {
    const value = toNumber(enteredUnder(entered, name, names), timeZone);
    if (value === undefined) continue;
    plane.sql.run`INSERT INTO value_flow_samples (workspace_id, published_id, local_date, metric_id, value)
      VALUES (${workspaceId}, ${id}, ${date}, ${metricId}, ${value})`;
  }
}

const columns = { SUM: "total", AVERAGE: "average", LATEST: "latest" } as const;

/** The newest days, as many as a client accepts. */
export function dailyMetrics(plane: ControlPlane, flow: PublishedFlow): ValueFlowMetricSnapshot[] {
  const aggregations = new Map(flow.metrics.map(({ id, aggregation }) => [id, aggregation]));
  const projectedAt = new Date(plane.now()).toISOString();
  // SQLite takes `latest` from the row that has the greatest position.
  return plane.sql.all`SELECT local_date, metric_id, count(*) AS samples, sum(value) AS total,
      avg(value) AS average, value AS latest, max(position)
    FROM value_flow_samples WHERE published_id = ${flow.id}
    GROUP BY local_date, metric_id ORDER BY local_date DESC, metric_id LIMIT ${MAX_SNAPSHOTS}`.map((row) => {
    const metricId = String(row["metric_id"]);
    return {
      publishedId: flow.id,
      metricId,
      localDate: String(row["local_date"]),
      timeZone: flow.timeZone,
      value: Number(row[columns[aggregations.get(metricId) ?? "SUM"]]),
      sampleCount: Number(row["samples"]),
      projectedAt,
    };
  });
}
