import { createTranslator, localeOf } from "./texts/messages.ts";

/**
 * The model setup that the host opens in a terminal. This runtime stores no provider keys and reaches
 * models only through the workspace's gateway, so all it can do is lead the user there.
 */
export function printModelSetup(): void {
  console.log(createTranslator(localeOf(Intl.DateTimeFormat().resolvedOptions().locale))("setup"));
}
