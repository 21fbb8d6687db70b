import { commonMessages } from "./common.ts";
import { loginMessages } from "./login.ts";
import { nativeMessages } from "./native.ts";
import { shellDialogMessages } from "./shellDialogs.ts";
import { startMessages } from "./start.ts";

export const messages = {
  ...commonMessages,
  ...loginMessages,
  ...nativeMessages,
  ...shellDialogMessages,
  ...startMessages,
};

export type MessageKey = keyof typeof messages;
