import { commonMessages } from "./common.ts";
import { nativeMessages } from "./native.ts";
import { startMessages } from "./start.ts";

export const messages = { ...commonMessages, ...nativeMessages, ...startMessages };

export type MessageKey = keyof typeof messages;
