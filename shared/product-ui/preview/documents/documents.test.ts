/*
 * Tests the helpers behind the document previews without rendering a component. Pages and slides
 * are checked by their output, with the presentation zipped in memory. The frame and wheel tests
 * dispatch made-up events and look at which of them reach a mock.
 */
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { expect, test, vi } from "vitest";
import { watchPreviewDenied } from "./frameMessages.ts";
import { readSlides } from "./slides.ts";
import { textPreviewDocument } from "./textDocument.ts";
import { installWheelZoom } from "./wheelZoom.ts";

test("Markdown tables are aligned and padded, and markup in a text file stays text", () => {
  // The body row has one cell for two columns, so an empty one is added, and its escaped pipe
  // doesn't split it. `c | d` stays text, because its delimiter cells have two dashes and the
  // parser wants three.
  const text = "| a | *b* |\n|:---:|---|\n| x \\| y |\n\n<script>\n\nc | d\n-- | --";
  const html = textPreviewDocument(text, "a.MD");
  expect(html).toContain(
    '<tr><th data-align="center">a</th><th><em>b</em></th></tr></thead><tbody><tr><td data-align="center">x | y</td><td></td></tr></tbody>',
  );
  expect(html.match(/<table>|<script>/g)).toEqual(["<table>"]);
  expect(textPreviewDocument(text, "a.md", true)).not.toMatch(/<table>|<script>/);
});

test("slides show their text and only pictures that can't hold a script", async () => {
  // `b.png` holds markup behind a picture's extension. It is left out because the first bytes
  // decide, not the name.
  const parts = {
    "ppt/slides/slide1.xml":
      '<a:p><a:t>Title</a:t></a:p><p:pic><a:blip r:embed="a"/></p:pic><p:pic><a:blip r:embed="b"/></p:pic>',
    "ppt/slides/_rels/slide1.xml.rels":
      '<Relationship Id="a" Target="../media/a.png"/><Relationship Id="b" Target="../media/b.png"/>',
    "ppt/media/a.png": Uint8Array.of(137, 80),
    "ppt/media/b.png": "<svg/>",
  };
  const bytes = await writeZip(Object.entries(parts).map(([name, content]) => ({ name, content })));
  expect(await readSlides(bytes)).toEqual([
    { paragraphs: ["Title"], pictures: ["data:image/png;base64,iVA="] },
  ]);
});

test("a denial counts only from the frame's own window and origin", () => {
  const [source, onDenied] = [{} as Window, vi.fn()];
  const stop = watchPreviewDenied(
    { contentWindow: source } as HTMLIFrameElement,
    "https://a.test/view",
    onDenied,
  );
  // The first sender has the wrong origin and the second no window. Only the third matches in
  // both, hence one call.
  for (const sender of [
    { source, origin: "https://b.test" },
    { origin: "https://a.test" },
    { source, origin: "https://a.test" },
  ]) {
    window.dispatchEvent(
      new MessageEvent("message", { ...sender, data: { type: "corvane-preview-denied" } }),
    );
  }
  stop();
  expect(onDenied).toHaveBeenCalledOnce();
});

test("the wheel zooms only with the control key", () => {
  const [element, zoom] = [document.createElement("div"), vi.fn()];
  installWheelZoom(element, zoom);
  for (const ctrlKey of [false, true]) {
    element.dispatchEvent(
      Object.assign(new Event("wheel", { cancelable: true }), {
        ctrlKey,
        deltaY: 3,
        deltaMode: 1,
        clientX: 4,
        clientY: 5,
      }),
    );
  }
  // The event without the control key leaves no call. With it, 3 lines of 16 pixels make 48, and
  // scrolling down shrinks. The element isn't in the page, so its box is all zeros and the anchor
  // equals the pointer's position.
  expect(zoom.mock.calls).toEqual([[Math.exp(-48 / 200), { x: 4, y: 5 }]]);
});
