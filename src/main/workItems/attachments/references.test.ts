/*
 * Checks which office addresses may load after an editor or a comparison is opened, and which
 * grants are refused. `setUp` uploads one file and replaces the network function, so that the
 * grant and the office page's metadata come from two mutable objects. The tests change those
 * objects before acting and then ask `allows` about frame addresses.
 */
import { OFFICE_PREVIEW_HEADER } from "@corvane/client-sdk/documents/officeUrls.ts";
import { expect, test } from "vitest";
import { attachmentsOf, textFile } from "../testing/attachments.ts";
import { startTeam } from "../testing/team.ts";

const OFFICE = "https://office.example";
const TICKET = "a".repeat(64);

/** The local control plane has no office editor, so its grants and the editor's page are played here. */
async function setUp() {
  const team = await startTeam();
  const { owner, workspaceId } = team;
  const { id } = owner.create("Report");
  const files = attachmentsOf(team, owner);
  const file = await files.uploadAttachment(workspaceId, id, textFile("plan.docx", "one"));
  const wopi = `${OFFICE}/v1/files/office/wopi/files/${file.id}`;
  // `compareContentUrl` is relative on purpose of the comparison test, which expects it back with
  // the office origin in front.
  const grant = {
    frameUrl: `${OFFICE}/v1/files/office/editor/${file.id}/${TICKET}`,
    compareContentUrl: `/v1/files/office/compare/${file.id}`,
    fileName: "plan.docx",
    version: 1,
  };
  // One hour ahead, in milliseconds. The object is serialised at each office request, so a change
  // made after `setUp` still counts.
  const metadata = { editorBaseUrl: OFFICE, wopiSource: wopi, expiresAt: Date.now() + 3_600_000 };
  const requested: unknown[] = [];
  owner.network.fetch = async (url, init) => {
    if (String(url).startsWith(OFFICE))
      return new Response("", { headers: { [OFFICE_PREVIEW_HEADER]: JSON.stringify(metadata) } });
    const response = await fetch(url, init);
    // Just a 501 is replaced by the grant. Other answers of the control plane pass through, so its
    // refusals stay visible to the tests.
    if (response.status !== 501) return response;
    requested.push(JSON.parse(init?.body as string));
    return Response.json(grant);
  };
  return {
    wopi,
    grant,
    metadata,
    requested,
    allows: (url: string) => files.frames.allows(url),
    edit: () => files.openAttachmentEditor(workspaceId, id, file.id, "en-US", "dark"),
    compare: () =>
      files.compareAttachmentSource({
        workspaceId,
        workItemId: id,
        fileId: file.id,
        version: 1,
        locale: "ja-JP",
        theme: "light",
      }),
  };
}

/**
 * The source is encoded because it is an address itself and must remain one query parameter.
 */
const child = (source: string, permission: string) =>
  `${OFFICE}/browser/1/cool.html?WOPISrc=${encodeURIComponent(source)}&permission=${permission}`;

test("the editor and its own child frame may load once the editor is opened", async () => {
  const { edit, allows, grant, wopi, requested } = await setUp();
  expect(allows(grant.frameUrl)).toBe(false);
  expect(await edit()).toBe(grant.frameUrl);
  expect(requested).toEqual([{ locale: "en-US", theme: "dark" }]);
  // Added locale and theme parameters are accepted, as is the child for the opened file. The last
  // source has one more character, so it names another file and would slip through a mere prefix
  // comparison.
  const frames = [
    `${grant.frameUrl}?locale=en-US&theme=dark`,
    child(wopi, "edit"),
    child(`${wopi}0`, "edit"),
  ];
  expect(frames.map(allows)).toEqual([true, true, false]);
});

// The child frame of the snapshot may load read-only, while an edit frame for the live file stays
// refused.
test("a comparison may show the version's snapshot, and never edit the file", async () => {
  const { compare, allows, grant, metadata, wopi, requested } = await setUp();
  metadata.wopiSource = `${wopi}/snapshot/${TICKET}`;
  expect(await compare()).toEqual({ ...grant, compareContentUrl: OFFICE + grant.compareContentUrl });
  expect(requested).toEqual([{ version: 1, locale: "ja-JP", theme: "light" }]);
  expect([child(metadata.wopiSource, "readonly"), child(wopi, "edit")].map(allows)).toEqual([true, false]);
});

// The rows cover a frame for another file, an expiry long past, a source for another file, a
// comparison whose source is the live file instead of a snapshot, and compared content on a
// foreign host.
test.each([
  ["edit", { frameUrl: `${OFFICE}/v1/files/office/editor/other/${TICKET}` }, {}, "OFFICE_EDITOR"],
  ["edit", {}, { expiresAt: 1 }, "OFFICE_EDITOR"],
  ["edit", {}, { wopiSource: `${OFFICE}/v1/files/office/wopi/files/other` }, "OFFICE_EDITOR"],
  ["compare", {}, {}, "OFFICE_EDITOR"],
  ["compare", { compareContentUrl: "https://elsewhere.example/v1/files" }, {}, "COMPARE_SOURCE"],
] as const)("%s is refused with the grant %j and the metadata %j", async (action, grant, metadata, code) => {
  const office = await setUp();
  Object.assign(office.grant, grant);
  Object.assign(office.metadata, metadata);
  await expect(office[action]()).rejects.toThrow(`DESKTOP_WORK_FILE_${code}_INVALID`);
  // A refused attempt must not leave its frame address admitted.
  expect(office.allows(office.grant.frameUrl)).toBe(false);
});
