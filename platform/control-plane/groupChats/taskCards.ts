/*
 * Finds out which members can't see a task, and uses that to decide what an agent in a room is
 * told of it. An agent's answer reaches everybody who reads the room, so one member without access
 * is enough to withhold the card.
 */
import type { ToldTaskCard } from "@corvane/client-sdk/groupChats/work.ts";
import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import { MAX_WORK_DESCRIPTION } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { answerPlaces, taskReaders } from "../audiences/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { toldDescription, toldStatus, workItemRecords } from "../workItems/services.ts";
import { findMembership } from "../workspaces/membership.ts";
import { openRoom, requireReadable } from "./access.ts";
import { participantsOf } from "./store.ts";

interface TaskAudience {
  readonly taskId: string;
  readonly roomIds: readonly string[];
  readonly memberIds: readonly string[];
}

/**
 * Throws a 404 if the caller can't see the task, so nobody learns from the answer that it exists.
 */
export function findMembersWithoutTask(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { taskId, roomIds, memberIds }: TaskAudience,
): string[] {
  // One place that shows the task to the actor is enough.
  const sees = (actorId: string) =>
    plane.services(answerPlaces).some((seesPlace) => seesPlace({ actorId }, taskId));
  if (!sees(caller.actorId)) throw new ApiError(404, "WORK_ITEM_NOT_FOUND");
  const inRooms = roomIds.flatMap((roomId) =>
    participantsOf(plane, requireReadable(plane, caller, roomId).room).flatMap(({ type, targetId }) =>
      type === "MEMBER" ? targetId : [],
    ),
  );
  // Those who aren't in the workspace are left out, as direct rooms keep participants who have
  // left it.
  const isHidden = (actorId: string) =>
    findMembership(plane, { actorId }, caller.workspaceId) !== undefined && !sees(actorId);
  // Somebody may be in several of the rooms and in `memberIds` too.
  return [...new Set([...memberIds, ...inRooms])].filter(isHidden);
}

/**
 * What an agent in the room reads of a task's card. All who read the room read what it makes of that, so it learns
 * nothing that one of them can't see there.
 */
export function describeTaskCard(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  taskId: string,
): ToldTaskCard {
  const room = openRoom(plane, caller, roomId)?.room;
  const records = plane.service(workItemRecords);
  const item = room && records.find(caller, taskId);
  // A workspace group can be read by people who aren't participants, so there the task must be
  // open to everybody. Elsewhere the participants are checked, but only once the item is found,
  // because the check throws for a caller who can't see the task.
  const isShown =
    room?.visibility === "WORKSPACE" && room.kind === "GROUP"
      ? plane.service(taskReaders)(taskId) === "everybody"
      : item &&
        findMembersWithoutTask(plane, caller, { taskId, roomIds: [roomId], memberIds: [] }).length === 0;
  // The same words for a missing room, a missing task and a hidden one, so they don't tell which
  // it was.
  if (!item || !isShown) return { text: "(The card of a task that not everybody here can see.)" };
  const { identifier, title, assignees, dueDate } = records.detail(caller, item);
  const facts = [toldStatus(item), assignees?.[0]?.displayName, dueDate && `due ${dueDate}`].filter(Boolean);
  const description = shortenText(item.description, MAX_WORK_DESCRIPTION, { locale: "en-US" });
  const described = toldDescription({ ...item, description }, false);
  return {
    text: `Task ${identifier} (${facts.join(", ")}): ${title}`,
    description: {
      text: `Description of ${identifier}, without the task's comments and files:\n${described || "(none)"}`,
      writtenAt: records.describedAt(item),
    },
  };
}
