import type { LoginPolicy, RememberedLogin } from "@corvane/client-sdk/passwordLogin/types.ts";
import { useEffect, useState } from "react";
import type { PasswordLoginPort } from "./ports.ts";

const nothing: RememberedLogin = {};

/** Whether this computer keeps a password for the account. While the user types, nobody is asked. */
export function useSavedPassword(port: PasswordLoginPort, policy: LoginPolicy | undefined, account: string) {
  const [asked, setAsked] = useState(account);
  const [answer, setAnswer] = useState({ account: "", found: nothing });
  useEffect(() => {
    if (!policy) return;
    port.readRemembered(policy, asked).then(
      (found) => setAnswer({ account: asked, found }),
      () => setAnswer({ account: asked, found: nothing }),
    );
  }, [port, policy, asked]);

  const drop = () => setAnswer({ ...answer, found: { ...answer.found, hasPassword: false } });
  return {
    /** For when the account name is complete. */
    look: () => setAsked(account),
    canSave: answer.found.passwordAvailable === true,
    saved: answer.found.hasPassword === true && answer.account === account,
    /** It didn't work: the user has to type one, which then takes its place. */
    drop,
    forget: () => {
      drop();
      port.clearRemembered(true).catch(() => undefined);
    },
  };
}
