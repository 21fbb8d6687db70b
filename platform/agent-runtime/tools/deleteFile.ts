import { lstat, rm } from "node:fs/promises";
import { text } from "./input.ts";
import { changedFile, reach } from "./places.ts";
import { defineTool, ToolFailure } from "./tool.ts";

export const deleteFile = defineTool({
  name: "delete_file",
  kind: "delete",
  isReading: false,
  description: "Deletes a file, or a folder with all that is in it. The user is asked first.",
  fields: { path: text("The file or folder, from the working folder.") },
  title: ({ path: name }, words) => words("delete", { name }),
  async run({ path: given }, context) {
    const place = await reach(context, given, "delete", "delete");
    if (place.name === ".") throw new ToolFailure("The working folder itself can't be deleted.");
    if (!(await lstat(place.path).catch(() => undefined)))
      throw new ToolFailure(`There is no ${place.name}.`);
    await rm(place.path, { recursive: true });
    return { text: `${place.name} is deleted.`, resources: changedFile(place, "deleted") };
  },
});
