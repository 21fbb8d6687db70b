import { workflowActions, type WorkflowAction } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { mapped, list } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";

/** The platform's interface, as far as the engine uses it. Paths are below the site's address. */
export const KELT_PATHS = {
  authorize: "/oauth/authorize",
  token: "/oauth/token",
  currentUser: "/api/hrm/current-user",
  logout: "/api/hrm/logout",
  searchTodos: "/api/workflow/todo/search",
  syncTodos: "/api/workflow/todo/changes",
  todoState: "/api/workflow/todo/state",
  detail: "/api/workflow/request/detail",
  log: "/api/workflow/request/log",
  markRead: "/api/workflow/request/read",
  operate: "/api/workflow/request/operate",
  operationResult: "/api/workflow/request/operation-result",
  nodeRules: "/api/workflow/request/node-rules",
  rejectNodes: "/api/workflow/request/reject-nodes",
  relatedRequests: "/api/workflow/request/related",
  workflowDefinition: "/api/workflow/definition",
  filePreview: "/api/file/preview",
} as const;

/** The cookie that the platform's workflow pages and calls need; only its home page issues it. */
export const WORKFLOW_COOKIE = "TIRVEXID";

/** Ids come as numbers from some installations. */
export const platformText = z.lazy(() =>
  mapped(z.union([z.string(), z.int()]), (value) => `${value}`.trim()),
);
const optionalText = z.lazy(() => mapped(z.nullish(platformText), (value) => (value ? value : undefined)));
const flag = z.lazy(() => mapped(z.nullish(z.boolean()), (value) => value === true));

export const currentUserSchema = z.lazy(() =>
  z.object({
    userId: platformText,
    userName: platformText,
    /** Some accounts may sign in without reaching the workflow pages. */
    canUseWorkflows: z.optional(z.boolean()),
  }),
);

/** 0 is pending, 1 done and 2 closed without the member. */
const todoSchema = z.lazy(() =>
  z.object({
    requestId: platformText,
    requestName: platformText,
    workflowId: platformText,
    workflowName: optionalText,
    nodeId: optionalText,
    nodeName: optionalText,
    creatorName: optionalText,
    state: z.union([z.literal(0), z.literal(1), z.literal(2)]),
    receiveTime: platformText,
    operateTime: optionalText,
    deadline: optionalText,
    revision: z.int(),
  }),
);
export type PlatformTodo = z.output<typeof todoSchema>;

export const todoStateSchema = z.lazy(() => z.object({ todo: todoSchema }));
export const todoChangesSchema = z.lazy(() => z.object({ records: list(todoSchema, 200), total: z.int() }));

const personSchema = z.lazy(() => z.object({ id: platformText, name: platformText }));
export const peopleSchema = z.lazy(() => z.object({ records: list(personSchema, 1000) }));

const FIELD_TYPES = ["TEXT", "MULTILINE", "NUMBER", "DATE", "OPTION", "IMAGES", "FILES"] as const;

const fieldSchema = z.lazy(() =>
  z.object({
    key: platformText,
    label: platformText,
    value: mapped(z.nullish(platformText), (value) => value ?? ""),
    type: mapped(z.nullish(z.string()), (type) => (isOneOf(type, FIELD_TYPES) ? type : "TEXT")),
    editable: flag,
    required: flag,
    options: z.optional(list(personSchema, 500)),
    files: z.optional(list(z.object({ fileId: platformText, name: platformText }), 100)),
  }),
);
export type PlatformField = z.output<typeof fieldSchema>;

const columnSchema = z.lazy(() => z.object({ key: platformText, label: platformText }));

const buttonSchema = z.lazy(() =>
  z.object({
    id: platformText,
    type: z.string(),
    name: platformText,
    feedback: z.optional(z.enum(["NONE", "OPTIONAL", "REQUIRED"])),
    candidates: z.optional(list(personSchema, 1000)),
    /** The platform asks this before it performs the action. */
    confirmation: optionalText,
  }),
);
export type PlatformButton = z.output<typeof buttonSchema> & { readonly type: WorkflowAction };

export const detailSchema = z.lazy(() =>
  z.object({
    requestId: platformText,
    requestName: platformText,
    workflowId: platformText,
    workflowName: optionalText,
    nodeId: optionalText,
    nodeName: optionalText,
    creatorName: optionalText,
    createTime: optionalText,
    isFinished: flag,
    /** The kind of the member's task; absent once it is done. */
    isremark: optionalText,
    formVersion: platformText,
    fields: list(fieldSchema, 1000),
    tables: list(
      z.object({
        key: platformText,
        label: platformText,
        columns: list(columnSchema, 100),
        rows: list(
          list(
            mapped(z.nullish(platformText), (value) => value ?? ""),
            100,
          ),
          2000,
        ),
      }),
      50,
    ),
    buttons: mapped(z.nullish(list(buttonSchema, 100)), (buttons) =>
      // An action of a newer platform that the product doesn't know is not offered.
      buttons?.filter((button): button is PlatformButton => isOneOf(button.type, workflowActions)),
    ),
  }),
);
export type PlatformDetail = z.output<typeof detailSchema>;

export const operationResultSchema = z.lazy(() =>
  z.object({ result: z.enum(["ACCEPTED", "REJECTED", "CANCELLED"]) }),
);

export const definitionSchema = z.lazy(() =>
  z.object({
    fields: list(fieldSchema, 1000),
    tables: list(z.object({ key: platformText, label: platformText, columns: list(columnSchema, 100) }), 50),
    nodes: list(personSchema, 500),
  }),
);

export const relatedSchema = z.lazy(() =>
  z.object({
    records: list(
      z.object({
        requestId: platformText,
        requestName: platformText,
        workflowName: optionalText,
        finishTime: optionalText,
        result: optionalText,
      }),
      100,
    ),
  }),
);
