import { createWords, localeOf } from "./texts/words.ts";

/**
 * The model setup that the host opens in a terminal. This runtime stores no provider keys and reaches
 * models only through the workspace's gateway, so all it can do is lead the user there.
 */
export function printModelSetup(): void {
  console.log(createWords(localeOf(Intl.DateTimeFormat().resolvedOptions().locale))("setup"));
}
