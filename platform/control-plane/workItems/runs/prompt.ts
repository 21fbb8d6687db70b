import { commentPlainText } from "@corvane/client-sdk/workItems/comments.ts";
import type { ControlPlane } from "../../module.ts";
import { listProjectResources } from "../../projects/services.ts";
import type { StoredComment } from "../collaboration/commentStore.ts";
import { isWorker } from "../presenter.ts";
import type { WorkItem } from "../services.ts";
import { parseRecord, projectOf } from "../store.ts";

const RECENT_COMMENTS = 20;
const COMMENT_LENGTH = 4000;

const section = (heading: string, lines: readonly string[]) =>
  lines.length === 0 ? [] : [`## ${heading}\n${lines.join("\n")}`];

/** Their texts hold what came with the start, or what earlier steps have brought. */
const MADE_BY_RUNS: readonly unknown[] = ["AUTOMATION", "ORCHESTRATION_RUN"];

/**
 * The request comes first, then what an agent needs to know about the item, since every run starts afresh.
 * `userText` leaves out what no person has written.
 */
export function workPrompt(plane: ControlPlane, item: WorkItem, instruction?: string) {
  const { identifier, title, description, dueDate } = item;
  const project = projectOf(plane, item);
  const resources = project ? listProjectResources(plane, project) : [];
  const comments = plane.sql.all`SELECT record FROM work_comments
    WHERE work_item_id = ${item.id} AND NOT record ->> 'deleted' ORDER BY position DESC LIMIT ${RECENT_COMMENTS}`.map(
    (row) => parseRecord<StoredComment>(row),
  );
  const promptWith = (discussion: readonly StoredComment[]) =>
    [
      instruction || description || title,
      ...section(`Work item ${identifier}`, [
        title,
        ...(instruction && description ? [description] : []),
        ...(dueDate ? [`Due: ${dueDate}`] : []),
      ]),
      ...section(
        "Acceptance criteria",
        item.acceptanceCriteria.map((criterion) => `- ${criterion}`),
      ),
      ...section(
        "Project",
        project
          ? [
              `${project.name}: ${project.description}`,
              ...resources.map(({ label, reference }) => `- ${label}: ${reference}`),
            ]
          : [],
      ),
      ...section(
        "Discussion so far",
        discussion
          .toReversed()
          .map(
            ({ author, blocks }) => `${author.name}: ${commentPlainText(blocks).slice(0, COMMENT_LENGTH)}`,
          ),
      ),
    ]
      .join("\n\n")
      .toWellFormed();
  const written = comments.filter(({ author }) => !isWorker(author));
  return {
    prompt: promptWith(comments),
    userText: MADE_BY_RUNS.includes(item.originType)
      ? [instruction ?? "", ...written.map(({ blocks }) => commentPlainText(blocks))].join("\n")
      : promptWith(written),
  };
}
