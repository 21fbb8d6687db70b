import * as z from "zod/mini";
import { supportedLocales } from "@corvane/localization/locales.ts";
import {
  ASSISTANT_EXECUTION_HOSTS,
  type AssistantChannelSnapshot,
} from "../../assistantChannels/channels.ts";
import { boundedString, identifier, list, typedWords } from "../../validation/schemas.ts";
import type { WorkbenchSessionState } from "../../workbench/sessions.ts";
import { body, operation } from "../operation.ts";

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
const CHANNEL = `${WORKSPACE}/assistant-channels/{provider}`;
const SCOPE = ["tenantId", "workspaceId"] as const;

const command = z.lazy(() =>
  z.discriminatedUnion("operation", [
    z.object({ operation: z.literal("host"), executionHost: z.enum(ASSISTANT_EXECUTION_HOSTS) }),
    z.object({ operation: z.literal("begin"), locale: z.enum(supportedLocales) }),
    z.object({
      operation: z.literal("verify"),
      locale: z.enum(supportedLocales),
      verificationCode: z.string().check(z.regex(/^[0-9]{0,16}$/)),
    }),
    z.object({ operation: z.literal("disconnect") }),
  ]),
);

const answer = z.lazy(() =>
  z.object({
    prompt: boundedString(100_000),
    userText: typedWords(100_000),
    fileIds: list(identifier, 100),
  }),
);

/** The cloud's side of the channels through which a member's assistant is reached. */
export const assistantChannelOperations = {
  /** To the one desktop that hosts a channel, its host is "LOCAL"; to all others it is "CLOUD". */
  getAssistantChannelV1: operation(`GET ${CHANNEL}`, ...SCOPE, "provider")
    .role("VIEWER")
    .returns<AssistantChannelSnapshot>(),
  /** Viewers may only have their own desktop host a channel, or let go of it. */
  commandAssistantChannelV1: operation(`POST ${CHANNEL}`, ...SCOPE, "provider", body(command))
    .role("VIEWER")
    .returns<AssistantChannelSnapshot>(),
  answerAssistantClarificationV1: operation(
    `POST ${WORKSPACE}/assistant-conversations/{sessionId}/clarifications/{requestId}`,
    ...SCOPE,
    "sessionId",
    "requestId",
    body(answer),
  ).returns<{
    readonly session: {
      readonly id: string;
      readonly state: WorkbenchSessionState;
      readonly updatedAt: number;
    } | null;
  }>(),
};
