/*
 * Maps `cvn-file:` addresses to the streams behind them. The host names the kind of file and the
 * path holds its ids, whose number must fit that kind. `stream` picks the source or gives
 * undefined, and `handleAttachmentProtocol` turns that, like a thrown error, into an empty 404.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { AttachmentStreams, FileStreamInput } from "../../main/workItems/attachments/streams.ts";

export interface KnowledgeImages {
  streamImage(request: Request): Promise<Response>;
}

export const notFound = (): Response => new Response(null, { status: 404 });

function stream(
  workItems: AttachmentStreams,
  request: Request,
  knowledgeCenter: KnowledgeImages | undefined,
): Promise<Response> | undefined {
  const { protocol, hostname, pathname, searchParams } = new URL(request.url);
  // Split before decoding, so an id may contain an encoded slash. Empty segments are dropped, and
  // a malformed escape throws, which the caller answers with 404.
  const segments = pathname.split("/").filter(Boolean).map(decodeURIComponent);
  if (request.method !== "GET" || protocol !== "cvn-file:") return undefined;
  if (hostname === "knowledge-image") return knowledgeCenter?.streamImage(request);

  const input: FileStreamInput = present({
    filename: searchParams.get("name") ?? undefined,
    commentId: searchParams.get("commentId") ?? undefined,
    inline: searchParams.get("inline") === "1",
    range: request.headers.get("Range") ?? undefined,
  });
  const [workspaceId = "", second = "", third = ""] = segments;
  // Host and count are matched together: `content/w/f` gives `content/2`, while `content/w/f/more`
  // gives `content/3` and finds no case.
  switch (`${hostname}/${segments.length}`) {
    case "content/2":
      return workItems.streamAttachment(workspaceId, second, input);
    case "web-preview/2":
      return workItems.streamAttachmentWebPreview(workspaceId, second, input.filename);
    case "squad-member-avatar/3":
      return workItems.streamSquadMemberAvatar(workspaceId, second, third);
    case "profile-avatar/3":
      return workItems.streamProfileAvatar(workspaceId, second, third, input);
    case "workspace-avatar/3":
      return workItems.streamWorkspaceAvatar(workspaceId, second, third, input);
    default:
      return undefined;
  }
}

/** Serves `cvn-file://…` URLs. A page sees every failure as not found. */
export async function handleAttachmentProtocol(
  workItems: AttachmentStreams,
  request: Request,
  knowledgeCenter?: KnowledgeImages,
): Promise<Response> {
  // The `await` has to stay inside the `try`; a returned promise would reject past the `catch`.
  try {
    return (await stream(workItems, request, knowledgeCenter)) ?? notFound();
  } catch {
    return notFound();
  }
}
