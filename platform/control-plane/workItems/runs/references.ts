/*
 * Turns a reference to a task or project into text, plus files for a task, that an agent can
 * answer from. Both branches look the target up on behalf of the caller and give undefined when
 * nothing is found. A task goes through the same description that runs get, with its own lead and
 * file note; a project is listed here line by line.
 */
import type { ConversationContext } from "@corvane/client-sdk/conversations/records.ts";
import { earlierLine, earlierText } from "@corvane/client-sdk/text/earlierTexts.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { filesWithRoom } from "../../executions/latestFiles.ts";
import { findProject, listProjectResources } from "../../projects/services.ts";
import { fragment } from "../../storage/fragments.ts";
import { listWorkerFiles, missingFilesNote } from "../files/versions.ts";
import { presenter } from "../presenter.ts";
import { toldStatus } from "../requests.ts";
import type { ToldReference, WorkItem } from "../services.ts";
import { findItem, visibleItems } from "../store.ts";
import { describeItem, descriptionLine } from "./prompt.ts";

/**
 * Serves as both the query's limit and the test for the closing note, so a project with exactly
 * 1000 listed tasks gets that note too.
 */
const MAX_TOLD_ITEMS = 1000;

/** What an agent learns of a task or a project that it is asked about, as far as the caller sees it. */
export function describeReference(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { kind, id }: Pick<ConversationContext, "kind" | "id">,
): ToldReference | undefined {
  const { actor } = presenter(plane, caller);
  // Empty parts drop out before joining, so a task without due date or assignees shows its status
  // alone.
  const stateOf = (item: WorkItem) =>
    [
      toldStatus(item),
      item.dueDate && `due ${item.dueDate}`,
      ...item.assignees.map((each) => actor(each).displayName),
    ]
      .filter(Boolean)
      .join(", ");
  if (kind === "WORK_ITEM") {
    const item = findItem(plane, caller, id);
    if (!item) return undefined;
    const { title, description } = item;
    const { files: all, missing } = listWorkerFiles(plane, caller, item);
    // They come again with each question.
    const files = filesWithRoom(all);
    const lead = [
      `${title} (${stateOf(item)})`,
      ...(description ? [descriptionLine(plane, caller, item)] : []),
    ];
    // Files left out for lack of room count as missing too: with 5 listed, 3 that fit and 2
    // missing, the note gets 3 of 7.
    const filesNote = missingFilesNote(plane, caller, item, files.length, all.length + missing);
    // The answer stays in their own conversation.
    const readers = [caller];
    // Without a commentId, no comment counts as the one replied to, so that section stays out.
    return { text: describeItem(plane, caller, item, { lead, filesNote, readers }), files };
  }
  // Every kind other than WORK_ITEM is looked up as a project.
  const project = findProject(plane, caller, id);
  if (!project) return undefined;
  const items = visibleItems(
    plane,
    caller,
    fragment`project_id = ${project.id} ORDER BY position DESC LIMIT ${MAX_TOLD_ITEMS}`,
  );
  const text = [
    `## Project ${project.name}`,
    ...(project.description ? [earlierLine(project.name, earlierText(project.description))] : []),
    ...listProjectResources(plane, project).map(({ label, reference }) => `- ${label}: ${reference}`),
    // Titles that name no problem would pass for a project without any.
    "Its tasks, the latest first. You see their titles and states, not what is written or was said in them: where an answer depends on that, say so, and that the member can refer to a task itself.",
    ...items.map((item) => `- ${item.identifier} (${stateOf(item)}): ${item.title}`),
    ...(items.length === MAX_TOLD_ITEMS ? ["There may be older ones than these."] : []),
  ];
  return { text: text.join("\n"), files: [] };
}
