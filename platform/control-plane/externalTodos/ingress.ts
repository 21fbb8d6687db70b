/*
 * Receives to-dos that outside systems push over HTTP and stores them for the members they name. A
 * request is matched to its application by the credential's hash, its body is read, and takeTodos
 * then sorts the items into accepted and rejected. Storing them and writing the log entry share
 * one transaction, so neither stays without the other. Log entries are deleted once they are older
 * than their workspace's setting allows.
 */
import { createHash, randomBytes } from "node:crypto";
import type { IncomingMessage } from "node:http";
import {
  pushedTodoSchema,
  type PushedTodo,
  type TodoMappingRule,
  type UnifiedTodoIngressLog,
} from "@corvane/client-sdk/externalTodos/centre.ts";
import {
  TODO_CLOSED,
  TODO_DONE,
  TODO_PENDING,
  type ExternalTodoContent,
} from "@corvane/client-sdk/externalTodos/records.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson, present, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, type ControlPlane, type RawRoutes } from "../module.ts";
import { readContent } from "../server/readContent.ts";
import { recordTable, type WorkspaceScope } from "../storage/records.ts";
import type { TodoApplication } from "./applications.ts";
import { centreSettings } from "./centreSettings.ts";
import { storeTodos } from "./todos.ts";

/** Outside systems push their to-dos here, each with its application's credential. */
export const INGRESS_PATH = "/v1/unified-todos/push";

const MAX_BODY_BYTES = 1024 * 1024;
const MAX_ITEMS = 500;
const DAY_MS = 24 * 60 * 60_000;

export const ingressLogTable = recordTable<
  Omit<UnifiedTodoIngressLog, "id" | "receivedAt"> & { readonly payload: string }
>({
  name: "unified_todo_ingress_logs",
  aggregateType: "unified_todo_ingress_log",
  notFoundCode: "UNIFIED_TODO_LOG_NOT_FOUND",
});

/**
 * Serves the lookup in authenticate, which has to use the same expression to profit from it.
 * Applications without a credential don't collide, since SQLite lets a unique index hold many
 * nulls.
 */
export const credentialsMigration = `
  CREATE UNIQUE INDEX todo_applications_by_credential ON todo_applications (data ->> '$.credentialHash')`;

/**
 * Unsalted on purpose of the lookup: the same credential must give the same hash each time to be
 * found by equality. The 32 random bytes of a credential leave nothing to guess from common words.
 */
const hashOf = (credential: string) => createHash("sha256").update(credential).digest("hex");

export function newCredential() {
  const credential = `cvt_${randomBytes(32).toString("base64url")}`;
  // The full credential exists only in this result. What is meant for storage holds its hash and
  // last four characters, from which it can't be shown again.
  return { credential, stored: { credentialHash: hashOf(credential), credentialHint: credential.slice(-4) } };
}

function authenticate(plane: ControlPlane, { headers }: IncomingMessage): TodoApplication {
  const [, credential = ""] = /^Bearer (\S+)$/.exec(headers.authorization ?? "") ?? [];
  const row = plane.sql
    .get`SELECT data FROM todo_applications WHERE data ->> '$.credentialHash' = ${hashOf(credential)}`;
  const application = row && (JSON.parse(row["data"] as string) as TodoApplication);
  // An unknown credential and an application of another provider type get the same answer.
  if (application?.providerType !== "GENERIC_PUSH")
    throw new ApiError(401, "UNIFIED_TODO_CREDENTIAL_INVALID");
  // Either switch is enough to refuse the push: the application's own or that of the whole centre.
  if (!application.enabled || !centreSettings(plane, application).enabled)
    throw new ApiError(403, "UNIFIED_TODO_APPLICATION_DISABLED");
  return application;
}

/** Without signs, and without China's country code, which few people write. */
const phoneKey = (phone: string) => phone.replace(/\D/g, "").replace(/^(?:00)?86(?=1\d{10}$)/, "");

/** The one member that a system means. A phone number counts once an administrator has vouched for it. */
function memberFinder({ sql }: ControlPlane, { workspaceId }: WorkspaceScope, rule: TodoMappingRule) {
  if (rule === "EMPLOYEE_NUMBER") {
    return (userId: string) =>
      sql.get`SELECT actor_id AS id FROM memberships
        WHERE workspace_id = ${workspaceId} AND employee_number = ${userId}`?.["id"] as string | undefined;
  }
  // IS NOT treats null as a value, so a number whose member has entered none themselves is kept;
  // with <> such rows would drop out. A number equal to the self-entered one is left out.
  const rows = sql.all`SELECT actor_id AS id, phone_number AS phone FROM memberships
    WHERE workspace_id = ${workspaceId} AND phone_number IS NOT NULL AND phone_number IS NOT self_entered_phone`;
  // Stored and pushed numbers go through the same phoneKey: "+86 100-0000-0000" loses its signs,
  // then the 86 before eleven digits that begin with 1, and matches "10000000000".
  const byPhone = Map.groupBy(rows, ({ phone }) => phoneKey(phone as string));
  return (userId: string) => {
    // Two members with the same number make it ambiguous. Neither is chosen, and the item is
    // rejected as having no member.
    const [member, other] = byPhone.get(phoneKey(userId)) ?? [];
    return other ? undefined : (member?.["id"] as string | undefined);
  };
}

const STATES = { PENDING: TODO_PENDING, COMPLETED: TODO_DONE, CLOSED: TODO_CLOSED } as const;

/**
 * A given time is turned into UTC: 00:30 on 10 May at +08:00 is stored as 16:30 on 9 May. Without
 * one, the caller's fallback counts. A missing version becomes 0.
 */
