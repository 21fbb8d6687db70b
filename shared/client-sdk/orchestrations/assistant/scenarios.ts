/*
 * Defines what requests about scenarios may contain and checks unknown values against it. Each
 * validator hands a schema, the value and its own error code to `parse`, so callers can tell which
 * input was refused. The request types are inferred from the schemas, which keeps both in step.
 * Wrapping a schema in `z.lazy` delays building it until it is first needed, and the pure
 * annotation lets bundlers drop it when unused.
 */
import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { parse } from "../../validation/parse.ts";
import { boundedString, count, integer, trimmed, uuid } from "../../validation/schemas.ts";
import type { NumberedOrchestrationPage } from "../productRecords.ts";
import { MAX_BUILD_PROMPT_LENGTH } from "./build.ts";

/** Described processes that members can start from. Administrators curate them. */

export const scenarioPageRequest = /* @__PURE__ */ z.lazy(() =>
  z.strictObject({
    page: integer(1),
    pageSize: integer(1, 100),
    query: z.optional(boundedString(200)),
  }),
);
export type ScenarioPageRequest = Readonly<z.output<typeof scenarioPageRequest>>;

export const scenarioInput = /* @__PURE__ */ z.lazy(() =>
  z.strictObject({
    /** Of an existing scenario, with the version that was edited. */
    id: z.optional(uuid),
    version: z.optional(count),
    title: trimmed(120),
    prompt: trimmed(MAX_BUILD_PROMPT_LENGTH),
    locale: z.enum(supportedLocales),
  }),
);
/**
 * Strict objects refuse unknown keys, so a field added to the form must be added to the schema as
 * well.
 */
export type ScenarioInput = Readonly<z.output<typeof scenarioInput>>;

/** Changes the catalogue as a whole: the order in which members see the scenarios, or which of them they see. */
export const scenarioCatalogCommand = /* @__PURE__ */ z.lazy(() =>
  z.discriminatedUnion("type", [
    z.strictObject({ type: z.literal("MOVE"), scenarioId: uuid, before: z.nullable(uuid) }),
    z.strictObject({ type: z.literal("SET_VISIBLE"), scenarioId: uuid, visible: z.boolean() }),
  ]),
);
/**
 * Narrow on `type` before reading the rest: `before` exists only on "MOVE" and may be null,
 * `visible` only on "SET_VISIBLE".
 */
export type ScenarioCatalogCommand = Readonly<z.output<typeof scenarioCatalogCommand>>;

/**
 * `visible` is absent from `ScenarioInput`, so saving can't carry it; it has its own catalogue
 * command.
 */
export interface AssistantScenario {
  readonly id: string;
  readonly version: number;
  readonly title: string;
  readonly prompt: string;
  readonly visible: boolean;
}
export type ScenarioPage = NumberedOrchestrationPage<AssistantScenario>;

export const validateOrchestrationScenarioPageRequest = (value: unknown): ScenarioPageRequest =>
  parse(scenarioPageRequest, value, "ORCHESTRATION_SCENARIO_PAGE_INVALID");
export const validateOrchestrationScenarioCatalogCommand = (value: unknown): ScenarioCatalogCommand =>
  parse(scenarioCatalogCommand, value, "ORCHESTRATION_SCENARIO_COMMAND_INVALID");
export const validateOrchestrationScenarioSaveInput = (value: unknown): ScenarioInput =>
  parse(scenarioInput, value, "ORCHESTRATION_SCENARIO_INVALID");
export const validateOrchestrationScenarioId = (value: unknown): string =>
  parse(uuid, value, "ORCHESTRATION_SCENARIO_ID_INVALID");
export const validateOrchestrationScenarioVersion = (value: unknown): number =>
  parse(count, value, "ORCHESTRATION_SCENARIO_VERSION_INVALID");
