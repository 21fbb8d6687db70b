/*
 * Draws the pictures of people, workers and rooms. Members have a component of their own, which
 * takes a finished address, while the other types get the file's id and the function that makes an
 * address of it. A direct room is drawn as a single entry of the directory, and a group as several
 * targets together.
 */
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import type { MessageDirectoryEntry } from "@corvane/client-sdk/groupChats/views.ts";
import { IdentityAvatar } from "../../components/identity/IdentityAvatar.tsx";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import { WorkMessageGroupAvatar } from "../../components/identity/WorkMessageGroupAvatar.tsx";
import { useChatScope } from "../types.ts";

type Entry = Pick<MessageDirectoryEntry, "id" | "type" | "label" | "avatarObjectId">;

export function DirectoryAvatar({
  entry,
  className,
}: {
  readonly entry: Entry;
  readonly className?: string;
}) {
  const { avatarHref } = useChatScope();
  const { id, type, label, avatarObjectId } = entry;
  // A class given by the caller sets the measures, so the small size applies only without one.
  const size = className ? "default" : "small";
  return type === "MEMBER" ? (
    <ProductMemberAvatar
      actorId={id}
      label={label}
      size={size}
      className={className}
      avatarUrl={avatarObjectId && avatarHref(avatarObjectId)}
    />
  ) : (
    <IdentityAvatar
      identityType={type}
      stableId={id}
      label={label}
      size={size}
      className={className}
      avatarObjectId={avatarObjectId}
      avatarHref={avatarHref}
    />
  );
}

/** A direct room looks like the other side, a group like its participants. */
export function RoomAvatar({
  room: { id, kind, title, avatarTargets },
  className = "size-8",
}: {
  readonly room: Pick<ListedRoom, "id" | "kind" | "title" | "avatarTargets">;
  readonly className?: string;
}) {
  const { avatarHref } = useChatScope();
  if (kind === "GROUP")
    return (
      <WorkMessageGroupAvatar
        targets={avatarTargets}
        fallbackId={id}
        avatarHref={avatarHref}
        className={className}
      />
    );
  // If a direct room names no target, its own id and the type of a member stand in, so there is
  // still a stable id to draw from. The label is the room's title in either case.
  const [other] = avatarTargets;
  const entry = { id: other?.id ?? id, type: other?.type ?? "MEMBER", label: title } as const;
  return (
    <DirectoryAvatar entry={{ ...entry, avatarObjectId: other?.avatarObjectId }} className={className} />
  );
}
