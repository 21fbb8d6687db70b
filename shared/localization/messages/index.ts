import { nativeMessages } from "./native.ts";
import { startMessages } from "./start.ts";

export const messages = { ...nativeMessages, ...startMessages };

export type MessageKey = keyof typeof messages;
