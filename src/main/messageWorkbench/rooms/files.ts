import type { RoomAttachment } from "@corvane/client-sdk/groupChats/records.ts";
import { olderMessagesOf } from "@corvane/client-sdk/groupChats/workbenchPrompts.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { createKeyedQueue } from "../../../shared/async/keyedQueue.ts";
import { withoutWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { roomDigest, type MessageExecutionBinding } from "./binding.ts";
import type { RoomWorkbenchSetup } from "./ports.ts";

/** What is stored of a room's files. */
interface KeptRoomFiles {
  readonly owner: WorkbenchOwnerScope;
  readonly roomId: string;
  /** The copies by the room's own ids. */
  readonly copies: Readonly<Record<string, string>>;
  /** The copies by the messages that have brought them. Missing in older ones. */
  readonly sources?: Readonly<Record<string, readonly string[]>>;
  /** The messages whose copies are gone since these were taken back. */
  readonly takenBack?: readonly string[];
}

type RoomPlace = Pick<MessageExecutionBinding, "owner" | "roomId" | "directory" | "bookmark">;

const placeOf = ({ owner, directory, bookmark }: RoomPlace) => ({
  workspaceId: owner.workspaceId,
  directory,
  directoryBookmark: bookmark,
});

/** What the room's members have sent. Its folder keeps each file once, however often it is asked about. */
export class RoomFiles {
  readonly #setup: Pick<RoomWorkbenchSetup, "files" | "host" | "transport">;
  readonly #inOrder = createKeyedQueue();

  constructor(setup: Pick<RoomWorkbenchSetup, "files" | "host" | "transport">) {
    this.#setup = setup;
  }

  /** Gives the id under which the file goes along with a message. */
  take(room: RoomPlace, file: RoomAttachment): Promise<string> {
    const { host, transport } = this.#setup;
    const place = placeOf(room);
    return this.#change(room, async (kept) => {
      const known = kept.copies[file.id];
      if (known !== undefined) {
        const missing = await host.missingAttachments({ ...place, attachmentIds: [known] });
        if (missing.length === 0) return { result: known };
      }
      const { fileName, ...content } = await transport.download(room.owner, file);
      const [copy] = await host.stageAttachments({ ...place, files: [{ ...content, name: fileName }] });
      if (!copy) throw new Error("WORKBENCH_ATTACHMENT_UNAVAILABLE");
      const copies = { ...kept.copies, [file.id]: copy.id };
      return { result: copy.id, change: { copies, ...withCopies(kept, file.messageId, [copy.id]) } };
    });
  }

  /** Remembers the copies of what a message has brought itself. */
  keepOwn(room: RoomPlace, messageId: string, copyIds: readonly string[]): Promise<void> {
    return this.#change(room, async (kept) => ({
      result: undefined,
      change: withCopies(kept, messageId, copyIds),
    }));
  }

  /** Deletes the copies of what was taken back, so that no agent can open them any more. */
  takeBack(room: RoomPlace, messageIds: readonly string[]): Promise<void> {
    return this.#change(room, async (kept) => {
      const { sources = {}, takenBack = [] } = kept;
      const news = messageIds.filter((id) => !takenBack.includes(id));
      if (news.length === 0) return { result: undefined };
      // Those with all messages may hold its text.
      const texts = Object.keys(kept.copies).filter((id) => olderMessagesOf({ id }));
      const gone = new Set([
        ...news.flatMap((id) => sources[id] ?? []),
        ...texts.flatMap((id) => kept.copies[id] ?? []),
      ]);
      if (gone.size > 0)
        await this.#setup.host.discardAttachments({ ...placeOf(room), attachmentIds: [...gone] });
      const copies = Object.entries(kept.copies).filter(([, copyId]) => !gone.has(copyId));
      const change = { copies: Object.fromEntries(copies), takenBack: [...takenBack, ...news] };
      return { result: undefined, change };
    });
  }

  #change<Result>(
    { owner, roomId }: RoomPlace,
    action: (kept: KeptRoomFiles) => Promise<{ result: Result; change?: Partial<KeptRoomFiles> }>,
  ): Promise<Result> {
    const { files } = this.#setup;
    const name = roomDigest(owner, roomId);
    return withoutWorkbenchAccess(() =>
      this.#inOrder(name, async () => {
        const kept: KeptRoomFiles = {
          owner,
          roomId,
          copies: {},
          ...((await files.read("files", name)) as KeptRoomFiles | undefined),
        };
        const { result, change } = await action(kept);
        if (change) await files.write("files", name, { ...kept, ...change });
        return result;
      }),
    );
  }
}

function withCopies(
  { sources = {} }: KeptRoomFiles,
  messageId: string | undefined,
  copyIds: readonly string[],
) {
  if (messageId === undefined || copyIds.length === 0) return {};
  return { sources: { ...sources, [messageId]: [...(sources[messageId] ?? []), ...copyIds] } };
}
