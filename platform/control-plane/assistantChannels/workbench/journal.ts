import type { ChannelMessage } from "@corvane/assistant-runtime/channels/contract.ts";
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { ControlPlane } from "../../module.ts";

export const messageMigration = `
  CREATE TABLE assistant_channel_messages (
    id INTEGER PRIMARY KEY,
    tenant_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    provider TEXT NOT NULL,
    source_id TEXT NOT NULL,
    message TEXT NOT NULL,
    state TEXT NOT NULL,
    received_at INTEGER NOT NULL,
    attempt_id TEXT,
    reply TEXT,
    parts TEXT NOT NULL DEFAULT '[]',
    uploads TEXT NOT NULL DEFAULT '{}',
    UNIQUE (workspace_id, actor_id, source_id)
  ) STRICT;
  CREATE INDEX assistant_channel_messages_by_attempt ON assistant_channel_messages (attempt_id)`;

const MAX_ATTEMPTS_BEFORE = 5;

export const receivedFilesMigration = "ALTER TABLE assistant_channel_messages ADD COLUMN files TEXT";

/**
 * QUEUED: waits for its turn. RUNNING: an agent works on it. ASKING: a question of the agent, or whether it may take a
 * step, has to reach the phone, and the next message answers it. ASKED: it has. ANSWERED: the answer has to reach the
 * phone. DONE.
 */
type MessageState = "QUEUED" | "RUNNING" | "ASKING" | "ASKED" | "ANSWERED" | "DONE";

/** What the phone gets to read. */
interface StoredReply {
  readonly text: string;
  /** What leads up to a question. */
  readonly before?: string;
  readonly fileIds: readonly string[];
  /** Of the question. Services drop a reply whose key they know, so each has its own. */
  readonly asks?: string;
  /** The last message that was neither a yes nor a no. It waits, with those before it. */
  readonly waiting?: number;
  /** When it last set out for the phone; a service may never have taken it. */
  readonly sentAt?: number;
}

export interface StoredMessage extends WorkbenchOwnerScope {
  readonly id: number;
  readonly provider: AssistantChannelProvider;
  readonly message: ChannelMessage;
  readonly state: MessageState;
  readonly receivedAt: number;
  readonly attemptId: string | null;
  readonly reply: StoredReply | undefined;
  readonly parts: readonly string[];
  readonly uploads: Readonly<Record<string, string>>;
}

type Named = Pick<StoredMessage, "id">;

/** What has become of a message's files. */
export interface ReceivedFiles {
  readonly fileIds: readonly string[];
  /** The names of those that a rule refuses. */
  readonly forbidden: readonly string[];
  readonly missing: number;
}

const fromRow = (row: Record<string, unknown>): StoredMessage => ({
  id: row["id"] as number,
  tenantId: row["tenant_id"] as string,
  workspaceId: row["workspace_id"] as string,
  actorId: row["actor_id"] as string,
  provider: row["provider"] as AssistantChannelProvider,
  message: JSON.parse(row["message"] as string) as ChannelMessage,
  state: row["state"] as MessageState,
  receivedAt: row["received_at"] as number,
  attemptId: row["attempt_id"] as string | null,
  reply: row["reply"] ? (JSON.parse(row["reply"] as string) as StoredReply) : undefined,
  parts: JSON.parse(row["parts"] as string) as string[],
  uploads: JSON.parse(row["uploads"] as string) as Record<string, string>,
});

/** What phones have written, and what has become of it. */
export class MessageJournal {
  readonly #plane: ControlPlane;

  constructor(plane: ControlPlane) {
    this.#plane = plane;
  }