const contentOf = (todo: PushedTodo, now: string): ExternalTodoContent =>
  present({
    flowId: todo.flowId,
    workflowTypeId: todo.workflowTypeId ?? "",
    workflowTypeName: todo.workflowTypeName,
    title: todo.title,
    isRemark: STATES[todo.status],
    nodeName: todo.nodeName,
    initiatorName: todo.initiatorName,
    receivedAt: todo.receivedAt ? new Date(todo.receivedAt).toISOString() : now,
    operatedAt: todo.operatedAt,
    dueAt: todo.dueAt,
    sourceVersion: todo.version ?? 0,
    detailUrl: todo.detailUrl,
  });

interface Refusal {
  /**
   * The position in the pushed array, counted from 0, by which the sender finds the refused item.
   */
  readonly index: number;
  readonly code: "UNIFIED_TODO_ITEM_INVALID" | "UNIFIED_TODO_MEMBER_NOT_FOUND";
}

/** Takes what it can, and says of everything else why not. The same push again changes nothing. */
export function takeTodos(plane: ControlPlane, application: TodoApplication, payload: string) {
  const items = valueAt(parseJson(payload), "items");
  // From 1 to 500 items are taken. Anything else refuses the whole push before the transaction
  // begins, so it leaves no log entry either.
  if (!Array.isArray(items) || items.length === 0 || items.length > MAX_ITEMS)
    throw new ApiError(400, "UNIFIED_TODO_PUSH_INVALID", { maxItems: MAX_ITEMS });
  const now = new Date(plane.now()).toISOString();
  const findMember = memberFinder(plane, application, application.mappingRule);
  const rejected: Refusal[] = [];
  const { tenantId, workspaceId, id } = application;
  return plane.transaction(() => {
    // A member's at once: what comes first, with the system, is no news.
    const accepted: { readonly actorId: string; readonly content: ExternalTodoContent }[] = [];
    items.forEach((item: unknown, index) => {
      const todo = tryParse(pushedTodoSchema, item);
      const actorId = todo && findMember(todo.userId);
      if (!todo) rejected.push({ index, code: "UNIFIED_TODO_ITEM_INVALID" });
      else if (!actorId) rejected.push({ index, code: "UNIFIED_TODO_MEMBER_NOT_FOUND" });
      else {
        // A system that names no time doesn't move its to-do to the top with each push, but once it is to be done again.
        const known = plane.sql.get`SELECT received_at AS at FROM external_todos
          WHERE application_id = ${id} AND actor_id = ${actorId} AND flow_id = ${todo.flowId}
            AND (state = ${TODO_PENDING} OR ${STATES[todo.status]} <> ${TODO_PENDING})`;
        // A row is found unless a finished to-do is pushed as PENDING: then both halves of the OR
        // fail, and it gets the present time. Done and pushed as COMPLETED again, it keeps its
        // stored time. A time named by the system goes before both.
        const content = contentOf(todo, (known?.["at"] as string | undefined) ?? now);
        accepted.push({ actorId, content });
      }
    });
    for (const [actorId, own] of Map.groupBy(accepted, (each) => each.actorId)) {
      const contents = own.map(({ content }) => content);
      storeTodos(plane, { tenantId, workspaceId, actorId }, id, contents, now);
    }
    // With three items of which one is refused, the result is PARTIAL. Only the first refusal's
    // code is logged; the sender gets the full list.
    ingressLogTable.create(plane, application, "UnifiedTodosReceived", {
      applicationId: id,
      systemName: application.systemName,
      result: rejected.length === 0 ? "ACCEPTED" : accepted.length > 0 ? "PARTIAL" : "REJECTED",
      ...(rejected[0] && { code: rejected[0].code }),
      accepted: accepted.length,
      rejected: rejected.length,
      payload,
    });
    return { accepted: accepted.length, rejected };
  });
}

export const ingressRoutes = (plane: ControlPlane): RawRoutes => ({
  [`POST ${INGRESS_PATH}`]: async (url, request, response) => {
    // Only the exact path is served; whatever else this route catches is unknown.
    if (url.pathname !== INGRESS_PATH) throw new ApiError(404, "ROUTE_NOT_FOUND");
    // Comes before the body is read, so a caller without a valid credential is turned away
    // whatever they send.
    const application = authenticate(plane, request);
    const payload = (await readContent(request, MAX_BODY_BYTES)).toString("utf8");
    // Rejected items don't change the status: the answer is still 200, and the sender has to look
    // at the list in it.
    const result = takeTodos(plane, application, payload);
    response.writeHead(200, { "Content-Type": "application/json" }).end(JSON.stringify(result));
  },
});

/** Each workspace says for how many days it keeps them. */
export function pruneIngressLogs(plane: ControlPlane): void {
  for (const { id } of plane.sql.all`SELECT DISTINCT workspace_id AS id FROM unified_todo_ingress_logs`) {
    const workspaceId = id as string;
    const { logRetentionDays } = centreSettings(plane, { tenantId: "", workspaceId });
    // Workspaces without saved settings get the default of 30 days: on 31 May at noon UTC, the
    // limit is 1 May at noon.
    const oldest = new Date(plane.now() - logRetentionDays * DAY_MS).toISOString();
    // Times in this fixed UTC form sort as text in the order of time. An entry exactly at the
    // limit is kept.
    plane.sql.run`DELETE FROM unified_todo_ingress_logs
      WHERE workspace_id = ${workspaceId} AND data ->> '$.createdAt' < ${oldest}`;
  }
}
