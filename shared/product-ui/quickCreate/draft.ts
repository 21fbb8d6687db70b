import type { ActorOption } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import {
  QUICK_CREATE_MODES,
  type QuickCreateAssignee,
  type QuickCreateInput,
  type QuickCreateMode,
} from "@corvane/client-sdk/quickCreate/records.ts";
import { deferredAssigneeOf } from "@corvane/client-sdk/quickCreate/request.ts";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import {
  isInactiveWorkStatus,
  MAX_WORK_TITLE,
  WORK_ACTOR_TYPES,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import { withoutGaps } from "@corvane/client-sdk/text/ownText.ts";
import { TEXT_KINDS, type TextKind } from "@corvane/client-sdk/text/textKind.ts";
import * as z from "zod/mini";

export interface QuickCreateDraft {
  /** Stays the same until the item exists, so that sending the draft again can't create a second one. */
  readonly creationKey: string;
  readonly mode: QuickCreateMode;
  readonly title: string;
  /** The prompt, or in manual mode the description. */
  readonly text: string;
  /** What was typed of the texts, once somebody has. */
  readonly userText?: string | undefined;
  readonly titleUserText?: string | undefined;
  readonly criteriaUserText?: string | undefined;
  /** It began with what others have said or written. */
  readonly isQuoted?: boolean | undefined;
  readonly descriptionKind?: TextKind | undefined;
  /** Absent until the user has chosen; the default applies so long. */
  readonly assignees?: readonly ActorOption[] | undefined;
  readonly status: string;
  readonly priority: string;
  readonly projectId: string;
  readonly startDate: string;
  readonly dueDate: string;
  readonly acceptanceCriteria: string;
  readonly files: readonly File[];
  /** While the files are to be redacted. */
  readonly redactionId?: string | undefined;
  readonly collaborators: readonly ActorOption[];
  readonly startsCollaborators: boolean;
  readonly isConversation: boolean;
  /** The agent waits until the user starts it on the item's page. */
  readonly waitsForRepository: boolean;
  readonly inCloud: boolean;
}

const actors = () =>
  z.array(
    z.object({
      type: z.enum(WORK_ACTOR_TYPES),
      id: z.string(),
      name: z.string(),
      avatarUrl: z.optional(z.string()),
    }),
  );

/** As it is kept until it is sent. The files are kept apart. */
export const quickCreateDraftSchema = z.lazy(() =>
  z.object({
    creationKey: z.string(),
    mode: z.enum(QUICK_CREATE_MODES),
    title: z.string(),
    text: z.string(),
    userText: z.optional(z.string()),
    titleUserText: z.optional(z.string()),
    criteriaUserText: z.optional(z.string()),
    isQuoted: z.optional(z.boolean()),
    descriptionKind: z.optional(z.enum(TEXT_KINDS)),
    assignees: z.optional(actors()),
    status: z.string(),
    priority: z.string(),
    projectId: z.string(),
    startDate: z.string(),
    dueDate: z.string(),
    acceptanceCriteria: z.string(),
    files: z.pipe(
      z.array(z.unknown()),
      z.transform((files) => files.filter((file) => file instanceof File)),
    ),
    redactionId: z.optional(z.string()),
    collaborators: actors(),
    startsCollaborators: z.boolean(),
    isConversation: z.boolean(),
    waitsForRepository: z.boolean(),
    inCloud: z.boolean(),
  }),
);

export const newDraft = (mode: QuickCreateMode): QuickCreateDraft => ({
  creationKey: createUuidV7(),
  mode,
  title: "",
  text: "",
  status: "TODO",
  priority: "NONE",
  projectId: "",
  startDate: "",
  dueDate: "",
  acceptanceCriteria: "",
  files: [],
  collaborators: [],
  startsCollaborators: false,
  isConversation: false,
  waitsForRepository: false,
  inCloud: false,
});

/** What is written moves to where the other mode asks for it: an agent needs a request, other tasks a title. */
export function inMode(mode: QuickCreateMode, draft: QuickCreateDraft): Partial<QuickCreateDraft> {
  const { title, titleUserText, text, userText } = draft;
  if (mode === "agent" && text.trim() === "")
    return { mode, title: "", titleUserText: undefined, text: title, userText: titleUserText };
  // A title has one line, and no mentions.
  const isTitle = text.length <= MAX_WORK_TITLE && !/[\r\n\]]/.test(text);
  return mode === "manual" && title.trim() === "" && isTitle
    ? { mode, title: text, titleUserText: userText, text: "", userText: undefined }
    : { mode };
}

