import { text } from "../input.ts";
import { openFile } from "./openFile.ts";
import { authorizePath, changedFile, previewOf } from "./places.ts";
import { replaceFile } from "./replaceFile.ts";
import { defineTool } from "../tool.ts";

export const copyFile = defineTool({
  name: "copy_file",
  kind: "edit",
  isReadOnly: false,
  description:
    "Copies a file of any kind, such as an attachment to work on, or an earlier version to put back. A file that it replaces must have been read before.",
  fields: {
    source: text("The file to copy."),
    path: text("Where the copy goes, from the working folder."),
  },
  title: ({ path: name }, translate) => translate("write", { name }),
  async run({ source: from, path: given }, context) {
    const { turn } = context;
    const source = await authorizePath(context, from, "read", "read");
    const place = await authorizePath(context, given, "change", "write");
    const file = await openFile(source.path, source.name);
    try {
      const version = turn.session.knownFiles.get(place.path);
      const { change, remark } = await replaceFile(turn, place, file.createReadStream(), version);
      return {
        text: `${place.name} is a copy of ${source.name} now.${remark}`,
        shown: "",
        output: previewOf(place),
        resources: changedFile(place, change),
      };
    } finally {
      await file.close();
    }
  },
});