  /** A message that is known already stays as it is. */
  add(owner: WorkbenchOwnerScope, provider: AssistantChannelProvider, message: ChannelMessage): void {
    this.#plane.sql.run`INSERT INTO assistant_channel_messages
        (tenant_id, workspace_id, actor_id, provider, source_id, message, state, received_at)
      VALUES (${owner.tenantId}, ${owner.workspaceId}, ${owner.actorId}, ${provider},
        ${message.sourceMessageId}, ${JSON.stringify(message)}, 'QUEUED', ${this.#plane.now()})
      ON CONFLICT DO NOTHING`;
  }

  /** The member's messages that aren't done, the oldest first. */
  open({ workspaceId, actorId }: WorkbenchOwnerScope): StoredMessage[] {
    return this.#plane.sql.all`SELECT * FROM assistant_channel_messages
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND state <> 'DONE' ORDER BY id`.map(
      fromRow,
    );
  }

  /** The message to which this execution replies. */
  findAsker(executionId: string): StoredMessage | undefined {
    const row = this.#plane.sql.get`SELECT * FROM assistant_channel_messages
      WHERE attempt_id = ${executionId} AND state IN ('RUNNING', 'ASKING', 'ASKED') ORDER BY id DESC LIMIT 1`;
    return row && fromRow(row);
  }

  /** The executions that have worked on what was written shortly before, the latest first. */
  attemptsBefore({ id, workspaceId, actorId }: StoredMessage): string[] {
    return this.#plane.sql.all`SELECT attempt_id FROM assistant_channel_messages
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND id < ${id} AND attempt_id IS NOT NULL
      ORDER BY id DESC LIMIT ${MAX_ATTEMPTS_BEFORE}`.map((row) => String(row["attempt_id"]));
  }

  setState({ id }: Named, state: MessageState): void {
    this.#plane.sql.run`UPDATE assistant_channel_messages SET state = ${state} WHERE id = ${id}`;
  }

  begin({ id }: Named, executionId: string | null): void {
    this.#plane.sql.run`UPDATE assistant_channel_messages SET state = 'RUNNING', attempt_id = ${executionId}
      WHERE id = ${id}`;
  }

  /** What the agent says from now on replies to the later message. */
  handOver(earlier: StoredMessage, next: Named): void {
    this.setState(earlier, "DONE");
    this.begin(next, earlier.attemptId);
  }

  // Its files

  receivedFiles({ id }: Named): ReceivedFiles | undefined {
    const files = this.#plane.sql.get`SELECT files FROM assistant_channel_messages WHERE id = ${id}`?.[
      "files"
    ];
    return files ? (JSON.parse(files as string) as ReceivedFiles) : undefined;
  }

  keepReceivedFiles({ id }: Named, received: ReceivedFiles): void {
    this.#plane.sql
      .run`UPDATE assistant_channel_messages SET files = ${JSON.stringify(received)} WHERE id = ${id}`;
  }

  // What it is told

  keepReply({ id }: Named, state: "ASKING" | "ANSWERED", reply: StoredReply): void {
    this.#plane.sql.run`UPDATE assistant_channel_messages
      SET state = ${state}, reply = ${JSON.stringify(reply)}, parts = '[]' WHERE id = ${id}`;
  }

  replySetsOut({ id }: Named): void {
    this.#plane.sql.run`UPDATE assistant_channel_messages
      SET reply = json_set(reply, '$.sentAt', ${this.#plane.now()}) WHERE id = ${id}`;
  }

  keepParts({ id }: Named, parts: Iterable<string>): void {
    this.#plane.sql
      .run`UPDATE assistant_channel_messages SET parts = ${JSON.stringify([...parts])} WHERE id = ${id}`;
  }

  keepUploads({ id }: Named, uploads: StoredMessage["uploads"]): void {
    this.#plane.sql
      .run`UPDATE assistant_channel_messages SET uploads = ${JSON.stringify(uploads)} WHERE id = ${id}`;
  }

  /** Nothing more is sent of its reply. Somebody may have answered at the desktop meanwhile. */
  endReply({ id, state }: StoredMessage, isShown: boolean): void {
    this.#plane.sql.run`UPDATE assistant_channel_messages
      SET state = ${state === "ASKING" ? "ASKED" : "DONE"},
        reply = iif(${isShown ? 1 : 0}, reply, json_remove(reply, '$.sentAt', '$.waiting'))
      WHERE id = ${id} AND state = ${state}`;
  }
}
