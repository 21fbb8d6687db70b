import * as z from "zod/mini";
import type { DesktopRequestIntent } from "../runtimeIdentity/canonical.ts";
import { canonicalJson } from "../validation/boundedJson.ts";
import { boundedString, list, uuid } from "../validation/schemas.ts";
import { isFilledText, isUuid } from "../validation/values.ts";
import type { WorkOrchestrationRun } from "../workItems/collaboration.ts";

/** Orchestrations that a workbench conversation starts. */

export const MAX_LAUNCH_TARGETS = 4;
const MAX_ATTACHMENTS = 20;
const MAX_TEXT = 20_000;

const isProjectPath = (path: string) => isFilledText(path) && !path.includes("\0");

const entriesWithin = (most: number) =>
  z.refine<Record<string, string>>((record) => Object.keys(record).length <= most);

const hasUuidKeys = z.refine<Record<string, string>>((record) => Object.keys(record).every(isUuid));

export const workbenchLaunchFields = () => ({
  messageId: uuid,
  prompt: boundedString(MAX_TEXT),
  /** What of the prompt was typed. Nothing that the assertion covers. */
  userText: z.optional(boundedString(MAX_TEXT)),
  origin: z.literal("DESKTOP"),
  /** The conversation holds nothing but launches. */
  dedicated: z.boolean(),
  /** Uploaded files. */
  attachmentIds: list(uuid, MAX_ATTACHMENTS),
  targets: z
    .array(
      z.strictObject({
        id: uuid,
        /** The published version whose form was filled in. */
        snapshotId: uuid,
        input: boundedString(MAX_TEXT),
        fields: z.record(z.string(), boundedString(MAX_TEXT)).check(entriesWithin(50)),
        bodyFileReferences: z.optional(z.array(uuid)),
      }),
    )
    .check(z.minLength(1), z.maxLength(MAX_LAUNCH_TARGETS)),
  context: z.optional(
    z.strictObject({
      projectPath: z.nullable(boundedString(4096).check(z.refine(isProjectPath))),
      executionLocation: z.enum(["local", "cloud"]),
      mode: z.enum(["DEFAULT", "PLAN", "GOAL", "GRAPH"]),
      dedicated: z.boolean(),
    }),
  ),
  messageAttachments: z.optional(
    z.record(z.string(), uuid).check(entriesWithin(MAX_ATTACHMENTS), hasUuidKeys),
  ),
});

interface AttachedLaunch {
  readonly attachmentIds: readonly string[];
  readonly targets: readonly { readonly bodyFileReferences?: readonly string[] | undefined }[];
}

const referencesAreAttached = z.refine<AttachedLaunch>(({ attachmentIds, targets }) =>
  targets.every(({ bodyFileReferences = [] }) =>
    bodyFileReferences.every((id) => attachmentIds.includes(id)),
  ),
);

export const workbenchLaunchSchema = z.lazy(() =>
  z.strictObject(workbenchLaunchFields()).check(referencesAreAttached),
);
export type WorkbenchOrchestrationMessage = z.infer<typeof workbenchLaunchSchema>;

/** What the origin assertion of a launch covers. */
export function workbenchLaunchIntent(
  digest: (values: DesktopRequestIntent) => string,
  workspaceId: string,
  sessionId: string,
  {
    messageId,
    prompt,
    dedicated,
    attachmentIds,
    targets,
    context,
    messageAttachments,
  }: WorkbenchOrchestrationMessage,
): string {
  const text = (value: unknown) => canonicalJson(value, "DESKTOP_ORCHESTRATION_INPUT_INVALID");
  return digest([
    workspaceId,
    "WORKBENCH_ORCHESTRATION",
    sessionId,
    messageId,
    prompt,
    dedicated,
    text(attachmentIds),
    text(targets),
    ...(context ? [text({ ...context, projectPath: context.projectPath ?? "" })] : []),
    ...(messageAttachments ? [text(messageAttachments)] : []),
  ]);
}

export interface WorkbenchOrchestrationReceipt {
  readonly launches: readonly { readonly orchestrationId: string; readonly runId: string | null }[];
}

export interface WorkbenchOrchestrationLaunch {
  /** From 1, rising. */
  readonly sequence: number;
  readonly messageId: string;
  readonly prompt: string;
  readonly orchestrationId: string;
  readonly orchestrationName: string;
  readonly runId: string;
  readonly createdAt: string;
  /** Absent once the run is no longer kept. */
  readonly run?: WorkOrchestrationRun | undefined;
}

export interface WorkbenchLaunchHistoryRequest {
  readonly limit?: number | undefined;
  readonly beforeSequence?: number | undefined;
  readonly afterSequence?: number | undefined;
  readonly aroundSequence?: number | undefined;
  readonly includeNavigation?: boolean | undefined;
}

/** By their order in the conversation. */
export interface WorkbenchLaunchHistory {
  readonly items: readonly WorkbenchOrchestrationLaunch[];
  readonly hasEarlier: boolean;
  /** Of every launch, when the request asks for them. */
  readonly navigation?: readonly Pick<WorkbenchOrchestrationLaunch, "sequence" | "messageId" | "prompt">[];
}

export interface WorkbenchLaunchSummary {
  readonly total: number;
  readonly running: number;
  readonly latestStatus: string;
}

/** What a digital employee has had an orchestration do. */
export interface EmployeeOrchestrationResult {
  readonly runId: string;
  readonly status: string;
  readonly result: string;
}
