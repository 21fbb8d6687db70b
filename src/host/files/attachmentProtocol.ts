import type { FileStreams } from "../../main/workItems/fileStreams.ts";

/** What answers the addresses of each host. */
const streams: ReadonlyMap<string, keyof FileStreams> = new Map([
  ["profile-avatar", "streamProfileAvatar"],
  ["workspace-avatar", "streamWorkspaceAvatar"],
]);

const notFound = () => new Response(null, { status: 404 });

/** Answers `cvn-file://…` addresses. A page learns no more of a failure than that there is nothing. */
export async function handleAttachmentProtocol(
  workItems: FileStreams,
  { method, url }: Request,
): Promise<Response> {
  try {
    const { hostname, pathname, searchParams } = new URL(url);
    const stream = streams.get(hostname);
    const [workspaceId, tenantId, fileId, ...more] = pathname
      .split("/")
      .filter(Boolean)
      .map(decodeURIComponent);
    if (method !== "GET" || !stream || !workspaceId || !tenantId || !fileId || more.length > 0) {
      return notFound();
    }
    const inline = searchParams.get("inline") === "1";
    return await workItems[stream](workspaceId, tenantId, fileId, { inline });
  } catch {
    return notFound();
  }
}
