/*
 * Lets a test play a member who writes to the assistant from a phone. Messages go into the channel
 * of the plane's cloud workbench, and a transport held in memory gathers in `said` the text of
 * every reply part it is given. `send` only hands a message in, while `pause` lets time pass and
 * then resumes the channel, so that what was waiting gets its turn.
 */
import type { ChannelTransport } from "@corvane/assistant-runtime/channels/contract.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { startTestControlPlane } from "../../testing/controlPlane.ts";
import { assistantChannelHosting } from "../assistantChannels.ts";

type TestPlane = Pick<Awaited<ReturnType<typeof startTestControlPlane>>, "plane" | "wait">;

/** A phone whose messages the cloud answers. */
export function openCloudPhone(
  { plane, wait }: TestPlane,
  member: WorkbenchOwnerScope,
  transport: Partial<ChannelTransport> = {},
) {
  const said: string[] = [];
  const channel = plane.service(assistantChannelHosting).cloud.workbench.channel(member, "FEISHU");
  channel.connect({
    download: async (_owner, fileName) => ({ fileName, mediaType: "text/plain", bytes: Buffer.from("x") }),
    upload: async (_owner, _target, { fileName }) => fileName,
    update: async (_owner, _target, replies) => void said.push(...replies.map(({ content }) => content)),
    ...transport,
  });
  // Text and file names make up the message's id, so sending the same again for one member stores
  // nothing new.
  const send = (text: string, files: readonly string[] = [], quoted?: string) =>
    channel.start(member, {
      sourceMessageId: text + files.join(),
      roomId: "r",
      text,
      files,
      replyContext: "",
      ...(quoted !== undefined && { quoted }),
    });
  /** So long that nothing more belongs to what was sent. */
  const pause = async (milliseconds = 2500) => {
    wait(milliseconds);
    await channel.resume(member);
  };
  const write = async (...message: Parameters<typeof send>) => {
    await send(...message);
    await pause();
  };
  return { said, send, pause, write };
}