export interface QuickCreatePlan {
  readonly input: QuickCreateInput;
  readonly files: readonly File[];
  /** Under which the files are redacted before the item exists. */
  readonly redactionContextId: string | undefined;
  /** Whom a finalisation starts once the files are there. */
  readonly deferred: QuickCreateAssignee | undefined;
  readonly startsAgent: boolean;
  readonly waitsForRepository: boolean;
}

/** A conversation has exactly one agent. */
export function canConverse(assignees: readonly QuickCreateAssignee[]): boolean {
  const [worker, ...others] = assignees.filter(({ type }) => type !== "MEMBER");
  return others.length === 0 && (worker?.type === "AGENT" || worker?.type === "DIGITAL_EMPLOYEE");
}

const typedOf = (text: string, userText: string | undefined) =>
  userText === undefined ? undefined : withoutGaps({ text, userText });

/** Options that don't apply to the chosen assignees are hidden in the dialog, and ignored here. */
export function planCreation(
  draft: QuickCreateDraft,
  chosen: readonly QuickCreateAssignee[],
  parentId = "",
): QuickCreatePlan {
  const { mode, title, text, status, priority, projectId, startDate, dueDate, files } = draft;
  const assignees = chosen.map(({ type, id }) => ({ type, id }));
  const worker = deferredAssigneeOf(assignees);
  const collaborators = worker ? [] : draft.collaborators.map(({ type, id }) => ({ type, id }));
  const starter = isInactiveWorkStatus(status)
    ? undefined
    : (worker ?? (draft.startsCollaborators ? collaborators[0] : undefined));
  const waitsForRepository = starter !== undefined && draft.waitsForRepository;
  const deferred = files.length > 0 || waitsForRepository ? starter : undefined;
  const isConversation = draft.isConversation && canConverse(assignees);
  const input: QuickCreateInput = {
    mode,
    title,
    prompt: mode === "agent" ? text : "",
    description: mode === "agent" ? "" : text,
    workerId: assignees[0]?.id ?? "",
    workerType: assignees[0]?.type ?? "",
    assignees,
    status,
    priority,
    projectId,
    parentId,
    startDate,
    dueDate,
    acceptanceCriteria: draft.acceptanceCriteria.split(/\r?\n/).filter((line) => line.trim() !== ""),
    idempotencyKey: draft.creationKey,
    userTexts: {
      title: typedOf(title, draft.titleUserText),
      description: typedOf(text, draft.userText),
      acceptanceCriteria: typedOf(draft.acceptanceCriteria, draft.criteriaUserText),
    },
    ...(draft.isQuoted && { isQuoted: true }),
    ...(draft.descriptionKind && { descriptionKind: draft.descriptionKind }),
    ...(draft.redactionId !== undefined && { desensitizationEnabled: true }),
    ...(worker && deferred && { deferAssignee: true }),
    ...(isConversation && {
      conversationExecution: true,
      deferConversationExecution: deferred !== undefined,
    }),
    ...(starter && draft.inCloud && { executionLocationOverride: "CLOUD_SANDBOX" }),
    ...(collaborators.length > 0 && {
      taskCollaboration: {
        workerIds: collaborators.map(({ id }) => id),
        immediateExecution: draft.startsCollaborators,
        attachmentsPending: deferred !== undefined,
      },
    }),
  };
  const { redactionId } = draft;
  const redactionContextId = redactionId === undefined ? undefined : `draft:${redactionId}`;
  return {
    input,
    files,
    redactionContextId,
    deferred,
    startsAgent: starter !== undefined,
    waitsForRepository,
  };
}

/** With further files, after which `starter` is started. */
export const planWithFiles = (
  plan: QuickCreatePlan,
  files: readonly File[],
  { type, id }: QuickCreateAssignee,
): QuickCreatePlan =>
  files.length === 0
    ? plan
    : {
        ...plan,
        files: [...plan.files, ...files],
        deferred: plan.deferred ?? { type, id },
        input: { ...plan.input, deferAssignee: true },
      };
