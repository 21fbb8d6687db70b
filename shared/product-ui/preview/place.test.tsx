/*
 * Tests when a preview reads its file again. One scenario runs over three views with a counting
 * loader: show the picture, look at another tab, come back and find everything as it was. A second
 * test changes the file's version in the meantime and expects exactly one more read.
 */
import { expect, test, vi } from "vitest";
import { lookAway, screen, show } from "../../../src/renderer/testing/page.tsx";
import { AttachmentViewer } from "../feedback/AttachmentViewer.tsx";
import { FileContent } from "../skills/detail/FileContent.tsx";
import { PreviewPane } from "./PreviewPane.tsx";

/**
 * Also the accessible name by which the test finds the picture in all three views.
 */
const name = "a.png";
const content = new Blob(["picture"], { type: "image/png" });
const picture = { status: "ready", kind: "IMAGE", content } as const;
const file = {
  path: name,
  mediaType: "image/png",
  sha256: "1",
  size: 7,
  content: "",
  approved: true,
  skillVersion: 1,
};
const attachment = { id: "a", fileName: name, mediaType: "image/png", length: 7, ordinal: 0 };
const feedback = { fileName: name, mediaType: "image/png", bytes: new Uint8Array(7) };
const directory = { path: "/work", authorizationId: "", binding: "conversation" } as const;

// A viewer that gets its file anew begins at its start.
test.each([
  [
    "a conversation's files",
    picture,
    (load: () => Promise<never>) => (
      <PreviewPane
        target={{ path: name }}
        actions={{ previewResource: load }}
        directory={directory}
        onClose={() => undefined}
      />
    ),
  ],
  [
    "a skill's files",
    picture,
    (load: () => Promise<never>) => <FileContent file={file} loadPreview={load} />,
  ],
  [
    "the files of feedback",
    feedback,
    (load: () => Promise<never>) => (
      <AttachmentViewer attachment={attachment} load={load} onClose={() => undefined} />
    ),
  ],
])("%s aren't read again after a look at another tab", async (_, loaded, page) => {
  // The loaders differ in what they resolve to; `never` lets one mock serve them all.
  const load = vi.fn(async () => loaded as never);
  await show(page(load));
  const shown = await screen.findByRole<HTMLImageElement>("img", { name });
  // Copied before the look away, because `shown` is the live element and its `src` would change
  // along with it.
  const { src } = shown;
  await lookAway();
  // The very same node, not just an equal one: a new element would have lost its state.
  expect(screen.getByRole("img", { name })).toBe(shown);
  expect(shown.src).toBe(src);
  expect(load).toHaveBeenCalledOnce();
});

test("a file that another program has changed is read again when its reader comes back", async () => {
  const versions = ["1", "2"];
  const texts = ["before", "after"];
  const previewResource = vi.fn(async () => {
    // A third read would put this text on the page instead of failing quietly.
    const content = texts.shift() ?? "read too often";
    return { status: "ready", kind: "TEXT", content } as const;
  });
  // The first call gets "1" and all later ones "2", since the last entry is never taken out.
  const resourceVersion = async () => (versions.length > 1 ? versions.shift() : versions[0]) ?? "";
  await show(
    <PreviewPane
      target={{ path: "a.txt" }}
      actions={{ previewResource, resourceVersion }}
      directory={directory}
      onClose={() => undefined}
    />,
  );
  await screen.findByText("before");
  await lookAway();
  await screen.findByText("after");
  // The version is still "2" after this second look away, so the count below must stay at two.
  await lookAway();
  expect(previewResource).toHaveBeenCalledTimes(2);
});
