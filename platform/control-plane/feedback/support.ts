import { existsSync } from "node:fs";
import { parseArgs } from "node:util";
import {
  FEEDBACK_STATUSES,
  MAX_FEEDBACK_TEXT_LENGTH,
  type FeedbackStatus,
} from "@corvane/client-sdk/feedback/feedback.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { createControlPlane } from "../controlPlane.ts";
import { contentPath } from "../files/contentStore.ts";
import type { ControlPlane } from "../module.ts";
import { databaseFile } from "../storage/database.ts";
import { FEEDBACK_FILE } from "./feedback.ts";

/** The side of whoever runs the control plane: reading feedback and answering it. */

export const feedbackUsage = `feedback --data <folder> [--id <id> --reply <text> [--status confirmed|resolved|closed]]`;

/** Replaces an earlier reply. Feedback that is closed stays closed. */
export function replyToFeedback(
  plane: ControlPlane,
  id: string,
  reply: string,
  status: FeedbackStatus,
): void {
  const { changes } = plane.sql.run`UPDATE feedback
    SET reply = ${reply}, reply_at = ${plane.now()}, reply_read = 0, status = iif(status = 'CLOSED', status, ${status})
    WHERE id = ${id}`;
  if (changes === 0) throw new Error(`There is no feedback ${id}.`);
}

function listFeedback(plane: ControlPlane) {
  const filesOf = (ownerId: unknown) =>
    plane.sql
      .all`SELECT id, file_name FROM files WHERE owner_type = ${FEEDBACK_FILE} AND owner_id = ${String(ownerId)}`.map(
      (file) => ({ name: file["file_name"], path: contentPath(plane, String(file["id"])) }),
    );
  return plane.sql
    .all`SELECT id, category, status, title, message, reply, environment FROM feedback ORDER BY rowid`.map(
    (row) => ({
      ...row,
      environment: JSON.parse(String(row["environment"])) as unknown,
      files: filesOf(row["id"]),
      comments: plane.sql
        .all`SELECT id, content FROM feedback_comments WHERE feedback_id = ${String(row["id"])} ORDER BY rowid`.map(
        ({ id, content }) => ({ content, files: filesOf(id) }),
      ),
    }),
  );
}

/** Prints JSON, which also keeps users' control characters away from the terminal. */
export function feedbackCommand(args: readonly string[]): string {
  const text = { type: "string" } as const;
  const { data, id, reply, status } = parseArgs({
    args: [...args],
    options: { data: text, id: text, reply: text, status: { ...text, default: "confirmed" } },
  }).values;
  const newStatus = status.toUpperCase();
  if (!data || !isOneOf(newStatus, FEEDBACK_STATUSES) || !id !== !reply) throw new Error(feedbackUsage);
  if (reply && reply.length > MAX_FEEDBACK_TEXT_LENGTH) {
    throw new Error(`A reply has at most ${MAX_FEEDBACK_TEXT_LENGTH} characters.`);
  }
  if (!existsSync(databaseFile(data))) throw new Error(`No control plane keeps its data in ${data}.`);

  const plane = createControlPlane({ dataRoot: data });
  try {
    if (!id || !reply) return JSON.stringify(listFeedback(plane), undefined, 2);
    replyToFeedback(plane, id, reply, newStatus);
    return "Replied.";
  } finally {
    plane.database.close();
  }
}
