import { text } from "../input.ts";
import { changedFile, previewOf, authorizePath } from "./places.ts";
import { replaceFile } from "./replaceFile.ts";
import { defineTool, describeTool } from "../tool.ts";

export const writeFileHeader = describeTool({
  name: "write_file",
  kind: "edit",
  isReadOnly: false,
  description:
    "Writes a whole text file, with the folders that it needs. What was in it is lost, so you must have read it before. To change a part, use edit_file.",
  fields: {
    path: text("The file, from the working folder."),
    content: text("All that is to stand in the file."),
  },
  title: ({ path: name }, translate) => translate("write", { name }),
});

export const writeFile = defineTool({
  ...writeFileHeader,
  async run({ path: given, content }, context) {
    const { session } = context.turn;
    const place = await authorizePath(context, given, "change", "write");
    const change = await replaceFile(session, place, content, session.knownFiles.get(place.path));
    return {
      text: `${place.name} is written.`,
      shown: "",
      output: previewOf(place),
      resources: changedFile(place, change),
    };
  },
});
