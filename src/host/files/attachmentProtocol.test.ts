/*
 * Tests the `cvn-file:` handler from two sides. The first test uploads real pictures to a test
 * server and reads them back by address, so it covers routes, streams and stored objects together.
 * The second replaces the streams with stubs that return their arguments, which shows how an
 * address is split, decoded and passed on.
 */
import { expect, test } from "vitest";
import { testDesktops } from "../../main/identity/auth/testing/desktops.ts";
import { attachmentStreams, type AttachmentStreams } from "../../main/workItems/attachments/streams.ts";
import type { WorkItemsCore } from "../../main/workItems/context.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { handleAttachmentProtocol } from "./attachmentProtocol.ts";

/**
 * The text after the fixed header makes two uploads differ and lets the answer show which one was
 * served.
 */
const picture = (text: string) => ({
  fileName: "我.png",
  mediaType: "image/png",
  content: Buffer.from(`RIFF0000WEBP ${text}`).toString("base64"),
});

test("an uploaded picture is shown until another one takes its place", async () => {
  const { client, plane, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM" };
  const { currentWorkspaceId = "" } = (await desktop.createWorkspace(names)) as SignedInState;
  const streams = attachmentStreams({
    core: { client } as WorkItemsCore,
    session: desktop,
    baseUrl: plane.baseUrl(),
    fetchImpl: fetch,
  });
  const sendRequest = async (address: string, method = "GET") => {
    const result = await handleAttachmentProtocol(streams, new Request(`cvn-file://${address}`, { method }));
    return [result.status, result.headers.get("Content-Type"), await result.text()];
  };
  const shown = [200, "image/png", "RIFF0000WEBP first"];
  // What `notFound` gives once read: no type and an empty text.
  const nothing = [404, null, ""];

  const settings = { ...names, description: "", agentContext: "", avatar: picture("first") };
  const { workspaces } = (await desktop.updateWorkspace(
    currentWorkspaceId,
    settings,
    settings,
  )) as SignedInState;
  const icon = workspaces[0]?.avatar;
  expect(
    await sendRequest(`workspace-avatar/${currentWorkspaceId}/${icon?.tenantId}/${icon?.objectId}?inline=1`),
  ).toEqual(shown);

  const change = (text: string) => desktop.updateProfile({ displayName: "lin", avatar: picture(text) });
  const { avatar } = await change("first");
  const address = `profile-avatar/${currentWorkspaceId}/${avatar?.tenantId}/${avatar?.objectId}`;
  expect(await sendRequest(address)).toEqual(shown);
  // Three refusals with different causes: the method isn't GET, a fourth segment matches no route,
  // and the last address has a valid route but names a profile picture as a workspace's. That last
  // one has to be refused behind the route.
  expect(await sendRequest(address, "POST")).toEqual(nothing);
  expect(await sendRequest(`${address}/more`)).toEqual(nothing);
  expect(await sendRequest(address.replace("profile", "workspace"))).toEqual(nothing);
  // The new picture gets another address, and the old one stops working although nothing else in
  // it changed.
  await change("second");
  expect(await sendRequest(address)).toEqual(nothing);
});

// `%2F` is decoded after the split, so `f%2F1` stays one segment. An empty `name` is kept as an
// empty text, and only `inline=1` counts as true. `%E0` is an incomplete character whose decoding
// throws, and the knowledge image has no service here; both end as 404.
test.each([
  [
    "content/w/f%2F1?name=&inline=1&commentId=c",
    ["w", "f/1", { filename: "", commentId: "c", inline: true, range: "bytes=1-" }],
  ],
  ["content/w/f?inline=true", ["w", "f", { inline: false, range: "bytes=1-" }]],
  ["web-preview/w/f?name=a.html", ["w", "f", "a.html"]],
  ["squad-member-avatar/w/s/m", ["w", "s", "m"]],
  ["content/w/f/more", 404],
  ["content/w/%E0", 404],
  ["knowledge-image/1", 404],
])("cvn-file://%s reaches its stream", async (address, expected) => {
  // JSON leaves out undefined fields, so the expected inputs list only what was set.
  const echo = async (...values: unknown[]) => Response.json(values);
  const streams = { streamAttachment: echo, streamAttachmentWebPreview: echo, streamSquadMemberAvatar: echo };
  const request = new Request(`cvn-file://${address}`, { headers: { Range: "bytes=1-" } });
  const response = await handleAttachmentProtocol(streams as unknown as AttachmentStreams, request);
  expect(response.ok ? await response.json() : response.status).toEqual(expected);
});
