import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import type { ControlPlaneClient } from "../../controlPlane/client.ts";
import {
  todayBriefExecutionCommand,
  withBriefProgress,
  type TodayBriefExecutionCommand,
  type TodayBriefExecutionProgress,
  type TodayBriefExecutionState,
} from "../../controlPlane/operations/todayBriefExecutions.ts";
import { strongVersion } from "../../validation/entityTag.ts";
import { parse } from "../../validation/parse.ts";
import { count, identifier, uuid } from "../../validation/schemas.ts";
import { BRIEF_EDITIONS, type TodayBriefEditionKind } from "../briefBatches.ts";
import type { TodayBriefAgentConsent } from "./agentHistory.ts";
import type { TodayBriefExecution } from "./execution.ts";
import { briefExecutionRefSchema, type TodayBriefExecutionRef } from "./executionRef.ts";

export const briefExecutionOpening = z.lazy(() =>
  z.strictObject({
    kind: z.enum(BRIEF_EDITIONS),
    localDate: z.string().check(z.regex(/^\d{4}-\d\d-\d\d$/)),
    locale: z.enum(supportedLocales),
    /** This computer's own id: it goes on at once with what it had begun before a restart. */
    desktopId: identifier,
    /** "resume" also goes on with a stopped or failed one; "restart" begins anew. */
    mode: z.optional(z.enum(["resume", "restart"])),
  }),
);
export type TodayBriefExecutionOpening = z.infer<typeof briefExecutionOpening>;

export type OpenedTodayBriefExecution =
  | {
      readonly outcome: "opened";
      readonly ref: TodayBriefExecutionRef;
      readonly state: TodayBriefExecutionState;
    }
  /** Another desktop composes it, at least until then. */
  | { readonly outcome: "busy"; readonly leaseUntil: string }
  | { readonly outcome: "ended"; readonly status: "completed" | "failed" | "cancelled" };

/** An edition that is ready, for the one desktop that announces it. */
export interface TodayBriefNotice {
  readonly id: string;
  readonly leaseToken: string;
  readonly leaseUntil: string;
  readonly kind: TodayBriefEditionKind;
  readonly localDate: string;
}

const editionCall = z.lazy(() =>
  z.discriminatedUnion("operation", [
    z.strictObject({ operation: z.literal("open"), input: briefExecutionOpening }),
    z.strictObject({ operation: z.literal("read"), execution: briefExecutionRefSchema }),
    z.strictObject({
      operation: z.literal("update"),
      execution: briefExecutionRefSchema,
      command: todayBriefExecutionCommand,
    }),
    z.strictObject({
      operation: z.literal("agent-history"),
      actorId: identifier,
      /** Gives or withdraws the consent; without it, the call only reads. */
      input: z.optional(z.strictObject({ enabled: z.boolean(), version: count })),
    }),
    z.strictObject({ operation: z.literal("notice-claim") }),
    z.strictObject({
      operation: z.literal("notice-ack"),
      id: uuid,
      input: z.strictObject({ leaseToken: uuid, delivered: z.boolean() }),
    }),
  ]),
);

/** What a page asks of the record of editions. */
export type TodayBriefEditionCall = z.infer<typeof editionCall>;

export const parseTodayBriefEditionCall = (call: unknown): TodayBriefEditionCall =>
  parse(editionCall, call, "TODAY_BRIEF_EDITION_CALL_INVALID");

/** Pages have no say in more than what a call's own operation takes. */
export async function executeTodayBriefEditionCall(
  client: ControlPlaneClient,
  workspaceId: string,
  bearer: string,
  value: unknown,
): Promise<unknown> {
  const call = parseTodayBriefEditionCall(value);
  switch (call.operation) {
    case "open":
      return client.openTodayBriefExecutionV1(workspaceId, call.input, bearer);
    case "read": {
      const { id, leaseToken } = call.execution;
      return client.getTodayBriefExecutionV1(workspaceId, id, leaseToken, bearer);
    }
    case "update": {
      const { id, leaseToken } = call.execution;
      return client.updateTodayBriefExecutionV1(workspaceId, id, leaseToken, call.command, bearer);
    }
    case "agent-history": {
      const { input } = call;
      const { enabled, version } = input
        ? await client.updateBriefAgentHistoryV1(
            workspaceId,
            strongVersion(input.version, "TODAY_BRIEF_EDITION_CALL_INVALID"),
            { enabled: input.enabled },
            bearer,
          )
        : await client.getBriefAgentHistoryV1(workspaceId, bearer);
      return { enabled, version } satisfies TodayBriefAgentConsent;
    }
    case "notice-claim":
      return client.claimTodayBriefNoticeV1(workspaceId, bearer);
    case "notice-ack":
      return client.acknowledgeTodayBriefNoticeV1(workspaceId, call.id, call.input, bearer);
  }
}

/** The page's way to the record: it composes under an execution, and its requests to the host name it. */
export interface TodayBriefEditionPort {
  open(
    opening: TodayBriefExecutionOpening,
  ): Promise<
    | Exclude<OpenedTodayBriefExecution, { outcome: "opened" }>
    | { readonly outcome: "opened"; readonly execution: TodayBriefExecution & PageExecution }
  >;
  /** Whether conversations with other coding agents may feed the brief. Pass the version that the member saw. */
  agentHistory(input?: TodayBriefAgentConsent): Promise<TodayBriefAgentConsent>;
  /** For the runner that announces finished editions. */
  request(call: object): Promise<unknown>;
}

interface PageExecution {
  /** Call after the host has composed: its checkpoints are only in the record. */
  refresh(): Promise<TodayBriefExecutionState>;
}

export function todayBriefEditionPort(
  forward: (call: TodayBriefEditionCall) => Promise<unknown>,
  actorId: string,
): TodayBriefEditionPort {
  function execution(ref: TodayBriefExecutionRef, first: TodayBriefExecutionState) {
    let state = first;
    return {
      ref,
      get state() {
        return state;
      },
      async update(command: TodayBriefExecutionCommand) {
        const progress = await forward({ operation: "update", execution: ref, command });
        state = withBriefProgress(state, command, progress as TodayBriefExecutionProgress);
        return state;
      },
      async refresh() {
        state = (await forward({ operation: "read", execution: ref })) as TodayBriefExecutionState;
        return state;
      },
    };
  }
  return {
    async open(input) {
      const opened = (await forward({ operation: "open", input })) as OpenedTodayBriefExecution;
      if (opened.outcome !== "opened") return opened;
      return { outcome: "opened", execution: execution(opened.ref, opened.state) };
    },
    agentHistory: (input) =>
      forward({
        operation: "agent-history",
        actorId,
        ...(input && { input: { enabled: input.enabled, version: input.version } }),
      }) as Promise<TodayBriefAgentConsent>,
    request: (call) => forward(call as TodayBriefEditionCall),
  };
}
