import type { FileBatchPurpose, FileOperationPurpose } from "@corvane/client-sdk/desensitization/types.ts";

/** The requests that carry files. All preparations and transfers of one such request are one file job. */
export const fileOperations: ReadonlyMap<string, FileOperationPurpose> = new Map([
  ["agents:preview-knowledge-source", "preview"],
  ["agents:upload-knowledge-source", "upload"],
  ["assistant:send", "send"],
  ["feedback:submit", "submit"],
  ["groupChats:publish-announcement", "send"],
  ["groupChats:send", "send"],
  ["knowledgeCenter:upload", "upload"],
  ["productSettings:companion-memory-upload", "upload"],
  ["quickCreate:upload-development", "upload"],
  ["workItems:prepare-attachment", "prepare"],
  ["workItems:stage-entry-preview-attachment", "preview"],
  ["workItems:upload-attachment", "upload"],
  ["workbench:pick-attachments", "prepare"],
  ["workbench:preview-resource", "preview"],
  ["workbench:run", "submit"],
  ["workbench:stage-attachments", "prepare"],
  ["workbench:stage-native-attachment", "prepare"],
]);

/** The requests that may run inside a page's file batch, with the purpose that the batch must have. */
export const fileBatchChannels: ReadonlyMap<string, FileBatchPurpose> = new Map([
  ["digitalCompanion:stage-attachments", "prepare"],
  ["workItems:prepare-attachment", "prepare"],
  ["workItems:stage-entry-preview-attachment", "prepare"],
  ["workItems:upload-attachment", "upload"],
  ["workbench:stage-attachments", "prepare"],
  ["workbench:stage-native-attachment", "prepare"],
]);
