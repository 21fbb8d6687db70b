/*
 * Gives tests an attachment service for one team member and a way to break its traffic. Both work
 * through the member's replaceable network fetch, so a cut also affects a service built earlier.
 */
import { createDocumentPreviews } from "../../documents/documentPreviews.ts";
import { DesktopDocumentOfficeFrames } from "../../documents/officeFrames.ts";
import type { AttachmentOptions } from "../attachments/options.ts";
import { createWorkItemAttachmentsService } from "../attachments/service.ts";
import type { startTeam } from "./team.ts";

type Team = Awaited<ReturnType<typeof startTeam>>;

export const textFile = (fileName: string, text: string) => ({
  fileName,
  mediaType: "",
  bytes: Buffer.from(text),
});

/** A member's attachment service. What it saves is kept by name. */
export function attachmentsOf(
  { plane }: Team,
  { core, client, items, network, accessToken, actorId }: Team["owner"],
) {
  // Saving under the same name again replaces the earlier text.
  const saved = new Map<string, string>();
  // A Map's set returns the map, so this reports true once the body has been read.
  const save = async (name: string, response: Response) => Boolean(saved.set(name, await response.text()));
  const transport = {
    baseUrl: plane.baseUrl(),
    fetchImpl: ((url, init) => network.fetch(url as string, init)) as typeof fetch,
  };
  const frames = new DesktopDocumentOfficeFrames();
  const service = createWorkItemAttachmentsService({
    ...transport,
    core,
    items,
    frames,
    previews: createDocumentPreviews({ ...transport, client, frames, identity: core.identity }),
    session: {
      commitAttachmentWithAccessToken: (commit) => commit(accessToken, actorId),
    } as AttachmentOptions["session"],
    savePort: { save, openHtml: save },
  });
  return { ...service, saved, frames };
}

/** Loses the next matching request, or only its response. */
export function cutOnce(
  { network }: Team["owner"],
  pattern: RegExp,
  lost: "request" | "response",
  skip = 0,
): void {
  // Counts down on matching requests only. With a skip of 2, the first two matches see 2 and 1 and
  // pass, the third sees 0 and is cut, and later ones see negative numbers and pass.
  let remaining = skip;
  network.fetch = async (url, init) => {
    if (!pattern.test(`${init?.method} ${url}`) || remaining-- !== 0) return fetch(url, init);
    // Reading the whole answer first means the server has responded before the caller sees a
    // failure.
    if (lost === "response") await (await fetch(url, init)).text();
    throw new TypeError("fetch failed");
  };
}
