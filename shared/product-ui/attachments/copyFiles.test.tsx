/*
 * Checks that files reach a page as copies and that nothing is sent while they are being read. A
 * fake file stands for one on the disk: its content arrives only when the test releases it, and
 * reading fails once it is marked as saved. The first test puts it through each way of adding
 * files on a small page; the second never releases it, so that it acts like a drive that doesn't
 * answer.
 */
import { fireEvent } from "@testing-library/react";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { screen, show, waitFor } from "../../../src/renderer/testing/page.tsx";
import { Button } from "../components/buttons/Button.tsx";
import { FileDropZone } from "../composer/FileDropZone.tsx";
import { MessageEditor } from "../composer/MessageEditor.tsx";
import { copyFiles } from "./copyFiles.tsx";
import { pickFiles } from "./pickFiles.ts";
import { withRelativePath } from "./relativePath.ts";

/** A file on the disk, which a page can read until it is saved anew. */
function fileOnDisk(content: string) {
  const file = new File([content], "prices.txt", { lastModified: 5 });
  let isSaved = false;
  let release = () => {};
  // The executor runs at once, so release is already the real resolve function when it is returned
  // below.
  const reading = new Promise<void>((resolve) => (release = resolve));
  // Replaces the method on this one object, since copyFiles reads through stream.
  file.stream = () =>
    new ReadableStream({
      async start(controller) {
        // Checked when a stream is opened, so a file saved after it was copied fails only for
        // those who still hold the original.
        if (isSaved) throw new DOMException("The file has changed.", "NotReadableError");
        await reading;
        controller.enqueue(new TextEncoder().encode(content));
        controller.close();
      },
    });
  return { file, release, save: () => (isSaved = true) };
}

const ways: Record<string, (file: File) => void> = {
  chosen(file) {
    fireEvent.click(screen.getByText("Choose"));
    const input = document.querySelector("input[type=file]")!;
    // An input's files can't be filled with a plain array by assignment, so the property is
    // redefined on the element.
    Object.defineProperty(input, "files", { value: [file] });
    fireEvent.change(input);
  },
  dropped(file) {
    const item = { webkitGetAsEntry: () => null, getAsFile: () => file };
    fireEvent.drop(screen.getByText("Choose"), { dataTransfer: { types: ["Files"], items: [item] } });
  },
  pasted(file) {
    const clipboardData = { files: [file], types: ["Files"], getData: () => "" };
    fireEvent.paste(screen.getByRole("textbox"), { clipboardData });
  },
};

test.each(Object.keys(ways))(
  "a file that was %s goes out as it was then, and nothing without it",
  async (way) => {
    const sent: (readonly File[])[] = [];
    function Page() {
      const [files, add] = useState<readonly File[]>([]);
      return (
        <FileDropZone onFiles={(dropped) => void dropped.then(add)}>
          <Button onClick={() => void pickFiles().then((picked) => picked && add(picked))}>Choose</Button>
          <MessageEditor
            label="Message"
            value=""
            onValueChange={() => {}}
            onPasteFiles={add}
            onSubmit={() => sent.push(files)}
          />
          <Button tone="primary" onClick={() => sent.push(files)}>
            Send
          </Button>
          {files.map(({ name }) => name)}
        </FileDropZone>
      );
    }
    await show(<Page />, { locale: "en-US", toasts: true });
    const send = () => {
      // Tries both ways to send, the Enter key and the button, so each call adds two entries when
      // sending is allowed.
      fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter" });
      fireEvent.click(screen.getByText("Send"));
    };
    const { file, release, save } = fileOnDisk("120 euros");
    ways[way]?.(file);
    // The notice comes only after half a second of reading, so seeing it shows that the copy is
    // still under way.
    await screen.findByText("Reading the files…");
    send();
    expect(sent).toEqual([]);

    release();
    await screen.findByText(/prices\.txt/);
    await waitFor(() => expect(screen.queryByText("Reading the files…")).toBeNull());
    // From here on the original can't be read, so the text below can only come from the copy.
    save();
    send();
    expect(sent).toHaveLength(2);
    const [copy] = sent[0] ?? [];
    expect(await copy?.text()).toBe("120 euros");
    expect(copy).toMatchObject({ name: "prices.txt", lastModified: 5 });
  },
);

test("a drive that doesn't answer holds up nothing for long, and what no page takes isn't read", async () => {
  vi.useFakeTimers();
  const hanging = fileOnDisk("");
  const others = [
    new File([""], "film.mov"),
    withRelativePath(new File([""], "a.js"), "app/node_modules/a.js"),
  ];
  // Pretends to be 512 MB, above the limit of 200 MB for a copy, without using the memory.
  Object.defineProperty(others[0], "size", { value: 2 ** 29 });
  const read = others.map((file) => vi.spyOn(file, "stream"));
  const files = [hanging.file, ...others, new File(["120"], "prices.txt")];
  const copying = copyFiles(files);
  // Goes past the 15 seconds after which copyFiles stops waiting.
  await vi.advanceTimersByTimeAsync(20_000);
  vi.useRealTimers();
  const copies = await copying;
  // The first three come back as the same objects: one hangs, one is too large and one lies in
  // node_modules. The last is a copy although the first never finished, because several files are
  // read in parallel.
  expect(copies.map((copy, index) => copy === files[index])).toEqual([true, true, true, false]);
  for (const stream of read) expect(stream).not.toHaveBeenCalled();
});
