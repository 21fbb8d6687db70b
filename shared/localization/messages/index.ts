import { nativeMessages } from "./native.ts";

export const messages = { ...nativeMessages };

export type MessageKey = keyof typeof messages;
