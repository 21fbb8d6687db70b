/*
 * Declares the step that reads a file from an upload, an earlier node or a remote place, with a
 * hidden `files` port beside `out`. `source` leaves its type open and is mandatory whichever
 * `sourceType` is chosen.
 */
import {
  anyInput,
  dataOutput,
  errorMode,
  errorOutput,
  hidden,
  type OrchestrationComponent,
} from "../component.ts";

export const file: OrchestrationComponent = {
  key: "native.file",
  name: "文件",
  description: "读取上传文件、上游文件或受控远程文件。",
  category: "文件与知识",
  glyph: "件",
  role: "step",
  inputs: anyInput,
  outputs: [
    { ...dataOutput("out"), types: ["Message", "str", "Data"] },
    hidden(dataOutput("files", { type: "array" })),
    errorOutput,
  ],
  fields: {
    sourceType: { type: "string", enum: ["upload", "upstream", "remote"], default: "upload" },
    /** A file's id, a reference to an earlier node's file, or an address. */
    source: { default: "", mandatory: true },
    mode: { type: "string", enum: ["text", "file"], default: "text" },
    errorMode,
  },
};
