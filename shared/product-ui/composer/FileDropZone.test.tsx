/*
 * Brings the same folder in by a drop and by the file picker, and expects the same result from
 * both: one file with its relative path, and a toast that names the folders left out. Neither way
 * has real browser support here, so the entries of the drop and the input's files are faked.
 */
import { fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { screen, show, waitFor } from "../../../src/renderer/testing/page.tsx";
import { pickFolderFiles } from "../attachments/pickFiles.ts";
import { withRelativePath } from "../attachments/relativePath.ts";
import { Button } from "../components/buttons/Button.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { FileDropZone } from "./FileDropZone.tsx";

/**
 * The folder that the user picks is kept although it is called "node_modules"; only ".git" and
 * ".venv" inside are dropped, at whatever depth.
 */
const PATHS = ["node_modules/a.js", "node_modules/.git/config", "node_modules/src/.venv/pip.py"];

const fileAt = (fullPath: string) => ({
  isDirectory: false,
  fullPath,
  file: (resolve: (file: File) => void) => resolve(new File(["x"], "file")),
});

/** A folder as a drop hands it over. */
function folderAt(fullPath: string, entries: readonly object[]) {
  // The reader is asked again until a batch is empty, so the second one ends the loop.
  const batches = [entries, []];
  const createReader = () => ({
    readEntries: (resolve: (batch: unknown) => void) => resolve(batches.shift()),
  });
  return { isDirectory: true, name: fullPath.split("/").at(-1), fullPath, createReader };
}

/**
 * ".venv" is empty here and is still reported, because its name alone decides.
 */
const dropped = folderAt("/node_modules", [
  fileAt("/node_modules/a.js"),
  folderAt("/node_modules/.git", [fileAt("/node_modules/.git/config")]),
  folderAt("/node_modules/src", [folderAt("/node_modules/src/.venv", [])]),
]);

test.each(["dropped", "chosen"])(
  "of a %s folder, what programs keep in it is left out, which is said",
  async (way) => {
    const added = vi.fn<(paths: string[]) => void>();
    const add = (files: readonly File[]) => added(files.map(({ webkitRelativePath }) => webkitRelativePath));
    function Page() {
      const t = useTranslate();
      return (
        <FileDropZone onFiles={(files) => void files.then(add)}>
          <Button onClick={() => void pickFolderFiles(t).then((files) => add(files ?? []))}>Choose</Button>
        </FileDropZone>
      );
    }
    await show(<Page />, { locale: "en-US", toasts: true });
    const button = screen.getByText("Choose");
    if (way === "dropped") {
      // A folder has an entry but no file of its own.
      const item = { webkitGetAsEntry: () => dropped, getAsFile: () => null };
      fireEvent.drop(button, { dataTransfer: { types: ["Files"], items: [item] } });
    } else {
      fireEvent.click(button);
      const input = document.querySelector("input[type=file]")!;
      const files = PATHS.map((place) => withRelativePath(new File(["x"], "file"), place));
      // An own property hides the input's built-in list, which a script can't fill with a plain
      // array.
      Object.defineProperty(input, "files", { value: files });
      fireEvent.change(input);
    }
    // Both the reading and the picking are asynchronous, so the result has to be awaited.
    await waitFor(() => expect(added).toHaveBeenCalledWith(["node_modules/a.js"]));
    await waitFor(() => expect(document.body.textContent).toContain("Left out .git, .venv"));
  },
);
