import type { RoomAttachment } from "@corvane/client-sdk/groupChats/records.ts";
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
}

type RoomPlace = Pick<MessageExecutionBinding, "owner" | "roomId" | "directory" | "bookmark">;

/** What the room's members have sent. Its folder keeps each file once, however often it is asked about. */
export class RoomFiles {
  readonly #setup: Pick<RoomWorkbenchSetup, "files" | "host" | "transport">;
  readonly #inOrder = createKeyedQueue();

  constructor(setup: Pick<RoomWorkbenchSetup, "files" | "host" | "transport">) {
    this.#setup = setup;
  }

  /** Gives the id under which the file goes along with a message. */
  take({ owner, roomId, directory, bookmark }: RoomPlace, file: RoomAttachment): Promise<string> {
    const { files, host, transport } = this.#setup;
    const place = { workspaceId: owner.workspaceId, directory, directoryBookmark: bookmark };
    const name = roomDigest(owner, roomId);
    return withoutWorkbenchAccess(() =>
      this.#inOrder(name, async () => {
        const { copies = {} } = ((await files.read("files", name)) ?? {}) as Partial<KeptRoomFiles>;
        const known = copies[file.id];
        if (known !== undefined) {
          const missing = await host.missingAttachments({ ...place, attachmentIds: [known] });
          if (missing.length === 0) return known;
        }
        const { fileName, ...content } = await transport.download(owner, file);
        const [copy] = await host.stageAttachments({ ...place, files: [{ ...content, name: fileName }] });
        if (!copy) throw new Error("WORKBENCH_ATTACHMENT_UNAVAILABLE");
        const kept: KeptRoomFiles = { owner, roomId, copies: { ...copies, [file.id]: copy.id } };
        await files.write("files", name, kept);
        return copy.id;
      }),
    );
  }
}
