import {
  MAX_SYNC_ITEMS,
  TODO_CLOSED,
  TODO_DONE,
  TODO_PENDING,
  type ExternalTodoContent,
} from "@corvane/client-sdk/externalTodos/records.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { timestamp } from "@corvane/client-sdk/validation/schemas.ts";
import { parseJson, present } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import type { KeltConnection } from "./connection.ts";
import {
  todoSyncDimensions,
  type OstrelStorage,
  type PushTodos,
  type TodoSyncCheckpoint,
  type TodoSyncCheckpoints,
  type TodoSyncDimension,
  type TodoSyncPage,
} from "./engine.ts";
import { KELT_PATHS, todoChangesSchema, todoStateSchema, type PlatformTodo } from "./protocol.ts";
import { recordName } from "./sessions.ts";
import { workflowPageUrl } from "./workflowPage.ts";

/** How often a dimension is read again because its list shrank meanwhile. */
const MAX_RESTARTS = 3;

const STATES = [TODO_PENDING, TODO_DONE, TODO_CLOSED] as const;

export const todoContent = (origin: string, todo: PlatformTodo): ExternalTodoContent =>
  present({
    flowId: todo.requestId,
    workflowTypeId: todo.workflowId,
    workflowTypeName: todo.workflowName,
    title: todo.requestName || todo.requestId,
    isRemark: STATES[todo.state],
    nodeId: todo.nodeId,
    nodeName: todo.nodeName,
    initiatorName: todo.creatorName,
    receivedAt: todo.receiveTime,
    operatedAt: todo.operateTime,
    dueAt: todo.deadline,
    sourceVersion: todo.revision,
    detailUrl: workflowPageUrl(origin, todo.requestId),
  });

export async function readSyncPage(
  connection: KeltConnection,
  dimension: TodoSyncDimension,
  page: number,
  doneSince?: string,
): Promise<TodoSyncPage> {
  const { records, total } = await connection.query(
    KELT_PATHS.syncTodos,
    {
      state: todoSyncDimensions.indexOf(dimension),
      current: page,
      size: MAX_SYNC_ITEMS,
      // A date is one of UTC, wherever the platform runs.
      ...(dimension !== "PENDING" && doneSince && { since: `${doneSince}T00:00:00.000Z` }),
    },
    todoChangesSchema,
  );
  return {
    items: records.map((todo) => todoContent(connection.login.origin, todo)),
    total,
    hasMore: records.length > 0 && page * MAX_SYNC_ITEMS < total,
  };
}

/** One to-do as it stands now. */
export async function readTodo(connection: KeltConnection, requestId: string): Promise<ExternalTodoContent> {
  const { todo } = await connection.query(KELT_PATHS.todoState, { requestId }, todoStateSchema);
  return todoContent(connection.login.origin, todo);
}

/** The date from which finished to-dos are read again after a synchronisation that began at this time. */
export const ostrelTodoSyncDate = (observedAt: string): string =>
  new Date(Date.parse(observedAt)).toISOString().slice(0, 10);

/** Walks all to-dos and pushes them page by page, each page after the one before it has arrived. */
export async function synchronizeOstrelTodoPages(
  fetchPage: (dimension: TodoSyncDimension, page: number) => Promise<TodoSyncPage>,
  pushBatch: PushTodos,
): Promise<void> {
  for (const dimension of todoSyncDimensions) {
    let restarts = 0;
    let total = 0;
    for (let page = 1; ; page += 1) {
      const found = await fetchPage(dimension, page);
      // What leaves the list moves the rest forward, past pages that were already read.
      if (found.total < total && restarts < MAX_RESTARTS) {
        restarts += 1;
        page = 0;
        total = 0;
        continue;
      }
      total = found.total;
      if (found.items.length > 0) await pushBatch(found.items);
      if (!found.hasMore) break;
    }
  }
}

const checkpointSchema = z.lazy(() => z.object({ doneSince: z.iso.date(), completedAt: timestamp }));

/** Where each member's synchronisation of each application can resume. */
export class OstrelTodoSyncStateStore implements TodoSyncCheckpoints {
  readonly #storage: OstrelStorage;

  constructor(storage: OstrelStorage) {
    this.#storage = storage;
  }

  async load(binding: string): Promise<TodoSyncCheckpoint | undefined> {
    const text = await this.#storage.read(recordName("sync", binding));
    return text === undefined ? undefined : tryParse(checkpointSchema, parseJson(text));
  }

  complete(binding: string, startedAt: string, completedAt: string): Promise<void> {
    const checkpoint = { doneSince: ostrelTodoSyncDate(startedAt), completedAt };
    return this.#storage.write(recordName("sync", binding), JSON.stringify(checkpoint));
  }
}
