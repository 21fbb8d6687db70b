import * as z from "zod/mini";
import { count, emptyAsAbsent, line, timestamp, trimmed } from "../validation/schemas.ts";
import { todoProviderTypes, type ExternalTodoProviderType } from "./records.ts";

/** The administration of a workspace's to-do centre, for owners and administrators. */

/** How an application's users are matched with the workspace's members. */
export const todoMappingRules = ["EMPLOYEE_NUMBER", "PHONE"] as const;
export type TodoMappingRule = (typeof todoMappingRules)[number];

export const unifiedTodoSettingsSchema = z.lazy(() =>
  z.object({
    enabled: z.boolean(),
    logRetentionDays: z.int().check(z.gte(1), z.lte(365)),
    /** Both are empty for the workspace's default model. */
    suggestionModelProvider: trimmed(200, false),
    suggestionModel: trimmed(200, false),
  }),
);
export type UnifiedTodoSettingsInput = z.output<typeof unifiedTodoSettingsSchema>;

export interface UnifiedTodoSettings extends UnifiedTodoSettingsInput {
  readonly version: number;
}

function isWebAddress(text: string): boolean {
  const url = URL.parse(text);
  return url !== null && /^https?:$/.test(url.protocol) && url.username === "" && url.password === "";
}

const address = z.lazy(() =>
  trimmed(2048, false).check(z.refine((text) => text === "" || isWebAddress(text))),
);

export const unifiedTodoApplicationSchema = z.lazy(() =>
  z.object({
    systemCode: line(100),
    systemName: line(200),
    mappingRule: z.enum(todoMappingRules),
    providerType: z.enum(todoProviderTypes),
    pcBaseUrl: z.optional(address),
    apiBaseUrl: z.optional(address),
    /** In an update, an empty id removes the OAuth client, and an empty secret keeps the stored one. */
    oauthClientId: z.optional(trimmed(500, false)),
    oauthClientSecret: z.optional(trimmed(2000, false)),
    webCallbackUrl: z.optional(address),
    enabled: z.boolean(),
  }),
);
export type UnifiedTodoApplicationInput = z.output<typeof unifiedTodoApplicationSchema>;

/** The OAuth secret and the credential are never read back. */
export interface UnifiedTodoApplication {
  readonly id: string;
  readonly version: number;
  readonly systemCode: string;
  readonly systemName: string;
  readonly mappingRule: TodoMappingRule;
  readonly providerType: ExternalTodoProviderType;
  readonly pcBaseUrl?: string;
  readonly apiBaseUrl?: string;
  readonly oauthClientId?: string;
  readonly hasOauthClientSecret: boolean;
  readonly webCallbackUrl?: string;
  readonly enabled: boolean;
  readonly credentialHint?: string;
}

export interface UnifiedTodoOverview {
  readonly settings: UnifiedTodoSettings;
  readonly applications: readonly UnifiedTodoApplication[];
  /** Where systems push their to-dos. */
  readonly ingressUrl: string;
}

/** The only time that the credential can be read. */
export interface UnifiedTodoCredential {
  readonly applicationId: string;
  readonly credential: string;
}

/** Only a system that pushes its to-dos has a credential. */
export type CreatedTodoApplication = UnifiedTodoApplication & Partial<UnifiedTodoCredential>;

/** A to-do as an outside system pushes it. */
export const pushedTodoSchema = z.lazy(() =>
  z.object({
    /** The employee number or the phone number, as the application maps people. */
    userId: trimmed(200),
    flowId: trimmed(200),
    title: trimmed(1000),
    status: z.enum(["PENDING", "COMPLETED", "CLOSED"]),
    workflowTypeId: emptyAsAbsent(trimmed(200)),
    workflowTypeName: emptyAsAbsent(trimmed(300)),
    nodeName: emptyAsAbsent(trimmed(300)),
    initiatorName: emptyAsAbsent(trimmed(300)),
    receivedAt: emptyAsAbsent(timestamp),
    operatedAt: emptyAsAbsent(timestamp),
    dueAt: emptyAsAbsent(timestamp),
    /** Lets late news of an earlier state be recognised. */
    version: emptyAsAbsent(count),
    detailUrl: emptyAsAbsent(trimmed(4000).check(z.refine(isWebAddress))),
  }),
);
export type PushedTodo = z.output<typeof pushedTodoSchema>;

interface Page<Item> {
  readonly items: readonly Item[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
}

export interface UnifiedTodoIngressLog {
  readonly id: string;
  readonly applicationId?: string;
  readonly systemName?: string;
  readonly receivedAt: string;
  readonly result: "ACCEPTED" | "PARTIAL" | "REJECTED";
  readonly code?: string;
  readonly accepted: number;
  readonly rejected: number;
}
export type UnifiedTodoLogPage = Page<UnifiedTodoIngressLog>;

export interface UnifiedTodoSuggestionLog {
  readonly id: string;
  readonly todoId: string;
  readonly title: string;
  readonly memberName?: string;
  readonly startedAt: string;
  readonly result: "RUNNING" | "READY" | "FAILED";
  /** Where a failed one stopped. */
  readonly stage?: "FORM_CONTEXT" | "MODEL" | "ANSWER";
  readonly code?: string;
  readonly model?: string;
}
export type UnifiedTodoSuggestionLogPage = Page<UnifiedTodoSuggestionLog>;
