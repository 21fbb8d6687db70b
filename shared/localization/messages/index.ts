import { commonMessages } from "./common.ts";
import { loginMessages } from "./login.ts";
import { nativeMessages } from "./native.ts";
import { shellDialogMessages } from "./shellDialogs.ts";
import { shellMessages } from "./shell.ts";
import { startMessages } from "./start.ts";
import { workspaceMessages } from "./workspace.ts";

export const messages = {
  ...commonMessages,
  ...loginMessages,
  ...nativeMessages,
  ...shellDialogMessages,
  ...shellMessages,
  ...startMessages,
  ...workspaceMessages,
};

export type MessageKey = keyof typeof messages;
