/// <reference lib="esnext.temporal" />
import {
  parseModelPricingSettings,
  type ModelPricingSettings,
} from "@corvane/client-sdk/modelProviders/pricing.ts";
import { listConfigurations } from "../models/configurations.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";

interface HourRow {
  readonly hour: string;
  readonly provider: string;
  readonly modelProvider: string | null;
  readonly model: string;
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly elapsedMillis: number;
}

function readWindow(from: string, to: string, timeZone: string) {
  try {
    const [start, end] = [Temporal.Instant.from(from), Temporal.Instant.from(to)];
    start.toZonedDateTimeISO(timeZone);
    return {
      start: start.toString({ smallestUnit: "millisecond" }),
      end: end.toString({ smallestUnit: "millisecond" }),
    };
  } catch {
    throw new ApiError(400, "REQUEST_INVALID");
  }
}

/** Executions count in the hour of their start, at today's prices. */
export function runtimeUsage(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  runtimeId: string,
  ...[from, to, timeZone]: [from: string, to: string, timeZone: string]
) {
  const { start, end } = readWindow(from, to, timeZone);
  const rows = plane.sql
    .all`SELECT substr(record ->> 'startedAt', 1, 13) AS hour, record ->> 'provider' AS provider,
      record ->> 'modelProvider' AS modelProvider, coalesce(record ->> 'model', '') AS model,
      total(record ->> '$.usage.inputTokens') AS inputTokens, total(record ->> '$.usage.outputTokens') AS outputTokens,
      round(1000 * total(unixepoch(coalesce(record ->> 'finishedAt', record ->> 'lastActivityAt'), 'subsec')
        - unixepoch(record ->> 'startedAt', 'subsec'))) AS elapsedMillis
    FROM executions WHERE runtime_id = ${runtimeId} AND record ->> 'startedAt' BETWEEN ${start} AND ${end}
    GROUP BY 1, 2, 3, 4 ORDER BY 1` as unknown as HourRow[];
  const pricings = new Map<string, ModelPricingSettings>(
    listConfigurations(plane, caller, "CHAT").map(({ provider, settings }) => [
      provider,
      parseModelPricingSettings(settings["modelPricing"] ?? ""),
    ]),
  );
  const toolHours = rows.map(({ hour, modelProvider, ...used }) => {
    const local = Temporal.Instant.from(`${hour}:00Z`).toZonedDateTimeISO(timeZone);
    const {
      mode,
      inputPerMillion = 0,
      outputPerMillion = 0,
    } = pricings.get(modelProvider ?? "")?.[used.model] ?? {};
    const unpricedTokens = mode === "PRICED" || mode === "FREE" ? 0 : used.inputTokens + used.outputTokens;
    return {
      ...used,
      localDate: local.toPlainDate().toString(),
      localHour: local.hour,
      offset: local.offset,
      cost: (used.inputTokens * inputPerMillion + used.outputTokens * outputPerMillion) / 1_000_000,
      unpricedTokens,
      costComplete: unpricedTokens === 0,
    };
  });
  const sum = (key: "inputTokens" | "outputTokens" | "elapsedMillis" | "cost" | "unpricedTokens") =>
    toolHours.reduce((total, hour) => total + hour[key], 0);
  return {
    runtimeId,
    totalTokens: sum("inputTokens") + sum("outputTokens"),
    elapsedMillis: sum("elapsedMillis"),
    cost: sum("cost"),
    unpricedTokens: sum("unpricedTokens"),
    costComplete: sum("unpricedTokens") === 0,
    unpricedModels: [...new Set(toolHours.filter((hour) => !hour.costComplete).map(({ model }) => model))],
    toolHours,
  };
}
